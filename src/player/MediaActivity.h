#pragma once

#include "swf/SoundRecord.h"

class CorePlayer;
class SObject;
class SoundChannelHooks;

// What a player knows of its sounds, videos and 3D content.
class MediaActivity {
public:
    explicit MediaActivity(CorePlayer& player)
        : m_player(player)
    {
    }
    ~MediaActivity();

    void NoteSoundActivity();
    void AddFinishedSound(SoundChannelHooks* channel); // any thread; takes the mixer's reference
    void SendSoundCompletions();
    void UpdateAudioPlaybackState(bool increment);
    void UpdateVideoPlaybackState(bool increment);
    int GetSoundTransforms(SObject* node, const SoundTransform** out, int room); // inner ones first

    bool AllowsDepthAndStencil(bool flag) const { return !m_depthAndStencilRecorded || m_depthAndStencil == flag; }
    // Once each, into the trace: what costs much when a movie runs slowly.
    void NoteStage3DRequest();
    void RecordDomainMemoryUse();

private:
    CorePlayer& m_player;
    SoundChannelHooks** m_finished = nullptr; // whose events are due; under the player's lock
    int m_finishedCount = 0;
    int m_finishedCapacity = 0;
    double m_lastTime = 0;
    int m_audioCodecs = 0; // that are active
    int m_videoCodecs = 0;

    bool m_wantsStage3D = false;
    bool m_usesDomainMemory = false;
    // Content with a record of what it is compatible with would set both.
    bool m_depthAndStencilRecorded = false;
    bool m_depthAndStencil = false;
};

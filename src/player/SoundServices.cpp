// What the player knows of its sounds, videos and 3D content.

#include "host/runtime/PlayerTrace.h"
#include "memory/GrowArray.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/SoundActivity.h"
#include "player/movie/ScriptPlayer.h"

#include "display/SObject.h"

SoundDecoder* CorePlayer::CreateSoundDecoder(int formatKey)
{
    SoundDecoder* own = CreateOwnSoundDecoder(formatKey);
    return own ? own : media->CreateSoundDecoder(formatKey);
}

void CorePlayer::NoteSoundActivity()
{
    m_sounds->lastTime = std::max(m_sounds->lastTime, Now());
}

void CorePlayer::AddFinishedSound(MixerChannel* channel)
{
    const LockGuard guard(lock);
    SoundActivity& sounds = *m_sounds;
    GrowArray(sounds.finished, sounds.finishedCount, sounds.finishedCapacity, sounds.finishedCount + 1);
    sounds.finished[sounds.finishedCount++] = channel;
}

void CorePlayer::SendSoundCompletions()
{
    MixerChannel** finished;
    int count;
    {
        const LockGuard guard(lock);
        finished = m_sounds->finished;
        count = m_sounds->finishedCount;
        m_sounds->finished = nullptr;
        m_sounds->finishedCount = m_sounds->finishedCapacity = 0;
    }
    for (int i = 0; i < count; i++)
        media->DispatchSoundComplete(finished[i]);
    FixedFree(finished);
}

void CorePlayer::UpdateAudioPlaybackState(bool increment)
{
    m_sounds->audioCodecs = std::max(0, m_sounds->audioCodecs + (increment ? 1 : -1));
    PlayerTrace("Inside UpdateAudioPlaybackState, increment = %d, m_numActiveAudioCodecs = %d\n", int(increment),
        m_sounds->audioCodecs);
}

void CorePlayer::UpdateVideoPlaybackState(bool increment)
{
    m_sounds->videoCodecs = std::max(0, m_sounds->videoCodecs + (increment ? 1 : -1));
    PlayerTrace("Inside UpdateVideoPlaybackState, increment = %d, m_numActiveVideoCodecs = %d\n", int(increment),
        m_sounds->videoCodecs);
}

SObject* CorePlayer::GetRootDisplayNode()
{
    const ScriptPlayer* root = RootMovie();
    return root && root->node ? static_cast<SObject*>(root->node) : GetStageNode();
}

// The controls of the clips around a node, up to the root of its level or Loader.
int CorePlayer::GetSoundTransforms(SObject* node, const SoundTransform** out, int room)
{
    int count = 0;
    for (SObject* clip = node; clip && count < room; clip = clip->parent) {
        const bool isRoot = clip->kind == kKindRootMovie;
        if (isRoot && count > 0)
            break;
        const bool isClip = clip->kind == kKindSprite || isRoot || clip->kind == kKindStage;
        if (isClip && clip->scriptThread && !isRoot)
            out[count++] = &clip->scriptThread->GetSoundControl()->transform;
        if (isRoot)
            break;
    }
    if (count == 0 && room > 0 && node && node->scriptThread)
        out[count++] = &node->scriptThread->GetSoundControl()->transform;
    return count;
}

// ---- 3D content

bool CorePlayer::AllowsDepthAndStencil(bool flag)
{
    return !m_sounds->depthAndStencilRecorded || m_sounds->depthAndStencil == flag;
}

void CorePlayer::NoteStage3DRequest()
{
    m_sounds->wantsStage3D = true;
}

void CorePlayer::RecordDomainMemoryUse()
{
    m_sounds->usesDomainMemory = true;
}

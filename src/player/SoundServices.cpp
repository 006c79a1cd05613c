// What the player knows of its sounds, videos and 3D content.

#include "host/runtime/PlayerTrace.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "player/movie/ScriptPlayer.h"

#include "display/SObject.h"

#include <cstring>

SoundDecoder* CorePlayer::CreateSoundDecoder(int formatKey)
{
    SoundDecoder* own = CreateOwnSoundDecoder(formatKey);
    return own ? own : media->CreateSoundDecoder(formatKey);
}

void CorePlayer::NoteSoundActivity()
{
    lastSoundTime = std::max(lastSoundTime, Now());
}

void CorePlayer::AddFinishedSound(MixerChannel* channel)
{
    const LockGuard guard(lock);
    if (m_finishedSoundCount == m_finishedSoundCapacity) {
        m_finishedSoundCapacity = m_finishedSoundCapacity ? m_finishedSoundCapacity * 2 : 16;
        const size_t room = size_t(m_finishedSoundCapacity);
        auto** grown = static_cast<MixerChannel**>(FixedNewArray(room, sizeof(MixerChannel*)));
        if (m_finishedSounds)
            memcpy(grown, m_finishedSounds, size_t(m_finishedSoundCount) * sizeof(MixerChannel*));
        FixedFree(m_finishedSounds);
        m_finishedSounds = grown;
    }
    m_finishedSounds[m_finishedSoundCount++] = channel;
}

void CorePlayer::SendSoundCompletions()
{
    MixerChannel** finished;
    int count;
    {
        const LockGuard guard(lock);
        finished = m_finishedSounds;
        count = m_finishedSoundCount;
        m_finishedSounds = nullptr;
        m_finishedSoundCount = m_finishedSoundCapacity = 0;
    }
    for (int i = 0; i < count; i++)
        media->DispatchSoundComplete(finished[i]);
    FixedFree(finished);
}

void CorePlayer::UpdateAudioPlaybackState(bool increment)
{
    activeAudioCodecs = std::max(0, activeAudioCodecs + (increment ? 1 : -1));
    PlayerTrace("Inside UpdateAudioPlaybackState, increment = %d, m_numActiveAudioCodecs = %d\n", int(increment),
        activeAudioCodecs);
}

void CorePlayer::UpdateVideoPlaybackState(bool increment)
{
    activeVideoCodecs = std::max(0, activeVideoCodecs + (increment ? 1 : -1));
    PlayerTrace("Inside UpdateVideoPlaybackState, increment = %d, m_numActiveVideoCodecs = %d\n", int(increment),
        activeVideoCodecs);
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
    return !depthAndStencilRecorded || depthAndStencil == flag;
}

void CorePlayer::NoteStage3DRequest()
{
    stage3DRequested = true;
}

void CorePlayer::RecordDomainMemoryUse()
{
    domainMemoryUsed = true;
}

#include "media/playback/StreamState.h"

#include "media/playback/PlayBuffer.h"

// What came before a publisher began anew has no place among its new times.
void StreamState::NoteFed(int kind, StreamTime time)
{
    const auto isAnew = [&](const std::optional<StreamTime>& last) { return last && *last - time > kLeastJumpMs; };
    if (isAnew(m_lastFed[kind])) {
        if (isAnew(m_lastFed[1 - kind]))
            m_lastFed[1 - kind].reset();
        m_newStart = time;
    }
    m_lastFed[kind] = time;
    if (kind == PlayBuffer::kAudio && sound == StreamSound::none)
        sound = StreamSound::coming;
}

void StreamState::ForgetFed()
{
    m_lastFed[0].reset();
    m_lastFed[1].reset();
    m_newStart.reset();
    if (sound == StreamSound::coming)
        sound = StreamSound::none;
}

// No further than what the decoder has got, and back with a new publisher only.
void StreamState::Reach(StreamTime clock)
{
    const StreamTime reached = std::min(clock, LastFed().value_or(clock));
    position = position - clock > kLeastJumpMs ? reached : std::max(position, reached);
}

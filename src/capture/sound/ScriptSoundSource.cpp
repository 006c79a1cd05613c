#include "capture/sound/ScriptSoundSource.h"

#include <algorithm>
#include <cmath>
#include <cstring>

ScriptSoundSource::ScriptSoundSource(CorePlayer* player)
    : SoundDecoder(player)
    , m_frames(static_cast<int16_t*>(FixedNewArray(kRoom * 2, sizeof(int16_t), kZeroFill)))
{
}

int ScriptSoundSource::Start(SoundRecord* record, SoundFeed kind, bool)
{
    const LockGuard guard(m_lock);
    m_sound = record;
    m_written = 0;
    if (kind == SoundFeed::fresh)
        m_isEnded = false;
    return 0;
}

int ScriptSoundSource::Decode(void* output, int count)
{
    const LockGuard guard(m_lock);
    int16_t* out = static_cast<int16_t*>(output);
    const int made = std::min(count, m_count);
    for (int done = 0; done < made;) {
        const int piece = std::min(made - done, kRoom - m_read);
        if (out)
            memcpy(out + 2 * done, m_frames + 2 * m_read, size_t(piece) * 2 * sizeof *out);
        m_read = (m_read + piece) % kRoom;
        done += piece;
    }
    m_count -= made;
    return made;
}

int ScriptSoundSource::GetStatus()
{
    const LockGuard guard(m_lock);
    return m_isEnded && m_count == 0 ? kEnded : 0;
}

int ScriptSoundSource::GetAvailableSamples()
{
    const LockGuard guard(m_lock);
    return m_isEnded ? kUnlimited : m_count;
}

void ScriptSoundSource::Write(const float* pairs, int frames)
{
    const LockGuard guard(m_lock);
    m_largestBlock = std::max(m_largestBlock, frames);
    frames = std::min(frames, kRoom - m_count);
    for (int i = 0; i < frames; i++) {
        int16_t* to = m_frames + 2 * ((m_read + m_count + i) % kRoom);
        for (int c = 0; c < 2; c++) {
            const float value = pairs[2 * i + c] * 32768.0f;
            to[c] = std::isnan(value) ? int16_t(0) : int16_t(std::lrint(std::clamp(value, -32768.0f, 32767.0f)));
        }
    }
    m_count += frames;
    m_written += frames;
}

bool ScriptSoundSource::WantsMore(int deviceFrames)
{
    constexpr int kShortBlock = 2048; // the least that a script may give
    const LockGuard guard(m_lock);
    if (m_isEnded)
        return false;
    // Larger blocks take longer to make.
    const double more = std::pow(std::max(m_largestBlock - kShortBlock, 0), 1.1727);
    const double reserve = std::min<double>(deviceFrames, more + 2 * m_largestBlock) - m_largestBlock;
    return m_count < std::max<double>(reserve, 2 * kShortBlock);
}

int64_t ScriptSoundSource::Position()
{
    const LockGuard guard(m_lock);
    return m_written;
}

void ScriptSoundSource::SetEnded()
{
    const LockGuard guard(m_lock);
    m_isEnded = true;
}

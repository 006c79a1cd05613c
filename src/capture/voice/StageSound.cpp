#include "capture/voice/StageSound.h"

#include "capture/sound/AudioMixer.h"
#include "host/runtime/PlatformThread.h"
#include "host/runtime/PlayerTrace.h"

#include <algorithm>

static constexpr int kMostPackets = 16; // that wait

void StageSound::Begin(int rate, int packetSamples)
{
    const LockGuard guard(m_lock);
    m_rate = rate;
    m_packetSamples = packetSamples;
    m_inputRate = 0;
    m_samples.clear();
}

void StageSound::Write(const MixBuffer& buffer, uint32_t word)
{
    const SoundFormat format(word);
    const LockGuard guard(m_lock);
    if (m_rate == 0 || !format.is16Bit)
        return;
    const int frames = buffer.size / format.FrameBytes();
    if (m_samples.size() + size_t(frames) > size_t(kMostPackets * m_packetSamples)) {
        PlayerTrace("SM:  AppendIncomingAudio() buffer overflow, ignoring %d bytes of sound\n", buffer.size);
        return;
    }
    constexpr int kPhases = 147; // enough for each pair of rates
    if (m_inputRate != format.rate) {
        m_inputRate = format.rate;
        m_resampler.Reset();
        if (m_rate == format.rate)
            m_resampler.Forget();
        else
            m_resampler.Select(m_rate, format.rate, kPhases);
    }
    const size_t before = m_samples.size();
    const size_t room = size_t(int64_t(frames) * m_rate / format.rate) + 2;
    m_samples.resize(before + room);
    const SoundResampler::Progress progress = m_resampler.Run(reinterpret_cast<const int16_t*>(buffer.data), frames,
        format.Channels(), m_samples.data() + before, int(room), 1);
    m_samples.resize(before + size_t(progress.made));
}

bool StageSound::Read(int16_t* samples)
{
    const LockGuard guard(m_lock);
    const size_t packet = size_t(m_packetSamples);
    if (m_samples.size() < packet)
        return false;
    std::copy_n(m_samples.begin(), packet, samples);
    m_samples.erase(m_samples.begin(), m_samples.begin() + ptrdiff_t(packet));
    return true;
}

MicrophoneProvider::Answer StageMicrophoneProvider::Read(int16_t* samples)
{
    constexpr uint32_t kStepMs = 10;
    if (m_sound.Read(samples))
        return Answer::packet;
    PlatformSleep(kStepMs);
    return Answer::nothing;
}

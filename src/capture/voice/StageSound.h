#pragma once

#include "capture/sound/SoundResampler.h"
#include "capture/voice/MicrophoneProvider.h"
#include "memory/Locks.h"

#include <vector>

struct MixBuffer;

// What the program plays, on its way to whoever records it. The playback thread writes.
class StageSound {
public:
    void Write(const MixBuffer& buffer, uint32_t format);

    // One reader at a time
    void Begin(int rate, int packetSamples);
    void End() { Begin(0, 0); }
    bool Read(int16_t* samples); // a packet

private:
    CriticalSectionLock m_lock;
    int m_rate = 0; // 0: nobody reads
    int m_packetSamples = 0;
    int m_inputRate = 0;
    SoundResampler m_resampler;
    std::vector<int16_t> m_samples;
};

// The microphone that hears it.
class StageMicrophoneProvider final : public MicrophoneProvider {
public:
    StageMicrophoneProvider(StageSound& sound, int rate, int packetSamples)
        : m_sound(sound)
    {
        m_sound.Begin(rate, packetSamples);
    }
    ~StageMicrophoneProvider() override { m_sound.End(); }
    Answer Read(int16_t* samples) override;

private:
    StageSound& m_sound;
};

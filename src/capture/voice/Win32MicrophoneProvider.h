#pragma once

#include "capture/voice/MicrophoneProvider.h"
#include "mmsystem.h"
#include "runtime/PlatformThread.h"

#include <atomic>
#include <vector>

// A recording device of the machine.
class Win32MicrophoneProvider final : public MicrophoneProvider {
public:
    Win32MicrophoneProvider(int device, int rate, int packetSamples);
    ~Win32MicrophoneProvider() override;

    bool IsOpen() const { return m_device; }
    Answer Read(int16_t* samples) override;
    uint32_t WaitingMs() override { return uint32_t(m_filled * m_packetSamples * 1000 / m_rate); }

private:
    static constexpr int kBuffers = 100; // packets that may wait while the machine is busy

    static void CALLBACK OnData(HWAVEIN, UINT message, DWORD_PTR self, DWORD_PTR, DWORD_PTR);

    const int m_rate;
    const int m_packetSamples;
    std::vector<int16_t> m_samples;
    WAVEHDR m_headers[kBuffers] = {}; // filled in their order, again and again
    int m_next = 0;                   // to be read
    std::atomic<int> m_filled = 0;
    PlatformEvent m_wake;
    HWAVEIN m_device = nullptr; // null: it can't be opened
};

#include "capture/voice/Win32MicrophoneProvider.h"

#include "runtime/PlayerTrace.h"

#include <algorithm>

Win32MicrophoneProvider::Win32MicrophoneProvider(int device, int rate, int packetSamples)
    : m_rate(rate)
    , m_packetSamples(packetSamples)
    , m_samples(size_t(packetSamples) * kBuffers)
{
    const WAVEFORMATEX format = { WAVE_FORMAT_PCM, 1, DWORD(rate), DWORD(rate) * 2, 2, 16, 0 };
    PlayerTrace("Opening WAVE input: %d\n", rate);
    const MMRESULT result
        = waveInOpen(&m_device, UINT(device), &format, DWORD_PTR(OnData), DWORD_PTR(this), CALLBACK_FUNCTION);
    if (result != MMSYSERR_NOERROR) {
        PlayerTrace("Failed to open WAVE input: %#x\n", result);
        m_device = nullptr;
        return;
    }
    for (int i = 0; i < kBuffers; i++) {
        m_headers[i].lpData = reinterpret_cast<char*>(&m_samples[size_t(i) * size_t(packetSamples)]);
        m_headers[i].dwBufferLength = DWORD(packetSamples) * 2;
        waveInPrepareHeader(m_device, &m_headers[i], sizeof(WAVEHDR));
        waveInAddBuffer(m_device, &m_headers[i], sizeof(WAVEHDR));
    }
    waveInStart(m_device);
}

Win32MicrophoneProvider::~Win32MicrophoneProvider()
{
    if (!m_device)
        return;
    waveInReset(m_device);
    for (WAVEHDR& header : m_headers)
        waveInUnprepareHeader(m_device, &header, sizeof header);
    waveInClose(m_device);
}

void Win32MicrophoneProvider::OnData(HWAVEIN, UINT message, DWORD_PTR self, DWORD_PTR, DWORD_PTR)
{
    if (message != WIM_DATA)
        return;
    auto* const provider = reinterpret_cast<Win32MicrophoneProvider*>(self);
    provider->m_filled++;
    provider->m_wake.Set();
}

MicrophoneProvider::Answer Win32MicrophoneProvider::Read(int16_t* samples)
{
    constexpr uint32_t kPatienceMs = 10;
    if (m_filled == 0) {
        m_wake.Wait(kPatienceMs);
        if (m_filled == 0)
            return Answer::nothing;
    }
    WAVEHDR& header = m_headers[m_next];
    m_next = (m_next + 1) % kBuffers;
    m_filled--;
    const bool isWhole = header.dwBytesRecorded == header.dwBufferLength;
    std::copy_n(reinterpret_cast<const int16_t*>(header.lpData), m_packetSamples, samples);
    if (waveInAddBuffer(m_device, &header, sizeof header) != MMSYSERR_NOERROR)
        return Answer::gone;
    return isWhole ? Answer::packet : Answer::nothing;
}

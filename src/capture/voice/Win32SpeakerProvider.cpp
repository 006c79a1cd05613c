#include "capture/voice/Win32SpeakerProvider.h"

#include "memory/PlayerEntryGuard.h"
#include "runtime/PlayerTrace.h"

Win32SpeakerProvider::Win32SpeakerProvider(SpeakerSource& source)
    : m_source(source)
{
    constexpr DWORD kFrameBytes = 4;
    constexpr WAVEFORMATEX kFormat
        = { WAVE_FORMAT_PCM, 2, SpeakerSource::kRate, SpeakerSource::kRate * kFrameBytes, kFrameBytes, 16, 0 };
    PlayerTrace("Opening WAVE output: %d\n", SpeakerSource::kRate);
    if (waveOutOpen(&m_device, WAVE_MAPPER, &kFormat, DWORD_PTR(OnDone), DWORD_PTR(this), CALLBACK_FUNCTION)
        != MMSYSERR_NOERROR) {
        m_device = nullptr;
        return;
    }
    for (int i = 0; i < kBlocks; i++) {
        m_headers[i].lpData = reinterpret_cast<char*>(m_samples[i]);
        m_headers[i].dwBufferLength = sizeof m_samples[i];
        waveOutPrepareHeader(m_device, &m_headers[i], sizeof(WAVEHDR));
        Play(m_device, m_headers[i]);
    }
}

Win32SpeakerProvider::~Win32SpeakerProvider()
{
    if (!m_device)
        return;
    m_isClosing = true;
    waveOutReset(m_device);
    for (WAVEHDR& header : m_headers)
        waveOutUnprepareHeader(m_device, &header, sizeof header);
    waveOutClose(m_device);
}

void Win32SpeakerProvider::Play(HWAVEOUT device, WAVEHDR& header)
{
    PlayerEntryGuard::Run(nullptr, [&] { m_source.Pull(reinterpret_cast<int16_t*>(header.lpData), kFrames); });
    waveOutWrite(device, &header, sizeof header);
}

void Win32SpeakerProvider::OnDone(HWAVEOUT device, UINT message, DWORD_PTR self, DWORD_PTR header, DWORD_PTR)
{
    auto* const provider = reinterpret_cast<Win32SpeakerProvider*>(self);
    if (message == WOM_DONE && !provider->m_isClosing)
        provider->Play(device, *reinterpret_cast<WAVEHDR*>(header));
}

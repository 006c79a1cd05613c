#pragma once

#include "capture/voice/SpeakerProvider.h"
#include "mmsystem.h"

#include <atomic>

// The user's default device.
class Win32SpeakerProvider final : public SpeakerProvider {
public:
    explicit Win32SpeakerProvider(SpeakerSource& source);
    ~Win32SpeakerProvider() override;

private:
    static constexpr int kBlocks = 3; // that wait in the device
    static constexpr int kFrames = SpeakerSource::kRate / 50;

    static void CALLBACK OnDone(HWAVEOUT device, UINT message, DWORD_PTR self, DWORD_PTR header, DWORD_PTR);
    void Play(HWAVEOUT device, WAVEHDR& header);

    SpeakerSource& m_source;
    std::atomic<bool> m_isClosing = false;
    HWAVEOUT m_device = nullptr;
    WAVEHDR m_headers[kBlocks] = {};
    int16_t m_samples[kBlocks][2 * kFrames];
};

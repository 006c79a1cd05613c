#pragma once

#include "capture/sound/AudioMixer.h"

// The mixer over the system's default device, with the thread that fills its buffers.
class Win32AudioMixer : public AudioMixer {
public:
    using AudioMixer::AudioMixer;
    ~Win32AudioMixer() override { Shutdown(); }

protected:
    bool OpenDevice(uint32_t format) override;
    void CloseDevice() override;
    void WaitUntilClosed() override;

private:
    class Device;

    void ServiceBuffers(Device& device, bool& isLate);

    Device* m_device = nullptr;              // that plays; its thread owns it. Under the sound lock
    std::atomic<int> m_runningDevices { 0 }; // those that close included
    bool m_isFirstPass = true;
};

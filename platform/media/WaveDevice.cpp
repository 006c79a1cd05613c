#include "platform/media/WaveDevice.h"

#include "winbase.h"

bool WaveDevice::StartThread()
{
    m_thread = CreateThread(
        nullptr, 0,
        [](LPVOID device) -> DWORD {
            static_cast<WaveDevice*>(device)->Run();
            return 0;
        },
        this, 0, nullptr);
    return m_thread != nullptr;
}

bool WaveDevice::Close()
{
    {
        const std::lock_guard hold(m_lock);
        if (!m_blocks.empty())
            return false;
        m_isClosing = true;
    }
    m_changed.notify_all();
    WaitForSingleObject(m_thread, INFINITE);
    CloseHandle(m_thread);
    return true;
}

void WaveDevice::Reset()
{
    std::unique_lock hold(m_lock);
    m_isResetting = true;
    m_changed.notify_all();
    m_changed.wait(hold, [this] { return !m_isResetting; });
}

void WaveDevice::Queue(WAVEHDR* block)
{
    block->dwFlags = (block->dwFlags & ~WHDR_DONE) | WHDR_INQUEUE;
    m_blocks.push_back(block);
}

void WaveDevice::GiveBack(std::unique_lock<std::mutex>& hold)
{
    WAVEHDR* const block = m_blocks.front();
    m_blocks.pop_front();
    block->dwFlags = (block->dwFlags & ~WHDR_INQUEUE) | WHDR_DONE;
    hold.unlock();
    Return(block);
    hold.lock();
}

bool IsWaveFormat(const WAVEFORMATEX& format)
{
    return format.wFormatTag == WAVE_FORMAT_PCM && (format.nChannels == 1 || format.nChannels == 2)
        && (format.wBitsPerSample == 8 || format.wBitsPerSample == 16) && format.nSamplesPerSec >= 1000
        && format.nSamplesPerSec <= 192000;
}

MMRESULT PrepareWaveHeader(const WaveDevice* device, WAVEHDR* header)
{
    if (!device)
        return MMSYSERR_INVALHANDLE;
    if (!header || !header->lpData)
        return MMSYSERR_INVALPARAM;
    header->dwFlags |= WHDR_PREPARED;
    return MMSYSERR_NOERROR;
}

MMRESULT UnprepareWaveHeader(const WaveDevice* device, WAVEHDR* header)
{
    if (!device)
        return MMSYSERR_INVALHANDLE;
    if (!header)
        return MMSYSERR_INVALPARAM;
    if (header->dwFlags & WHDR_INQUEUE)
        return WAVERR_STILLPLAYING;
    header->dwFlags &= ~WHDR_PREPARED;
    return MMSYSERR_NOERROR;
}

MMRESULT CheckWaveHeader(const WaveDevice* device, const WAVEHDR* header)
{
    if (!device)
        return MMSYSERR_INVALHANDLE;
    if (!header || !(header->dwFlags & WHDR_PREPARED))
        return WAVERR_UNPREPARED;
    return header->dwFlags & WHDR_INQUEUE ? WAVERR_STILLPLAYING : MMSYSERR_NOERROR;
}

MMRESULT ResetWaveDevice(WaveDevice* device)
{
    if (!device)
        return MMSYSERR_INVALHANDLE;
    device->Reset();
    return MMSYSERR_NOERROR;
}

MMRESULT CloseWaveDevice(WaveDevice* device)
{
    if (!device)
        return MMSYSERR_INVALHANDLE;
    if (!device->Close())
        return WAVERR_STILLPLAYING;
    delete device;
    return MMSYSERR_NOERROR;
}

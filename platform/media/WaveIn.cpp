#include "platform/media/RecordingDevice.h"
#include "platform/media/WaveDevice.h"
#include "winnls.h"

#include <algorithm>
#include <chrono>
#include <iterator>

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// One open device. Its thread fills the blocks in their order.
struct WaveInput final : WaveDevice {
    WaveInput(const std::string& device, const WAVEFORMATEX& format, LPWAVEINCALLBACK callback, DWORD_PTR user)
        : WaveDevice(format)
        , m_device(device, int(format.nSamplesPerSec), format.nChannels)
        , m_callback(callback)
        , m_user(user)
    {
    }

    bool IsOpen() const { return m_device.IsOpen(); }
    void Start()
    {
        const std::lock_guard hold(m_lock);
        if (!m_isStarted)
            m_device.Start();
        m_isStarted = true;
        m_startTime = m_lastSound = Clock::now();
        m_recorded = 0;
        m_changed.notify_all();
    }
    bool Add(WAVEHDR* header)
    {
        const std::lock_guard hold(m_lock);
        if (m_isGone)
            return false;
        header->dwBytesRecorded = 0;
        Queue(header);
        return true;
    }

private:
    void Run() override;
    void Return(WAVEHDR* block) const override
    {
        m_callback(const_cast<WaveInput*>(this), WIM_DATA, m_user, DWORD_PTR(block), 0);
    }
    int64_t FramesDue();
    milliseconds TimeUntilFilled() const;
    bool Record(std::unique_lock<std::mutex>& hold, int64_t due);
    void Reopen(std::unique_lock<std::mutex>& hold);
    void GiveBackAll(std::unique_lock<std::mutex>& hold)
    {
        while (!m_blocks.empty())
            GiveBack(hold);
    }

    RecordingDevice m_device;
    const LPWAVEINCALLBACK m_callback;
    const DWORD_PTR m_user;

    bool m_isStarted = false;
    bool m_isGone = false;

    Clock::time_point m_startTime;
    int64_t m_recorded = 0; // frames since then
    Clock::time_point m_lastSound;
    Clock::time_point m_lastTry; // to open it anew
    bool m_deviceKeepsTime = false;
    std::vector<int16_t> m_lost;
};

// Some devices would give an hour of sound at once: the clock holds them to their pace.
int64_t WaveInput::FramesDue()
{
    if (m_deviceKeepsTime)
        return m_rate;
    return int64_t(std::chrono::duration<double>(Clock::now() - m_startTime).count() * m_rate) - m_recorded;
}

// The next block; a device that is a little late is asked again soon.
milliseconds WaveInput::TimeUntilFilled() const
{
    constexpr milliseconds kLeast { 5 }, kMost { 20 };
    if (m_blocks.empty())
        return kMost;
    const WAVEHDR& block = *m_blocks.front();
    const int missing = int(block.dwBufferLength - block.dwBytesRecorded) / m_frameBytes;
    return std::clamp(milliseconds(missing * 1000 / m_rate), kLeast, kMost);
}

// False when the device has failed.
bool WaveInput::Record(std::unique_lock<std::mutex>& hold, int64_t due)
{
    const int lostTogether = m_rate / 50; // less than devices hold: some can't give more at once
    while (due > 0 && !m_isResetting) {
        WAVEHDR* const block = m_blocks.empty() ? nullptr : m_blocks.front();
        const int room
            = block ? int((block->dwBufferLength - block->dwBytesRecorded) / DWORD(m_frameBytes)) : lostTogether;
        const int wanted = int(std::min<int64_t>(due, room));
        if (!block)
            m_lost.resize(size_t(room * m_channels));
        int16_t* const to = block ? reinterpret_cast<int16_t*>(block->lpData + block->dwBytesRecorded) : m_lost.data();
        const int got = wanted > 0 ? m_device.Read(to, wanted) : 0;
        if (got < 0)
            return false;
        m_recorded += got;
        due -= got;
        if (got > 0)
            m_lastSound = Clock::now();
        m_deviceKeepsTime |= got < wanted;
        if (block) {
            block->dwBytesRecorded += DWORD(got * m_frameBytes);
            if (got == room)
                GiveBack(hold);
        }
        if (got < wanted)
            break;
    }
    return true;
}

void WaveInput::Reopen(std::unique_lock<std::mutex>& hold)
{
    hold.unlock();
    m_device.Open();
    m_device.Start();
    hold.lock();
    m_startTime = m_lastTry = Clock::now();
    m_recorded = 0;
}

void WaveInput::Run()
{
    constexpr milliseconds kRetry { 1000 };
    constexpr milliseconds kPatience { 3000 };
    std::unique_lock hold(m_lock);
    while (!m_isClosing) {
        if (m_isResetting) {
            GiveBackAll(hold);
            m_isStarted = m_isResetting = false;
            m_changed.notify_all();
        } else if (!m_isStarted || m_isGone) {
            m_changed.wait(hold);
        } else {
            // One that fails or stands still may go on when it is opened anew, as when its server has started again.
            const bool isWell = Record(hold, FramesDue());
            const auto silence = Clock::now() - m_lastSound;
            if (!isWell && silence > kPatience) {
                m_isGone = true;
                GiveBackAll(hold);
            } else if ((!isWell || silence > kRetry) && Clock::now() - m_lastTry > kRetry) {
                Reopen(hold);
            } else if (!m_isResetting) {
                m_changed.wait_for(hold, TimeUntilFilled());
            }
        }
    }
}

// ---- The calls

UINT WINAPI waveInGetNumDevs()
{
    return UINT(RecordingDevice::List().size());
}

MMRESULT WINAPI waveInGetDevCapsW(UINT_PTR device, LPWAVEINCAPSW capabilities, UINT size)
{
    if (!capabilities || size < sizeof *capabilities)
        return MMSYSERR_INVALPARAM;
    const std::vector<RecordingDevice::Entry> all = RecordingDevice::List();
    if (device >= all.size())
        return MMSYSERR_BADDEVICEID;
    *capabilities = {};
    capabilities->dwFormats = WAVE_FORMAT_2M16 | WAVE_FORMAT_4M16;
    capabilities->wChannels = 1;
    constexpr int kRoom = int(std::size(WAVEINCAPSW {}.szPname)) - 1;
    const std::string& name = all[device].name;
    WCHAR wide[256];
    const int length = MultiByteToWideChar(CP_UTF8, 0, name.c_str(), int(name.size()), wide, int(std::size(wide)));
    std::copy_n(wide, std::min(length, kRoom), capabilities->szPname);
    return MMSYSERR_NOERROR;
}

MMRESULT WINAPI waveInOpen(
    LPHWAVEIN device, UINT id, LPCWAVEFORMATEX format, DWORD_PTR callback, DWORD_PTR user, DWORD flags)
{
    if (!device || !format || !callback || flags != CALLBACK_FUNCTION)
        return MMSYSERR_INVALPARAM;
    if (!IsWaveFormat(*format) || format->wBitsPerSample != 16)
        return WAVERR_BADFORMAT;
    const std::vector<RecordingDevice::Entry> all = RecordingDevice::List();
    if (id >= all.size())
        return MMSYSERR_BADDEVICEID;
    WaveInput* const input = new WaveInput(all[id].device, *format, reinterpret_cast<LPWAVEINCALLBACK>(callback), user);
    if (!input->IsOpen() || !input->StartThread()) {
        delete input;
        return MMSYSERR_NODRIVER;
    }
    *device = input;
    return MMSYSERR_NOERROR;
}

MMRESULT WINAPI waveInPrepareHeader(HWAVEIN device, LPWAVEHDR header, UINT)
{
    return PrepareWaveHeader(device, header);
}

MMRESULT WINAPI waveInUnprepareHeader(HWAVEIN device, LPWAVEHDR header, UINT)
{
    return UnprepareWaveHeader(device, header);
}

MMRESULT WINAPI waveInAddBuffer(HWAVEIN device, LPWAVEHDR header, UINT)
{
    const MMRESULT error = CheckWaveHeader(device, header);
    return error ? error : device->Add(header) ? MMSYSERR_NOERROR : MMSYSERR_NODRIVER;
}

MMRESULT WINAPI waveInStart(HWAVEIN device)
{
    if (!device)
        return MMSYSERR_INVALHANDLE;
    device->Start();
    return MMSYSERR_NOERROR;
}

MMRESULT WINAPI waveInReset(HWAVEIN device)
{
    return ResetWaveDevice(device);
}

MMRESULT WINAPI waveInClose(HWAVEIN device)
{
    return CloseWaveDevice(device);
}

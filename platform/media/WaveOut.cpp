#include "mmsystem.h"
#include "platform/media/SoundCard.h"
#include "winbase.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <mutex>

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// One open device. Its thread hands the blocks to the card a little ahead of time, and
// gives each back when it has been heard: some cards take an hour of sound at once.
struct WaveOutput {
    WaveOutput(const WAVEFORMATEX& format, LPWAVECALLBACK callback, DWORD_PTR user)
        : m_rate(int(format.nSamplesPerSec))
        , m_channels(format.nChannels)
        , m_bits(format.wBitsPerSample)
        , m_callback(callback)
        , m_user(user)
    {
    }

    bool Start()
    {
        m_thread = CreateThread(
            nullptr, 0,
            [](LPVOID device) -> DWORD {
                static_cast<WaveOutput*>(device)->Run();
                return 0;
            },
            this, 0, nullptr);
        return m_thread != nullptr;
    }
    bool Close()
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
    void Write(WAVEHDR* header)
    {
        {
            const std::lock_guard hold(m_lock);
            header->dwFlags = (header->dwFlags & ~WHDR_DONE) | WHDR_INQUEUE;
            m_blocks.push_back(header);
        }
        m_changed.notify_all();
    }
    void Reset()
    {
        std::unique_lock hold(m_lock);
        m_isResetting = true;
        m_changed.notify_all();
        m_changed.wait(hold, [this] { return !m_isResetting; });
    }
    DWORD BytesPlayed()
    {
        const std::lock_guard hold(m_lock);
        return DWORD(m_played * FrameBytes());
    }

private:
    void Run();
    void Feed(SoundCard& card);
    void AdvanceTime(SoundCard& card);
    void GiveBackDone(std::unique_lock<std::mutex>& hold, bool all);
    int FrameBytes() const { return m_channels * m_bits / 8; }
    int64_t Frames(const WAVEHDR* header) const { return header->dwBufferLength / DWORD(FrameBytes()); }

    const int m_rate;
    const int m_channels;
    const int m_bits;
    const LPWAVECALLBACK m_callback;
    const DWORD_PTR m_user;
    HANDLE m_thread = nullptr;

    std::mutex m_lock;
    std::condition_variable m_changed;
    std::deque<WAVEHDR*> m_blocks; // not given back
    bool m_isResetting = false;
    bool m_isClosing = false;

    // In frames since the device was opened
    int64_t m_firstBlock = 0; // where the first of the blocks begins
    int64_t m_written = 0;    // handed to the card
    int64_t m_played = 0;
    double m_fraction = 0; // of a frame, that the clock is ahead
    Clock::time_point m_lastTime;
    Clock::time_point m_lastWrite;
    bool m_isPlaying = false;
    bool m_cardKeepsTime = false;
};

// The card takes what is due within its buffer's time.
void WaveOutput::Feed(SoundCard& card)
{
    const int64_t limit = m_played + int64_t(m_rate) * SoundCard::kBufferMs / 1000;
    int64_t begin = m_firstBlock;
    for (const WAVEHDR* block : m_blocks) {
        const int64_t end = begin + Frames(block);
        while (m_written < end && m_written < limit) {
            const uint8_t* from = reinterpret_cast<const uint8_t*>(block->lpData) + (m_written - begin) * FrameBytes();
            const int taken = card.Write(from, int(std::min(end, limit) - m_written));
            if (taken == 0)
                return;
            m_written += taken;
            m_lastWrite = m_lastTime;
            m_cardKeepsTime |= card.Waiting() > 0;
        }
        begin = end;
    }
}

void WaveOutput::AdvanceTime(SoundCard& card)
{
    constexpr milliseconds kPatience { 1000 };
    const auto now = Clock::now();
    if (!m_isPlaying) {
        m_isPlaying = true;
        m_lastTime = m_lastWrite = now;
        m_fraction = 0;
    }
    const double passed = std::chrono::duration<double>(now - m_lastTime).count() * m_rate + m_fraction;
    m_lastTime = now;
    m_fraction = passed - double(int64_t(passed));
    if (m_cardKeepsTime) {
        m_played = std::max(m_played, m_written - card.Waiting());
        if (now - m_lastWrite > kPatience) {
            card.GiveUp(); // it has stopped: time goes on without it
            m_cardKeepsTime = false;
        }
    } else {
        m_played = std::min(m_played + int64_t(passed), m_written);
    }
}

void WaveOutput::GiveBackDone(std::unique_lock<std::mutex>& hold, bool all)
{
    while (!m_blocks.empty() && (all || m_firstBlock + Frames(m_blocks.front()) <= m_played)) {
        WAVEHDR* block = m_blocks.front();
        m_blocks.pop_front();
        m_firstBlock += Frames(block);
        block->dwFlags = (block->dwFlags & ~WHDR_INQUEUE) | WHDR_DONE;
        hold.unlock();
        m_callback(this, WOM_DONE, m_user, DWORD_PTR(block), 0);
        hold.lock();
    }
}

void WaveOutput::Run()
{
    constexpr milliseconds kStep { 4 };
    SoundCard card(m_rate, m_channels, m_bits);
    std::unique_lock hold(m_lock);
    while (!m_isClosing) {
        if (m_isResetting) {
            card.Drop();
            GiveBackDone(hold, true);
            m_written = m_played = m_firstBlock;
            m_isPlaying = m_isResetting = false;
            m_changed.notify_all();
        } else if (m_blocks.empty()) {
            m_isPlaying = false;
            m_changed.wait(hold);
        } else {
            AdvanceTime(card);
            Feed(card);
            GiveBackDone(hold, false);
            if (!m_blocks.empty() && !m_isResetting)
                m_changed.wait_for(hold, kStep);
        }
    }
}

// ---- The calls

MMRESULT WINAPI waveOutGetDevCapsW(UINT_PTR device, LPWAVEOUTCAPSW capabilities, UINT size)
{
    if (!capabilities || size < sizeof *capabilities)
        return MMSYSERR_INVALPARAM;
    constexpr DWORD kAllFormats = 0xfffff;
    *capabilities = {};
    capabilities->dwFormats = kAllFormats;
    capabilities->wChannels = 2;
    static constexpr WCHAR kName[] = u"Default";
    memcpy(capabilities->szPname, kName, sizeof kName);
    return MMSYSERR_NOERROR;
}

MMRESULT WINAPI waveOutOpen(
    LPHWAVEOUT device, UINT id, LPCWAVEFORMATEX format, DWORD_PTR callback, DWORD_PTR user, DWORD flags)
{
    if (!device || !format || !callback || flags != CALLBACK_FUNCTION)
        return MMSYSERR_INVALPARAM;
    if (id != WAVE_MAPPER)
        return MMSYSERR_BADDEVICEID;
    const bool isKnown = format->wFormatTag == WAVE_FORMAT_PCM && (format->nChannels == 1 || format->nChannels == 2)
        && (format->wBitsPerSample == 8 || format->wBitsPerSample == 16) && format->nSamplesPerSec >= 1000
        && format->nSamplesPerSec <= 192000;
    if (!isKnown)
        return WAVERR_BADFORMAT;
    WaveOutput* output = new WaveOutput(*format, reinterpret_cast<LPWAVECALLBACK>(callback), user);
    if (!output->Start()) {
        delete output;
        return MMSYSERR_NOMEM;
    }
    *device = output;
    return MMSYSERR_NOERROR;
}

MMRESULT WINAPI waveOutPrepareHeader(HWAVEOUT device, LPWAVEHDR header, UINT)
{
    if (!device)
        return MMSYSERR_INVALHANDLE;
    if (!header || !header->lpData)
        return MMSYSERR_INVALPARAM;
    header->dwFlags |= WHDR_PREPARED;
    return MMSYSERR_NOERROR;
}

MMRESULT WINAPI waveOutUnprepareHeader(HWAVEOUT device, LPWAVEHDR header, UINT)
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

MMRESULT WINAPI waveOutWrite(HWAVEOUT device, LPWAVEHDR header, UINT)
{
    if (!device)
        return MMSYSERR_INVALHANDLE;
    if (!header || !(header->dwFlags & WHDR_PREPARED))
        return WAVERR_UNPREPARED;
    if (header->dwFlags & WHDR_INQUEUE)
        return WAVERR_STILLPLAYING;
    device->Write(header);
    return MMSYSERR_NOERROR;
}

MMRESULT WINAPI waveOutReset(HWAVEOUT device)
{
    if (!device)
        return MMSYSERR_INVALHANDLE;
    device->Reset();
    return MMSYSERR_NOERROR;
}

MMRESULT WINAPI waveOutClose(HWAVEOUT device)
{
    if (!device)
        return MMSYSERR_INVALHANDLE;
    if (!device->Close())
        return WAVERR_STILLPLAYING;
    delete device;
    return MMSYSERR_NOERROR;
}

MMRESULT WINAPI waveOutGetPosition(HWAVEOUT device, LPMMTIME time, UINT)
{
    if (!device)
        return MMSYSERR_INVALHANDLE;
    if (!time)
        return MMSYSERR_INVALPARAM;
    time->wType = TIME_BYTES;
    time->u.cb = device->BytesPlayed();
    return MMSYSERR_NOERROR;
}

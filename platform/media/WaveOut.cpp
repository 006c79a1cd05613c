#include "platform/media/SoundCard.h"
#include "platform/media/WaveDevice.h"

#include <algorithm>
#include <chrono>

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// One open device. Its thread hands the blocks to the card a little ahead of time, and
// gives each back when it has been heard: some cards take an hour of sound at once.
struct WaveOutput final : WaveDevice {
    WaveOutput(const WAVEFORMATEX& format, LPWAVECALLBACK callback, DWORD_PTR user)
        : WaveDevice(format)
        , m_callback(callback)
        , m_user(user)
    {
    }

    void Write(WAVEHDR* header)
    {
        {
            const std::lock_guard hold(m_lock);
            Queue(header);
        }
        m_changed.notify_all();
    }
    DWORD BytesPlayed()
    {
        const std::lock_guard hold(m_lock);
        return DWORD(m_played * m_frameBytes);
    }

private:
    void Run() override;
    void Return(WAVEHDR* block) const override
    {
        m_callback(const_cast<WaveOutput*>(this), WOM_DONE, m_user, DWORD_PTR(block), 0);
    }
    void Feed(SoundCard& card);
    void AdvanceTime(SoundCard& card);
    void GiveBackDone(std::unique_lock<std::mutex>& hold, bool all);
    int64_t Frames(const WAVEHDR* header) const { return header->dwBufferLength / DWORD(m_frameBytes); }

    const LPWAVECALLBACK m_callback;
    const DWORD_PTR m_user;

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
            const uint8_t* from = reinterpret_cast<const uint8_t*>(block->lpData) + (m_written - begin) * m_frameBytes;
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
    if (now - m_lastTime > kPatience / 2)
        m_lastWrite = now; // this thread was held up, not the card
    const double passed = std::chrono::duration<double>(now - m_lastTime).count() * m_rate + m_fraction;
    m_lastTime = now;
    m_fraction = passed - double(int64_t(passed));
    if (now - m_lastWrite > kPatience) {
        card.GiveUp(); // it has stopped: time goes on without it
        m_lastWrite = now;
    }
    m_cardKeepsTime = m_cardKeepsTime && card.IsPlaying();
    m_played = m_cardKeepsTime ? std::max(m_played, m_written - card.Waiting())
                               : std::min(m_played + int64_t(passed), m_written);
}

void WaveOutput::GiveBackDone(std::unique_lock<std::mutex>& hold, bool all)
{
    while (!m_blocks.empty() && (all || m_firstBlock + Frames(m_blocks.front()) <= m_played)) {
        m_firstBlock += Frames(m_blocks.front());
        GiveBack(hold);
    }
}

void WaveOutput::Run()
{
    constexpr milliseconds kStep { 10 }; // much less than waits in the card
    constexpr milliseconds kRetry { 1000 };
    SoundCard card(m_rate, m_channels, m_frameBytes * 8 / m_channels);
    Clock::time_point nextTry = Clock::now() + kRetry;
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
        } else if (!card.IsPlaying() && Clock::now() >= nextTry) {
            hold.unlock();
            card.OpenAgain();
            nextTry = Clock::now() + kRetry;
            hold.lock();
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

MMRESULT WINAPI waveOutOpen(
    LPHWAVEOUT device, UINT id, LPCWAVEFORMATEX format, DWORD_PTR callback, DWORD_PTR user, DWORD flags)
{
    if (!device || !format || !callback || flags != CALLBACK_FUNCTION)
        return MMSYSERR_INVALPARAM;
    if (id != WAVE_MAPPER)
        return MMSYSERR_BADDEVICEID;
    if (!IsWaveFormat(*format))
        return WAVERR_BADFORMAT;
    WaveOutput* output = new WaveOutput(*format, reinterpret_cast<LPWAVECALLBACK>(callback), user);
    if (!output->StartThread()) {
        delete output;
        return MMSYSERR_NOMEM;
    }
    *device = output;
    return MMSYSERR_NOERROR;
}

MMRESULT WINAPI waveOutPrepareHeader(HWAVEOUT device, LPWAVEHDR header, UINT)
{
    return PrepareWaveHeader(device, header);
}

MMRESULT WINAPI waveOutUnprepareHeader(HWAVEOUT device, LPWAVEHDR header, UINT)
{
    return UnprepareWaveHeader(device, header);
}

MMRESULT WINAPI waveOutWrite(HWAVEOUT device, LPWAVEHDR header, UINT)
{
    const MMRESULT error = CheckWaveHeader(device, header);
    if (!error)
        device->Write(header);
    return error;
}

MMRESULT WINAPI waveOutReset(HWAVEOUT device)
{
    return ResetWaveDevice(device);
}

MMRESULT WINAPI waveOutClose(HWAVEOUT device)
{
    return CloseWaveDevice(device);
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

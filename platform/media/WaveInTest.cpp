#include "mmsystem.h"
#include "platform/media/RecordingFault.h"
#include "tools/testkit/SoundHome.h"
#include "winbase.h"

#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <string>

namespace {

constexpr WAVEFORMATEX kMono { WAVE_FORMAT_PCM, 1, 16000, 32000, 2, 16, 0 };

std::vector<int16_t> Ramp(int count)
{
    std::vector<int16_t> samples;
    for (int i = 0; i < count; i++)
        samples.push_back(int16_t(i));
    return samples;
}

struct Recorder {
    static void CALLBACK OnData(HWAVEIN, UINT message, DWORD_PTR user, DWORD_PTR, DWORD_PTR)
    {
        if (message != WIM_DATA)
            return;
        auto* const recorder = reinterpret_cast<Recorder*>(user);
        Sleep(recorder->pauseMs.exchange(0));
        recorder->done++;
    }
    void Add(int index)
    {
        headers[index].lpData = reinterpret_cast<char*>(blocks[index]);
        headers[index].dwBufferLength = sizeof blocks[index];
        EXPECT_EQ(waveInPrepareHeader(device, &headers[index], sizeof(WAVEHDR)), MMSYSERR_NOERROR);
        EXPECT_EQ(waveInAddBuffer(device, &headers[index], sizeof(WAVEHDR)), MMSYSERR_NOERROR);
    }
    // False when that takes more than twenty seconds.
    bool WaitFor(int blocksDone) const
    {
        for (int i = 0; i < 20000 && done < blocksDone; i++)
            Sleep(1);
        return done >= blocksDone;
    }
    HWAVEIN device = nullptr;
    std::atomic<int> done = 0;
    std::atomic<int> pauseMs = 0; // that the next block takes
    int16_t blocks[4][320];
    WAVEHDR headers[4] = {};
};

TEST(WaveIn, RecordsBlocksInTimeAndWhole)
{
    const SoundHome home(Ramp(16000));
    ASSERT_GE(waveInGetNumDevs(), 1u);
    WAVEINCAPSW capabilities;
    ASSERT_EQ(waveInGetDevCapsW(0, &capabilities, sizeof capabilities), MMSYSERR_NOERROR);
    EXPECT_EQ(std::u16string(capabilities.szPname), u"Default");
    EXPECT_EQ(waveInGetDevCapsW(99, &capabilities, sizeof capabilities), MMSYSERR_BADDEVICEID);

    Recorder recorder;
    ASSERT_EQ(
        waveInOpen(&recorder.device, 0, &kMono, DWORD_PTR(Recorder::OnData), DWORD_PTR(&recorder), CALLBACK_FUNCTION),
        MMSYSERR_NOERROR);
    for (int i = 0; i < 4; i++)
        recorder.Add(i);
    EXPECT_EQ(waveInClose(recorder.device), WAVERR_STILLPLAYING);
    const auto start = std::chrono::steady_clock::now();
    waveInStart(recorder.device);
    EXPECT_TRUE(recorder.WaitFor(3));
    const double passed = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    EXPECT_GE(passed, 0.059); // the device would give all at once
    EXPECT_EQ(waveInReset(recorder.device), MMSYSERR_NOERROR);
    EXPECT_EQ(recorder.done, 4);
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(recorder.headers[i].dwBytesRecorded, sizeof recorder.blocks[i]);
        EXPECT_EQ(recorder.blocks[i][0], 320 * i);
        EXPECT_EQ(recorder.blocks[i][319], 320 * i + 319);
    }
    EXPECT_EQ(waveInClose(recorder.device), MMSYSERR_NOERROR);
}

TEST(WaveIn, LosesWhatNobodyTookInTime)
{
    constexpr int kPauseMs = 700;
    std::vector<int16_t> milliseconds(16 * 30000);
    for (size_t i = 0; i < milliseconds.size(); i++)
        milliseconds[i] = int16_t(i / 16);
    const SoundHome home(milliseconds);
    Recorder recorder;
    recorder.pauseMs = kPauseMs;
    ASSERT_EQ(
        waveInOpen(&recorder.device, 0, &kMono, DWORD_PTR(Recorder::OnData), DWORD_PTR(&recorder), CALLBACK_FUNCTION),
        MMSYSERR_NOERROR);
    for (int i = 0; i < 4; i++)
        recorder.Add(i);
    waveInStart(recorder.device);
    EXPECT_TRUE(recorder.WaitFor(4));
    Sleep(50);
    recorder.Add(0);
    EXPECT_TRUE(recorder.WaitFor(5));
    EXPECT_GE(recorder.blocks[0][0], kPauseMs);
    waveInReset(recorder.device);
    waveInClose(recorder.device);
}

// As when the sound server starts anew.
TEST(WaveIn, HearsAgainWhenItsDeviceComesBack)
{
    const SoundHome home(Ramp(16000));
    for (const int fault : { -ENODEV, -EAGAIN }) { // it is gone, or gives nothing
        SCOPED_TRACE(fault);
        Recorder recorder;
        ASSERT_EQ(waveInOpen(&recorder.device, 0, &kMono, DWORD_PTR(Recorder::OnData), DWORD_PTR(&recorder),
                      CALLBACK_FUNCTION),
            MMSYSERR_NOERROR);
        for (int i = 0; i < 4; i++)
            recorder.Add(i);
        waveInStart(recorder.device);
        EXPECT_TRUE(recorder.WaitFor(2));
        recordingFault = fault;
        Sleep(1200);
        recordingFault = 0;
        EXPECT_TRUE(recorder.WaitFor(4));
        recorder.Add(0);
        recorder.Add(1);
        EXPECT_TRUE(recorder.WaitFor(6));
        EXPECT_EQ(recorder.headers[1].dwBytesRecorded, sizeof recorder.blocks[1]);
        waveInReset(recorder.device);
        EXPECT_EQ(waveInClose(recorder.device), MMSYSERR_NOERROR);
    }
}

TEST(WaveIn, MachinesWithoutMicrophonesHaveNone)
{
    const SoundHome home({});
    std::ofstream(std::string(getenv("HOME")) + "/.asoundrc") << "pcm.!default { type hw card 31 }\n";
    EXPECT_EQ(waveInGetNumDevs(), 0u);
}

} // namespace

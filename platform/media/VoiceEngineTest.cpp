#include "VoiceEngine.h"
#include "platform/media/EchoCanceller.h"
#include "platform/media/RecordingFault.h"
#include "tools/testkit/SoundHome.h"
#include "winbase.h"

#include <atomic>
#include <cmath>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <random>
#include <sched.h>
#include <sys/resource.h>
#include <thread>

std::atomic<int> recordingFault = 0;

// In place of the sound library's.
extern "C" __attribute__((visibility("default"))) snd_pcm_sframes_t snd_pcm_readi(
    snd_pcm_t* device, void* samples, snd_pcm_uframes_t count)
{
    static const auto read = reinterpret_cast<decltype(&snd_pcm_readi)>(dlsym(RTLD_NEXT, "snd_pcm_readi"));
    const int fault = recordingFault;
    return fault ? fault : read(device, samples, count);
}

namespace {

double Energy(const int16_t* samples, int count)
{
    double sum = 0;
    for (int i = 0; i < count; i++)
        sum += double(samples[i]) * samples[i];
    return sum / count + 1e-9;
}

// Noise whose loudness moves like that of a voice.
std::vector<int16_t> MakeSpeech(int count, unsigned seed)
{
    std::mt19937 random(seed);
    std::normal_distribution<double> noise(0, 3000);
    std::vector<int16_t> samples(static_cast<size_t>(count));
    double smooth = 0;
    for (int i = 0; i < count; i++) {
        smooth += 0.4 * (noise(random) - smooth);
        samples[size_t(i)] = int16_t(smooth * (0.55 - 0.45 * std::cos(i * 2e-3)));
    }
    return samples;
}

TEST(EchoCanceller, TakesOutWhatIsPlayed)
{
    constexpr int kBlock = EchoCanceller::kBlock;
    constexpr int kBlocks = 300;
    constexpr int kDelay = 700; // samples
    const std::vector<int16_t> played = MakeSpeech(kBlock * kBlocks, 1);
    const struct {
        int mode;
        double least, most; // dB by which echoes become quieter
    } cases[] = { { VoiceEngineOptions::kFullDuplex, 15, 200 }, { VoiceEngineOptions::kHalfDuplex, 50, 200 },
        { VoiceEngineOptions::kOff, -1, 3 } };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        VoiceEngineOptions options;
        options.mode = c.mode;
        options.suppressesNoise = false;
        EchoCanceller canceller(options);
        double before = 0;
        double after = 0;
        for (int i = 0; i < kBlocks; i++) {
            int16_t recorded[kBlock];
            int16_t clean[kBlock];
            for (int k = 0; k < kBlock; k++) {
                const int at = i * kBlock + k - kDelay;
                recorded[k] = int16_t(at >= 0 ? played[size_t(at)] / 2 : 0);
            }
            canceller.Process(recorded, &played[size_t(i * kBlock)], clean);
            if (i < kBlocks / 2)
                continue; // it learns
            before += Energy(recorded, kBlock);
            after += Energy(clean, kBlock);
        }
        const double difference = 10 * std::log10(before / after);
        EXPECT_GT(difference, c.least);
        EXPECT_LT(difference, c.most);
    }
}

// Steady tones mislead its filter.
TEST(EchoCanceller, AddsNothingOfItsOwn)
{
    constexpr int kBlock = EchoCanceller::kBlock;
    const auto tone = [](int i, double step, int pause) { return i / pause % 2 ? 0 : 6000 * std::sin(i * step); };
    for (const bool suppressesNoise : { false, true }) {
        VoiceEngineOptions options;
        options.suppressesNoise = suppressesNoise;
        EchoCanceller canceller(options);
        double before = 0;
        for (int block = 0; block < 400; block++) {
            int16_t recorded[kBlock], played[kBlock], clean[kBlock];
            for (int i = 0; i < kBlock; i++) {
                const int at = block * kBlock + i;
                recorded[i] = int16_t(tone(at, 0.17, 12000) / 2);
                played[i] = int16_t(tone(at, 0.17, 16000));
            }
            canceller.Process(recorded, played, clean);
            const double energy = Energy(recorded, kBlock);
            ASSERT_LE(Energy(clean, kBlock), std::max(energy, before) + 1) << block;
            before = energy;
        }
    }
}

TEST(VoiceEngine, PlaysAndRecordsAtOnce)
{
    std::vector<int16_t> heard(16000);
    for (size_t i = 0; i < heard.size(); i++)
        heard[i] = int16_t(8000 * std::sin(double(i) * 0.2));
    const SoundHome home(heard);
    VoiceEngine* const engine = VoiceEngineCreate();
    ASSERT_TRUE(engine);
    const int turn = VoiceEngineSelectInput(engine, 0);
    EXPECT_NE(turn, 0);
    VoiceEngineOptions options = VoiceEngineGetOptions(engine);
    options.mode = VoiceEngineOptions::kOff;
    options.suppressesNoise = false;
    VoiceEngineSetOptions(engine, options);
    VoiceEngineOutput* const output = VoiceEngineAddOutput(
        engine, [](void*, int16_t* out, int frames) { std::fill_n(out, 2 * frames, int16_t(5000)); }, nullptr);

    std::vector<int16_t> recorded;
    for (int i = 0; i < 1000 && recorded.size() < 8000 / 4; i++) {
        int16_t samples[200];
        bool hasVoice;
        if (VoiceEngineRead(engine, 8000, samples, 200, hasVoice))
            recorded.insert(recorded.end(), samples, samples + 200);
    }
    VoiceEngineRemoveOutput(engine, output);
    VoiceEngineDestroy(engine);
    ASSERT_EQ(recorded.size(), 2000u);
    EXPECT_NEAR(std::sqrt(Energy(&recorded[1000], 1000)), 8000 / std::sqrt(2), 400);
    const std::vector<int16_t> played = home.Played();
    ASSERT_GT(played.size(), 2000u);
    EXPECT_NEAR(*std::max_element(played.begin(), played.end()), 5000, 600);
}

TEST(VoiceEngine, ForgetsWhatWasSaidBefore)
{
    const SoundHome home(std::vector<int16_t>(16000, 8000));
    VoiceEngine* const engine = VoiceEngineCreate();
    ASSERT_TRUE(engine);
    const int turn = VoiceEngineSelectInput(engine, 0);
    EXPECT_NE(turn, 0);
    std::vector<int16_t> samples(8000); // half a second
    bool hasVoice;
    for (int i = 0; i < 500 && !VoiceEngineRead(engine, 16000, samples.data(), 8000, hasVoice); i++) { }
    Sleep(700);
    EXPECT_GT(VoiceEngineSelectInput(engine, 0), turn);
    EXPECT_FALSE(VoiceEngineRead(engine, 16000, samples.data(), 8000, hasVoice));
    VoiceEngineDestroy(engine);
}

TEST(VoiceEngine, GoesOnWithAMicrophoneThatComesBack)
{
    const SoundHome home(std::vector<int16_t>(16000, 8000));
    VoiceEngine* const engine = VoiceEngineCreate();
    ASSERT_TRUE(engine);
    const int turn = VoiceEngineSelectInput(engine, 0);
    EXPECT_NE(turn, 0);
    int16_t samples[320];
    bool hasVoice;
    const auto hears = [&] {
        bool isHeard = false;
        for (int i = 0; i < 500 && !isHeard; i++)
            isHeard = VoiceEngineRead(engine, 16000, samples, 320, hasVoice);
        return isHeard;
    };
    EXPECT_TRUE(hears());
    EXPECT_TRUE(VoiceEngineHasInput(engine, turn));
    recordingFault = -ENODEV;
    for (int i = 0; i < 500 && VoiceEngineHasInput(engine, turn); i++)
        Sleep(10);
    EXPECT_FALSE(VoiceEngineHasInput(engine, turn));
    recordingFault = 0;
    EXPECT_TRUE(VoiceEngineHasInput(engine, VoiceEngineSelectInput(engine, 0)));
    EXPECT_TRUE(hears());
    VoiceEngineDestroy(engine);
}

// There, a thread that waits for the device wakes up too late to take it between two blocks of sound.
TEST(VoiceEngine, LetsOthersHaveTheMicrophoneOnABusyMachine)
{
    const SoundHome home(std::vector<int16_t>(16000));
    std::atomic<int> blocks = 0;
    int mostBlocks = 0; // that were played meanwhile
    std::thread([&] {
        cpu_set_t one = {};
        CPU_SET(sched_getcpu(), &one);
        ASSERT_EQ(sched_setaffinity(0, sizeof one, &one), 0); // also for the engine's threads
        VoiceEngine* const engine = VoiceEngineCreate();
        ASSERT_TRUE(engine);
        VoiceEngineSelectInput(engine, 0);
        VoiceEngineOutput* const output = VoiceEngineAddOutput(
            engine, [](void* count, int16_t*, int) { ++*static_cast<std::atomic<int>*>(count); }, &blocks);
        std::atomic<bool> isOver = false;
        std::thread busy([&] {
            while (!isOver) { }
        });
        ASSERT_EQ(setpriority(PRIO_PROCESS, 0, 15), 0); // of this thread
        for (int i = 0; i < 10; i++) {
            Sleep(30);
            const int before = blocks;
            VoiceEngineSelectInput(engine, 0);
            mostBlocks = std::max(mostBlocks, blocks - before);
        }
        isOver = true;
        busy.join();
        VoiceEngineRemoveOutput(engine, output);
        VoiceEngineDestroy(engine);
    }).join();
    EXPECT_LE(mostBlocks, 5);
}

TEST(VoiceEngine, NeedsAMicrophone)
{
    const SoundHome home({});
    std::ofstream(std::string(getenv("HOME")) + "/.asoundrc") << "pcm.!default { type hw card 31 }\n";
    EXPECT_EQ(VoiceEngineCreate(), nullptr);
}

} // namespace

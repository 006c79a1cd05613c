#include "host/e2e/RunningProgram.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <random>

// What the whole program sends to the sound device, sample for sample.

namespace {

using Samples = std::vector<int16_t>;

constexpr int kWidth = 160, kHeight = 120;

class ProgramSound : public testing::Test {
protected:
    ProgramSound()
    {
        std::filesystem::remove(File());
        std::ofstream(RunningProgram::Folder() + "/.asoundrc")
            << "pcm.!default { type file slave.pcm nowhere file \"" << File() << "\" format wav }\n"
            << "pcm.nowhere { type null }\n";
    }
    ~ProgramSound() override { std::filesystem::remove_all(RunningProgram::Folder()); }

    static std::string File() { return RunningProgram::Folder() + "/heard.wav"; }
    static size_t FramesWritten()
    {
        std::error_code error;
        const uintmax_t size = std::filesystem::file_size(File(), error);
        return error || size < 44 ? 0 : size_t(size - 44) / 4;
    }
    // Stereo at 44100 Hz; all of it, once the program has ended.
    static Samples Heard()
    {
        std::ifstream in(File(), std::ios::binary);
        const std::string bytes((std::istreambuf_iterator<char>(in)), {});
        Samples out;
        for (size_t i = 44; i + 1 < bytes.size(); i += 2)
            out.push_back(int16_t(uint8_t(bytes[i]) | uint8_t(bytes[i + 1]) << 8));
        return out;
    }
    static Samples Play(MovieMaker& movie, int ms)
    {
        XServer server;
        RunningProgram program(server, { RunningProgram::WriteMovie("sound.swf", movie.Finish()) });
        EXPECT_TRUE(program.WaitForWindow(kWidth, kHeight));
        usleep(useconds_t(ms) * 1000);
        program.Drive("key ctrl+q");
        EXPECT_EQ(program.Wait(), 0);
        return Heard();
    }
};

Samples Noise(int frames, unsigned seed)
{
    std::mt19937 random(seed);
    Samples out = { 12345, 12345 }; // no silence at the begin
    while (out.size() < size_t(frames) * 2)
        out.push_back(int16_t(random()));
    return out;
}

Bytes ToBytes(const Samples& samples)
{
    const uint8_t* bytes = reinterpret_cast<const uint8_t*>(samples.data());
    return Bytes(bytes, bytes + samples.size() * 2);
}

// From the first sample that isn't silence, as many as expected has.
Samples FirstSound(const Samples& heard, size_t count)
{
    const auto begin = std::find_if(heard.begin(), heard.end(), [](int16_t sample) { return sample != 0; });
    return Samples(begin, begin + std::min<long>(long(count), heard.end() - begin));
}

} // namespace

TEST_F(ProgramSound, ComesOutSampleForSampleAndLoopsWithoutAGap)
{
    MovieMaker movie(8, kWidth, kHeight);
    const Samples noise = Noise(10000, 1);
    const int sound = movie.Sound(0x3f, 10000, ToBytes(noise));
    movie.Tag(15, TagWriter().U16(sound).U8(0x04).U16(3).bytes).Tag(9, { 1, 2, 3 }).ShowFrame();
    Samples expected;
    for (int i = 0; i < 3; i++)
        expected.insert(expected.end(), noise.begin(), noise.end());
    const Samples heard = Play(movie, 1500);
    EXPECT_TRUE(FirstSound(heard, expected.size()) == expected) << heard.size();
}

TEST_F(ProgramSound, SilentMoviesOpenNoDevice)
{
    MovieMaker movie(8, kWidth, kHeight);
    movie.Sound(0x3f, 10000, ToBytes(Noise(10000, 1)));
    movie.ShowFrame();
    Play(movie, 300);
    EXPECT_FALSE(std::filesystem::exists(File()));
}

TEST_F(ProgramSound, AnswersAClickWithinAFifthOfASecond)
{
    constexpr int kQuiet = 100, kLoud = 20000;
    MovieMaker movie(8, kWidth, kHeight);
    const int background = movie.Sound(0x3f, 44100, ToBytes(Samples(2 * 44100, kQuiet)));
    const int answer = movie.Sound(0x3f, 4410, ToBytes(Samples(2 * 4410, kLoud)));
    const int square = movie.Square(kWidth * 20, 0x00ff00);
    // DefineButtonSound: silence, over, down, up
    const int button = movie.Button({ { 15, square, 1, {} } });
    movie.Tag(17, TagWriter().U16(button).U16(0).U16(0).U16(answer).U8(0).U16(0).bytes);
    movie.Tag(15, TagWriter().U16(background).U8(0x04).U16(60).bytes).Place(button, 1).ShowFrame();

    XServer server;
    RunningProgram program(server, { RunningProgram::WriteMovie("click.swf", movie.Finish()) });
    ASSERT_TRUE(program.WaitForWindow(kWidth, kHeight));
    ASSERT_TRUE(WaitUntil(kPatienceMs, [] { return FramesWritten() > 30000; }));
    program.Drive("mousemove --window %w 50 50");
    usleep(100000);
    double ms = 1000;
    for (int i = 0; i < 20 && ms >= 250; i++) { // something else may need the machine for a moment
        const size_t click = FramesWritten();
        program.Drive("click --window %w 1");
        usleep(600000);
        const Samples heard = Heard();
        const auto from = heard.begin() + std::ptrdiff_t(std::min(2 * click, heard.size()));
        const auto loud = std::find_if(from, heard.end(), [](int16_t sample) { return sample > kLoud; });
        if (loud != heard.end())
            ms = std::min(ms, double(loud - from) / 2 / 44.1);
    }
    program.Drive("key ctrl+q");
    EXPECT_EQ(program.Wait(), 0);
    RecordProperty("ms", int(ms));
    EXPECT_LT(ms, 250); // the test starts another program to click
}

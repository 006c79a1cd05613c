#include "codecs/mp3/Mp3FrameFinder.h"

#include "codecs/mp3/Mp3TestStream.h"
#include "codecs/mp3/Mp3TestSurroundings.h"

#include <gtest/gtest.h>
#include <random>

namespace {

using Frames = std::vector<std::vector<uint8_t>>;

Frames FindAll(const std::vector<uint8_t>& file)
{
    Frames frames;
    Mp3FrameFinder finder;
    const int64_t size = int64_t(file.size());
    for (int64_t at = 0; at < size;) {
        const Mp3FrameFinder::Part part = finder.Next(&file[size_t(at)], size - at, true);
        if (part.length == 0 || at + part.length > size)
            break;
        if (part.isFrame)
            frames.emplace_back(&file[size_t(at)], &file[size_t(at)] + part.length);
        at += part.length;
    }
    return frames;
}

// As a file loads: what can't be told yet is asked again with more.
Frames FindInPieces(const std::vector<uint8_t>& file, std::mt19937& random)
{
    Frames frames;
    Mp3FrameFinder finder;
    const int64_t size = int64_t(file.size());
    int64_t at = 0;
    for (int64_t there = 0; there < size;) {
        there = std::min<int64_t>(there + 1 + random() % 700, size);
        while (at < there) {
            const Mp3FrameFinder::Part part = finder.Next(&file[size_t(at)], there - at, there == size);
            if (part.length == 0 || (part.isFrame && at + part.length > there))
                break;
            if (part.isFrame)
                frames.emplace_back(&file[size_t(at)], &file[size_t(at)] + part.length);
            at += part.length;
        }
    }
    return frames;
}

TEST(Mp3FrameFinder, FindsTheSameFramesAmongAllThatFilesHold)
{
    const std::vector<int16_t> silence(44100);
    const std::vector<uint8_t> song = MakeMp3Stream({ .rate = 44100, .channels = 1, .kbits = 64 }, silence, silence);
    const Frames frames = FindAll(song);
    ASSERT_GT(frames.size(), 38u);
    std::mt19937 random(1);
    for (const auto& c : Mp3Surroundings()) {
        SCOPED_TRACE(c.name);
        const std::vector<uint8_t> file = c.Around(song, frames[0].size() + frames[1].size());
        EXPECT_EQ(FindAll(file), frames);
        for (int i = 0; i < 20; i++)
            ASSERT_EQ(FindInPieces(file, random), frames);
    }
    const std::vector<uint8_t> cut(song.begin(), song.end() - 10);
    EXPECT_EQ(FindAll(cut), Frames(frames.begin(), frames.end() - 1));
}

} // namespace

// Good files with some wrong bytes, for everything that reads media.

#include "media/TestMedia.h"
#include "media/file/Mp4Samples.h"
#include "tools/testkit/Fuzz.h"
#include "tools/testkit/TestPlayer.h"

#include <cstring>
#include <gtest/gtest.h>
#include <random>

static void Damage(const char* target, const Bytes& good, int times)
{
    const FuzzTarget* found = FuzzTarget::first;
    while (found && strcmp(found->name, target) != 0)
        found = found->next;
    ASSERT_TRUE(found);
    std::mt19937 random(1);
    for (int i = 0; i < times; i++) {
        Bytes bytes = good;
        for (int left = 1 + int(random() % 4); left > 0; left--) {
            // Lengths and counts are where it hurts; most of them lie in front.
            const size_t at = random() % (random() % 2 ? bytes.size() : std::min<size_t>(bytes.size(), 1500));
            bytes[at] = random() % 3 ? uint8_t(random()) : 0xff;
        }
        if (random() % 8 == 0)
            bytes.resize(random() % bytes.size());
        found->body(bytes.data(), bytes.size());
    }
}

TEST(DamagedFiles, NothingBreaks)
{
    TestPlayer player; // brings the heaps
    TestPictures pictures;
    FlvMaker flv;
    TestTrack film;
    Bytes messages = { 5 }; // H.264
    const auto add = [&](const Bytes& payload) {
        Append(messages, BigEndian(payload.size(), 2));
        Append(messages, payload);
    };
    for (int i = 0; i < 6; i++) {
        const Bytes picture = pictures.Encode(40 + 30 * i, i % 3 == 0);
        if (i == 0) {
            flv.PictureConfig(0, pictures.Config());
            Bytes config = { 0x17, 0, 0, 0, 0 };
            Append(config, pictures.Config());
            add(config);
        }
        flv.Picture(uint32_t(i * 300), picture, i % 3 == 0).Tag(8, uint32_t(i * 300), PlainSound(10, 1));
        film.samples.push_back(picture);
        film.offsets.push_back(i);
        Bytes payload = { uint8_t(i % 3 ? 0x27 : 0x17), 1, 0, 0, 0 };
        Append(payload, picture);
        add(payload);
    }
    film.keys = { 1, 4 };
    film.description = PictureEntry("avc1", 64, 48, Box("avcC", { pictures.Config() }));
    TestTrack text;
    text.samples = { { 0, 2, 'h', 'i', 0, 0, 0, 22, 's', 't', 'y', 'l', 0, 1, 0, 0, 0, 1, 0, 1, 2, 3, 4, 5, 6, 7 } };
    text.description = Box("tx3g", { Zeros(60) });
    Damage("Flv", flv.bytes, 500);
    Damage("Mp4", MakeMp4({ film, text }), 1500);
    Damage("VideoDecoder", messages, 200);
}

// Many chunks of a small file that lie in the same place.
TEST(DamagedFiles, FewBytesHoldFewSamples)
{
    Mp4Track track;
    track.isPlayable = true;
    track.tablesSeen = 6;
    track.sampleSize = 1;
    track.sampleCount = 10000000;
    track.times = { { track.sampleCount, 1 } };
    track.runs = { { 0, 10000, 1 } };
    track.chunks.resize(1000);
    track.entries.resize(1);
    track.entries[0].format = FourCC(".mp3");
    Mp4Movie movie;
    movie.tracks.push_back(track);
    movie.end = 9000;
    for (const auto& [length, most] : { std::pair<int64_t, size_t>(20000, 20000), { 1LL << 40, 2 << 20 } }) {
        EXPECT_EQ(ListSamples(movie, length).size(), most) << "it plays as far as it goes";
    }
    // What nobody plays takes its time, too.
    movie.tracks[0].entries.resize(2);
    movie.tracks[0].runs = { { 0, 10000, 2 }, { 300, 10000, 1 } };
    EXPECT_TRUE(ListSamples(movie, 20000).empty());
}

#include "media/file/Mp4Samples.h"

#include "media/TestMedia.h"
#include "media/file/Mp4ScriptData.h"
#include "tools/testkit/TestPlayer.h"

#include <gtest/gtest.h>

static std::vector<Mp4SampleRecord> SamplesOf(const Bytes& file)
{
    MemoryStore store;
    EXPECT_TRUE(store.Append(file.data(), uint32_t(file.size())));
    store.SetComplete();
    Mp4Movie movie;
    int64_t searched = 0;
    EXPECT_EQ(movie.Parse(store, searched), Mp4Movie::Result::done);
    return ListSamples(movie, int64_t(file.size()));
}

// Edits decide which parts of a track are shown, and when. Pictures that others build on are decoded though
// nobody sees them.
TEST(Mp4Samples, AreShownWhenTheEditsSaySo)
{
    TestPlayer player; // brings the heaps
    struct Edit {
        int duration, mediaTime; // ms
    };
    const struct {
        const char* what;
        std::vector<Edit> edits;
        const char* pictures;
        const char* texts;
    } cases[] = {
        { "no edits", {}, "0 100 200 300 400 500 ", "0 100 200 300 400 500 " },
        { "late", { { 250, -1 }, { 600, 0 } }, "250 350 450 550 650 750 ", "250 350 450 550 650 750 " },
        { "from the middle on", { { 400, 200 } }, "0 0 0 100 200 300 ", "0 100 200 300 " },
        { "up to the middle", { { 300, 0 } }, "0 100 200 ", "0 100 200 " },
        { "with a pause", { { 200, 0 }, { 1000, -1 }, { 400, 200 } }, "0 100 1200 1300 1400 1500 ",
            "0 100 1200 1300 1400 1500 " },
        { "without the middle", { { 200, 0 }, { 200, 400 } }, "0 100 200 200 200 300 ", "0 100 200 300 " },
        { "backwards", { { 200, 400 }, { 200, 0 } }, "0 100 200 300 400 500 ", "0 100 200 300 400 500 " },
        { "nothing but a pause", { { 200, -1 } }, "0 100 200 300 400 500 ", "0 100 200 300 400 500 " },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        TestTrack film, text;
        film.description = PictureEntry("VP6F", 64, 48, {});
        text.description = Box("text", { Zeros(8) });
        film.samples = text.samples = std::vector<Bytes>(6, Zeros(4));
        Bytes list;
        for (const Edit& edit : c.edits) {
            Append(list, BigEndian(uint32_t(edit.duration), 4));
            Append(list, BigEndian(uint32_t(edit.mediaTime), 4));
            Append(list, BigEndian(0x10000, 4));
        }
        if (!c.edits.empty())
            film.edits = text.edits = Box("edts", { Box("elst", { Zeros(4), BigEndian(c.edits.size(), 4), list }) });
        std::string pictures, texts;
        for (const Mp4SampleRecord& record : SamplesOf(MakeMp4({ film, text })))
            (record.track ? texts : pictures) += std::to_string(record.time + record.composition) + ' ';
        EXPECT_EQ(pictures, c.pictures);
        EXPECT_EQ(texts, c.texts);
    }
}

TEST(Mp4Samples, MayBeSeenSoonerThanTheyAreCounted)
{
    TestPlayer player;
    TestTrack film;
    film.description = PictureEntry("VP6F", 64, 48, {});
    film.samples = std::vector<Bytes>(4, Zeros(4));
    film.offsets = { 0, 100, -100, 0 };
    std::string pictures;
    for (const Mp4SampleRecord& record : SamplesOf(MakeMp4({ film })))
        pictures += std::to_string(record.time + record.composition) + ' ';
    EXPECT_EQ(pictures, "0 200 100 300 ");
}

// Each picture of a row is told with all that follow it.
TEST(Mp4ScriptData, TellsNothingOfCountlessPictures)
{
    TestPlayer player;
    Mp4Movie movie;
    movie.tags.assign(256, { FourCC("covr"), 13, 0, {}, std::string(256 << 10, 'x') });
    const std::vector<Mp4SampleRecord> samples;
    EXPECT_FALSE((Mp4ScriptData { movie, samples, true }.MetaData()));
}

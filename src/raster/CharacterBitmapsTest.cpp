// The images of a movie's bitmap characters: decoded when needed, purged and restored.

#include "display/BreakPainting.h"
#include "player/FrameLoop.h"
#include "player/MovieLevels.h"
#include "player/MovieOwnerHooks.h"
#include "player/VmHostHooks.h"
#include "player/movie/AsyncBitmapDecode.h"
#include "raster/PlayerBitmapData.h"
#include "raster/PurgeManager.h"
#include "raster/pixels/Downsample.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/TestPlayer.h"
#include "tools/testkit/TestSurfaces.h"

#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <random>
#include <zlib.h>

namespace {

using Pixels = std::vector<uint32_t>;

Pixels RandomPixels(int count)
{
    std::mt19937 random(1);
    Pixels pixels(static_cast<size_t>(count));
    for (uint32_t& pixel : pixels)
        pixel = uint32_t(random()) | 0xff000000;
    return pixels;
}

Pixels PixelsOf(const BitmapImage& image)
{
    Pixels out;
    for (int i = 0; i < image.width * image.height; i++)
        out.push_back(image.GetPixel(i % image.width, i / image.width));
    return out;
}

Pixels Halved(const Pixels& pixels, int width)
{
    Pixels out;
    for (size_t y = 0; y < pixels.size() / size_t(width); y += 2) {
        for (size_t x = 0; x < size_t(width); x += 2) {
            const uint32_t* upper = &pixels[y * size_t(width) + x];
            uint32_t average;
            DownsampleSpanPlain(upper, upper + width, &average, 1);
            out.push_back(average);
        }
    }
    return out;
}

class CharacterBitmapsTest : public testing::Test {
protected:
    CharacterDef* Load(int size, const Pixels& pixels)
    {
        MovieMaker movie(10, 100, 100);
        return Load(movie, movie.Bitmap(size, size, pixels));
    }
    CharacterDef* Load(MovieMaker& movie, int id)
    {
        movie.ShowFrame();
        player.Load(movie.Finish());
        player.RunFrames(1);
        return player->RootMovie()->FindCharacter(uint16_t(id));
    }

    TestPlayer player;
    TestSurfaces surfaces { player.player };
};

TEST_F(CharacterBitmapsTest, ComeBackAfterTheyWerePurged)
{
    const Pixels pixels = RandomPixels(20 * 20);
    BitmapImage& image = *Load(20, pixels)->image;
    EXPECT_EQ(image.width, 20);
    EXPECT_FALSE(image.HasPixels());
    ASSERT_TRUE(image.AcquireBits());
    EXPECT_EQ(PixelsOf(image), pixels);
    player.RunFrames(302);
    EXPECT_TRUE(image.HasPixels()); // they are still acquired
    image.ReleaseBits();
    EXPECT_EQ(player->purgeManager->GetBytes(), 1600u);
    player->purgeManager->PurgeBytes(1);
    EXPECT_FALSE(image.HasPixels());
    EXPECT_EQ(player->purgeManager->GetBytes(), 0u);
    ASSERT_TRUE(image.AcquireBits());
    EXPECT_EQ(PixelsOf(image), pixels);
    image.ReleaseBits();
    player.RunFrames(302);
    EXPECT_FALSE(image.HasPixels());
}

TEST_F(CharacterBitmapsTest, MakeSmallerCopiesWithAndWithoutTheirPixels)
{
    constexpr int kSize = 64;
    const Pixels pixels = RandomPixels(kSize * kSize);
    BitmapImage& image = *Load(kSize, pixels)->image;
    for (bool fromSource : { true, false }) {
        SCOPED_TRACE(fromSource);
        if (!fromSource)
            image.AcquireBits();
        Pixels expected = pixels;
        BitmapImage* level = &image;
        for (int size = kSize; size > 1; size /= 2) {
            expected = Halved(expected, size);
            level = level->GetMipLevel(player->purgeManager);
            ASSERT_TRUE(level);
            ASSERT_TRUE(level->AcquireBits());
            EXPECT_EQ(PixelsOf(*level), expected) << size;
            level->ReleaseBits();
            // The 16th part needs one of the others, but never the whole picture.
            EXPECT_EQ(image.HasPixels(), !fromSource);
            if (fromSource)
                player->purgeManager->PurgeOlderThan(PurgeManager::kEverything);
            EXPECT_EQ(level->HasPixels(), !fromSource);
        }
        EXPECT_EQ(level->GetMipLevel(player->purgeManager), nullptr); // 1 by 1
    }
    image.ReleaseBits();
}

TEST_F(CharacterBitmapsTest, SmallerCopiesFollowChanges)
{
    std::mt19937 random(1);
    PlayerBitmapData* bitmap = PlayerBitmapData::Create(player.player, 32, 32, true, 0xff000000);
    bitmap->image.noMipLevels = false;
    BitmapImage* half = bitmap->image.GetMipLevel(nullptr);
    BitmapImage* quarter = half->GetMipLevel(nullptr);
    for (BitmapImage* level : { half, quarter })
        ASSERT_TRUE(level->AcquireBits());
    for (int i = 0; i < 50; i++) {
        bitmap->SetPixel32(int(random() % 32), int(random() % 32), uint32_t(random()));
        const Pixels expected = Halved(PixelsOf(bitmap->image), 32);
        ASSERT_EQ(PixelsOf(*half), expected);
        ASSERT_EQ(PixelsOf(*quarter), Halved(expected, 16));
    }
    for (BitmapImage* level : { half, quarter })
        level->ReleaseBits();
    bitmap->Release(nullptr);
}

TEST_F(CharacterBitmapsTest, AreSharedUntilAPixelIsWanted)
{
    const Pixels pixels = RandomPixels(8 * 8);
    CharacterDef* character = Load(8, pixels);
    auto* bitmap = new PlayerBitmapData(player.player, character->image);
    auto* other = PlayerBitmapData::Clone(player.player, *bitmap);
    EXPECT_EQ(bitmap->GetWidth(), 8);
    EXPECT_EQ(bitmap->GetSurface(), nullptr);
    EXPECT_EQ(bitmap->GetImage(), other->GetImage());
    EXPECT_FALSE(character->image->HasPixels());

    bitmap->SyncForPixelAccess();
    EXPECT_EQ(PixelsOf(bitmap->image), pixels);
    bitmap->SetPixel(1, 0, 0x123456);
    EXPECT_EQ(character->image->GetPixel(1, 0), pixels[1]);

    // The character goes, and its data with it; the bitmaps stay.
    player->RootMovie()->RemoveCharacter(character);
    player->movies.UnloadMovie(player->RootMovie());
    player.collector->CollectNow();
    other->SyncForPixelAccess();
    EXPECT_EQ(PixelsOf(other->image), pixels);
    bitmap->Release(nullptr);
    other->Release(nullptr);
}

TEST_F(CharacterBitmapsTest, JpegsKeepTheAlphaBehindThem)
{
    std::ifstream file("src/raster/testdata/images/full.jpg", std::ios::binary);
    const Bytes jpeg(std::istreambuf_iterator<char>(file), {});
    // The left half is hidden, the right one half seen.
    constexpr int kWidth = 23, kHeight = 17;
    Bytes alpha;
    for (int i = 0; i < kWidth * kHeight; i++)
        alpha.push_back(i % kWidth < kWidth / 2 ? 0 : 128);
    uLongf packedSize = compressBound(alpha.size());
    Bytes packed(packedSize);
    ASSERT_EQ(compress(packed.data(), &packedSize, alpha.data(), alpha.size()), Z_OK);
    packed.resize(packedSize);

    MovieMaker movie(10, 100, 100);
    TagWriter body;
    body.U32(uint32_t(jpeg.size())).Data(jpeg).Data(packed);
    BitmapImage& image = *Load(movie, movie.Character(kTagDefineBitsJPEG3, body.bytes))->image;
    ASSERT_TRUE(image.AcquireBits());
    EXPECT_TRUE(image.hasAlpha);
    EXPECT_EQ(image.GetPixel(0, 0), 0u);
    EXPECT_EQ(image.GetPixel(kWidth - 1, kHeight - 1) >> 24, 128u);
    image.ReleaseBits();
}

// Painting that is given up for a call of the user leaves nothing half-decoded.
TEST_F(CharacterBitmapsTest, AreGivenUpWithTheirFrame)
{
    for (const char* name : { "", "rgba.png", "full.jpg" }) {
        SCOPED_TRACE(name);
        MovieMaker movie(10, 100, 100);
        std::ifstream file(std::string("src/raster/testdata/images/") + name, std::ios::binary);
        const int id = *name ? movie.BitmapJpeg(std::vector<uint8_t>(std::istreambuf_iterator<char>(file), {}))
                             : movie.Bitmap(50, 50, RandomPixels(50 * 50));
        BitmapImage& image = *Load(movie, id)->image;
        ASSERT_TRUE(image.AcquireBits());
        const Pixels complete = PixelsOf(image);
        image.ReleaseBits();
        image.PurgeBits();

        static uint64_t s_now;
        const CallingUser user([] { return s_now += 1000; });
        PaintBreak::Begin(kCallMenu);
        EXPECT_FALSE(image.AcquireBits());
        image.ReleaseBits();
        image.ScanTransparentBorder();
        EXPECT_FALSE(image.borderScanned);
        EXPECT_EQ(image.useCount, 0);
        EXPECT_TRUE(PaintBreak::End());
        EXPECT_FALSE(image.HasPixels());
        ASSERT_TRUE(image.AcquireBits());
        EXPECT_EQ(PixelsOf(image), complete);
        image.ReleaseBits();
    }
}

// ---- In the background

struct ImageHost : VmHostHooks {
    PlayerBitmapData* getBitmapData(VMObject*) override { return bitmap; }
    PlayerBitmapData* bitmap = nullptr;
};

struct ImageLoader : MovieOwnerHooks {
    void OnImageDecoded(VMObject* object) override { content = object; }
    VMObject* content = nullptr;
};

TEST_F(CharacterBitmapsTest, AreDecodedInTheBackground)
{
    constexpr int kSize = 900; // enough work to be met in the middle of it
    const Pixels pixels = RandomPixels(kSize * kSize);
    BitmapImage* image = Load(kSize, pixels)->image;
    ImageHost host;
    host.bitmap = new PlayerBitmapData(player.player, image);
    player->vmHost = &host;
    ScriptPlayer* movie = player->RootMovie();
    int anything = 0; // is only handed on
    auto* content = reinterpret_cast<VMObject*>(&anything);

    ImageLoader loader;
    EXPECT_EQ(StartAsyncBitmapDecode(&loader, content, movie), nullptr); // no image file
    movie->contentKind = kContentPng;
    ASSERT_TRUE(StartAsyncBitmapDecode(&loader, content, movie));
    EXPECT_EQ(StartAsyncBitmapDecode(&loader, content, movie), nullptr); // twice
    EXPECT_TRUE(player.WaitFor([&] { return loader.content == content; }));
    EXPECT_EQ(PixelsOf(*image), pixels);
    EXPECT_EQ(player->purgeManager->GetBytes(), size_t(kSize * kSize * 4));

    // Code that needs the pixels earlier waits for them.
    image->PurgeBits();
    loader.content = nullptr;
    ASSERT_TRUE(StartAsyncBitmapDecode(&loader, content, movie));
    ASSERT_TRUE(image->AcquireBits());
    EXPECT_EQ(image->useCount, 1); // the decode has forgotten nobody
    EXPECT_EQ(PixelsOf(*image), pixels);
    image->ReleaseBits();
    EXPECT_TRUE(player.WaitFor([&] { return loader.content == content; }));

    // A cancelled one tells nobody, and leaves nobody waiting.
    image->PurgeBits();
    loader.content = nullptr;
    AsyncBitmapDecode* job = StartAsyncBitmapDecode(&loader, content, movie);
    ASSERT_TRUE(job);
    job->Cancel();
    ASSERT_TRUE(image->AcquireBits());
    image->ReleaseBits();
    player.RunFrames(1);
    player->frames.DrainMainThreadQueue(1000);
    EXPECT_EQ(loader.content, nullptr);
    host.bitmap->Release(nullptr);

    std::ifstream file("src/raster/testdata/images/full.jpg", std::ios::binary);
    MovieMaker jpegMovie(10, 100, 100);
    const int jpeg = jpegMovie.BitmapJpeg(std::vector<uint8_t>(std::istreambuf_iterator<char>(file), {}));
    image = Load(jpegMovie, jpeg)->image;
    host.bitmap = new PlayerBitmapData(player.player, image);
    player->RootMovie()->contentKind = kContentJpeg;
    ASSERT_TRUE(StartAsyncBitmapDecode(&loader, content, player->RootMovie()));
    EXPECT_TRUE(player.WaitFor([&] { return loader.content == content; }));
    EXPECT_TRUE(image->HasPixels());
    host.bitmap->Release(nullptr);
    player->vmHost = nullptr;
}

} // namespace

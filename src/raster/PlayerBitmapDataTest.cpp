/*
 * Tests PlayerBitmapData from the outside: small bitmaps are built from stored pixels, one
 * operation runs, and the stored pixels are compared with literals or with a slow model written in
 * the test. The fixture supplies a player, a source of surfaces that can be told to refuse, and a
 * random generator. Stored values are premultiplied, while GetPixel and the setters speak straight
 * ARGB, so the two kinds of expected numbers must not be mixed. Several tests run one job twice,
 * whole and in strips, or into itself and into a twin, and ask for equal results.
 */
#include "raster/PlayerBitmapData.h"

#include "memory/PageHeap.h"
#include "memory/PlayerEntryGuard.h"
#include "raster/PurgeManager.h"
#include "raster/bitmapdata/PixelCopy.h"
#include "raster/filters/BlurFilter.h"
#include "raster/filters/DisplacementMapFilter.h"
#include "raster/filters/MatrixFilters.h"
#include "raster/pixels/ArgbSpans.h"
#include "tools/testkit/TestPlayer.h"
#include "tools/testkit/TestSurfaces.h"

#include <gtest/gtest.h>
#include <random>

namespace {

using Pixels = std::vector<uint32_t>;

// gtest builds a new fixture for each test, so the generator starts again from its seed and the
// pixels of one test do not depend on which tests ran before it. Bitmaps are locals of the test
// bodies and go before the player and the surfaces do.
class PlayerBitmapDataTest : public testing::Test {
protected:
    // The destructor of PlayerBitmapData is private and a bitmap is counted, so unique_ptr cannot
    // delete it. This gives back the reference that creation leaves with the caller; no user was
    // added, hence the null.
    struct Release {
        void operator()(PlayerBitmapData* bitmap) const { bitmap->Release(nullptr); }
    };
    using Bitmap = std::unique_ptr<PlayerBitmapData, Release>;

    // The colour is straight ARGB. The result is an object even when the size is refused, which is
    // why tests may ask it for HasPixels without a check.
    Bitmap Make(int width, int height, bool transparent = true, uint32_t argb = 0)
    {
        return Bitmap(PlayerBitmapData::Create(player.player, width, height, transparent, argb));
    }
    // From stored pixels, row by row.
    Bitmap MakeFrom(int width, const Pixels& pixels, bool transparent = true)
    {
        // The height follows from the list: 4 pixels at a width of 2 make 2 rows. The list must
        // fill whole rows, since the loop below would write a remainder under the last one.
        Bitmap bitmap = Make(width, int(pixels.size()) / width, transparent);
        // Writing through At passes by the setters, so nothing is premultiplied and no alpha is
        // forced to 255. A test can thereby give an opaque bitmap a stored alpha such as 0x80 and
        // see whether an operation heeds it.
        for (int i = 0; i < int(pixels.size()); i++)
            At(*bitmap, i % width, i / width) = pixels[size_t(i)];
        return bitmap;
    }
    // A fifth of the colours get alpha 0 and a fifth alpha 255, because the special cases of
    // blending lie at those ends and a plain random byte would seldom hit them. The rest take the
    // top byte. Transparent pixels are premultiplied here, as blending expects no channel above
    // its alpha.
    Bitmap MakeRandom(int width, int height, bool transparent)
    {
        Pixels pixels(size_t(width) * size_t(height));
        for (uint32_t& pixel : pixels) {
            const uint32_t color = uint32_t(random());
            const uint32_t alpha = color % 5 == 0 ? 0 : color % 5 == 1 ? 255 : color >> 24;
            pixel = transparent ? PremultiplyPixel(color | 0xff000000, alpha) : color | 0xff000000;
        }
        return MakeFrom(width, pixels, transparent);
    }
    // Hands out a writable reference to the stored pixel, even from a const bitmap. Rows are
    // rowBytes apart, which need not be the width times 4. Nothing is checked: x and y must lie
    // inside, and the bitmap must have pixels.
    static uint32_t& At(const PlayerBitmapData& bitmap, int x, int y)
    {
        return *reinterpret_cast<uint32_t*>(
            bitmap.image.pixels + ptrdiff_t(y) * bitmap.image.rowBytes + ptrdiff_t(x) * 4);
    }
    // Row by row without the gaps between rows, so that bitmaps compare as plain lists. A bitmap
    // without pixels has size 0 and gives an empty list.
    static Pixels Stored(const PlayerBitmapData& bitmap)
    {
        Pixels out;
        for (int i = 0; i < bitmap.GetWidth() * bitmap.GetHeight(); i++)
            out.push_back(At(bitmap, i % bitmap.GetWidth(), i / bitmap.GetWidth()));
        return out;
    }
    // The order of an IntRect is xmin, xmax, ymin, ymax, with both maxima exclusive; the literals
    // in the tests below follow it too.
    static IntRect Whole(const PlayerBitmapData& bitmap) { return { 0, bitmap.GetWidth(), 0, bitmap.GetHeight() }; }

    // Must stay above surfaces, which is initialised from it.
    TestPlayer player;
    TestSurfaces surfaces { player.player };
    std::mt19937 random { 1 };
};

// ---- Single pixels

TEST_F(PlayerBitmapDataTest, StoresPremultipliedPixels)
{
    // Red 0xff at alpha 0x80 is stored as 255 * 128 / 255 = 0x80, and reading divides it out again
    // to 0xff.
    Bitmap clear = Make(3, 2, true, 0x80ff0000);
    EXPECT_EQ(Stored(*clear), Pixels(6, 0x80800000));
    EXPECT_EQ(clear->GetPixel(2, 1), 0x80ff0000u);
    // The 0x12 on top is ignored. White at the stored alpha of 0x80 becomes 0x80 in each channel.
    clear->SetPixel(1, 1, 0x12ffffff); // the alpha stays
    EXPECT_EQ(At(*clear, 1, 1), 0x80808080u);
    // At alpha 0 a premultiplied colour has nothing left, so the white set next is lost and the
    // stored pixel stays 0.
    clear->SetPixel32(0, 0, 0);
    clear->SetPixel(0, 0, 0xffffff);
    EXPECT_EQ(At(*clear, 0, 0), 0u);
    // Column 3 and row -1 lie just outside the 3 by 2 bitmap: writing there does nothing, and
    // reading gives 0.
    clear->SetPixel32(3, 0, ~0u);
    clear->SetPixel32(0, -1, ~0u);
    EXPECT_EQ(clear->GetPixel(3, 0), 0u);

    // An opaque bitmap replaces the alpha of whatever colour it is given by 255, both when it is
    // filled and when a pixel is set.
    Bitmap opaque = Make(1, 1, false, 0x00123456);
    EXPECT_EQ(opaque->GetPixel(0, 0), 0xff123456u);
    opaque->SetPixel32(0, 0, 0x00abcdef);
    EXPECT_EQ(opaque->GetPixel(0, 0), 0xffabcdefu);
}

TEST_F(PlayerBitmapDataTest, HasNoPixelsWhenItCannot)
{
    // An empty side, a negative one, and a size whose product does not fit in an int. Each still
    // gives a bitmap, of size 0.
    for (const auto& [width, height] : { std::pair(0, 5), std::pair(5, -1), std::pair(0x7fffffff, 0x7fffffff) }) {
        Bitmap bitmap = Make(width, height);
        EXPECT_FALSE(bitmap->HasPixels());
        EXPECT_EQ(bitmap->GetWidth(), 0);
    }
    // The size is fine here but no surface can be had. Pixel access, setting, noise and reading
    // must all get through without pixels. The switch goes back before the next bitmap is made.
    surfaces.refuses = true;
    Bitmap bitmap = Make(5, 5);
    bitmap->SyncForPixelAccess();
    bitmap->SetPixel32(0, 0, ~0u);
    bitmap->Noise({ 0, 5, 0, 5 }, 1, 0, 255, 7, false);
    EXPECT_EQ(bitmap->GetPixel(0, 0), 0u);
    surfaces.refuses = false;

    // Accounting starts first, so that Dispose has bytes to take back; the total of the purge
    // manager must return to 0.
    Bitmap disposed = Make(5, 5);
    disposed->StartMemoryAccounting();
    disposed->Dispose();
    EXPECT_FALSE(disposed->HasPixels());
    EXPECT_EQ(disposed->GetImage(), nullptr);
    EXPECT_EQ(player->purgeManager->GetBytes(), 0u);
}

// ---- Copying

TEST_F(PlayerBitmapDataTest, CopiesAsTheFormatsAsk)
{
    const Pixels pixels = { 0x80402010, 0xff010203, 0, 0x01010101 };
    // In the first row, 0x80402010 over 0x40404040 leaves half of what was there, 0x20 in each
    // channel, which gives 0xa0604030. In the last row the source is opaque, so its stored alphas
    // of 0x80, 0 and 1 count as 255 and the target is covered altogether.
    const struct {
        bool fromTransparent, toTransparent, replace;
        Pixels expected;
    } cases[] = {
        { true, true, false, { 0xa0604030, 0xff010203, 0x40404040, 0x40404040 } },
        { true, true, true, pixels },
        { true, false, false, { 0xffbf9f8f, 0xff010203, 0xffffffff, 0xffffffff } },
        { false, true, false, { 0xff402010, 0xff010203, 0xff000000, 0xff010101 } },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.fromTransparent << c.toTransparent << c.replace);
        Bitmap source = MakeFrom(4, pixels, c.fromTransparent);
        Bitmap target = MakeFrom(4, Pixels(4, c.toTransparent ? 0x40404040 : 0xffffffff), c.toTransparent);
        PlayerBitmapData::CopyPixelsCore(
            PixelTarget(source->GetSurface()), target->GetSurface(), { 0, 4, 0, 1 }, {}, nullptr, nullptr, c.replace);
        EXPECT_EQ(Stored(*target), c.expected);
    }
}

// Checks the clipping against a model that decides for each target pixel whether something lands
// on it. A target pixel at x reads source column rect.xmin + x - at.x, and the mask moves along
// from maskAt. With at.x = 3 and rect.xmin = -2, x = 5 reads column 0, while x = 4 would read
// column -1 and keeps its green.
TEST_F(PlayerBitmapDataTest, ClipsCopiesOnEverySide)
{
    constexpr int kSize = 12;
    Bitmap source = MakeRandom(kSize, kSize, false);
    // Smaller than the source in both directions, so that the edges of the mask cut the copy as
    // well.
    Bitmap mask = MakeRandom(7, 9, true);
    int masked = 0;
    for (int round = 0; round < 300; round++) {
        // From -8 to 11 on bitmaps of 12: rectangles and points begin before, inside and close to
        // the far edge. The sizes run from 0 to 19, so empty rectangles occur too.
        const auto number = [&] { return int(random() % 20) - 8; };
        const IntPoint from = { number(), number() };
        const IntRect rect = { from.x, from.x + int(random() % 20), from.y, from.y + int(random() % 20) };
        const IntPoint at = { number(), number() }, maskAt = { number(), number() };
        const bool isMasked = random() % 2;
        Bitmap target = Make(kSize, kSize, false, 0xff00ff00);
        PlayerBitmapData::CopyPixelsCore(PixelTarget(source->GetSurface()), target->GetSurface(), rect, at,
            isMasked ? mask->GetSurface() : nullptr, &maskAt, false);
        for (int y = 0; y < kSize; y++) {
            for (int x = 0; x < kSize; x++) {
                const int dx = x - at.x;
                const int dy = y - at.y;
                const auto isIn = [](int sx, int sy, const PlayerBitmapData& b) {
                    return sx >= 0 && sy >= 0 && sx < b.GetWidth() && sy < b.GetHeight();
                };
                uint32_t expected = 0xff00ff00;
                // Three conditions must hold together: inside the rectangle, inside the source
                // and, with a mask, inside the mask. Outside the mask nothing is copied, rather
                // than copied unmasked.
                if (dx >= 0 && dy >= 0 && dx < rect.Width() && dy < rect.Height()
                    && isIn(rect.xmin + dx, rect.ymin + dy, *source)
                    && (!isMasked || isIn(maskAt.x + dx, maskAt.y + dy, *mask))) {
                    uint32_t pixel = At(*source, rect.xmin + dx, rect.ymin + dy);
                    if (isMasked)
                        ScaleSpanByAlphaPlain(&pixel, &At(*mask, maskAt.x + dx, maskAt.y + dy), &pixel, 1);
                    expected = ArgbOver(pixel, expected);
                    masked += isMasked;
                }
                ASSERT_EQ(At(*target, x, y), expected) << x << "," << y << " of round " << round;
            }
        }
    }
    // Guards the test itself: if hardly any masked pixel were copied, the comparisons above would
    // say little about the mask.
    EXPECT_GT(masked, 100);
}

// Large ones are copied in bands at once.
TEST_F(PlayerBitmapDataTest, ReadsWhatWasThereWhenItWritesIntoItself)
{
    for (int round = 0; round < 200; round++) {
        // The large size comes in rounds 0, 20, 40 and so on, which are multiples of 5 as well, so
        // it is the CopyPixels of case 0 that gets it.
        const int width = round % 20 ? 24 : 400, height = round % 20 ? 18 : 300;
        const IntRect rect = { 5, width - 4, 3, height - 2 };
        // Against a rectangle that starts at 5, 3 these points shift the pixels by -5 to 7 columns
        // and -5 to 3 rows. Source and target thus overlap in every direction, and no single order
        // of walking the pixels would do for all of them.
        const IntPoint at = { int(random() % 13), int(random() % 9) - 2 }, through = { int(random() % 9), 4 };
        Bitmap own = MakeRandom(width, height, true);
        // Three equal bitmaps: own is read and written at once, other is written while before is
        // read. As before is never written, it stands for what was there.
        Bitmap other(PlayerBitmapData::Clone(player.player, *own)),
            before(PlayerBitmapData::Clone(player.player, *own));
        const auto run = [&](PlayerBitmapData& target, PlayerBitmapData& source) {
            switch (round % 5) {
            case 0:
                target.CopyPixels(source, rect, at, nullptr, {}, round % 2);
                break;
            case 1:
                // Here the pixels come from before in both runs, and it is the alpha that lies in
                // the bitmap being written.
                target.CopyPixels(*before, rect, at, &source, through, false);
                break;
            case 2:
                target.Merge(source.GetSurface(), rect, at, { 100, 200, 50, 128 });
                break;
            case 3:
                target.CopyChannel(source.GetSurface(), rect, at, PlayerBitmapData::kRed, PlayerBitmapData::kRed);
                break;
            case 4:
                // Pixels with a red below 0x80 turn green and the others are copied, so every
                // pixel inside the clipped area is written.
                PlayerBitmapData::Threshold(source.GetSurface(), target.GetSurface(), rect, at, PlayerBitmapData::kLess,
                    0x800000, 0xff00ff00, 0xff0000, true);
                break;
            }
        };
        // Both runs use the same rect, at and through, so a difference can only come from reading
        // pixels that had already been overwritten.
        run(*own, *own);
        run(*other, *before);
        ASSERT_EQ(Stored(*own), Stored(*other)) << "round " << round << " to " << at.x << "," << at.y;
    }
}

TEST_F(PlayerBitmapDataTest, CopiesTheSameInBands)
{
    Bitmap source = MakeRandom(301, 301, true);
    Bitmap whole = MakeRandom(301, 301, true);
    Bitmap parts(PlayerBitmapData::Clone(player.player, *whole));
    // The twins must be equal before the copy, because blending carries what was there into the
    // result.
    EXPECT_EQ(Stored(*whole), Stored(*parts));
    const PixelTarget from(source->GetSurface());
    PlayerBitmapData::CopyPixelsCore(from, whole->GetSurface(), Whole(*source), {}, nullptr, nullptr, false);
    // 43 strips of 7 rows make up the 301 rows exactly. They must neither overlap nor leave gaps:
    // a row laid over the target twice would be blended twice.
    for (int y = 0; y < 301; y += 7)
        PlayerBitmapData::CopyPixelsCore(
            from, parts->GetSurface(), { 0, 301, y, y + 7 }, { 0, y }, nullptr, nullptr, false);
    EXPECT_EQ(Stored(*whole), Stored(*parts));
}

TEST_F(PlayerBitmapDataTest, ScalesByAlphaFastAndPlain)
{
    // 97 leaves one pixel over after steps of 2, 4, 8 or 16, so a loop that takes several pixels
    // at once has to deal with the end too.
    Bitmap pixels = MakeRandom(97, 1, true);
    Bitmap alphas = MakeRandom(97, 1, true);
    // The copy is taken before either function runs. Both then scale in place, with the same span
    // as source and destination.
    Pixels fast = Stored(*pixels), plain = fast;
    ScaleSpanByAlpha(fast.data(), &At(*alphas, 0, 0), fast.data(), 97);
    ScaleSpanByAlphaPlain(plain.data(), &At(*alphas, 0, 0), plain.data(), 97);
    EXPECT_EQ(fast, plain);
}

TEST_F(PlayerBitmapDataTest, ScrollsAndKeepsWhatIsNotCovered)
{
    // The values are just numbers to follow. With -1, 1 the middle row takes 2, 3 from the row
    // above and keeps its own 6, since nothing moves there. A shift of 3 pushes everything out,
    // which changes nothing.
    const Pixels pixels = { 1, 2, 3, 4, 5, 6, 7, 8, 9 };
    const struct {
        int dx, dy;
        Pixels expected;
    } cases[] = {
        { 1, 0, { 1, 1, 2, 4, 4, 5, 7, 7, 8 } },
        { -1, 1, { 1, 2, 3, 2, 3, 6, 5, 6, 9 } },
        { 0, -2, { 7, 8, 9, 4, 5, 6, 7, 8, 9 } },
        { 3, 0, pixels },
    };
    for (const auto& c : cases) {
        Bitmap bitmap = MakeFrom(3, pixels);
        SurfaceScroll(bitmap->GetSurface(), c.dx, c.dy);
        EXPECT_EQ(Stored(*bitmap), c.expected) << c.dx << " " << c.dy;
    }
}

// ---- Every pixel

TEST_F(PlayerBitmapDataTest, MixesChannels)
{
    // Stored red is 0x80, but its straight value is 0xff, and that is what CopyChannel hands to
    // the blue. The alpha is copied as it is, 0x80.
    Bitmap source = MakeFrom(1, { 0x80800000 }); // red, half transparent
    Bitmap target = MakeFrom(1, { 0xff102030 }, false);
    target->CopyChannel(source->GetSurface(), { 0, 1, 0, 1 }, {}, PlayerBitmapData::kRed, PlayerBitmapData::kBlue);
    EXPECT_EQ(At(*target, 0, 0), 0xff1020ffu);
    target->CopyChannel(source->GetSurface(), { 0, 1, 0, 1 }, {}, PlayerBitmapData::kAlpha, PlayerBitmapData::kRed);
    EXPECT_EQ(At(*target, 0, 0), 0xff8020ffu);
    // A new alpha scales the colours stored with it: 0x20, 0x40 and 0x60 at half alpha become
    // 0x10, 0x20 and 0x30.
    Bitmap clear = MakeFrom(1, { 0xff204060 });
    clear->CopyChannel(source->GetSurface(), { 0, 1, 0, 1 }, {}, PlayerBitmapData::kAlpha, PlayerBitmapData::kAlpha);
    EXPECT_EQ(At(*clear, 0, 0), 0x80102030u);

    // Red mixes halves, (255 * 128 + 128 * 128) / 256 = 191 or 0xbf. Green at 256 is all source,
    // which has none, and blue at 0 stays 0xff.
    target->Merge(source->GetSurface(), { 0, 1, 0, 1 }, {}, { 128, 256, 0, 0 });
    EXPECT_EQ(At(*target, 0, 0), 0xffbf00ffu);

    uint32_t table[256];
    // Each entry sets two channels, i in the alpha and i in the blue, so one table shows that an
    // entry counts as a whole colour.
    for (uint32_t i = 0; i < 256; i++)
        table[i] = 0x01000001 * i;
    // The sum is taken as one 32-bit number: 0xbf0000bf + 0xff carries into the green and gives
    // 0xbf0001be, and adding 0xff000000 wraps round to 0xbe0001be. Alpha 0xbe then premultiplies
    // the colour.
    PlayerBitmapData::PaletteMap(
        target->GetSurface(), clear->GetSurface(), { 0, 1, 0, 1 }, {}, table, nullptr, nullptr, nullptr);
    // 0xbf0000bf for the red, 0xff for the blue, 0xff000000 for the alpha.
    EXPECT_EQ(At(*clear, 0, 0), PremultiplyPixel(0xff0001be, 0xbe));
}

TEST_F(PlayerBitmapDataTest, ComparesWithAThreshold)
{
    // Under the mask 0xff these are 0x10, 0xff, 0 and 0xff. The threshold of 0x1ff is masked as
    // well and becomes 0xff, so two of them are equal to it.
    const Pixels pixels = { 0x10, 0xff, 0x80000000, 0xffffffff };
    const struct {
        int comparison;
        Pixels expected; // 1 where it passes
    } cases[] = {
        { PlayerBitmapData::kLess, { 1, 0xff, 1, 0xffffffff } },
        { PlayerBitmapData::kEqual, { 0x10, 1, 0x80000000, 1 } },
        { PlayerBitmapData::kGreaterOrEqual, { 0x10, 1, 0x80000000, 1 } },
        { PlayerBitmapData::kNotEqual, { 1, 0xff, 1, 0xffffffff } },
        { PlayerBitmapData::kLessOrEqual, { 1, 1, 1, 1 } },
        { PlayerBitmapData::kGreater, pixels },
    };
    for (const auto& c : cases) {
        Bitmap source = MakeFrom(4, pixels);
        Bitmap target = Make(4, 1);
        const int count = PlayerBitmapData::Threshold(
            source->GetSurface(), target->GetSurface(), { 0, 4, 0, 1 }, {}, c.comparison, 0x1ff, 1, 0xff, true);
        EXPECT_EQ(Stored(*target), c.expected) << c.comparison;
        // None of the source pixels is 1, so each 1 in the list is one that passed. Those that
        // fail are copied unchanged.
        EXPECT_EQ(count, std::count(c.expected.begin(), c.expected.end(), 1u));
    }
}

TEST_F(PlayerBitmapDataTest, TransformsColors)
{
    // 256 would keep a channel, so 128 halves it. Since colours are stored premultiplied, halving
    // the alpha halves all four bytes. The rectangle reaches 8 rows past the end and must be
    // clipped; the second pixel lies outside it.
    ColorTransformData half;
    half.aMul = 128;
    half.UpdateFlags();
    Bitmap bitmap = MakeFrom(2, { 0x80402000, 0xffffffff });
    PlayerBitmapData::ApplyColorTransform(bitmap->GetSurface(), { 0, 1, 0, 9 }, half);
    EXPECT_EQ(Stored(*bitmap), (Pixels { 0x40201000, 0xffffffff }));
    ColorTransformData red;
    red.rMul = 0;
    red.rAdd = 200;
    red.UpdateFlags();
    Bitmap opaque = MakeFrom(1, { 0xff010203 }, false);
    PlayerBitmapData::ApplyColorTransform(opaque->GetSurface(), Whole(*opaque), red);
    EXPECT_EQ(At(*opaque, 0, 0), 0xffc80203u);
}

TEST_F(PlayerBitmapDataTest, ShowsDifferences)
{
    // Channels are subtracted modulo 256: 0x10 - 0x20 gives 0xf0 and 0x20 - 0xff gives 0x21. When
    // only the alpha differs, the result is white with the difference as its alpha, here 1, stored
    // as 0x01010101. Equal pixels become 0.
    Bitmap a = MakeFrom(3, { 0xff102030, 0x81000000, 5 }, true);
    Bitmap b = MakeFrom(3, { 0xff20ff30, 0x80000000, 5 }, true);
    Bitmap difference(a->Compare(*b));
    ASSERT_TRUE(difference);
    EXPECT_EQ(difference->GetPixel(0, 0), 0xfff02100u);
    EXPECT_EQ(At(*difference, 1, 0), 0x01010101u);
    EXPECT_EQ(difference->GetPixel(2, 0), 0u);
    EXPECT_EQ(a->Compare(*a), nullptr);
    EXPECT_EQ(a->Compare(*Make(2, 1)), nullptr);
}

// Fills and comparisons read the alpha that is stored.
TEST_F(PlayerBitmapDataTest, StaysOpaqueWhateverIsDoneToIt)
{
    BlurFilter blur;
    ColorMatrixFilter fades;
    fades.matrix[3][3] = 0.5f;
    fades.Prepare();
    ConvolutionFilter mixes;
    mixes.Resize(3, 3);
    mixes.matrix[4] = 0.5f;
    DisplacementMapFilter moves;
    moves.mode = DisplacementMapFilter::kColor;
    for (int round = 0; round < 400; round++) {
        SCOPED_TRACE(round);
        // The source is opaque in every third round. As 3 and the 8 kinds have no common factor,
        // each kind meets both formats.
        Bitmap source = MakeRandom(20, 20, round % 3);
        Bitmap target = MakeRandom(20, 20, false);
        BitmapSurface* const from = source->GetSurface();
        // The left edge is at most 7 and the right at least 9, so the rectangle is never empty,
        // though it often reaches beyond the 20 pixels of the source.
        const IntRect rect = { int(random() % 12) - 4, 9 + int(random() % 16), int(random() % 12) - 4, 16 };
        const IntPoint at = { int(random() % 12) - 4, int(random() % 12) - 4 };
        const int kind = round % 8;
        if (kind < 4) {
            const BitmapFilter* const filters[] = { &blur, &fades, &mixes, &moves };
            IntRect changed;
            target->ApplyFilter(*filters[kind], *from, rect, at, changed);
        } else if (kind == 4) {
            // The colour has an alpha of 0 and is stored as it is given, which must not get
            // through to an opaque target.
            PlayerBitmapData::Threshold(
                from, target->GetSurface(), rect, at, PlayerBitmapData::kLess, 0x80, 0x00ff00, 0xff, round % 2);
        } else if (kind == 5) {
            target->CopyPixels(*source, rect, at, round % 2 ? source.get() : nullptr, {}, round % 3);
        } else {
            DrawTransform transform;
            // 20 twips make a pixel, so steps of 7 mostly put the source between pixels, where
            // smoothed edges cover a pixel in part.
            transform.matrix.tx = at.x * 7;
            // Every eighth round comes here, so round / 8 grows by one each time and walks through
            // the blend modes in turn.
            if (kind == 6)
                transform.layers.Push(uint8_t(kBlendLayer + round / 8 % (kBlendHardlight - kBlendLayer + 1)));
            target->DrawBitmapData(*source, transform, Whole(*target), round % 2);
        }
        for (const uint32_t pixel : Stored(*target))
            ASSERT_EQ(pixel >> 24, 255u);
    }
}

TEST_F(PlayerBitmapDataTest, PutsFilteredPixelsWhereItCopiesThem)
{
    // With its matrix untouched the filter changes no colour, so what is left to compare is the
    // position and the clipping.
    ColorMatrixFilter same;
    same.Prepare();
    for (int round = 0; round < 200; round++) {
        const auto number = [&] { return int(random() % 20) - 8; };
        Bitmap source = MakeRandom(9, 9, false);
        Bitmap copied = Make(12, 12), filtered = Make(12, 12);
        const IntPoint from = { number(), number() }, at = { number(), number() };
        const IntRect rect = { from.x, from.x + int(random() % 20), from.y, from.y + int(random() % 20) };
        // The copy replaces, as blending is not what is being compared. Both targets start out
        // clear, so a pixel written by only one of the two shows up.
        copied->CopyPixels(*source, rect, at, nullptr, {}, true);
        IntRect changed;
        const auto result = filtered->ApplyFilter(same, *source->GetSurface(), rect, at, changed);
        ASSERT_EQ(Stored(*filtered), Stored(*copied)) << round;
        ASSERT_NE(result, PlayerBitmapData::Filtered::kFailed) << round << ": beside the bitmap nothing is to be done";
    }
}

// ---- Noise

TEST_F(PlayerBitmapDataTest, MakesNoiseFromASeed)
{
    // With 128 as both the lowest and the highest value the chance is gone: the chosen red and
    // green are 0x80, the blue that was left out is 0. The rectangle overhangs by 3 columns on the
    // left and 5 on the right.
    Bitmap bitmap = Make(4, 4, false);
    bitmap->Noise({ -3, 9, 0, 4 }, 7, 128, 128, PlayerBitmapData::kRed | PlayerBitmapData::kGreen, false);
    EXPECT_EQ(Stored(*bitmap), Pixels(16, 0xff808000));
    // 16807, 282475249, 1622650073 and 984943658 of the generator.
    bitmap->Noise({ 0, 4, 0, 1 }, 1, 0, 255, 7, true);
    // Each number comes from the one before, times 16807 modulo 2^31 - 1, starting from the seed
    // 1. Over the range 0 to 255 the value is the remainder by 256: 16807 % 256 = 167 = 0xa7. Grey
    // uses one number for the whole pixel.
    EXPECT_EQ(Stored(*bitmap).at(0), 0xffa7a7a7u);
    EXPECT_EQ(Stored(*bitmap).at(1), 0xfff1f1f1u);
    EXPECT_EQ(Stored(*bitmap).at(2), 0xffd9d9d9u);
    EXPECT_EQ(Stored(*bitmap).at(3), 0xff2a2a2au);
    // The second row was outside the rectangle and still shows the first noise.
    EXPECT_EQ(Stored(*bitmap).at(4), 0xff808000u);
}

TEST_F(PlayerBitmapDataTest, MakesCloudsThatFitTogether)
{
    const double offsets[16] = {};
    PlayerBitmapData::Perlin noise = { 16, 16, 3, 42, true, true, 7, false, offsets, offsets };
    Bitmap bitmap = Make(64, 64, false);
    ASSERT_TRUE(bitmap->PerlinNoise({ 0, 64, 0, 64 }, noise));
    // Stitched, the last column goes on in the first: no step is larger than those inside.
    const auto step = [&](int x0, int x1) {
        // The largest jump in blue between two columns, taken row by row.
        int most = 0;
        for (int y = 0; y < 64; y++)
            most = std::max(most, std::abs(int(At(*bitmap, x0, y) & 255) - int(At(*bitmap, x1, y) & 255)));
        return most;
    };
    int inside = 0;
    for (int x = 1; x < 64; x++)
        inside = std::max(inside, step(x - 1, x));
    EXPECT_LE(step(63, 0), inside);
    // A flat picture would pass the comparison above with 0 against 0.
    EXPECT_GT(inside, 0);
    // The same seed and settings must give the same clouds again, however often they are drawn.
    const Pixels first = Stored(*bitmap);
    bitmap->PerlinNoise({ 0, 64, 0, 64 }, noise);
    EXPECT_EQ(Stored(*bitmap), first);

    // At the points of the lattice gradient noise is 0, which fractal clouds show as grey.
    noise.stitch = false;
    noise.octaves = 1;
    bitmap->PerlinNoise({ 0, 64, 0, 64 }, noise);
    // 16 and 32 are multiples of the base of 16, so the pixel lies on the lattice. A noise of 0
    // falls in the middle of the range, 127.5, and is cut to 0x7f.
    EXPECT_EQ(At(*bitmap, 16, 32), 0xff7f7f7fu);
    noise.baseX = 0;
    noise.octaves = 300;
    EXPECT_TRUE(bitmap->PerlinNoise({ 0, 64, 0, 64 }, noise));
    Bitmap disposed = Make(0, 0);
    EXPECT_FALSE(disposed->PerlinNoise({ 0, 64, 0, 64 }, noise));
}

TEST_F(PlayerBitmapDataTest, MakesTheSameCloudsInBands)
{
    constexpr int kSize = 301;
    const double offsetsX[] = { 0, -33.5, 1e12 };
    // Not const, because noise keeps a pointer to this array: changing the offsets below changes
    // what the next strip is made from. The whole bitmap must therefore be made first.
    double offsetsY[] = { 7, -1e5, 2 };
    const PlayerBitmapData::Perlin noise = { 40, 25, 3, 9, false, false, 15, false, offsetsX, offsetsY };
    Bitmap whole = Make(kSize, kSize), parts = Make(kSize, kSize);
    ASSERT_TRUE(whole->PerlinNoise(Whole(*whole), noise));
    for (int y = 0; y < kSize; y += 7) { // too little for several threads
        ASSERT_TRUE(parts->PerlinNoise({ 0, kSize, y, y + 7 }, noise));
        // Noise counts from the corner of the rectangle, so a strip that starts 7 rows lower needs
        // 7 more on each octave's offset to go on where the last one ended.
        for (double& offset : offsetsY)
            offset += 7;
    }
    EXPECT_EQ(Stored(*whole), Stored(*parts));
}

TEST_F(PlayerBitmapDataTest, DissolvesEveryPixelOnce)
{
    Bitmap bitmap = Make(13, 9);
    int seed = 5;
    // Each call goes on from the seed that the last one returned. 6 calls of 10 pixels make 60
    // different ones out of 117, plus the one that the existing note below speaks of.
    for (int round = 0; round < 6; round++)
        seed = PlayerBitmapData::PixelDissolve(
            bitmap->GetSurface(), Whole(*bitmap), bitmap->GetSurface(), {}, seed, 10, 0xff112233);
    const Pixels pixels = Stored(*bitmap);
    EXPECT_EQ(std::count(pixels.begin(), pixels.end(), 0xff112233u), 61); // the first pixel comes by itself
    // A count far above the 117 pixels ends with all of them set.
    PlayerBitmapData::PixelDissolve(
        bitmap->GetSurface(), Whole(*bitmap), bitmap->GetSurface(), {}, seed, 1 << 30, 0xff112233);
    EXPECT_EQ(Stored(*bitmap), Pixels(13 * 9, 0xff112233));

    // In a bitmap one pixel wide nothing is set, and the seed comes back as it was given.
    Bitmap line = Make(1, 100);
    EXPECT_EQ(PlayerBitmapData::PixelDissolve(line->GetSurface(), Whole(*line), line->GetSurface(), {}, 77, 50, 1), 77);
    EXPECT_EQ(Stored(*line), Pixels(100, 0));
}

// ---- Searches

TEST_F(PlayerBitmapDataTest, FloodsWhatHangsTogether)
{
    for (int round = 0; round < 50; round++) {
        constexpr int kSize = 15;
        Pixels pixels(kSize * kSize);
        for (uint32_t& pixel : pixels)
            pixel = random() % 5 < 3 ? 1 : 2;
        Bitmap bitmap = MakeFrom(kSize, pixels);
        const int start = int(random() % pixels.size());
        IntRect changed;
        // The rectangle leaves out row 0 and reaches past the last row. A start in row 0 is moved
        // down to row 1: 7 becomes column 7 of row 1.
        ASSERT_TRUE(PlayerBitmapData::FloodFill(
            bitmap->GetSurface(), { 0, kSize, 1, 99 }, start % kSize, std::max(start / kSize, 1), 3, changed));
        // Grow the area until nothing more joins.
        const int from = std::max(start / kSize, 1) * kSize + start % kSize;
        // Taken before the start pixel is overwritten, as it decides which pixels may join.
        const uint32_t seed = pixels[size_t(from)];
        pixels[size_t(from)] = 3;
        for (bool grows = true; grows;) {
            grows = false;
            // Starts at row 1, so looking one row up stays inside the list, and row 0 never holds
            // a 3. The tests on the column keep the end of one row from touching the start of the
            // next. Diagonal neighbours do not join.
            for (int i = kSize; i < kSize * kSize; i++) {
                const auto is = [&](int at) { return pixels[size_t(at)] == 3; };
                if (pixels[size_t(i)] == seed
                    && ((i % kSize > 0 && is(i - 1)) || (i % kSize < kSize - 1 && is(i + 1)) || is(i - kSize)
                        || (i / kSize < kSize - 1 && is(i + kSize)))) {
                    pixels[size_t(i)] = 3;
                    grows = true;
                }
            }
        }
        ASSERT_EQ(Stored(*bitmap), pixels) << "round " << round;
        // The start already has the colour, so there is nothing to fill and the answer is false.
        EXPECT_FALSE(PlayerBitmapData::FloodFill(
            bitmap->GetSurface(), Whole(*bitmap), start % kSize, std::max(start / kSize, 1), 3, changed));
    }
}

TEST_F(PlayerBitmapDataTest, FindsWhereAColorIs)
{
    // 7 lies at 1, 1 and 0x107 at 2, 2; under the mask 0xff both count as 7, hence the bounds from
    // 1 to 3.
    Bitmap bitmap = MakeFrom(4, { 0, 0, 0, 0, 0, 7, 0, 0, 0, 0, 0x107, 0, 0, 0, 0, 0 });
    IntRect found;
    const auto find = [&](const IntRect& rect, uint32_t color, bool findColor) {
        EXPECT_TRUE(PlayerBitmapData::GetColorBoundsRect(bitmap->GetSurface(), rect, 0xff, color, findColor, found));
        return found;
    };
    EXPECT_EQ(find({ 0, 4, 0, 4 }, 7, true), (IntRect { 1, 3, 1, 3 }));
    EXPECT_EQ(find({ 0, 4, 0, 4 }, 0, false), (IntRect { 1, 3, 1, 3 }));
    // Only row 1 from column 1 on is searched. The pixel at 1, 1 is reported as 0, 0, counted from
    // the corner of the rectangle.
    EXPECT_EQ(find({ 1, 4, 1, 2 }, 7, true), (IntRect { 0, 1, 0, 1 }));
    EXPECT_EQ(find({ 0, 4, 0, 4 }, 9, true), (IntRect { 0, 0, 0, 0 }));
}

TEST_F(PlayerBitmapDataTest, HitsWhatIsOpaqueEnough)
{
    Bitmap clear = MakeFrom(2, { 0, 0x80800000, 0x80000000, 0xff000000 });
    Bitmap solid = Make(2, 2, false);
    // The results are those of a stored pixel that must exceed the alpha shifted to the top: 0 is
    // not above 0, 0x80800000 is above 0x80000000, and 0x80000000 is not.
    EXPECT_FALSE(clear->HitTestPoint(0, { 10, 10 }, { 10, 10 }));
    EXPECT_TRUE(clear->HitTestPoint(0x80, { 10, 10 }, { 11, 10 })); // a colour counts besides
    EXPECT_FALSE(clear->HitTestPoint(0x80, { 10, 10 }, { 10, 11 }));
    EXPECT_TRUE(solid->HitTestPoint(255, { 10, 10 }, { 12, 12 })); // the far edge counts
    EXPECT_FALSE(solid->HitTestPoint(0, { 10, 10 }, { 13, 12 }));

    // For rectangles an alpha equal to the limit is enough, so at 0 even the clear pixel counts.
    EXPECT_TRUE(clear->HitTestRect(0, { 0, 0 }, { 0, 1, 0, 1 }));
    EXPECT_FALSE(clear->HitTestRect(1, { 0, 0 }, { 0, 1, 0, 1 }));
    // Only the pixel at 1, 1 with its alpha of 255 lies under the rectangle. One column further
    // right, below, nothing does.
    EXPECT_TRUE(clear->HitTestRect(255, { 5, 5 }, { 6, 100, 6, 100 }));
    EXPECT_FALSE(clear->HitTestRect(0, { 5, 5 }, { 7, 100, 6, 100 }));

    EXPECT_TRUE(clear->HitTestBitmap(255, { 0, 0 }, *clear, 255, { 0, 0 }));
    // Moved by one column, the 255 of the first meets only the 0x80 of the second, and both must
    // reach their own limit in the same place.
    EXPECT_FALSE(clear->HitTestBitmap(255, { 0, 0 }, *clear, 255, { 1, 0 }));
    EXPECT_TRUE(clear->HitTestBitmap(128, { 0, 0 }, *clear, 128, { 1, -1 }));
    EXPECT_TRUE(clear->HitTestBitmap(255, { 0, 0 }, *solid, 0, { 1, 1 }));
    EXPECT_FALSE(solid->HitTestBitmap(0, { 1, 0 }, *clear, 255, { 1, 1 }));
    // These two meet only at the corner 2, 2 and share no pixel, yet count as a hit, like the far
    // edge for a point.
    EXPECT_TRUE(solid->HitTestBitmap(0, { 0, 0 }, *solid, 0, { 2, 2 }));
}

// ---- Drawing bitmaps

TEST_F(PlayerBitmapDataTest, DrawsBitmaps)
{
    Bitmap source = MakeRandom(8, 8, true);
    Bitmap drawn = Make(8, 8, true, 0xff808080);
    Bitmap copied = Make(8, 8, true, 0xff808080);
    PlayerBitmapData::CopyPixelsCore(
        PixelTarget(source->GetSurface()), copied->GetSurface(), Whole(*source), {}, nullptr, nullptr, false);
    // An untouched transform must blend just as CopyPixelsCore does.
    DrawTransform identity;
    drawn->DrawBitmapData(*source, identity, Whole(*drawn), false);
    EXPECT_EQ(Stored(*drawn), Stored(*copied));

    // Twice as large and moved by two pixels; the clip lets one through.
    DrawTransform larger;
    MatrixSetScaleFloat(2, 2, larger.matrix);
    // 40 twips are 2 pixels. The 2 by 2 bitmap covers columns 2 to 5 and rows 0 to 3, and row 3
    // shows its lower row. The clip ends before column 5, so only one of the two 0xff444444
    // remains.
    larger.matrix.tx = 40;
    Bitmap target = Make(8, 8, true, 0xff808080);
    Bitmap solid = MakeFrom(2, { 0xff111111, 0xff222222, 0xff333333, 0xff444444 }, false);
    target->DrawBitmapData(*solid, larger, { 0, 5, 0, 8 }, false);
    const uint32_t grey = 0xff808080;
    const Pixels row = { grey, grey, 0xff333333, 0xff333333, 0xff444444, grey, grey, grey };
    EXPECT_EQ(Pixels(&At(*target, 0, 3), &At(*target, 0, 3) + 8), row);
    // Source and target are the same bitmap. The pixel at 3, 7 comes from around column 0 and row
    // 3, which are grey.
    target->DrawBitmapData(*target, larger, Whole(*target), true);
    EXPECT_EQ(At(*target, 3, 7), grey);

    BitmapSurface* copy = solid->GetScaledCopy(4, 4, false);
    ASSERT_TRUE(copy);
    // Same size, same smoothing and no change of pixels in between: the kept copy is handed out
    // again, not a new one.
    EXPECT_EQ(solid->GetScaledCopy(4, 4, false), copy);
}

TEST_F(PlayerBitmapDataTest, StaysLockedOnceWhenMemoryRunsOut)
{
    Bitmap source = MakeRandom(40, 40, true), target = Make(80, 80);
    DrawTransform larger;
    MatrixSetScaleFloat(2, 2, larger.matrix);
    int cutOff = 0;
    // Each round makes memory fail at another interval, so that the drawing is cut off at
    // different points.
    for (uint32_t request = 1; request < 10; request++) {
        cutOff += !PlayerEntryGuard::Run(player.player, [&] {
            memoryTest.failEvery = request;
            target->DrawBitmapData(*source, larger, Whole(*target), true);
        });
        // Reset out here, because a drawing that is cut off leaves the function above without
        // reaching its end.
        memoryTest.failEvery = 0;
    }
    // Shows that memory did run out during at least one drawing; otherwise the count of locks
    // below would prove nothing.
    EXPECT_GT(cutOff, 0);
    // The surface of a bitmap stays locked once for good. Any lock that a drawing adds must be
    // undone even when it is cut off halfway.
    EXPECT_EQ(target->GetSurface()->GetLockCount(), 1);
}

} // namespace

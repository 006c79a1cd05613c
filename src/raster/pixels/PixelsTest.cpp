/*
 * Tests the pixel functions in two ways. The fixture PixelsTest feeds random rows to each fast
 * function and its plain counterpart and demands equal buffers, which ties the SSE2 and AVX2 code
 * to the simple versions. The other tests compare single pixels with results worked out
 * beforehand, and so pin down the rules and the rounding themselves.
 */
#include "raster/pixels/ArgbSpans.h"
#include "raster/pixels/BlendSpans.h"
#include "raster/pixels/ColorTransformTable.h"
#include "raster/pixels/LinearLight.h"
#include "runtime/Avx2.h"
#include "tools/testkit/HeapTest.h"

namespace {

class PixelsTest : public HeapTest {
protected:
    // A fixed seed, so a failing round comes back on the next run.
    std::mt19937 random { 1 };

    // Any stored pixel: mostly sound, sometimes with colours above the alpha.
    uint32_t RandomPixel()
    {
        const uint32_t pixel = uint32_t(random());
        // One case in five keeps raw bits, one is opaque and one is clear; the remaining two are
        // premultiplied.
        switch (random() % 5) {
        case 0:
            return pixel;
        case 1:
            return pixel | 0xff000000;
        case 2:
            return 0;
        default:
            return PremultiplyArgb(pixel);
        }
    }
    std::vector<uint32_t> RandomPixels(size_t count)
    {
        std::vector<uint32_t> pixels(count);
        std::generate(pixels.begin(), pixels.end(), [&] { return RandomPixel(); });
        return pixels;
    }
};

} // namespace

// Spans of all lengths and alignments, with a pixel on either side that must stay.
TEST_F(PixelsTest, FastSpansPaintTheSamePixels)
{
    for (int round = 0; round < 3000; round++) {
        // Even rounds switch AVX2 off, so both paths are tried where the processor has it. The
        // last round is 2999, which leaves the flag false for later tests.
        g_withoutAvx2 = round % 2 == 0;
        // Offsets of 1 to 4 pixels move the start through the four pixel positions of a 16-byte
        // block, and leave at least one pixel in front.
        const size_t offset = 1 + random() % 4;
        const int count = int(random() % 80);
        const std::vector<uint32_t> before = RandomPixels(offset + size_t(count) + 1);
        // One more than the count, so that source[0] exists for an empty row and the byte pointer
        // below can be moved by up to 3.
        const std::vector<uint32_t> source = RandomPixels(size_t(count) + 1);
        const uint32_t color = source[0];
        const auto expectSame = [&](auto fast, auto plain) {
            std::vector<uint32_t> painted = before;
            std::vector<uint32_t> expected = before;
            fast(painted.data() + offset);
            plain(expected.data() + offset);
            // The whole buffers are compared, which also catches a write beside the row. ASSERT_EQ
            // leaves only this lambda, so the later comparisons of the round still run.
            ASSERT_EQ(painted, expected) << "round " << round;
        };
        expectSame([&](uint32_t* d) { FillWords32(d, color, count); },
            [&](uint32_t* d) { FillWords32Plain(d, color, count); });
        expectSame([&](uint32_t* d) { CompositeSpanOver(source.data(), d, count); },
            [&](uint32_t* d) { CompositeSpanOverPlain(source.data(), d, count); });
        expectSame([&](uint32_t* d) { CompositeConstantOver(color, d, count); },
            [&](uint32_t* d) { CompositeConstantOverPlain(color, d, count); });
        expectSame([&](uint32_t* d) { MakeSpanOpaque(d, count); }, [&](uint32_t* d) { MakeSpanOpaquePlain(d, count); });
        // Starts at each of the four bytes of a word in turn, since these sources need no pixel
        // alignment.
        const uint8_t* const bytes = reinterpret_cast<const uint8_t*>(source.data()) + round % 4;
        expectSame([&](uint32_t* d) { InkSpan(color, bytes, d, count); },
            [&](uint32_t* d) { InkSpanPlain(color, bytes, d, count); });
        expectSame(
            [&](uint32_t* d) { ReadSpan24(bytes, d, count); }, [&](uint32_t* d) { ReadSpan24Plain(bytes, d, count); });
        const BlendMode mode = BlendMode(random() % kBlendModeCount);
        expectSame([&](uint32_t* d) { BlendSpan(mode, source.data(), d, count); },
            [&](uint32_t* d) { BlendSpanPlain(mode, source.data(), d, count); });
        // BlendConstant requires a colour no brighter than its alpha, and the random one may break
        // that.
        const uint32_t sound = PremultiplyArgb(color);
        // There is no plain version for one colour, so a row filled with it goes through
        // BlendSpanPlain as the measure.
        const std::vector<uint32_t> same(size_t(count), sound);
        expectSame([&](uint32_t* d) { BlendConstant(mode, sound, d, count); },
            [&](uint32_t* d) { BlendSpanPlain(mode, same.data(), d, count); });
        const uint8_t mask = uint8_t(random());
        // The results are bytes, but the buffer is still compared as words, so the bytes after
        // them must stay as well.
        expectSame([&](uint32_t* d) { ExtractAlphaSpan(source.data(), reinterpret_cast<uint8_t*>(d), count, mask); },
            [&](uint32_t* d) { ExtractAlphaSpanPlain(source.data(), reinterpret_cast<uint8_t*>(d), count, mask); });
        ColorTransformData transform;
        // 0 to 299 goes past 256, so both falling and rising alpha occur.
        transform.aMul = int16_t(random() % 300);
        // Half the time red is left alone, as is green below. When both are, the alpha-only mode
        // with its SSE2 loop can be chosen.
        transform.rMul = int16_t(random() % 2 ? 256 : random());
        transform.gAdd = int16_t(random() % 2 ? 0 : random() % 600 - 300);
        transform.UpdateFlags();
        // Null means nothing to apply, and the round goes on without a comparison.
        if (const ColorTransformTable* table = ColorTransformTable::Make(transform, 10, random() % 2)) {
            expectSame([&](uint32_t* d) { ApplyColorTransformSpan(*table, d, count); },
                [&](uint32_t* d) { ApplyColorTransformSpanPlain(*table, d, count); });
            delete table;
        }
    }
}

// Each case is one pixel over another. Between opaque pixels the formulas are short: inverting
// 0x20 gives 255 - 32 = 0xdf, and the difference of equal colours is black with alpha still full.
// The case of alpha 0x80 scales every channel: 0x20 * 128 / 255 = 0x10.
TEST(BlendSpans, FollowTheRulesOfTheModes)
{
    const struct {
        BlendMode mode;
        uint32_t source;
        uint32_t destination;
        uint32_t result;
    } cases[] = {
        { kBlendNormal, 0xffffffff, 0x80402010, 0xffffffff },
        { kBlendMultiply, 0xffff0000, 0xff808080, 0xff800000 },
        { kBlendScreen, 0x80402010, 0x00000000, 0x80402010 },
        { kBlendLighten, 0xff204060, 0xff402060, 0xff404060 },
        { kBlendDarken, 0xff204060, 0xff402060, 0xff202060 },
        { kBlendDifference, 0xff204060, 0xff204060, 0xff000000 },
        { kBlendAdd, 0xffffffff, 0xffffffff, 0xffffffff },
        { kBlendSubtract, 0xffffffff, 0x40302010, 0xff000000 },
        { kBlendInvert, 0xff123456, 0xff204060, 0xffdfbf9f },
        { kBlendAlpha, 0x00000000, 0xff204060, 0x00000000 },
        { kBlendAlpha, 0x80000000, 0xff204060, 0x80102030 },
        { kBlendErase, 0xff000000, 0xff204060, 0x00000000 },
        { kBlendOverlay, 0xff404040, 0xff7f7f7f, 0xff3f3f3f }, // exactly half still darkens
        { kBlendOverlay, 0xff404040, 0xff808080, 0xff404040 },
        { kBlendHardlight, 0xff7f7f7f, 0xff404040, 0xff3f3f3f },
        { kBlendHardlight, 0xffffffff, 0xff204080, 0xfffefefe },
    };
    for (const auto& c : cases) {
        uint32_t pixel = c.destination;
        BlendSpan(c.mode, &c.source, &pixel, 1);
        EXPECT_EQ(pixel, c.result) << BlendModeName(c.mode) << std::hex << " gives " << pixel;
    }
}

// Walks through the choices of Make with one pixel each. Where it returns null the pixel must come
// back unchanged, as in the first case.
TEST(ColorTransformTable, ChoosesTheRuleByWhatHappensToAlpha)
{
    const auto apply = [](int aMul, int rMul, int aAdd, int swfVersion, bool transparent, uint32_t pixel) {
        ColorTransformData transform;
        transform.aMul = int16_t(aMul);
        transform.rMul = int16_t(rMul);
        transform.aAdd = int16_t(aAdd);
        transform.UpdateFlags();
        ColorTransformTable* table = ColorTransformTable::Make(transform, swfVersion, transparent);
        if (table)
            ApplyColorTransformSpanPlain(*table, &pixel, 1);
        delete table;
        return pixel;
    };
    // The tables live in this heap, and this test has no fixture to set it up. Each apply deletes
    // its table, so none is left when the heap is destroyed.
    PageHeap::Create();
    EXPECT_EQ(apply(256, 256, 0, 10, true, 0x80402010), 0x80402010);
    EXPECT_EQ(apply(0, 128, 0, 10, true, 0xff402010), 0u);
    EXPECT_EQ(apply(128, 256, 0, 10, true, 0xffffffff), 0x7f7f7f7f); // alpha alone scales all channels
    EXPECT_EQ(apply(128, 256, 0, 6, true, 0xff808080), 0x7f404040);  // old content: by the tables
    // Opaque pixels take the look-ups directly, and halving 0x80 gives exactly 0x40.
    EXPECT_EQ(apply(256, 128, 0, 10, false, 0xff804020), 0xff404020);
    // Here red is divided by its alpha first and becomes 255; halved it is 127, and 129 * 127 >> 8
    // = 0x3f.
    EXPECT_EQ(apply(256, 128, 0, 10, true, 0x80804020), 0x803f3f1f);
    // 128 - 255 is clamped to 0, and a pixel that loses its alpha loses its colours too.
    EXPECT_EQ(apply(256, 256, -255, 10, true, 0x80804020), 0u);
    PageHeap::Destroy();
}

// Division by alpha rounds down here: 32 at alpha 128 is 63.75 and gives 63. The alpha lane
// becomes 255, while a pixel of alpha 0 is cleared, colours included.
TEST(ArgbSpans, GivesStraightColours)
{
    const std::pair<WidePixel, WidePixel> cases[] = { { { 0, 32, 64, 128 }, { 0, 63, 127, 255 } },
        { { 9, 9, 9, 0 }, { 0, 0, 0, 0 } }, { { 9, 9, 9, 255 }, { 9, 9, 9, 255 } } };
    for (auto [pixel, straight] : cases) {
        UnpremultiplyWidePixel(pixel);
        EXPECT_EQ(pixel, straight);
    }
}

TEST(ArgbSpans, RoundsLikeBitmapData)
{
    for (uint32_t alpha = 0; alpha < 256; alpha++) {
        // Red is full and must equal the alpha exactly; green is 128 and shows the rounding to
        // nearest: at alpha 1 it is (128 + 127) / 255 = 1.
        const uint32_t pixel = PremultiplyPixel(0xffff8001, alpha);
        ASSERT_EQ(pixel >> 24, alpha);
        ASSERT_EQ(pixel >> 16 & 255, alpha);
        ASSERT_EQ(pixel >> 8 & 255, (alpha * 128 + 127) / 255);
        // Going back may lose one step of a full colour, but no more.
        ASSERT_GE(UnpremultiplyPixel(pixel) >> 16 & 255, alpha ? 254u : 0u);
    }
    // Unlike the wide version, this rounds up as well: green 32 at alpha 128 is 63.75 and gives
    // 64, while red at 127.5 gives 127.
    EXPECT_EQ(UnpremultiplyPixel(0x80402010), 0x807f4020u);
    EXPECT_EQ(UnpremultiplyPixel(0x01ff0000), 0x01ff0000u); // brighter than its alpha allows
}

// 0 and 255 are fixed points of both curves, so only tones between them move. 0x80 is 187.8 in
// sRGB and is cut to 0xbb.
TEST(LinearLight, GoesThereAndBack)
{
    EXPECT_EQ(SrgbToLinear8(0xff0a0a0a), 0xff000000);
    EXPECT_EQ(SrgbToLinear8(0x80ffff00), 0x80ffff00);
    EXPECT_EQ(LinearToSrgb8(0xff800000), 0xffbb0000); // half the light
    // 64 samples, half of them white and half black: brighter than the average of the bytes.
    WidePixel white = { 255, 255, 255, 255 };
    SrgbToLinear(white);
    // 32 * 255 = 8160 and 64 * 255 = 16320 both fit the 16-bit lanes. Their ratio is one half,
    // which is 187.5 in sRGB and rounds to 188.
    const WidePixel sum = { uint16_t(white.blue * 32), uint16_t(white.green * 32), 0, 255 * 64 };
    EXPECT_EQ(AverageToSrgb(sum, 6), (WidePixel { 188, 188, 0, 255 }));
}

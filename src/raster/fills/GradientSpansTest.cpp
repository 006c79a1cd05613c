#include "raster/fills/GradientSpans.h"

#include "runtime/Avx2.h"
#include "tools/testkit/HeapTest.h"

#include <algorithm>

static GradientRecord Record(std::initializer_list<std::pair<int, uint32_t>> stops)
{
    GradientRecord record;
    for (const auto& [ratio, color] : stops) {
        record.ratios[record.count] = uint8_t(ratio);
        record.colors[record.count++] = color;
    }
    return record;
}

class GradientTest : public HeapTest { };

TEST_F(GradientTest, RampsMixNeighbouringStops)
{
    const struct {
        GradientRecord record;
        int interpolation;
        int position;
        uint32_t color;
    } cases[] = {
        { Record({ { 0, 0xff000000 }, { 255, 0xffffffff } }), 0, 0, 0xff000000 },
        { Record({ { 0, 0xff000000 }, { 255, 0xffffffff } }), 0, 128, 0xff808080 },
        { Record({ { 0, 0xff000000 }, { 255, 0xffffffff } }), 0, 256, 0xffffffff },
        { Record({ { 0, 0xff000000 }, { 255, 0xffffffff } }), 1, 128, 0xffbb0000 | 0xbbbb },
        { Record({ { 100, 0xff102030 }, { 200, 0xff405060 } }), 0, 20, 0xff102030 }, // before the first
        { Record({ { 100, 0xff102030 }, { 200, 0xff405060 } }), 0, 230, 0xff405060 },
        { Record({ { 0, 0x80ffffff } }), 0, 5, 0x80808080 },
        { Record({ { 0, 0x00ffffff } }), 0, 5, 0 },
        // Stops that lie closer than one entry.
        { Record({ { 9, 0xff111111 }, { 10, 0xff222222 }, { 10, 0xff333333 }, { 10, 0xff444444 } }), 0, 11,
            0xff444444 },
        { GradientRecord(), 0, 50, 0 },
    };
    for (const auto& c : cases) {
        GradientRamp ramp;
        BuildGradientRamp(c.record, ramp, c.interpolation);
        EXPECT_EQ(ramp.colors[c.position], c.color) << std::hex << ramp.colors[c.position];
        GradientRampFloat exact;
        BuildGradientRampFloat(c.record, exact, c.interpolation);
        EXPECT_NEAR(exact.entries[c.position].green, c.color >> 8 & 0xff, 1.01);
    }
}

TEST_F(GradientTest, SpreadsBeyondTheRamp)
{
    const struct {
        int spread;
        int index;
        int entry;
    } cases[] = {
        { kSpreadPad, -5, 0 },
        { kSpreadPad, 256, 256 },
        { kSpreadPad, 300, 256 },
        { kSpreadRepeat, 256, 0 },
        { kSpreadRepeat, -1, 255 },
        { kSpreadReflect, 256, 255 },
        { kSpreadReflect, 257, 254 },
        { kSpreadReflect, 511, 0 },
        { kSpreadReflect, -1, 0 },
    };
    for (const auto& c : cases)
        EXPECT_EQ(SpreadIndex(c.index, c.spread), c.entry) << c.spread << ", " << c.index;
}

// Whatever a span covers, each of its pixels is the one that it would be alone.
TEST_F(GradientTest, SpansAreMadeOfTheirPixels)
{
    std::mt19937 random(1);
    GradientRamp ramp;
    for (int i = 0; i < GradientRamp::kEntries; i++)
        ramp.colors[i] = uint32_t(i);
    const auto anyOf = [&](int64_t range) { return int64_t(random() % uint64_t(2 * range)) - range; };
    for (int round = 0; round < 3000; round++) {
        GradientFillData gradient;
        gradient.ramp = &ramp;
        gradient.type = round % 3 == 0 ? GradientFillData::kLinear
            : round % 3 == 1           ? GradientFillData::kRadial
                                       : GradientFillData::kFocal;
        gradient.spread = uint8_t(gradient.type == GradientFillData::kRadial ? 0 : random() % 3 * 4);
        gradient.focal = int16_t(anyOf(256));
        const int64_t steep = int64_t(1) << random() % 31;
        gradient.matrix = { int32_t(anyOf(steep)), int32_t(anyOf(steep)), int32_t(anyOf(steep)), int32_t(anyOf(steep)),
            anyOf(int64_t(1) << 24), anyOf(int64_t(1) << 24) };
        const int x = int(random() % 100);
        uint32_t span[64];
        GetGradientColors(gradient, 4, x, 9, 64, span);
        // Slow changes take one colour for the whole span.
        if (gradient.type == GradientFillData::kLinear && gradient.matrix.a >= 0 && gradient.matrix.a < 256) {
            EXPECT_EQ(std::count(span, span + 64, span[0]), 64);
        }
        for (int i = 0; i < 64; i++) {
            uint32_t pixel;
            GetGradientColors(gradient, 4, x + i, 9, 1, &pixel);
            ASSERT_EQ(span[i], pixel) << "round " << round << ", pixel " << i;
        }
    }
}

TEST_F(GradientTest, FastCirclesHaveTheSamePixels)
{
    std::mt19937 random(1);
    GradientRamp ramp;
    for (int i = 0; i < GradientRamp::kEntries; i++)
        ramp.colors[i] = uint32_t(i);
    const auto anyOf = [&](float range) { return float(random()) / float(random.max()) * 2 * range - range; };
    for (int round = 0; round < 2000; round++) {
        g_withoutAvx2 = round / 2 % 2 == 0;
        const RadialSpan span = { anyOf(3), anyOf(3), anyOf(0.1f), anyOf(0.1f), round % 2 ? anyOf(0.97f) : 0,
            round % 2 ? 0.5f : 0, GradientSpread(random() % 3 * 4), ramp.colors };
        const int end = int(random() % 70);
        const int begin = end ? int(random() % uint32_t(end)) : 0;
        uint32_t fast[70];
        uint32_t plain[70];
        GetRadialColors(span, begin, end, fast);
        GetRadialColorsPlain(span, begin, end, plain);
        ASSERT_TRUE(std::equal(fast, fast + (end - begin), plain)) << "round " << round;
    }
}

// At the finest scales a value between two steps is shown by as many pixels of the next one.
TEST_F(GradientTest, DithersFineSteps)
{
    GradientRampFloat ramp;
    BuildGradientRampFloat(Record({ { 0, 0xff404040 }, { 255, 0xff414141 } }), ramp, 0);
    const GradientRamp unused = {};
    GradientFillData gradient;
    gradient.ramp = &unused;
    gradient.rampFloat = &ramp;
    gradient.matrix = { 0, 0, 0, 0, 0, 0 };
    for (int eighth = 1; eighth < 8; eighth++) {
        gradient.matrix.tx = (eighth - 4) << 20;
        uint32_t colors[64];
        for (int y = 0; y < 8; y++)
            GetGradientColors(gradient, 16, 0, y, 8, colors + 8 * y);
        const int darker = int(std::count(colors, colors + 64, 0xff404040));
        EXPECT_EQ(darker + std::count(colors, colors + 64, 0xff414141), 64);
        EXPECT_NEAR(darker, 64 - 8 * eighth, 1);
    }
}

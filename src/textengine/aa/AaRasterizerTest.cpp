/*
 * Draws glyphs from outline to coverage and compares the result with values worked out by hand,
 * then tries the stem fitter, the hint finder and the image cache on their own. Glyph collects
 * commands, Finish makes an outline that borrows them, and Draw normalises, places and renders it
 * for Drawn to read by pixel. The cache tests share a fixture whose images have one size, so a
 * limit in bytes is a limit in images. Samples stand at whole numbers, so rows and columns meet at
 * halves.
 */
#include "textengine/aa/AaDistanceField.h"
#include "textengine/aa/AaGlyphCache.h"
#include "textengine/aa/AaHints.h"
#include "textengine/aa/AaStemFitting.h"
#include "tools/testkit/HeapTest.h"

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

namespace {

class AaRasterizer : public HeapTest { };
class AaPlacing : public HeapTest { };
class AaStemFitting : public HeapTest { };
class AaHints : public HeapTest { };

struct Free {
    void operator()(void* block) const { FixedFree(block); }
};
using Outline = std::unique_ptr<AaNormalizedOutline, Free>;
using Image = std::unique_ptr<AaGlyphImage, Free>;

constexpr float kEm = 1024;

// outline.commands points into the vector beside it. Adding a shape may move that memory, and a
// copy still points at the old glyph, so Finish comes last, and again after copying.
struct Glyph {
    std::vector<AaElement> commands;
    GlyphOutline outline;

    Glyph& Polygon(const std::vector<std::pair<float, float>>& points)
    {
        // One step more than there are points: the index wraps, so four corners give five commands
        // and the last line returns to the start.
        for (size_t i = 0; i <= points.size(); i++) {
            const auto [x, y] = points[i % points.size()];
            commands.push_back({ i == 0 ? kAaMove : kAaLine, x, y, 0, 0 });
        }
        return *this;
    }
    Glyph& Box(float x0, float y0, float x1, float y1)
    {
        return Polygon({ { x0, y0 }, { x1, y0 }, { x1, y1 }, { x0, y1 } });
    }
    // Clockwise where Box is anticlockwise, so inside both the windings add up to 0.
    Glyph& Hole(float x0, float y0, float x1, float y1)
    {
        return Polygon({ { x0, y0 }, { x0, y1 }, { x1, y1 }, { x1, y0 } });
    }
    // Takes the box from the end points alone, which is exact for lines. At least one command has
    // to be there.
    GlyphOutline* Finish(int code = 'x')
    {
        outline.emSize = kEm;
        outline.charCode = code;
        outline.commandCount = int(commands.size());
        outline.commands = commands.data();
        outline.xMin = outline.xMax = commands[0].x;
        outline.yMin = outline.yMax = commands[0].y;
        for (const AaElement& command : commands) {
            outline.xMin = std::min(outline.xMin, command.x);
            outline.xMax = std::max(outline.xMax, command.x);
            outline.yMin = std::min(outline.yMin, command.y);
            outline.yMax = std::max(outline.yMax, command.y);
        }
        return &outline;
    }
};

// Rows of coverage from the lowest up, with the place of the first pixel.
struct Drawn {
    AaPixelBox box;
    Image image;

    // Takes a place on the pixel grid, with no coverage outside the image. Reads bytes, so it
    // suits format 0 only.
    int At(int x, int y) const
    {
        x -= box.originX;
        y -= box.originY;
        if (x < 0 || y < 0 || x >= box.width || y >= box.height)
            return 0;
        return image->pixels[y * box.width + x];
    }
};

Drawn Draw(GlyphOutline* outline, const AaRenderSettings& settings)
{
    Drawn drawn;
    const Outline unit(AaNormalizeOutline(nullptr, outline));
    AaPlacement placement;
    AaGlyphScale scale;
    // Placing comes before the image because it finds the width and height. lcdMode then serves as
    // the format, 0 for bytes and 1 for words.
    AaComputePlacement(nullptr, unit.get(), settings, placement, drawn.box, scale, nullptr, false);
    drawn.image.reset(AaCreateGlyphImage(nullptr, settings.lcdMode, drawn.box.width, drawn.box.height, 12));
    AaRenderGlyph(nullptr, unit.get(), placement, *drawn.image);
    return drawn;
}

AaRenderSettings SettingsOf(float size)
{
    AaRenderSettings settings;
    settings.size = size;
    // The ramp is one pixel wide and centred on the outline: distance 0 gets half of 255, cut to
    // 127, and half a pixel further in it is 255.
    settings.outsideCutoff = -0.5f;
    settings.insideCutoff = 0.5f;
    return settings;
}

TEST_F(AaRasterizer, CoversTheInsideByTheNonZeroRule)
{
    // At size 64 a pixel has 16 units. Samples stand at whole pixels.
    const struct {
        const char* name;
        Glyph glyph;
        int center;
    } cases[] = {
        { "box", Glyph().Box(0, 0, 320, 320), 255 },
        { "box drawn twice", Glyph().Box(0, 0, 320, 320).Box(80, 80, 240, 240), 255 },
        { "box with a hole", Glyph().Box(0, 0, 320, 320).Hole(80, 80, 240, 240), 0 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Glyph glyph = c.glyph;
        const Drawn drawn = Draw(glyph.Finish(), SettingsOf(64));
        // An inner shape spans pixels 5 to 15, so (10, 10) is within it and (2, 10) is not. The
        // windings in the middle are 1, 2 and 0, and only 0 is outside.
        EXPECT_EQ(drawn.At(10, 10), c.center);
        EXPECT_EQ(drawn.At(2, 10), 255);
        EXPECT_EQ(drawn.At(0, 10), 127); // on the edge
        EXPECT_EQ(drawn.At(20, 3), 127);
        EXPECT_EQ(drawn.At(-1, 10), 0);
        EXPECT_EQ(drawn.At(22, 22), 0);
    }
}

TEST_F(AaRasterizer, WidensStrokesAroundTheirMiddle)
{
    Glyph glyph;
    glyph.commands = { { kAaMove, 0, 160, 0, 0 }, { kAaLine, 640, 160, 0, 0 } };
    glyph.Finish();
    glyph.outline.kind = kAaStroked;
    glyph.outline.strokeWidth = 32; // two pixels
    const Drawn drawn = Draw(&glyph.outline, SettingsOf(64));
    EXPECT_EQ(drawn.At(20, 10), 255);
    // Row 11 is one pixel from the line, just where a stroke two pixels wide ends. The point (41,
    // 10) is as far from the line's end at 40.
    EXPECT_EQ(drawn.At(20, 11), 127);
    EXPECT_EQ(drawn.At(20, 12), 0);
    EXPECT_EQ(drawn.At(41, 10), 127); // round ends
}

TEST_F(AaRasterizer, GivesStripesTheirOwnCoverage)
{
    AaRenderSettings settings = SettingsOf(64);
    settings.lcdMode = 1;
    Glyph glyph;
    glyph.Box(0, 0, 320, 320);
    const Drawn drawn = Draw(glyph.Finish(), settings);
    const auto at = [&](int x) {
        return reinterpret_cast<uint32_t*>(
            drawn.image->pixels)[(10 - drawn.box.originY) * drawn.box.width + x - drawn.box.originX];
    };
    EXPECT_EQ(at(-2), 0u);
    // The left edge is at 0 and the channels are sampled at -1/3, 0 and 1/3. The ramp gives 42.5,
    // 127.5 and 212.5, which stripes round up where grey would cut them off.
    EXPECT_EQ(at(0) & 0xff0000, 43u << 16); // a third of a pixel outside, on the edge and inside
    EXPECT_EQ(at(0) & 0xff00, 128u << 8);
    EXPECT_EQ(at(0) & 0xff, 213u);
    EXPECT_EQ(at(5), 0xffffffffu);
}

TEST_F(AaRasterizer, DistancesMatchThoseToEverySegment)
{
    std::mt19937 random(7);
    std::uniform_real_distribution<float> place(-2, 34);
    for (int round = 0; round < 200; round++) {
        std::vector<AaElement> elements = { { kAaMove, place(random), place(random), 0, 0 } };
        // The fourth line keeps the x before it and is exactly vertical, which random points would
        // hardly give.
        for (int i = 0; i < 6; i++)
            elements.push_back({ kAaLine, i == 3 ? elements.back().x : place(random), place(random), 0, 0 });
        AaFlatOutline flat = { kAaStroked, 0, int(elements.size()), nullptr };
        flat.elements = elements.data();
        std::vector<float> samples(96 * 32);
        // Three samples a pixel across and one upwards: 96 columns cover 32 pixels.
        AaDistanceGrid grid = { 96, 32, 1.0f / 3, 1, 3, 1, samples.data() };
        grid.Clear();
        constexpr float kBand = 1.3f;
        grid.AddDistances(flat, kBand);
        // The vector owns the elements, so flat gives them up before its own end.
        flat.elements = nullptr;
        for (int i = 0; i < 96 * 32; i++) {
            const float x = float(i % 96) / 3;
            const float y = float(i / 96);
            float nearest = 1000;
            for (size_t k = 1; k < elements.size(); k++) {
                const float dx = elements[k].x - elements[k - 1].x;
                const float dy = elements[k].y - elements[k - 1].y;
                const float t = std::clamp(
                    ((x - elements[k - 1].x) * dx + (y - elements[k - 1].y) * dy) / (dx * dx + dy * dy), 0.0f, 1.0f);
                nearest = std::min(nearest, std::hypot(x - elements[k - 1].x - t * dx, y - elements[k - 1].y - t * dy));
            }
            // Within the band the distance has to be right, and negative since nothing is marked
            // as inside yet. From 1.3 to 1.95 either a distance or kFar will do; beyond that the
            // sample must be untouched.
            if (nearest < kBand - 0.001f) {
                ASSERT_NEAR(samples[size_t(i)], -nearest, 0.001f) << "round " << round << " sample " << i;
            } else if (nearest > kBand * 1.5f) {
                ASSERT_EQ(samples[size_t(i)], AaDistanceGrid::kFar);
            }
        }
    }
}

TEST_F(AaRasterizer, SurvivesHostileNumbers)
{
    const float bad[] = { NAN, INFINITY, -INFINITY, 1e30f, -1e30f };
    for (const float value : bad) {
        SCOPED_TRACE(value);
        // The number goes in turn into each cut-off, into a corner, into a corner that the box
        // doesn't show, and into a corner with the stem fitter on. No coverage is expected; the
        // calls just have to return.
        for (int what = 0; what < 5; what++) {
            Glyph glyph;
            glyph.Box(0, 0, 320, 320);
            AaRenderSettings settings = SettingsOf(64);
            settings.gridFitType = what == 4 ? kAaFitStrokes : kAaFitNone;
            if (what == 0)
                settings.outsideCutoff = value;
            if (what == 1)
                settings.insideCutoff = value;
            if (what >= 2)
                glyph.commands[1].x = value;
            GlyphOutline* outline = glyph.Finish();
            if (what == 3)
                outline->xMax = 320; // a box that doesn't hold the glyph
            const Outline unit(AaNormalizeOutline(nullptr, outline));
            AaPlacement placement;
            AaPixelBox box;
            AaGlyphScale scale;
            AaComputePlacement(nullptr, unit.get(), settings, placement, box, scale, nullptr, false);
            // Such a box is allowed, but an image for it could take gigabytes.
            if (box.width > 1023 || box.height > 1023)
                continue;
            const Image image(AaCreateGlyphImage(nullptr, 0, box.width, box.height, 0));
            AaRenderGlyph(nullptr, unit.get(), placement, *image);
        }
    }
}

// ---- Fitting

TEST_F(AaPlacing, FitsStemsAndHeightsToPixels)
{
    Glyph glyph;
    glyph.Box(0, 0, 640, 640);
    AaNormalizedOutline hints = {};
    hints.stemPitch = 2.4f / 64;
    hints.height = 6.3f / 64;
    hints.hintFlags = kAaHasStem | kAaHasHeight;
    AaStoreHints(hints, *glyph.Finish());
    const Outline unit(AaNormalizeOutline(nullptr, &glyph.outline));

    // A pitch of 2.4 pixels goes to 2, or to 7/3 when columns may be thirds. Mode 3 has its thirds
    // in the rows, so there 6.3 goes to 19/3. Whole heights go up, from 6.3 to 7, though 6 is
    // nearer. Turned text isn't fitted and reports so.
    const struct {
        int gridFit;
        float angle;
        int lcd;
        float columns; // how wide a pitch becomes, pixels
        float rows;
        int reported;
    } cases[] = {
        { kAaFitNone, 0, 0, 2.4f, 6.3f, kAaFitNone },
        { kAaFitPixel, 0, 0, 2, 7, kAaFitPixel },
        { kAaFitSubpixel, 0, 0, 7 / 3.0f, 7, kAaFitSubpixel },
        { kAaFitSubpixel, 0, 3, 2, 19 / 3.0f, kAaFitSubpixel },
        { kAaFitPixel, 0.5f, 0, 2.4f, 6.3f, kAaFitNone },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.gridFit << ' ' << c.angle << ' ' << c.lcd);
        AaRenderSettings settings = SettingsOf(64);
        settings.x = settings.anchorX = 10.3f;
        settings.y = settings.anchorY = 20.4f;
        settings.gridFitType = c.gridFit;
        settings.angle = c.angle;
        settings.lcdMode = c.lcd;
        AaPlacement placement;
        AaPixelBox box;
        AaGlyphScale scale;
        AaPlacementRecord record;
        AaComputePlacement(nullptr, unit.get(), settings, placement, box, scale, &record, false);
        EXPECT_EQ(placement.gridFitType, c.reported);
        EXPECT_NEAR(scale.fittedX / scale.rawX * 2.4f, c.columns, 0.01f);
        EXPECT_NEAR(scale.fittedY / scale.rawY * 6.3f, c.rows, 0.01f);

        // The same image serves another place when that has the same fraction.
        settings.x = settings.anchorX = 40.3f;
        // Both moves are whole, 30 pixels in x and -7 in y, so the record alone must give the old
        // origin moved by as much.
        settings.y = settings.anchorY = 13.4f;
        int32_t originX = 0;
        int32_t originY = 0;
        AaGlyphScale again;
        AaPlaceCachedImage(nullptr, settings, record, originX, originY, again, false);
        EXPECT_EQ(originX, box.originX + 30);
        EXPECT_EQ(originY, box.originY - 7);
        EXPECT_EQ(again.fittedX, scale.fittedX);
        EXPECT_NEAR(again.shiftY, scale.shiftY, 0.001f);
    }
}

// A horizontal bar with its lower edge at 10.2, as the fitter leaves it.
TEST_F(AaStemFitting, FilledBarsTakeWholeRows)
{
    // The lower edge moves to the row's border at 10.5. A bar of 0.3 grows with the scale: 0.5 at
    // 14 pixels a unit, 0.75 at 22 and a whole row at 30. One of 1.7 is moved but keeps its
    // thickness.
    const struct {
        float thickness;
        float pixelsPerUnit;
        float fitted; // thickness; 0: left alone
    } cases[] = {
        { 0.8f, 20, 0.875f },
        { 0.8f, 5, 0 },
        { 0.3f, 14, 0.5f },
        { 0.3f, 22, 0.75f },
        { 0.3f, 30, 1 },
        { 1.7f, 30, 1.7f },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.thickness << " at " << c.pixelsPerUnit);
        Glyph bar;
        bar.Box(0, 10.2f, 20, 10.2f + c.thickness);
        ASSERT_TRUE(AaFitFilledOutline(nullptr, bar.commands.data(), int(bar.commands.size()), c.pixelsPerUnit));
        const float low = bar.commands[0].y;
        const float high = bar.commands[2].y;
        EXPECT_NEAR(low, c.fitted ? 10.5f : 10.2f, 0.001f);
        EXPECT_NEAR(high - low, c.fitted ? c.fitted : c.thickness, 0.001f);
        EXPECT_EQ(bar.commands[4].y, low); // closed again
    }
    // A line with no move before it has no starting point, so the fitter refuses the outline.
    AaElement unopened[] = { { kAaLine, 0, 0, 0, 0 }, { kAaLine, 1, 1, 0, 0 } };
    EXPECT_FALSE(AaFitFilledOutline(nullptr, unopened, 2, 20));
}

TEST_F(AaStemFitting, FilledBarsKeepApart)
{
    // Both middles lie in row 10, but the lower one can step back.
    Glyph glyph;
    glyph.Box(0, 10.1f, 20, 10.5f).Box(0, 11.2f, 20, 11.6f);
    ASSERT_TRUE(AaFitFilledOutline(nullptr, glyph.commands.data(), int(glyph.commands.size()), 20));
    // A lone bar at 10.2 goes up to 10.5. If this one did too, no empty row would be left below
    // the other bar at 11.5.
    EXPECT_NEAR(glyph.commands[0].y, 9.5f, 0.001f);
    EXPECT_NEAR(glyph.commands[5].y, 11.5f, 0.001f);
}

TEST_F(AaStemFitting, StrokesGetWholeWidths)
{
    // An odd width has its middle on a sample row, an even one between two: 2 around 10.5 covers
    // 9.5 to 11.5, and 3 around 10 covers 8.5 to 11.5. The step from 1 to 2 lies between 1.505 and
    // 1.51, and 0.2 is raised to 1.
    const struct {
        float width;
        float fitted;
        float row;
    } cases[] = { { 1.51f, 2, 10.5f }, { 1.505f, 1, 10 }, { 0.2f, 1, 10 }, { 2.6f, 3, 10 } };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.width);
        AaElement line[] = { { kAaMove, 2, 10.3f, 0, 0 }, { kAaLine, 12, 10.3f, 0, 0 } };
        float width = c.width;
        ASSERT_TRUE(AaFitStrokedOutline(nullptr, line, 2, width, 0, 0, 20, 20));
        EXPECT_EQ(width, c.fitted);
        EXPECT_EQ(line[1].y, c.row);
    }
    // A slanted line has no row to settle in, so its end keeps its height.
    AaElement slanted[] = { { kAaMove, 2, 3, 0, 0 }, { kAaLine, 12, 10.25f, 0, 0 } };
    float width = 1;
    ASSERT_TRUE(AaFitStrokedOutline(nullptr, slanted, 2, width, 0, 0, 20, 20));
    EXPECT_NEAR(slanted[1].y, 10.25f, 0.001f);
}

// ---- Hints

GlyphOutline* LetterOf(uint32_t, void* data, int code)
{
    auto& glyph = *static_cast<Glyph*>(data);
    // Each call throws the last letter away, so an outline is good only until the next one is
    // asked for.
    glyph = Glyph();
    switch (code) {
    case 'Z': // cap height 700
        glyph.Box(0, 0, 500, 80).Box(200, 80, 300, 620).Box(0, 620, 500, 700);
        break;
    case 'z': // x-height 500
        glyph.Box(0, 0, 400, 80).Box(150, 80, 250, 420).Box(0, 420, 400, 500);
        break;
    case 'L':
        glyph.Box(60, 0, 160, 700).Box(60, 0, 400, 80);
        break;
    case 'l':
        glyph.Box(50, 0, 140, 700);
        break;
    case 'h':
        glyph.Box(50, 0, 140, 700).Box(50, 420, 400, 500).Box(310, 0, 400, 500);
        break;
    case '_':
        glyph.Box(0, -60, 500, -20);
        break;
    default:
        // The font lacks all other letters. None of the six is Hebrew, so hebrewHeight stays 0
        // below.
        return nullptr;
    }
    return glyph.Finish(code);
}

TEST_F(AaHints, MeasuresLettersByThoseOfTheFont)
{
    Glyph glyph;
    const std::unique_ptr<AaFontMetrics, Free> metrics(AaAnalyzeFont(nullptr, &glyph, LetterOf, nullptr));
    constexpr float kStep = 12; // units between two samples
    EXPECT_NEAR(metrics->capHeight, 700, kStep);
    EXPECT_NEAR(metrics->xHeight, 500, kStep);
    EXPECT_NEAR(metrics->upperStemX, 60, kStep);
    EXPECT_NEAR(metrics->lowerStemX, 50, kStep);
    EXPECT_EQ(metrics->hebrewHeight, 0);

    // The stems of h start at 50 and 310, hence the pitch of 260. Z has no stem at its left side,
    // so it gets the 60 that the font's capitals have, as does the underscore.
    const struct {
        int code;
        float stemX;
        float pitch;
        float height;
    } cases[] = { { 'h', 50, 260, 500 }, { 'Z', 60, 0, 700 }, { '_', 60, 0, 20 } };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.code);
        GlyphOutline* outline = LetterOf(0, &glyph, c.code);
        AaAnalyzeGlyph(nullptr, metrics.get(), outline);
        AaNormalizedOutline hints = {};
        AaLoadHints(*outline, hints);
        EXPECT_EQ(hints.hintFlags, uint32_t(kAaHasStem | kAaHasHeight));
        EXPECT_NEAR(hints.stemX * kEm, c.stemX, kStep);
        EXPECT_NEAR(hints.stemPitch * kEm, c.pitch, kStep);
        EXPECT_NEAR(hints.height * kEm, c.height, kStep);
    }
}

TEST_F(AaHints, KnowsWhatToLookFor)
{
    // Neighbouring codes pin the ends of ranges: 511 and 512, 0x0e31 and 0x0e32. The code -1,
    // which is no character, counts as upper with no edges to look for.
    const struct {
        int code;
        int left, upper, isUpper;
    } cases[] = {
        { 'm', 3, 0, 0 },
        { 'h', 2, 0, 0 },
        { 'B', 2, 0, 1 },
        { '"', 2, 1, 1 },
        { ':', 1, 2, 1 },
        { '=', 0, 2, 1 },
        { 'A', 0, 0, 1 },
        { 's', 0, 0, 0 },
        { 511, 2, 0, 0 },
        { 512, 0, 0, 1 },
        { 0x0e31, 0, 0, 1 },
        { 0x0e32, 2, 0, 1 },
        { 0x0627, 1, 0, 1 },
        { -1, 0, 0, 1 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.code);
        const AaCharClass found = AaClassifyChar(c.code);
        EXPECT_EQ(found.leftEdges, c.left);
        EXPECT_EQ(found.upperEdges, c.upper);
        EXPECT_EQ(found.isUpper, c.isUpper);
    }
}

// ---- The cache

class CacheTest : public HeapTest {
protected:
    void Make(uint32_t maxBytes, uint32_t maxEntries)
    {
        m_cache = AaCacheCreate(nullptr, { maxBytes, maxEntries, AaCacheKind::kImages, 2, 4 });
    }
    ~CacheTest() override { AaCacheDestroy(nullptr, m_cache); }

    // Finding comes first because for a missing key it returns the slot that AaCacheInsert fills.
    // One reference is the cache's own; extra ones play a user of the image. A refused image still
    // belongs to the caller and is freed here.
    bool Insert(uint32_t id, uint32_t stamp, int extraReferences = 0)
    {
        const uint32_t key[] = { 1, 2, 3, id };
        bool found = false;
        void* slot = AaCacheFind(nullptr, m_cache, key, true, found, stamp);
        EXPECT_FALSE(found);
        // 1000 bytes of pixels and a header: a cache of 3500 bytes holds three of these, one of
        // 900 none.
        AaGlyphImage* image = AaCreateGlyphImage(nullptr, 0, 100, 10, 0);
        image->refCount = 1 + extraReferences;
        if (AaCacheInsert(nullptr, m_cache, slot, key, image, stamp))
            return true;
        FixedFree(image);
        return false;
    }
    AaGlyphImage* Find(uint32_t id, bool touch = false, uint32_t stamp = 0)
    {
        const uint32_t key[] = { 1, 2, 3, id };
        bool found = false;
        void* value = AaCacheFind(nullptr, m_cache, key, touch, found, stamp);
        return found ? static_cast<AaGlyphImage*>(value) : nullptr;
    }

    AaGlyphCache* m_cache = nullptr;
};

TEST_F(CacheTest, KeepsWhatWasUsedLast)
{
    Make(3500, 100);
    for (uint32_t id = 0; id < 3; id++)
        ASSERT_TRUE(Insert(id, id));
    // This look leaves the order alone; the next one is a use and makes 1 younger than 2.
    Find(0, false);
    EXPECT_TRUE(Find(1, true, 3));
    ASSERT_TRUE(Insert(3, 4));
    EXPECT_FALSE(Find(0)); // looking isn't using
    EXPECT_TRUE(Find(1));
    // The order is now 2, 1, 3, so 2 has to go, although 1 was inserted before it.
    ASSERT_TRUE(Insert(4, 5));
    EXPECT_FALSE(Find(2));
    EXPECT_TRUE(Find(1));
    EXPECT_TRUE(Find(3));
    EXPECT_LE(AaCacheGetUse(*m_cache).bytes, 3500u);
}

// Text grows and shrinks for long: the images of the last sizes are there, and no others.
TEST_F(CacheTest, LivesWithAThousandSizes)
{
    constexpr uint32_t kMostBytes = 20000;
    Make(kMostBytes, 100);
    std::mt19937 random(1);
    std::vector<uint32_t> sizes; // the last one used first
    for (uint32_t stamp = 0; stamp < 5000; stamp++) {
        // Even steps choose among 12 sizes and odd ones among 1000, so some images keep coming
        // back while others push in between.
        const uint32_t size = random() % (stamp % 2 ? 1000 : 12);
        // The vector models the order the cache should have: a size used again moves to the front.
        const auto known = std::ranges::find(sizes, size);
        if (known != sizes.end())
            sizes.erase(known);
        ASSERT_TRUE(Find(size, true, stamp) || Insert(size, stamp));
        sizes.insert(sizes.begin(), size);
        const AaCacheUse use = AaCacheGetUse(*m_cache);
        ASSERT_LE(use.bytes, kMostBytes + 100);
        ASSERT_GE(use.count, std::min<size_t>(sizes.size(), 15));
        // The front of the list has to be cached and the rest gone, with no gap. These looks don't
        // touch, so they leave the order as it is.
        for (uint32_t i = 0; i < std::min<size_t>(sizes.size(), 50); i++)
            ASSERT_EQ(Find(sizes[i]) != nullptr, i < use.count) << "step " << stamp << ", place " << i;
    }
}

TEST_F(CacheTest, PurgesUpToAnImageInUse)
{
    Make(100000, 100);
    for (uint32_t id = 0; id < 4; id++)
        ASSERT_TRUE(Insert(id, 10 + id, id == 2));
    AaCachePurgeOlder(nullptr, m_cache, 9);
    EXPECT_EQ(AaCacheGetUse(*m_cache).count, 4u);
    // All four stamps, 10 to 13, are older than 20. Purging takes 0 and 1 and stops at 2, which
    // has a second reference, so 3 stays too although nobody uses it.
    AaCachePurgeOlder(nullptr, m_cache, 20);
    EXPECT_EQ(AaCacheGetUse(*m_cache).count, 2u);
    // The user's reference goes back before the fixture destroys the cache.
    Find(2)->refCount--;
}

TEST_F(CacheTest, RefusesWhatCannotFit)
{
    Make(900, 100);
    EXPECT_FALSE(Insert(1, 0));
    EXPECT_EQ(AaCacheGetUse(*m_cache).count, 0u);
    // Make overwrites the pointer, and the fixture destroys only the last cache.
    AaCacheDestroy(nullptr, m_cache);
    Make(100000, 1);
    EXPECT_TRUE(Insert(1, 0));
    // There is room for one entry, so 2 gets in by pushing 1 out.
    EXPECT_TRUE(Insert(2, 0));
    EXPECT_FALSE(Find(1));
    EXPECT_TRUE(Find(2));
}

} // namespace

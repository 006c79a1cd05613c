#include "display/ShownMovie.h"
#include "display/TextRenderOptions.h"
#include "text/FieldFixture.h"
#include "text/GlyphOutlines.h"
#include "text/GlyphRenderContext.h"
#include "text/TextEngineHost.h"
#include "text/TextServices.h"
#include "textengine/font/Font.h"
#include "textengine/font/FontSet.h"
#include "tools/testkit/PictureTest.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

constexpr int kAdvanced = 1 << 6; // of CSMTextSettings
constexpr int kFitNothing = 0, kFitPixels = 1 << 3;

// How much dark a picture has, and where its middle lies.
struct Ink {
    double sum = 0;
    double x = 0;
    double y = 0;

    explicit Ink(BitmapSurface& surface)
    {
        const Picture picture = Picture::FromSurface(surface);
        for (int i = 0; i < int(picture.pixels.size()); i++) {
            const double dark = 255 - int(picture.pixels[size_t(i)] & 0xff);
            sum += dark / 255;
            x += dark / 255 * (i % picture.width);
            y += dark / 255 * (i / picture.width);
        }
        x /= sum;
        y /= sum;
    }
};

// A static text of blocks, 500 units wide and high, on the line.
struct ShownText {
    explicit ShownText(int settings, TwipsMatrix matrix = TwipsMatrix(), int letters = 3)
        : movie(10)
    {
        ShapeMaker block;
        block.Fill(block.Solid(0)).Rectangle(0, -500, 500, 500);
        const int font = movie.Font("Letters", { { 'a', 700, block } }, 800, 200);
        TextRun run = { font, 400, 0xff000000, 203, 407, {} };
        for (int i = 0; i < letters; i++)
            run.glyphs.push_back({ 0, 280 });
        const int text = movie.StaticText({ 0, 1600, 0, 600 }, { run });
        movie.Tag(74, TagWriter().U16(text).U8(settings).Float(0).Float(0).U8(0).bytes);
        Placement placement;
        placement.character = text;
        placement.depth = 1;
        placement.matrix = matrix;
        movie.Place(placement).ShowFrame();
        shown.emplace(movie);
        (*shown)->text = &services;
        Redraw();
    }
    void Redraw()
    {
        shown->Root()->InvalidateCachedRenderingDeep(false);
        shown->Display().InvalidateStage();
        shown->Update();
    }
    AaCacheUse Images() const { return AaCacheGetUse(*TextRendererSettings::Of(*shown->player).BitmapCache()); }

    TextServices services; // outlives the player
    SmallMovie movie;
    std::optional<ShownMovie> shown;
};

TEST(AdvancedText, LiesWhereItsShapesWould)
{
    const struct {
        const char* name;
        TwipsMatrix matrix;
        double toTheRight; // pixels; upright glyphs are moved to places that they share
    } cases[] = {
        { "upright", TwipsMatrix(), 0.5 },
        { "larger", TwipsMatrix::Scale(2, 2, 20, 400), 0.5 },
        { "turned", TwipsMatrix { 0.8, 0.6, -0.6, 0.8, 600, 100 }, 0 },
        { "mirrored", TwipsMatrix { -1, 0, 0, 1, 1500, 0 }, 0 },
        { "upside down", TwipsMatrix { 1, 0, 0, -1, 0, 1000 }, 0 },
        { "slanted", TwipsMatrix { 1, 0, -0.5, 1, 400, 0 }, 0 },
    };
    constexpr double kTolerance = 0.3;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ShownText shapes(0, c.matrix);
        ShownText advanced(kAdvanced | kFitNothing, c.matrix);
        const Ink expected(shapes.shown->picture);
        const Ink ink(advanced.shown->picture);
        EXPECT_NEAR(ink.sum, expected.sum, expected.sum * 0.1);
        EXPECT_NEAR(ink.x, expected.x + c.toTheRight, kTolerance);
        EXPECT_NEAR(ink.y, expected.y, kTolerance);
    }
}

TEST(AdvancedText, SharesThePicturesOfItsGlyphs)
{
    ShownText text(kAdvanced | kFitPixels);
    EXPECT_EQ(text.Images().count, 1u); // of three letters
    const uint32_t misses = text.Images().misses;
    text.Redraw();
    EXPECT_EQ(text.Images().misses, misses);

    TestPlayer::clockMs += 20000;
    TextRendererSettings::TrimCaches(*text.shown->player);
    EXPECT_GT(text.Images().count, 0u); // on the stage still
    text.shown->Root()->InvalidateCachedRenderingDeep(false);
    TextRendererSettings::TrimCaches(*text.shown->player);
    EXPECT_EQ(text.Images().count, 0u);
}

TEST(AdvancedText, TheEndOfAFontIsNoHint)
{
    ShownText text(0);
    const uint8_t bytes[8] = {};
    const auto hashOf = [&](int length) {
        CharacterDef font((*text.shown)->RootMovie(), 100, kKindFont, kTagDefineFont2);
        font.tagData = font.font.data = bytes;
        font.tagLength = font.font.length = length;
        font.font.alignZones = bytes + length;
        font.font.alignZonesLength = int(sizeof bytes) - length;
        const uint32_t hash = FontContentHash(*text.shown->player, font);
        font.FreeData();
        return hash;
    };
    EXPECT_NE(hashOf(4), hashOf(6));
}

// Memory may get short at any time: then tables of the system's fonts go, and come again.
TEST(AdvancedText, AFontStaysWhileItsLetterIsDrawn)
{
    ShownText text(0);
    CorePlayer& player = *text.shown->player;
    static TextEngineHost* host;
    host = &TextEngineHost::Of(*player.globals, nullptr);
    tle_status failure = 0;
    tle_font* const font = tle_find_font(&failure, host->Fonts(), { u"Noto Sans CJK SC", 16, false, false });
    ASSERT_TRUE(font) << "fonts-noto-cjk is missing";
    tle_allocator& allocator = *host->Allocator();
    static void* (*allocate)(tle_allocator*, size_t);
    allocate = std::exchange(allocator.allocate, [](tle_allocator* self, size_t size) {
        host->OnMemoryStatus(kMemoryAboveSoftLimit);
        return allocate(self, size);
    });
    BuiltOutline letter;
    EXPECT_TRUE(BuildGlyphOutline(player, TextRendererSettings::Of(player), TextEngineHost::CharacterOf(*font),
        int(tle_font_glyph(&failure, font, u'\u6f22')), 20, letter));
    allocator.allocate = allocate;
}

TEST(AdvancedText, FieldsHaveIt)
{
    ShownField field({}, { 0, 3000, 0, 1200 });
    field.node->GetTextObject()->antiAliasType = TextRenderOptions::kAdvanced;
    field.edit->SetText("aba");
    field.shown->Update();
    EXPECT_GT(AaCacheGetUse(*TextRendererSettings::Of(*field.shown->player).BitmapCache()).count, 0u);
}

TEST(AdvancedText, StaysShapesWhenItsMovieSaysSo)
{
    ShownText text(kAdvanced);
    EXPECT_TRUE(UsesAdvancedAntiAliasing(*text.shown->Child(1)));
    (*text.shown)->RootMovie()->antiAliasing = 0;
    EXPECT_FALSE(UsesAdvancedAntiAliasing(*text.shown->Child(1)));
}

// ---- Tables

TEST(CsmTables, FindFontsByNameAndStyle)
{
    ShownText player(0, TwipsMatrix(), 1); // for its heap
    CsmTableList list;
    CsmFontEntry* bold = list.Replace("Face", CsmFontEntry::kBold);
    EXPECT_EQ(list.Find("Face", CsmFontEntry::kBold), bold);
    EXPECT_EQ(list.Find("Face", CsmFontEntry::kItalic), nullptr);
    CsmFontEntry* both = list.Replace("Face", CsmFontEntry::kBoldItalic);
    EXPECT_EQ(list.Find("Face", CsmFontEntry::kItalic), both);
    EXPECT_EQ(list.Find("Face", CsmFontEntry::kNormal), nullptr);
    bold->rows.Add(CsmSettings());
    EXPECT_EQ(list.Replace("Face", CsmFontEntry::kBold)->rows.Count(), 0);
}

TEST(CsmTables, InterpolateBetweenSizes)
{
    ShownText player(0, TwipsMatrix(), 1);
    CsmFontEntry entry;
    for (const float size : { 20.0f, 10.0f })
        entry.rows.Add({ size, 0, size / 10, -size / 10 });
    TextRenderOptions options;
    const struct {
        float size, thickness, sharpness;
        float inside, outside;
    } cases[] = {
        { 15, 0, 0, 1.5f, -1.5f },
        { 5, 0, 0, 1, -1 },
        { 40, 0, 0, 2, -2 },
        { 10, 300, 0, 1 - 0.2f, -1 - 0.2f }, // 200 is the most
        { 10, 0, -500, 1 + 0.2f, -1 - 0.2f },
        { 10, NAN, NAN, 1, -1 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.size << ' ' << c.thickness << ' ' << c.sharpness);
        options.thickness = c.thickness;
        options.sharpness = c.sharpness;
        const CsmSettings row = InterpolateCsmRow(&options, c.size, FindCsmRows(entry, c.size, 0));
        EXPECT_NEAR(row.adjustedInside, c.inside, 1e-5f);
        EXPECT_NEAR(row.adjustedOutside, c.outside, 1e-5f);
    }
    EXPECT_TRUE(FindCsmRows(entry, 10, 1).IsEmpty());
}

} // namespace

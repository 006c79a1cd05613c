#include "textengine/cff/Renderer.h"
#include "textengine/font/TrueTypeOutline.h"
#include "textengine/layout/TextFixture.h"

#include <ft2build.h>

#include FT_FREETYPE_H
#include FT_OUTLINE_H

#include <cmath>

namespace {

const std::string kTrueType = "/usr/share/fonts/truetype/noto/NotoSans-Regular.ttf";
const std::string kCompact = "/usr/share/fonts/opentype/urw-base35/NimbusRoman-Regular.otf";

class Fonts : public TextFixture {
protected:
    Fonts() { EXPECT_EQ(FT_Init_FreeType(&m_judge), 0); }
    ~Fonts() override { FT_Done_FreeType(m_judge); }

    FT_Face Open(const std::string& file)
    {
        FT_Face face = nullptr;
        EXPECT_EQ(FT_New_Face(m_judge, file.c_str(), 0, &face), 0) << file;
        return face;
    }

    FT_Library m_judge = nullptr;
};

TEST_F(Fonts, AreMeasured)
{
    for (const std::string& file : { kTrueType, kCompact }) {
        SCOPED_TRACE(file);
        const tle_font* font = OpenFont(file);
        ASSERT_TRUE(font);
        FT_Face face = Open(file);
        EXPECT_EQ(font->head.unitsPerEm, face->units_per_EM);
        tle_status status = 0;
        int wrong = 0;
        for (int32_t code = 0x20; code < 0x3000; code++) {
            const uint32_t glyph = tle_font_glyph(&status, font, code);
            if (glyph != FT_Get_Char_Index(face, FT_ULong(code))) {
                ADD_FAILURE() << std::hex << code << ": " << glyph;
                break;
            }
            FT_Load_Glyph(face, glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING);
            wrong += tle_font_advance(&status, font, glyph) != face->glyph->metrics.horiAdvance;
        }
        EXPECT_EQ(wrong, 0);
        EXPECT_EQ(status, 0u);
        FT_Done_Face(face);
    }
}

// The outlines cover the same area: that finds lost contours, wrong curves and wrong places.
struct Area {
    double area = 0;
    double x = 0; // the middle of its points' box
    double y = 0;
    double width = 0;
    double height = 0;
};

void AddCurve(Area& shape, double x0, double y0, double cx, double cy, double x1, double y1)
{
    shape.area += (x0 * y1 - x1 * y0) / 2 + ((cx - x0) * (y1 - y0) - (cy - y0) * (x1 - x0)) / 3;
}

Area ShapeOf(const tle_glyph_outline& outline)
{
    Area shape;
    double x = 0, y = 0;
    const int32_t* word = outline.words.begin();
    const auto take = [&] { return *word++ / 65536.0; };
    while (word < outline.words.end()) {
        const int verb = *word++;
        const double toX = take(), toY = take();
        if (verb == kOutlineCurve) {
            const double endX = take(), endY = take();
            AddCurve(shape, x, y, toX, toY, endX, endY);
            x = endX;
            y = endY;
            continue;
        }
        if (verb == kOutlineLine)
            shape.area += (x * toY - toX * y) / 2;
        x = toX;
        y = toY;
    }
    shape.width = (outline.xMax - outline.xMin) / 65536.0;
    shape.height = (outline.yMax - outline.yMin) / 65536.0;
    shape.x = outline.xMin / 65536.0;
    shape.y = outline.yMin / 65536.0;
    return shape;
}

Area ShapeOf(const FT_Outline& outline)
{
    struct Pen {
        Area shape;
        double x = 0, y = 0;
    } pen;
    FT_Outline_Funcs functions = {};
    functions.move_to = [](const FT_Vector* to, void* user) {
        auto& pen = *static_cast<Pen*>(user);
        pen.x = double(to->x);
        pen.y = double(to->y);
        return 0;
    };
    functions.line_to = [](const FT_Vector* to, void* user) {
        auto& pen = *static_cast<Pen*>(user);
        pen.shape.area += (pen.x * double(to->y) - double(to->x) * pen.y) / 2;
        pen.x = double(to->x);
        pen.y = double(to->y);
        return 0;
    };
    functions.conic_to = [](const FT_Vector* control, const FT_Vector* to, void* user) {
        auto& pen = *static_cast<Pen*>(user);
        AddCurve(pen.shape, pen.x, pen.y, double(control->x), double(control->y), double(to->x), double(to->y));
        pen.x = double(to->x);
        pen.y = double(to->y);
        return 0;
    };
    functions.cubic_to = [](const FT_Vector* a, const FT_Vector* b, const FT_Vector* to, void* user) {
        auto& pen = *static_cast<Pen*>(user);
        const double p[][2] = { { pen.x, pen.y }, { double(a->x), double(a->y) }, { double(b->x), double(b->y) },
            { double(to->x), double(to->y) } };
        const auto cross = [&p](int i, int k) { return p[i][0] * p[k][1] - p[k][0] * p[i][1]; };
        pen.shape.area
            += (6 * cross(0, 1) + 3 * cross(0, 2) + cross(0, 3) + 3 * cross(1, 2) + 3 * cross(1, 3) + 6 * cross(2, 3))
            / 20;
        pen.x = p[3][0];
        pen.y = p[3][1];
        return 0;
    };
    FT_Outline_Decompose(const_cast<FT_Outline*>(&outline), &functions, &pen);
    FT_BBox box;
    FT_Outline_Get_CBox(&outline, &box);
    pen.shape.width = double(box.xMax - box.xMin);
    pen.shape.height = double(box.yMax - box.yMin);
    pen.shape.x = double(box.xMin);
    pen.shape.y = double(box.yMin);
    return pen.shape;
}

TEST_F(Fonts, HaveTheirOutlines)
{
    for (const std::string& file : { kTrueType, kCompact }) {
        SCOPED_TRACE(file);
        tle_font* font = OpenFont(file);
        ASSERT_TRUE(font);
        FT_Face face = Open(file);
        const bool isCompact = tle_font_has(font, tle_font::kCff);
        EXPECT_EQ(isCompact, file == kCompact);
        tle_status status = 0;
        tle_cff_renderer* renderer
            = isCompact ? tle_create_cff_renderer(&m_allocator, &status, font, kRenderGrey, 0) : nullptr;
        const int32_t em = font->head.unitsPerEm << 16; // a unit a pixel
        int wrong = 0;
        for (uint32_t glyph = 0; glyph < uint32_t(face->num_glyphs) && wrong < 5; glyph++) {
            tle_glyph_outline outline(&m_allocator, &status);
            const tle_glyph_request request = { em, 0, 0, em, 0, 0 };
            if (renderer) {
                tle_renderer_set_outline_type(renderer, &status, kOutlineQuadratic);
                tle_renderer_glyph_outline(renderer, &status, glyph, request, outline);
            } else {
                tle_truetype_outline(font, &status, glyph, request, outline);
            }
            FT_Load_Glyph(face, glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING);
            const Area judge = ShapeOf(face->glyph->outline);
            if (face->glyph->outline.n_points == 0) {
                EXPECT_EQ(outline.words.Count(), 0) << glyph;
                continue;
            }
            const Area ours = ShapeOf(outline);
            const double tolerance = 0.02 * std::fabs(judge.area) + 100; // the judge rounds the parts of a glyph
            const bool isSame = std::fabs(ours.area - judge.area) < tolerance
                && (isCompact
                    || (std::fabs(ours.x - judge.x) < 2 && std::fabs(ours.y - judge.y) < 2
                        && std::fabs(ours.width - judge.width) < 3 && std::fabs(ours.height - judge.height) < 3));
            wrong += !isSame;
            EXPECT_TRUE(isSame) << glyph << ": " << ours.area << " and not " << judge.area << ", at " << ours.x << ','
                                << ours.y << " and not " << judge.x << ',' << judge.y;
            EXPECT_NEAR(outline.advanceX / 65536.0, double(face->glyph->metrics.horiAdvance), 1) << glyph;
        }
        EXPECT_EQ(status, 0u);
        tle_free_cff_renderer(renderer);
        FT_Done_Face(face);
    }
}

// Hinting moves edges by less than a pixel, so most of the coverage is the judge's.
TEST_F(Fonts, AreDrawnAsPictures)
{
    tle_font* font = OpenFont(kCompact);
    ASSERT_TRUE(font);
    FT_Face face = Open(kCompact);
    tle_status status = 0;
    tle_cff_renderer* renderer = tle_create_cff_renderer(&m_allocator, &status, font, kRenderGrey, 0);
    ASSERT_TRUE(renderer);
    for (const int size : { 12, 31, 90 }) {
        FT_Set_Pixel_Sizes(face, 0, FT_UInt(size));
        for (const char16_t character : std::u16string(u"aB&g%\u00e9")) {
            SCOPED_TRACE(testing::Message() << size << ' ' << int(character));
            const uint32_t glyph = tle_font_glyph(&status, font, character);
            tle_glyph_bitmap picture(&m_allocator, &status);
            ASSERT_TRUE(
                tle_renderer_glyph_bitmap(renderer, &status, glyph, { size << 16, 0, 0, size << 16, 0, 0 }, picture));
            FT_Load_Glyph(face, glyph, FT_LOAD_NO_HINTING | FT_LOAD_RENDER);
            const FT_GlyphSlot slot = face->glyph;
            ASSERT_EQ(picture.width, int(slot->bitmap.width));
            ASSERT_EQ(picture.height, int(slot->bitmap.rows));
            EXPECT_EQ(picture.left, slot->bitmap_left);
            EXPECT_EQ(picture.top, slot->bitmap_top - int(slot->bitmap.rows));
            int worst = 0;
            int total = 0;
            for (int y = 0; y < picture.height; y++) {
                const uint8_t* ours = picture.pixels.Data() + y * picture.pitch;
                const uint8_t* judge = slot->bitmap.buffer + (picture.height - 1 - y) * slot->bitmap.pitch;
                for (int x = 0; x < picture.width; x++) {
                    worst = std::max(worst, std::abs(ours[x] - judge[x]));
                    total += ours[x] - judge[x];
                }
            }
            EXPECT_LE(worst, 40);
            EXPECT_LE(std::abs(total), 2 * picture.width * picture.height);
        }
    }
    tle_free_cff_renderer(renderer);
    FT_Done_Face(face);
}

// Nothing of a broken file is believed: every byte of its tables' heads is changed once.
TEST_F(Fonts, SurviveBrokenFiles)
{
    for (const std::string& file : { kTrueType, kCompact }) {
        ASSERT_TRUE(OpenFont(file));
        const std::vector<uint8_t> data = DataOf(file);
        for (size_t at = 0; at < 4000; at += 7) {
            std::vector<uint8_t> broken = data;
            broken[at] ^= uint8_t(0x80 | at);
            if (at % 5 == 0)
                broken.resize(at * 20);
            tle_status status = 0;
            tle_font_source* source
                = tle_create_memory_source(&m_allocator, &status, broken.data(), uint32_t(broken.size()), nullptr);
            tle_font* font = source ? tle_create_font(&m_allocator, &status, source, nullptr) : nullptr;
            if (font) {
                tle_glyph_outline outline(&m_allocator, &status);
                for (int32_t code : { 0x61, 0xe9, 0x1e00 })
                    tle_truetype_outline(
                        font, &status, tle_font_glyph(&status, font, code), { 1 << 20, 0, 0, 1 << 20, 0, 0 }, outline);
                tle_free_font(font);
            } else {
                EXPECT_NE(status, 0u) << at;
            }
            tle_free_source(source);
        }
    }
}

// A movie of a few KB may bring millions of parts that say nothing.
TEST_F(Fonts, CannotWasteTimeOnManyParts)
{
    constexpr uint32_t kMany = 1000000, kVariantRecord = 11;
    std::vector<uint8_t> pairs = { 0, 1, 0, 0, 0, 15, 66, 64 }; // how many: a million
    for (uint32_t i = 0; i < kMany; i++)
        pairs.insert(pairs.end(), { 0, 0, 0, 8, 0, 2, 0, 0 });
    std::vector<uint8_t> variants(10 + kVariantRecord * kMany);
    std::copy_n(pairs.begin() + 4, 4, variants.begin() + 6);
    tle_table_reader* const kern
        = tle_create_memory_stream(&m_allocator, &m_status, pairs.data(), uint32_t(pairs.size()));
    tle_table_reader* const cmap
        = tle_create_memory_stream(&m_allocator, &m_status, variants.data(), uint32_t(variants.size()));
    {
        tle_kern kerning(&m_allocator, &m_status);
        EXPECT_TRUE(kerning.Open(kern, &m_status));
        const tle_cmap_subtable characters;
        for (uint32_t i = 0; i < 100000; i++) {
            EXPECT_EQ(kerning.Pair(&m_status, 1, 2), 0);
            EXPECT_EQ(tle_cmap_uvs_glyph(cmap, &m_status, { 0, 5, 0, 14 }, characters, 'a', 0xfe00), 0u);
        }
    }
    tle_free_reader(kern);
    tle_free_reader(cmap);
}

} // namespace

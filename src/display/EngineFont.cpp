// Fonts whose data only the text engine reads: those of DefineFont4, and those that the
// engine finds itself.

#include "display/EngineFont.h"

#include "display/CharacterDef.h"
#include "display/Curve.h"
#include "raster/REdge.h"
#include "textengine/cff/Renderer.h"
#include "textengine/engine/HeapAllocator.h"
#include "textengine/font/Font.h"
#include "textengine/font/TrueTypeOutline.h"

#include <algorithm>
#include <utility>

static constexpr uint16_t kNone = 0xffff;

struct EngineFontData : FixedObject {
    EngineFontData()
        : outline(tle_heap_allocator(), &status)
        , picture(tle_heap_allocator(), &status)
    {
    }
    ~EngineFontData()
    {
        tle_free_cff_renderer(renderer);
        if (ownsFont)
            tle_free_font(font);
        tle_free_source(source);
        FixedFree(glyphToChar);
    }

    tle_status status = 0;
    tle_font_source* source = nullptr;
    tle_font* font = nullptr;
    bool ownsFont = false;
    tle_cff_renderer* renderer = nullptr;
    bool hasFailed = false; // not tried again
    uint16_t* glyphToChar = nullptr;
    tle_glyph_outline outline; // of the glyph loaded last
    int cursor = 0;            // in its words
    IntPoint pen;
    tle_glyph_bitmap picture;
};

void CharacterDef::InitEngineFont(void* engineFont)
{
    Init(nullptr, 0, kKindFont, kTagDefineFont4);
    font.flags = kFontWideCodes;
    font.engine = new EngineFontData;
    font.engine->font = static_cast<tle_font*>(engineFont);
}

void CharacterDef::FreeEngineFont()
{
    delete std::exchange(font.engine, nullptr);
}

void* CharacterDef::GetEngineFont()
{
    if (kind != kKindFont || tagCode != kTagDefineFont4)
        return nullptr;
    if (!font.engine)
        font.engine = new EngineFontData;
    EngineFontData& engine = *font.engine;
    if (!engine.font && !engine.hasFailed && font.data) {
        tle_allocator* const allocator = tle_heap_allocator();
        tle_status failure = 0;
        engine.source = tle_create_memory_source(allocator, &failure, font.data, uint32_t(font.length), nullptr);
        engine.font = engine.source ? tle_create_font(allocator, &failure, engine.source, nullptr) : nullptr;
        engine.ownsFont = true;
        if (engine.font)
            tle_set_font_host_object(engine.font, this, nullptr);
    }
    engine.hasFailed = !engine.font;
    return engine.font;
}

void* CharacterDef::GetEngineRenderer()
{
    auto* const engineFont = static_cast<tle_font*>(GetEngineFont());
    if (!engineFont)
        return nullptr;
    EngineFontData& engine = *font.engine;
    if (!engine.renderer && !engine.hasFailed) {
        tle_status failure = 0;
        engine.renderer
            = tle_create_cff_renderer(tle_heap_allocator(), &failure, engineFont, kRenderStripes, kRenderHinted);
        if (engine.renderer)
            font.glyphCount = uint16_t(std::min(tle_renderer_glyph_count(engine.renderer), 0xffffu));
    }
    return engine.renderer;
}

// ---- Characters

uint16_t CharacterDef::CharToGlyph(uint16_t code)
{
    const auto* const engineFont = static_cast<tle_font*>(GetEngineFont());
    tle_status failure = 0;
    const uint32_t glyph = engineFont ? tle_font_glyph(&failure, engineFont, code) : 0;
    return glyph && !failure ? uint16_t(glyph) : kNone;
}

uint16_t CharacterDef::GlyphToChar(int glyph)
{
    if (!GetEngineRenderer() || glyph < 0 || glyph >= font.glyphCount)
        return kNone;
    uint16_t*& table = font.engine->glyphToChar;
    if (!table) {
        table = static_cast<uint16_t*>(FixedNewArray(font.glyphCount, sizeof(uint16_t)));
        std::fill_n(table, font.glyphCount, kNone);
        for (int code = kNone - 1; code >= 0; code--) { // the lowest one wins
            const uint16_t found = CharToGlyph(uint16_t(code));
            if (found < font.glyphCount)
                table[found] = uint16_t(code);
        }
    }
    return table[glyph];
}

// ---- Outlines

// Fonts grow upwards. The origin is in 16.16 pixels too.
static tle_glyph_request RequestFor(const Matrix2D& matrix)
{
    Matrix2D fixed = matrix;
    const auto [a, b, c, d] = MatrixToFixed(fixed);
    const auto minus = [](int32_t value) { return int32_t(0 - uint32_t(value)); };
    return { a, minus(b), c, minus(d), matrix.tx, matrix.ty };
}

void CharacterDef::LoadGlyphOutline(int glyph, const Matrix2D& matrix)
{
    const auto* const engineFont = static_cast<tle_font*>(GetEngineFont());
    if (!engineFont)
        return;
    EngineFontData& engine = *font.engine;
    tle_status failure = 0;
    engine.cursor = 0;
    engine.pen = {};
    if (!tle_font_has(engineFont, tle_font::kCff)) {
        tle_truetype_outline(engineFont, &failure, uint32_t(glyph), RequestFor(matrix), engine.outline);
    } else if (auto* const renderer = static_cast<tle_cff_renderer*>(GetEngineRenderer())) {
        tle_renderer_set_outline_type(renderer, &failure, kOutlineQuadratic);
        tle_renderer_glyph_outline(renderer, &failure, uint32_t(glyph), RequestFor(matrix), engine.outline);
    }
}

int CharacterDef::NextOutlineSegment(const Matrix2D* matrix, Curve& out)
{
    constexpr int kMove = 1, kSegment = 0, kEnd = 128;

    EngineFontData* const engine = font.engine;
    if (!engine || engine->cursor >= engine->outline.words.Count())
        return kEnd;
    const int32_t* words = engine->outline.words.Data() + engine->cursor;
    const int verb = *words++;
    const auto takePoint = [&] {
        const auto toTwips = [](int32_t value) { return int32_t(((int64_t(value) >> 8) * 20 + 128) >> 8); };
        const IntPoint point = { toTwips(words[0]), toTwips(words[1]) };
        words += 2;
        return matrix ? MatrixTransformPoint(*matrix, point) : point;
    };
    const IntPoint from = engine->pen;
    if (verb == kOutlineCurve) {
        const IntPoint control = takePoint();
        engine->pen = takePoint();
        out.Set(from, control, engine->pen);
    } else {
        engine->pen = takePoint();
        out.SetLine(verb == kOutlineMove ? engine->pen : from, engine->pen);
    }
    engine->cursor = int(words - engine->outline.words.Data());
    return verb == kOutlineMove ? kMove : kSegment;
}

// ---- Pictures

bool CharacterDef::LoadHintedGlyph(int glyph, const Matrix2D& matrix, bool hinting, bool gridFit)
{
    auto* const renderer = static_cast<tle_cff_renderer*>(GetEngineRenderer());
    if (!renderer)
        return false;
    tle_status failure = 0;
    tle_renderer_set_render_mode(renderer, &failure, gridFit ? kRenderStripes : kRenderGrey);
    tle_renderer_set_flags(renderer, &failure, hinting ? kRenderHinted | kRenderDarkened : kRenderDarkened);
    const bool isDrawn
        = tle_renderer_glyph_bitmap(renderer, &failure, uint32_t(glyph), RequestFor(matrix), font.engine->picture);
    tle_renderer_set_flags(renderer, &failure, kRenderHinted);
    return isDrawn;
}

const tle_glyph_outline* LoadedOutline(const CharacterDef& character)
{
    return character.font.engine ? &character.font.engine->outline : nullptr;
}

const tle_glyph_bitmap* LoadedPicture(const CharacterDef& character)
{
    return character.font.engine ? &character.font.engine->picture : nullptr;
}

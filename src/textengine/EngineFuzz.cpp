#include "textengine/cff/Renderer.h"
#include "textengine/engine/Engine.h"
#include "textengine/engine/HeapAllocator.h"
#include "textengine/font/BuiltinFont.h"
#include "textengine/font/Font.h"
#include "textengine/font/TrueTypeOutline.h"
#include "textengine/layout/Analysis.h"
#include "textengine/layout/Line.h"
#include "textengine/layout/LineProgram.h"
#include "textengine/layout/Locale.h"
#include "textengine/layout/Shape.h"
#include "tools/testkit/Fuzz.h"

#include "memory/PageHeap.h"

#include <algorithm>
#include <string>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

void NeedHeap()
{
    if (!PageHeap::Get())
        PageHeap::Create();
}

void Put(Bytes& out, uint64_t value, int size)
{
    while (size > 0)
        out.push_back(uint8_t(value >> 8 * --size));
}

// The built-in font with other tables.
Bytes FontWith(const std::vector<std::pair<uint32_t, Bytes>>& added)
{
    struct Table {
        uint32_t tag;
        Bytes data;
    };
    const auto word = [](size_t at) {
        return uint32_t(kBuiltinFont[at] << 24 | kBuiltinFont[at + 1] << 16 | kBuiltinFont[at + 2] << 8)
            | kBuiltinFont[at + 3];
    };
    std::vector<Table> tables;
    const int count = kBuiltinFont[4] << 8 | kBuiltinFont[5];
    for (int i = 0; i < count; i++) {
        const size_t record = 12 + 16 * size_t(i);
        const uint8_t* const data = kBuiltinFont + word(record + 8);
        const bool isReplaced
            = std::any_of(added.begin(), added.end(), [&](const auto& table) { return table.first == word(record); });
        if (!isReplaced)
            tables.push_back({ word(record), Bytes(data, data + word(record + 12)) });
    }
    for (const auto& [tag, data] : added)
        tables.push_back({ tag, data });
    std::sort(tables.begin(), tables.end(), [](const Table& a, const Table& b) { return a.tag < b.tag; });
    Bytes font = { 'O', 'T', 'T', 'O' };
    Put(font, uint32_t(tables.size()), 2);
    Put(font, 0, 6);
    size_t offset = 12 + 16 * tables.size();
    for (const Table& table : tables) {
        Put(font, table.tag, 4);
        Put(font, 0, 4);
        Put(font, uint32_t(offset), 4);
        Put(font, uint32_t(table.data.size()), 4);
        offset += table.data.size();
    }
    for (const Table& table : tables)
        font.insert(font.end(), table.data.begin(), table.data.end());
    return font;
}

struct OpenFont {
    explicit OpenFont(const uint8_t* data, size_t size)
        : source(tle_create_memory_source(tle_heap_allocator(), &status, data, uint32_t(size), nullptr))
        , font(source ? tle_create_font(tle_heap_allocator(), &status, source, nullptr) : nullptr)
    {
    }
    ~OpenFont()
    {
        tle_free_font(font);
        tle_free_source(source);
    }
    OpenFont(const OpenFont&) = delete;

    tle_status status = 0;
    tle_font_source* source;
    tle_font* font;
};

void DrawGlyphs(tle_font* font, int count)
{
    tle_status status = 0;
    tle_allocator* const allocator = tle_heap_allocator();
    tle_glyph_outline outline(allocator, &status);
    tle_glyph_bitmap picture(allocator, &status);
    tle_cff_renderer* const renderer
        = tle_create_cff_renderer(allocator, &status, font, kRenderGrey, kRenderHinted | kRenderDarkened);
    const tle_glyph_request request = { 20 << 16, 0, 0, 20 << 16, 0, 0 };
    for (int glyph = 0; glyph < count; glyph++) {
        tle_status failure = 0;
        tle_truetype_outline(font, &failure, uint32_t(glyph), request, outline);
        if (renderer) {
            tle_renderer_glyph_outline(renderer, &failure, uint32_t(glyph), request, outline);
            tle_renderer_glyph_bitmap(renderer, &failure, uint32_t(glyph), request, picture);
        }
    }
    tle_free_cff_renderer(renderer);
}

// Lays the text out in a font, in lines of a width.
void LayOut(tle_font* font, const std::u16string& text, int32_t width, int level, bool isEastAsian)
{
    tle_allocator* const allocator = tle_heap_allocator();
    tle_status status = 0;
    tle_host host
        = { [](tle_host*, tle_status*, const std::u16string_view&, const tle_font&) -> tle_font* { return nullptr; } };
    tle_engine* const engine = tle_create_engine(allocator, &status, &host);
    const tle_locale* const locale = tle_locale_lookup(isEastAsian ? "ja" : "en", 2);
    tle_justifier* const justifier = isEastAsian ? tle_create_ea_justifier(allocator, &status, locale)
                                                 : tle_create_space_justifier(allocator, &status, locale);
    justifier->lineJustification = kAllButLast;
    tle_buffer* const buffer = tle_create_buffer(allocator, &status, level);
    tle_buffer_append_text(buffer, text.data(), 0, int(text.size()), 0);
    for (int i = 0; i < buffer->Count(); i++) {
        (*buffer)[i].font = font;
        (*buffer)[i].fontSize = 12 * kTleOne;
    }
    tle_analyze(buffer, 0, buffer->Count());
    tle_find_breaks(buffer, 0, buffer->Count(), justifier);
    tle_resolve_auto_rotation(buffer, 0, buffer->Count(), 0, 0);
    int end = tle_shape(buffer, 0, buffer->Count(), engine, 0);
    for (int start = 0; start < end && !buffer->status;) {
        tle_line line;
        end = tle_create_line(buffer, start, end, width, true, justifier, nullptr, line);
        if (line.end <= start)
            break;
        tle_line_program* const program = tle_build_line_program(buffer, start, line.contentEnd, line.end, {});
        if (program) {
            tle_line_walker walker(*program);
            for (tle_line_event event; walker.Next(event);) { }
        }
        tle_free_line_program(program);
        start = line.end;
    }
    tle_free_buffer(buffer);
    tle_free_object(justifier);
    tle_destroy_engine(engine);
}

} // namespace

FUZZ_TARGET(FontFile)
{
    NeedHeap();
    const OpenFont opened(data, size);
    if (!opened.font)
        return;
    DrawGlyphs(opened.font, 8);
    LayOut(opened.font, u"abc fi a\u0301 \u0628\u0628 \u0915\u093f", 50 * kTleOne, 0, false);
}

// Two bytes tell how long the table for substitutions is; that for positions follows.
FUZZ_TARGET(LayoutTables)
{
    NeedHeap();
    if (size < 2)
        return;
    const size_t first = std::min<size_t>(data[0] << 8 | data[1], size - 2);
    const Bytes font = FontWith({ { tle_tag("GSUB"), Bytes(data + 2, data + 2 + first) },
        { tle_tag("GPOS"), Bytes(data + 2 + first, data + size) } });
    const OpenFont opened(font.data(), font.size());
    if (!opened.font)
        return;
    tle_status status = 0;
    tle_buffer* const buffer = tle_create_buffer(tle_heap_allocator(), &status, 0);
    tle_buffer_append_text(buffer, u"abcabcaabbccabcabc", 0, 18, 0);
    for (int i = 0; i < buffer->Count(); i++) {
        tle_element& element = (*buffer)[i];
        element.kind = kGlyph;
        element.code -= 'a' - 1; // glyphs 1 to 3
        element.font = opened.font;
    }
    const uint32_t features[] = { tle_tag("liga"), tle_tag("calt"), tle_tag("kern"), tle_tag("mark") };
    int end = buffer->Count();
    for (const uint32_t table : { tle_tag("GSUB"), tle_tag("GPOS") })
        end = tle_font_apply_features(opened.font, &status, table, 0, 0, features, 4, buffer, 0, end, 0, end, nullptr);
    tle_free_buffer(buffer);
}

// The program of a glyph, behind a byte that tells how much of it is a subroutine.
FUZZ_TARGET(Charstring)
{
    NeedHeap();
    constexpr size_t kMost = 60000;
    if (size < 1)
        return;
    size = std::min(size, kMost);
    const size_t subroutine = std::min<size_t>(data[0], size - 1);
    const auto index = [](Bytes& out, const uint8_t* from, size_t length) {
        Put(out, 1, 2);
        Put(out, 2, 1); // bytes an offset
        Put(out, 1, 2);
        Put(out, uint32_t(length) + 1, 2);
        out.insert(out.end(), from, from + length);
    };
    const auto number = [](Bytes& out, uint32_t value) {
        out.push_back(29);
        Put(out, value, 4);
    };
    constexpr size_t kIndexHead = 7, kTopDictionary = 17;
    Bytes cff = { 1, 0, 4, 2 };
    index(cff, reinterpret_cast<const uint8_t*>("F"), 1);
    const size_t globals = cff.size() + kIndexHead + kTopDictionary + 2;
    const size_t glyphs = globals + kIndexHead + subroutine;
    const size_t privateDictionary = glyphs + kIndexHead + size - 1 - subroutine;
    Bytes top;
    number(top, uint32_t(glyphs));
    top.push_back(17);
    number(top, 0);
    number(top, uint32_t(privateDictionary));
    top.push_back(18);
    index(cff, top.data(), top.size());
    Put(cff, 0, 2); // no strings
    index(cff, data + 1, subroutine);
    index(cff, data + 1 + subroutine, size - 1 - subroutine);
    const Bytes font = FontWith({ { tle_tag("CFF "), cff } });
    const OpenFont opened(font.data(), font.size());
    if (opened.font)
        DrawGlyphs(opened.font, 1);
}

// A byte for the width of lines, one for directions and rules, then UTF-16 text.
FUZZ_TARGET(Text)
{
    NeedHeap();
    if (size < 2)
        return;
    constexpr size_t kLongest = 2000;
    std::u16string text;
    for (size_t i = 2; i + 1 < size && text.size() < kLongest; i += 2)
        text += char16_t(data[i] << 8 | data[i + 1]);
    const OpenFont opened(kBuiltinFont, kBuiltinFontSize);
    LayOut(opened.font, text, data[0] * kTleOne, data[1] & 1, data[1] & 2);
}

/*
 * Measures how long 100,000 characters take to become lines in the engine, and how long HarfBuzz
 * takes just to shape them. Both benchmarks use the same font bytes and the same paragraph, which
 * function statics build before the timed loop starts. An iteration handles the paragraph 50
 * times, with a fresh buffer each time, so creating and freeing buffers counts in both results. In
 * the engine's run, analysis, breaks, rotation and shaping pass over the whole buffer in that
 * order before the first line is cut from it.
 */
#include "memory/PageHeap.h"
#include "textengine/engine/Engine.h"
#include "textengine/engine/HeapAllocator.h"
#include "textengine/font/Font.h"
#include "textengine/layout/Analysis.h"
#include "textengine/layout/Line.h"
#include "textengine/layout/LineProgram.h"
#include "textengine/layout/Locale.h"
#include "textengine/layout/Shape.h"

#include <benchmark/benchmark.h>
#include <fstream>
#include <harfbuzz/hb.h>
#include <iterator>
#include <string>
#include <vector>

// A long text of paragraphs: laid out in lines by the engine, only shaped by the judge.

constexpr int kCharacters = 100000;

static const std::vector<uint8_t>& FontFile()
{
    static const std::vector<uint8_t> s_file = [] {
        std::ifstream stream("/usr/share/fonts/truetype/noto/NotoSans-Regular.ttf", std::ios::binary);
        return std::vector<uint8_t>(std::istreambuf_iterator<char>(stream), {});
    }();
    return s_file;
}

static const std::u16string& Paragraph()
{
    static const std::u16string s_text = [] {
        std::u16string text;
        while (text.size() < 2000)
            text += u"All human beings are born free and equal in dignity and rights. They are endowed with reason "
                    u"and conscience and should act towards one another in a spirit of brotherhood. ";
        // The loop stops at 2,000 or more, and the cut makes the length exact: 100,000 / 2,000
        // gives 50 rounds with nothing left over, so the items reported match the characters
        // handled.
        text.resize(2000);
        return text;
    }();
    return s_text;
}

static void TextLayout(benchmark::State& state)
{
    // The benchmark library may call this function several times while it looks for an iteration
    // count, so the heap is created only when no earlier call has done it.
    if (!PageHeap::Get())
        PageHeap::Create();
    tle_allocator* const allocator = tle_heap_allocator();
    tle_status status = 0;
    tle_host host = {};
    tle_engine* const engine = tle_create_engine(allocator, &status, &host);
    tle_font_source* const source
        = tle_create_memory_source(allocator, &status, FontFile().data(), uint32_t(FontFile().size()), nullptr);
    tle_font* const font = tle_create_font(allocator, &status, source, nullptr);
    tle_justifier* const justifier = tle_create_space_justifier(allocator, &status, tle_locale_lookup("en", 2));
    const std::u16string& text = Paragraph();
    for (auto _ : state) {
        for (int done = 0; done < kCharacters; done += int(text.size())) {
            tle_buffer* const buffer = tle_create_buffer(allocator, &status, 0);
            tle_buffer_append_text(buffer, text.data(), 0, int(text.size()), 0);
            for (int i = 0; i < buffer->Count(); i++) {
                (*buffer)[i].font = font;
                (*buffer)[i].fontSize = 12 * kTleOne;
                (*buffer)[i].kerning = kKerningOn;
            }
            tle_analyze(buffer, 0, buffer->Count());
            tle_find_breaks(buffer, 0, buffer->Count(), justifier);
            tle_resolve_auto_rotation(buffer, 0, buffer->Count(), 0, 0);
            int end = tle_shape(buffer, 0, buffer->Count(), engine, 0);
            for (int start = 0; start < end;) {
                tle_line line;
                // The limit of the loop is replaced by what the call returns, so the next line is
                // cut against the end as it stands after this one.
                end = tle_create_line(buffer, start, end, 500 * kTleOne, true, justifier, nullptr, line);
                // Nothing draws the program; building and freeing it both count towards the time.
                tle_free_line_program(tle_build_line_program(buffer, start, line.contentEnd, line.end, {}));
                start = line.end;
            }
            tle_free_buffer(buffer);
        }
    }
    tle_free_object(justifier);
    tle_free_font(font);
    tle_free_source(source);
    tle_destroy_engine(engine);
    state.SetItemsProcessed(state.iterations() * kCharacters);
    state.counters["goal"] = 0.5;
}
BENCHMARK(TextLayout)->Unit(benchmark::kMillisecond);

static void ShapeOnly(benchmark::State& state)
{
    // Read-only mode lets the blob point into the vector instead of copying it. The static vector
    // outlives the blob and keeps the bytes, hence no destroy callback.
    hb_blob_t* const blob = hb_blob_create(reinterpret_cast<const char*>(FontFile().data()),
        unsigned(FontFile().size()), HB_MEMORY_MODE_READONLY, nullptr, nullptr);
    hb_face_t* const face = hb_face_create(blob, 0);
    hb_font_t* const font = hb_font_create(face);
    const std::u16string& text = Paragraph();
    for (auto _ : state) {
        for (int done = 0; done < kCharacters; done += int(text.size())) {
            hb_buffer_t* const buffer = hb_buffer_create();
            hb_buffer_add_utf16(
                buffer, reinterpret_cast<const uint16_t*>(text.data()), int(text.size()), 0, int(text.size()));
            // HarfBuzz needs a direction before it shapes; this takes direction and script from
            // the text.
            hb_buffer_guess_segment_properties(buffer);
            hb_shape(font, buffer, nullptr, 0);
            hb_buffer_destroy(buffer);
        }
    }
    hb_font_destroy(font);
    hb_face_destroy(face);
    hb_blob_destroy(blob);
    state.SetItemsProcessed(state.iterations() * kCharacters);
}
BENCHMARK(ShapeOnly)->Name("TextLayout/reference")->Unit(benchmark::kMillisecond);

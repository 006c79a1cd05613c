#include "memory/PageHeap.h"
#include "textengine/engine/Engine.h"
#include "textengine/engine/HeapAllocator.h"
#include "textengine/font/Font.h"
#include "textengine/layout/Analysis.h"
#include "textengine/layout/Shape.h"
#include "textengine/shaping/ScriptPages.h"

#include <benchmark/benchmark.h>
#include <fstream>
#include <harfbuzz/hb.h>
#include <iterator>
#include <random>

// Paragraphs of many words in each script: analysed and shaped by the engine, only shaped by
// the judge.

namespace {

constexpr int kParagraphs = 20;
constexpr size_t kCharacters = 2000; // of each

struct Text {
    std::vector<uint8_t> font;
    std::vector<std::u16string> paragraphs;

    explicit Text(const ScriptPage& page)
    {
        std::ifstream stream(kNotoFonts + page.file, std::ios::binary);
        font.assign(std::istreambuf_iterator<char>(stream), {});
        const std::vector<std::u16string> words = WordsOf(page.text);
        std::mt19937 random(1);
        for (int i = 0; i < kParagraphs; i++) {
            std::u16string text;
            while (text.size() < kCharacters)
                text += words[random() % words.size()] + u' ';
            paragraphs.push_back(text);
        }
    }
};

void Shape(benchmark::State& state, const ScriptPage& page)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    const Text text(page);
    tle_allocator* const allocator = tle_heap_allocator();
    tle_status status = 0;
    tle_host host = {};
    tle_engine* const engine = tle_create_engine(allocator, &status, &host);
    tle_font_source* const source
        = tle_create_memory_source(allocator, &status, text.font.data(), uint32_t(text.font.size()), nullptr);
    tle_font* const font = tle_create_font(allocator, &status, source, nullptr);
    for (auto _ : state) {
        for (const std::u16string& paragraph : text.paragraphs) {
            tle_buffer* const buffer = tle_create_buffer(allocator, &status, page.isRightToLeft);
            tle_buffer_append_text(buffer, paragraph.data(), 0, int(paragraph.size()), 0);
            for (int i = 0; i < buffer->Count(); i++) {
                (*buffer)[i].font = font;
                (*buffer)[i].fontSize = 12 * kTleOne;
                (*buffer)[i].kerning = kKerningOn;
            }
            tle_analyze(buffer, 0, buffer->Count());
            tle_shape(buffer, 0, buffer->Count(), engine, 0);
            tle_free_buffer(buffer);
        }
    }
    tle_free_font(font);
    tle_free_source(source);
    tle_destroy_engine(engine);
    state.counters["goal"] = 0.8;
}

void ShapeByJudge(benchmark::State& state, const ScriptPage& page)
{
    const Text text(page);
    hb_blob_t* const blob = hb_blob_create(reinterpret_cast<const char*>(text.font.data()), unsigned(text.font.size()),
        HB_MEMORY_MODE_READONLY, nullptr, nullptr);
    hb_face_t* const face = hb_face_create(blob, 0);
    hb_font_t* const font = hb_font_create(face);
    for (auto _ : state) {
        for (const std::u16string& paragraph : text.paragraphs) {
            hb_buffer_t* const buffer = hb_buffer_create();
            const int length = int(paragraph.size());
            hb_buffer_add_utf16(buffer, reinterpret_cast<const uint16_t*>(paragraph.data()), length, 0, length);
            hb_buffer_guess_segment_properties(buffer);
            hb_shape(font, buffer, nullptr, 0);
            hb_buffer_destroy(buffer);
        }
    }
    hb_font_destroy(font);
    hb_face_destroy(face);
    hb_blob_destroy(blob);
}

const bool s_isRegistered = [] {
    for (const ScriptPage& page : kScriptPages) {
        const std::string name = std::string("Shaping/") + page.name;
        benchmark::RegisterBenchmark(name.c_str(), Shape, page)->Unit(benchmark::kMillisecond);
        benchmark::RegisterBenchmark((name + "/reference").c_str(), ShapeByJudge, page)->Unit(benchmark::kMillisecond);
    }
    return true;
}();

} // namespace

#include "memory/PageHeap.h"
#include "raster/BitmapImage.h"
#include "raster/PlayerBitmapData.h"
#include "raster/bitmapdata/PixelCopy.h"
#include "raster/images/PngDecoder.h"
#include "tools/testkit/MemorySurface.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <cstring>
#include <png.h>
#include <random>
#include <vector>

// On one thread: copying pixels with alpha, and PNG files against their common library.

namespace {

void FillWithRandomPixels(MemorySurface& surface)
{
    std::mt19937 random(1);
    for (int y = 0; y < surface.GetHeight(); y++) {
        for (int x = 0; x < surface.GetWidth(); x++) {
            const uint32_t alpha = random() & 255;
            surface.Set(x, y, alpha << 24 | (alpha / 2) * 0x10101);
        }
    }
}

// Bytes of source pixels.
void CopyPixels(benchmark::State& state, bool throughMask)
{
    constexpr int kSize = 256; // as large as sprites are; all of it stays in the cache
    MemorySurface source(kSize, kSize), target(kSize, kSize), mask(kSize, kSize);
    FillWithRandomPixels(source);
    FillWithRandomPixels(mask);
    const PixelTarget from(&source);
    const IntPoint maskAt;
    for (auto _ : state)
        PlayerBitmapData::CopyPixelsCore(
            from, &target, { 0, kSize, 0, kSize }, {}, throughMask ? &mask : nullptr, &maskAt, false);
    state.SetBytesProcessed(int64_t(state.iterations()) * kSize * kSize * 4);
    state.counters["goal"] = 5e9;
}

// A soft picture with some noise, as photographs are.
std::vector<uint8_t> MakePng(int format)
{
    constexpr int kWidth = 1920, kHeight = 1080;
    const int channels = format == PNG_FORMAT_RGBA ? 4 : 3;
    std::vector<uint8_t> pixels(size_t(kWidth * kHeight * channels));
    std::mt19937 random(1);
    for (int i = 0; i < kWidth * kHeight; i++) {
        const double x = i % kWidth * 0.01;
        const double y = i / kWidth * 0.013;
        for (int c = 0; c < channels; c++)
            pixels[size_t(i * channels + c)]
                = uint8_t(128 + 100 * std::sin(x + c) * std::cos(y - c * x * 0.3) + double(random() % 6));
    }
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    image.width = kWidth;
    image.height = kHeight;
    image.format = png_uint_32(format);
    png_alloc_size_t size = 0;
    png_image_write_to_memory(&image, nullptr, &size, 0, pixels.data(), 0, nullptr);
    std::vector<uint8_t> file(size);
    png_image_write_to_memory(&image, file.data(), &size, 0, pixels.data(), 0, nullptr);
    return file;
}

void DecodePng(benchmark::State& state, int format)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    const std::vector<uint8_t> file = MakePng(format);
    BitmapImage image; // neither measures how its memory is found
    for (auto _ : state) {
        PngDecoder decoder(file.data(), int(file.size()), 13);
        if (!decoder.ReadHeader() || !decoder.Decode(image))
            state.SkipWithError("not decoded");
    }
    state.counters["goal"] = 1;
}

// To the same layout of bytes.
void DecodeReferencePng(benchmark::State& state, int format)
{
    const std::vector<uint8_t> file = MakePng(format);
    std::vector<uint8_t> pixels;
    struct Input {
        const uint8_t* next;
    };
    for (auto _ : state) {
        png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
        png_infop info = png_create_info_struct(png);
        Input input = { file.data() };
        png_set_read_fn(png, &input, [](png_structp reader, png_bytep out, size_t count) {
            auto* from = static_cast<Input*>(png_get_io_ptr(reader));
            std::memcpy(out, from->next, count);
            from->next += count;
        });
        png_read_info(png, info);
        png_set_bgr(png);
        png_set_filler(png, 255, PNG_FILLER_AFTER);
        png_read_update_info(png, info);
        const size_t rowBytes = png_get_rowbytes(png, info);
        const size_t height = png_get_image_height(png, info);
        pixels.resize(rowBytes * height);
        std::vector<png_bytep> rows;
        for (size_t y = 0; y < height; y++)
            rows.push_back(pixels.data() + y * rowBytes);
        png_read_image(png, rows.data());
        png_destroy_read_struct(&png, &info, nullptr);
        benchmark::DoNotOptimize(pixels.data());
    }
}

} // namespace

#define BENCH(NAME, FUNCTION, ...)                                                                                     \
    BENCHMARK_CAPTURE(FUNCTION, NAME, __VA_ARGS__)->Name(NAME)->Unit(benchmark::kMillisecond)

BENCH("BM_CopyPixelsWithAlpha", CopyPixels, false);
BENCH("BM_CopyPixelsThroughMask", CopyPixels, true);
BENCH("BM_DecodePng", DecodePng, PNG_FORMAT_RGB);
BENCH("BM_DecodePng/reference", DecodeReferencePng, PNG_FORMAT_RGB);
BENCH("BM_DecodeTransparentPng", DecodePng, PNG_FORMAT_RGBA);
BENCH("BM_DecodeTransparentPng/reference", DecodeReferencePng, PNG_FORMAT_RGBA);

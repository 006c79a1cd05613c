#include "raster/shader/ShaderSampling.h"

#include "raster/ShaderProgram.h"
#include "raster/shader/WriteMask.h"

#include <algorithm>
#include <cstring>
#include <immintrin.h>

namespace {

constexpr float kByteScale = 1.0f / 255;

// Which of a pixel's values (blue, green, red, alpha) a component is.
constexpr int kValueOfComponent[4] = { 2, 1, 0, 3 };

int ToFixed8(float x)
{
    return _mm_cvtss_si32(_mm_set_ss(x * 256));
}

// Where a place lies between four pixels; weights in 1/256.
struct BilinearPlace {
    const uint8_t* pixel;
    int64_t right; // to the neighbours, 0 at the edges
    int64_t down;
    int weightX;
    int weightY;

    BilinearPlace(float x, float y, int width, int height, int stride, int pixelSize, const uint8_t* pixels)
    {
        const int fx = std::max(ToFixed8(x), 0);
        const int fy = std::max(ToFixed8(y), 0);
        const int column = std::min(fx >> 8, width - 1);
        const int row = std::min(fy >> 8, height - 1);
        pixel = pixels + int64_t(row) * stride + int64_t(column) * pixelSize;
        right = column < width - 1 ? pixelSize : 0;
        down = row < height - 1 ? stride : 0;
        weightX = fx & 0xff;
        weightY = fy & 0xff;
    }
};

uint32_t LoadPixel(const uint8_t* address)
{
    uint32_t pixel;
    memcpy(&pixel, address, sizeof pixel);
    return pixel;
}

float LoadFloat(const uint8_t* address)
{
    float value;
    memcpy(&value, address, sizeof value);
    return value;
}

// Two channels in one word. Differences may wrap; the mask removes what spills over.
constexpr uint32_t kPair = 0x00ff00ff;

uint32_t MixPairs(uint32_t from, uint32_t to, int weight)
{
    return (from + (((to - from) * uint32_t(weight)) >> 8)) & kPair;
}

uint32_t MixFour(const BilinearPlace& place, int shift)
{
    const auto pair = [&](int64_t offset) { return LoadPixel(place.pixel + offset) >> shift & kPair; };
    const uint32_t top = MixPairs(pair(0), pair(place.right), place.weightX);
    const uint32_t bottom = MixPairs(pair(place.down), pair(place.down + place.right), place.weightX);
    return MixPairs(top, bottom, place.weightY);
}

} // namespace

void ShaderUnpackPixel(const ShaderImage& image, const uint8_t* pixel, int lane, uint32_t mask, float* destination)
{
    if (image.kind == ShaderImage::kFloats) {
        const int count = std::min<int>(image.channels, MaskBitCount(mask));
        for (int k = 0; k < count; k++)
            destination[4 * MaskBitIndex(k, mask) + lane] = LoadFloat(pixel + 4 * k);
        return;
    }
    for (int component = 0; component < 4; component++) {
        if (!(mask & 8u >> component))
            continue;
        const int k = kValueOfComponent[component];
        const int value = image.kind == ShaderImage::kWords ? pixel[2 * k] | pixel[2 * k + 1] << 8 : pixel[k];
        destination[4 * component + lane] = float(value) * kByteScale;
    }
}

void ShaderSampleNearest(const ShaderImage& image, int lane, float x, float y, uint32_t mask, float* destination)
{
    const int column = std::clamp(ToFixed8(x + 0.5f) >> 8, 0, image.width - 1);
    const int row = std::clamp(ToFixed8(y + 0.5f) >> 8, 0, image.height - 1);
    const uint8_t* pixel = image.pixels + int64_t(row) * image.stride + int64_t(column) * image.PixelSize();
    ShaderUnpackPixel(image, pixel, lane, mask, destination);
}

void ShaderSampleBilinear8(int first, int end, const float* x, const float* y, const float* offsets, int width,
    int height, int stride, uint32_t mask, const uint8_t* pixels, float* destination)
{
    for (int i = 0; i < end - first; i++) {
        const BilinearPlace place(x[i] + offsets[0], y[i] + offsets[1], width, height, stride, 4, pixels);
        const uint32_t blueRed = MixFour(place, 0);
        const uint32_t greenAlpha = MixFour(place, 8);
        const uint32_t components[4] = { blueRed >> 16, greenAlpha & 0xff, blueRed & 0xff, greenAlpha >> 16 };
        for (int component = 0; component < 4; component++) {
            if (mask & 8u >> component)
                destination[4 * component + first + i] = float(int(components[component])) * kByteScale;
        }
    }
}

void ShaderSampleBilinearFloat(int first, int end, const float* x, const float* y, const float* offsets, int width,
    int height, int stride, int channels, uint32_t mask, const uint8_t* pixels, float* destination)
{
    const int count = std::min<int>(channels, MaskBitCount(mask));
    for (int i = 0; i < end - first; i++) {
        const BilinearPlace place(x[i] + offsets[0], y[i] + offsets[1], width, height, stride, 4 * channels, pixels);
        const float weightX = float(place.weightX) / 256;
        const float weightY = float(place.weightY) / 256;
        for (int k = 0; k < count; k++) {
            const uint8_t* p = place.pixel + 4 * k;
            const float topLeft = LoadFloat(p);
            const float bottomLeft = LoadFloat(p + place.down);
            const float top = topLeft + (LoadFloat(p + place.right) - topLeft) * weightX;
            const float bottom = bottomLeft + (LoadFloat(p + place.down + place.right) - bottomLeft) * weightX;
            destination[4 * MaskBitIndex(k, mask) + first + i] = top + (bottom - top) * weightY;
        }
    }
}

// The places are those of BilinearPlace, the mixing is MixPairs for words.
void SampleBilinear8Sse2(
    const ShaderImage& image, const float* offsets, const float* x, const float* y, uint32_t mask, float* destination)
{
    alignas(16) int fixedX[4];
    alignas(16) int fixedY[4];
    const auto toFixed = [](const float* place, float offset, int* fixed) {
        const __m128 moved = _mm_add_ps(_mm_load_ps(place), _mm_set1_ps(offset));
        const __m128i rounded = _mm_cvtps_epi32(_mm_mul_ps(moved, _mm_set1_ps(256)));
        const __m128i below = _mm_srai_epi32(rounded, 31);
        _mm_store_si128(reinterpret_cast<__m128i*>(fixed), _mm_andnot_si128(below, rounded));
    };
    toFixed(x, offsets[0], fixedX);
    toFixed(y, offsets[1], fixedY);

    const __m128i zero = _mm_setzero_si128();
    const auto mix = [](__m128i from, __m128i to, int weight) {
        const __m128i difference = _mm_slli_epi16(_mm_sub_epi16(to, from), 4);
        return _mm_add_epi16(from, _mm_mulhi_epi16(difference, _mm_set1_epi16(short((weight & 0xff) << 4))));
    };
    __m128i mixed[4]; // of words
    for (int i = 0; i < 4; i++) {
        const int column = std::min(fixedX[i] >> 8, image.width - 1);
        const int row = std::min(fixedY[i] >> 8, image.height - 1);
        const uint8_t* pixel = image.pixels + int64_t(row) * image.stride + int64_t(column) * 4;
        const int64_t right = column < image.width - 1 ? 4 : 0;
        const int64_t down = row < image.height - 1 ? image.stride : 0;
        const auto load = [&](int64_t offset) { return _mm_cvtsi32_si128(int(LoadPixel(pixel + offset))); };
        const __m128i left = _mm_unpacklo_epi8(_mm_unpacklo_epi32(load(0), load(down)), zero);
        const __m128i other = _mm_unpacklo_epi8(_mm_unpacklo_epi32(load(right), load(down + right)), zero);
        const __m128i columns = mix(left, other, fixedX[i]);
        mixed[i] = mix(columns, _mm_unpackhi_epi64(columns, columns), fixedY[i]);
    }
    const __m128i pixels
        = _mm_packus_epi16(_mm_unpacklo_epi64(mixed[0], mixed[1]), _mm_unpacklo_epi64(mixed[2], mixed[3]));
    for (int component = 0; component < 4; component++) {
        if (!(mask & 8u >> component))
            continue;
        const __m128i shift = _mm_cvtsi32_si128(8 * kValueOfComponent[component]);
        const __m128i value = _mm_and_si128(_mm_srl_epi32(pixels, shift), _mm_set1_epi32(0xff));
        _mm_store_ps(destination + 4 * component, _mm_mul_ps(_mm_cvtepi32_ps(value), _mm_set1_ps(kByteScale)));
    }
}

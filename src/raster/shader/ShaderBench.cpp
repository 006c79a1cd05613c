/*
 * Measures a colour grading and a 5x5 convolution as shaders, and the same two written by hand as
 * a yardstick. On the shader side RunShader parses the assembled bytecode and runs it over the
 * whole picture. On the other side RunIntrinsics calls a lambda for four pixels at a time and
 * passes the outcome to Write. Both sides share the constants and Weight, but the order of the
 * steps is written out twice, so the times compare only while a change to one is made in the other
 * too.
 */
#include "memory/PageHeap.h"
#include "raster/shader/ShaderInterpreter.h"
#include "raster/shader/TestShaderAssembler.h"

#include <benchmark/benchmark.h>
#include <emmintrin.h>
#include <random>

// Compiled shaders over a million pixels, beside the same maths written with SSE2 intrinsics,
// sampling by coordinates included. The counter "goal" is how fast they have to be in relation.

namespace {

// Has to stay a multiple of four, because RunIntrinsics stores four pixels at once: 1000 / 4 makes
// 250 steps a row. It also has to fit a signed 16-bit number, the width in which Sample clamps and
// multiplies.
constexpr int kSize = 1000;

struct Pictures {
    std::vector<uint32_t> source = std::vector<uint32_t>(kSize * kSize);
    std::vector<uint32_t> result = std::vector<uint32_t>(kSize * kSize);

    // The fixed seed gives a shader and its reference identical pixels. Alpha is forced to 255, so
    // no source colour exceeds it.
    Pictures()
    {
        std::mt19937 random(1);
        for (uint32_t& pixel : source)
            pixel = uint32_t(random()) | 0xff000000;
    }
};

void RunShader(benchmark::State& state, const ShaderAssembler& code)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    TestShaderParser parser(code.bytes);
    if (!parser.Parse())
        return state.SkipWithError("no shader");
    Pictures pictures;
    ShaderProgram* const runner = CreateShaderRunners(parser.Ops().data(), nullptr, false);
    // Image 0 is the target. Textures begin at image 1, because the parser stores texture + 1 as
    // the input of a sample.
    runner->Image(0)->Set(kSize, kSize, kSize * 4, ShaderImage::kBytes, 4, pictures.result.data());
    runner->Image(1)->Set(kSize, kSize, kSize * 4, ShaderImage::kBytes, 4, pictures.source.data());
    ShaderInputState& position = *runner->InputState(0);
    position.xStep = position.yRowStep = 1;
    for (auto _ : state) {
        position.SetStart(0, 0);
        runner->Run(kSize, kSize, 4);
        benchmark::ClobberMemory();
    }
    state.counters["goal"] = 0.5;
    DestroyShaderRunners(runner);
}

// ---- With intrinsics

struct Pixels { // red, green, blue, alpha of four
    __m128 channels[4];
};

Pixels Sample(const uint32_t* source, __m128 x, __m128 y)
{
    // Rounds to 1/256 of a pixel, then the arithmetic shift rounds down, for negative places too:
    // 2.5 becomes 640 and then 2, -1.5 becomes -384 and then -2.
    const auto whole
        = [](__m128 place) { return _mm_srai_epi32(_mm_cvtps_epi32(_mm_mul_ps(place, _mm_set1_ps(256))), 8); };
    // x takes the lower four lanes and y the upper four, so one clamp to 0..999 serves both.
    // Places outside the picture get the border pixel, which the convolution needs at the edges.
    __m128i places = _mm_packs_epi32(whole(x), whole(y));
    places = _mm_min_epi16(_mm_max_epi16(places, _mm_setzero_si128()), _mm_set1_epi16(kSize - 1));
    // Interleaves to x0, y0, x1, y1 and so on. The multiplier below has 1 in its lower half and
    // kSize in its upper, so column 3 of row 2 gives 3 + 2 * 1000 = 2003.
    places = _mm_unpacklo_epi16(places, _mm_unpackhi_epi64(places, places));
    alignas(16) int offsets[4];
    _mm_store_si128(reinterpret_cast<__m128i*>(offsets), _mm_madd_epi16(places, _mm_set1_epi32(kSize << 16 | 1)));
    const __m128i four = _mm_setr_epi32(
        int(source[offsets[0]]), int(source[offsets[1]]), int(source[offsets[2]]), int(source[offsets[3]]));
    const auto channel = [&](int shift) {
        const __m128i value = _mm_and_si128(_mm_srli_epi32(four, shift), _mm_set1_epi32(255));
        return _mm_mul_ps(_mm_cvtepi32_ps(value), _mm_set1_ps(1.0f / 255));
    };
    return { { channel(16), channel(8), channel(0), channel(24) } };
}

// Alpha is limited to 0..1 and colour to 0..alpha, as premultiplied pixels require. Shifting by 8
// before each colour is added leaves alpha in the top byte and blue in the lowest.
void Write(const Pixels& pixels, uint32_t* result)
{
    const auto clamp = [](__m128 value, __m128 most) { return _mm_min_ps(_mm_max_ps(value, _mm_setzero_ps()), most); };
    const auto bits = [](__m128 value) { return _mm_cvtps_epi32(_mm_mul_ps(value, _mm_set1_ps(255))); };
    const __m128 alpha = clamp(pixels.channels[3], _mm_set1_ps(1));
    __m128i out = bits(alpha);
    for (int k = 0; k < 3; k++)
        out = _mm_or_si128(_mm_slli_epi32(out, 8), bits(clamp(pixels.channels[k], alpha)));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(result), out);
}

template <class Compute> void RunIntrinsics(benchmark::State& state, Compute compute)
{
    Pictures pictures;
    for (auto _ : state) {
        for (int row = 0; row < kSize; row++) {
            const __m128 y = _mm_set1_ps(float(row) + 0.5f);
            __m128 x = _mm_setr_ps(0.5f, 1.5f, 2.5f, 3.5f);
            for (int column = 0; column < kSize; column += 4) {
                Write(compute(pictures.source.data(), x, y), &pictures.result[size_t(row * kSize + column)]);
                x = _mm_add_ps(x, _mm_set1_ps(4));
            }
        }
        benchmark::ClobberMemory();
    }
}

// ---- Colour grading: gain, a matrix, contrast, saturation

constexpr float kMatrix[3][3] = { { 0.9f, 0.06f, 0.04f }, { 0.05f, 0.88f, 0.07f }, { 0.02f, 0.1f, 0.88f } };
constexpr float kGain[3] = { 1.1f, 1.02f, 0.95f };
constexpr float kLuma[3] = { 0.2126f, 0.7152f, 0.0722f };

// Register 0 holds the coordinate, 1 the pixel, 4 to 6 the rows of the matrix and 7 the luminance
// weights. 8 >> k is the mask of component k; mask 14 covers the three colours and leaves alpha as
// sampled.
void Grading(benchmark::State& state)
{
    ShaderAssembler a;
    a.Output(1).OutCoord(0).Op(0x30, 1, 15, 0, "xy");
    for (int k = 0; k < 3; k++) {
        a.Constant(2, 8 >> k, kGain[k]).Constant(7, 8 >> k, kLuma[k]);
        for (int column = 0; column < 3; column++)
            a.Constant(4 + k, 8 >> column, kMatrix[k][column]);
    }
    a.Op(0x03, 1, 14, 2, "xyz").Op(0x21, 1, 14, 4, "x", 2);
    // The gain has been multiplied in by now, so register 2 can take the centre of the contrast,
    // its factor and the saturation.
    a.Constant(2, 8, 0.5f).Constant(2, 4, 1.2f).Constant(2, 2, 1.3f);
    a.Op(0x02, 1, 14, 2, "xxx").Op(0x03, 1, 14, 2, "yyy").Op(0x01, 1, 14, 2, "xxx");
    a.Op(0x26, 7, 14, 1, "xyz"); // the luminance, in x
    a.Op(0x02, 1, 14, 7, "xxx").Op(0x03, 1, 14, 2, "zzz").Op(0x01, 1, 14, 7, "xxx");
    RunShader(state, a);
}

void GradingReference(benchmark::State& state)
{
    RunIntrinsics(state, [](const uint32_t* source, __m128 x, __m128 y) {
        const auto scale = [](__m128 value, float factor) { return _mm_mul_ps(value, _mm_set1_ps(factor)); };
        const auto dot = [&](const __m128* values, const float* factors) {
            const __m128 sum = _mm_add_ps(scale(values[0], factors[0]), scale(values[1], factors[1]));
            return _mm_add_ps(sum, scale(values[2], factors[2]));
        };
        Pixels pixels = Sample(source, x, y);
        // A second array, because each row of the matrix needs the three channels unchanged.
        __m128 graded[3];
        for (int k = 0; k < 3; k++)
            pixels.channels[k] = scale(pixels.channels[k], kGain[k]);
        for (int k = 0; k < 3; k++) {
            const __m128 mixed = _mm_sub_ps(dot(pixels.channels, kMatrix[k]), _mm_set1_ps(0.5f));
            graded[k] = _mm_add_ps(scale(mixed, 1.2f), _mm_set1_ps(0.5f));
        }
        const __m128 luma = dot(graded, kLuma);
        for (int k = 0; k < 3; k++)
            pixels.channels[k] = _mm_add_ps(scale(_mm_sub_ps(graded[k], luma), 1.3f), luma);
        return pixels;
    });
}

// ---- Convolution

float Weight(int dx, int dy)
{
    // The centre weighs 1 / 12 and a corner 1 / 60. The 25 weights add up to about 0.84, so the
    // sum stays below 1 even for white.
    return 1 / (2.0f + float(dx * dx + dy * dy)) / 6;
}

void Convolution(benchmark::State& state)
{
    ShaderAssembler a;
    a.Output(1).OutCoord(0).Constant(1, 15, 0);
    for (int dy = -2; dy <= 2; dy++) {
        for (int dx = -2; dx <= 2; dx++) {
            // Register 2 first carries the place to sample and then, once register 3 has the
            // pixel, the weight. Register 0 must stay as it is, since each round starts from it.
            a.Constant(2, 8, float(dx)).Constant(2, 4, float(dy)).Op(0x01, 2, 12, 0, "xy").Op(0x30, 3, 15, 2, "xy");
            a.Constant(2, 8, Weight(dx, dy)).Op(0x03, 3, 15, 2, "xxxx").Op(0x01, 1, 15, 3, "xyzw");
        }
    }
    RunShader(state, a);
}

void ConvolutionReference(benchmark::State& state)
{
    RunIntrinsics(state, [](const uint32_t* source, __m128 x, __m128 y) {
        Pixels sum = {};
        for (int dy = -2; dy <= 2; dy++) {
            for (int dx = -2; dx <= 2; dx++) {
                const Pixels pixels
                    = Sample(source, _mm_add_ps(x, _mm_set1_ps(float(dx))), _mm_add_ps(y, _mm_set1_ps(float(dy))));
                const __m128 weight = _mm_set1_ps(Weight(dx, dy));
                for (int k = 0; k < 4; k++)
                    sum.channels[k] = _mm_add_ps(sum.channels[k], _mm_mul_ps(pixels.channels[k], weight));
            }
        }
        return sum;
    });
}

} // namespace

BENCHMARK(Grading)->Name("shader/grading")->Unit(benchmark::kMillisecond);
BENCHMARK(GradingReference)->Name("shader/grading/reference")->Unit(benchmark::kMillisecond);
BENCHMARK(Convolution)->Name("shader/convolution")->Unit(benchmark::kMillisecond);
BENCHMARK(ConvolutionReference)->Name("shader/convolution/reference")->Unit(benchmark::kMillisecond);

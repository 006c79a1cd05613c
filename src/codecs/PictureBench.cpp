#include "codecs/h263/H263Codec.h"
#include "codecs/h263/H263TestPictures.h"
#include "codecs/yuv/YuvToRgbConverter.h"
#include "memory/PageHeap.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <memory>

static constexpr int kWidth = 352;
static constexpr int kHeight = 288;

namespace {

// An encoder and its output for some seconds of video.
struct Clip {
    explicit Clip(int quality)
        : m_quality(quality)
    {
        if (!PageHeap::Get())
            PageHeap::Create();
        h263_quant_table_acquire();
        h263_dequant_table_acquire();
        for (int i = 0; i < 30; i++)
            sources.push_back(MakeMovingPicture(kWidth, kHeight, i));
    }
    ~Clip()
    {
        h263_quant_table_release();
        h263_dequant_table_release();
    }

    // Bytes of all pictures.
    size_t Encode(bool keep)
    {
        VideoFrame* encoder = h263_encoder_create(kWidth, kHeight);
        const H263EncoderParams params { .useAdjustedQuant = 1 };
        h263_encoder_set_params(encoder, &params);
        std::vector<uint8_t> output(300000);
        size_t total = 0;
        for (size_t i = 0; i < sources.size(); i++) {
            const PixelBufferDesc source { kPixelsBgr24, kWidth, kHeight, 0, kWidth * 3, sources[i].data() };
            int32_t size = int32_t(output.size());
            int32_t type;
            h263_encoder_encode(encoder, &source, i == 0, 0, m_quality, 15, output.data(), &size, nullptr, &type);
            total += size_t(size);
            if (keep)
                pictures.emplace_back(output.begin(), output.begin() + size);
        }
        h263_encoder_destroy(encoder);
        return total;
    }

    std::vector<std::vector<uint8_t>> sources;
    std::vector<std::vector<uint8_t>> pictures;

private:
    const int m_quality;
};

} // namespace

// Items are pictures.
static void H263Encode(benchmark::State& state)
{
    Clip clip(85);
    for (auto _ : state)
        benchmark::DoNotOptimize(clip.Encode(false));
    state.SetItemsProcessed(int64_t(clip.sources.size()) * state.iterations());
    state.counters["goal"] = 500;
}
BENCHMARK(H263Encode)->Unit(benchmark::kMillisecond);

static void H263Decode(benchmark::State& state)
{
    Clip clip(96); // three coded blocks a macroblock and more
    const size_t bytes = clip.Encode(true);
    VideoFrame* decoder = h263_decoder_create(kWidth, kHeight);
    for (auto _ : state) {
        for (const auto& picture : clip.pictures)
            h263_decoder_decode(decoder, picture.data(), picture.size(), nullptr);
    }
    h263_decoder_destroy(decoder);
    state.SetItemsProcessed(int64_t(clip.pictures.size()) * state.iterations());
    state.counters["bytes"] = double(bytes) / double(clip.pictures.size());
    state.counters["goal"] = 2500;
}
BENCHMARK(H263Decode)->Unit(benchmark::kMillisecond);

// Bytes are those of the output; the reference only fills it.
static void YuvToRgb(benchmark::State& state, int width, int height, bool convert)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    std::vector<uint8_t> samples(size_t(width * height * 3 / 2));
    for (size_t i = 0; i < samples.size(); i++)
        samples[i] = uint8_t(i * 7 + i / 100);
    VideoPlanes planes { samples.data(), samples.data() + width * height, samples.data() + width * height * 5 / 4,
        nullptr };
    VideoFrame frame {};
    frame.converter = YuvToRgbConverter::Create(kBt601, false);
    frame.width = width;
    frame.height = height;
    frame.planes = &planes;
    frame.yPitch = width;
    frame.chromaPitch = width / 2;
    std::vector<uint8_t> pixels(size_t(width * height * 4));
    for (auto _ : state) {
        PixelBufferDesc output { kPixelsBgra32, width, height, 0, width * 4, pixels.data() };
        if (convert)
            video_frame_to_rgb(&frame, &output);
        else
            memset(pixels.data(), int(state.iterations()), pixels.size());
        benchmark::ClobberMemory();
    }
    YuvToRgbConverter::Destroy(frame.converter);
    state.SetBytesProcessed(int64_t(pixels.size()) * state.iterations());
    state.counters["goal"] = 8e9;
}
BENCHMARK_CAPTURE(YuvToRgb, Small, 640, 360, true);
BENCHMARK_CAPTURE(YuvToRgb, Small, 640, 360, false)->Name("YuvToRgb/Small/reference");
BENCHMARK_CAPTURE(YuvToRgb, Large, 1920, 1080, true);
BENCHMARK_CAPTURE(YuvToRgb, Large, 1920, 1080, false)->Name("YuvToRgb/Large/reference");

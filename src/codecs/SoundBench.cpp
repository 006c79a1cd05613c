/*
 * Times the MP3, AAC and high-band decoders over ten seconds of synthetic music. Each benchmark
 * makes its input before the timed loop, decodes it once per iteration and ends in Report, so that
 * only decoding and what is set up inside the loop is measured.
 */
#include "codecs/TestSound.h"
#include "codecs/aac/AacDecoder.h"
#include "codecs/aac/AacTestStream.h"
#include "codecs/mp3/Mp3Decoder.h"
#include "codecs/mp3/Mp3TestStream.h"
#include "codecs/sbr/SbrDecoder.h"
#include "codecs/sbr/SbrTestPayload.h"
#include "memory/PageHeap.h"

#include <benchmark/benchmark.h>

// Items are seconds of sound, so the rate says how much faster than real time
// one thread decodes.
static constexpr int kSeconds = 10;
static constexpr int kRate = 44100;

static void Report(benchmark::State& state, double goal)
{
    // A pass of 20 ms over 10 seconds of sound shows as 500 items per second. A goal of 0 adds no
    // counter.
    state.SetItemsProcessed(kSeconds * state.iterations());
    if (goal)
        state.counters["goal"] = goal;
}

static void Mp3Stereo(benchmark::State& state)
{
    // The library may call this function several times to settle the number of iterations, and
    // other benchmarks share the process, so the heap is made only if there is none yet.
    if (!PageHeap::Get())
        PageHeap::Create();
    const std::vector<uint8_t> stream = MakeMp3Stream({ .rate = kRate, .channels = 2, .kbits = 128, .joint = true },
        ToSamples(MakeMusic(kRate, kRate * kSeconds, 1)), ToSamples(MakeMusic(kRate, kRate * kSeconds, 2)));
    for (auto _ : state) {
        Mp3Decoder* decoder;
        mp3dec_open(&decoder);
        size_t fed = 0;
        for (;;) {
            // Room for the largest frame, 1152 samples for each of 2 channels.
            int16_t samples[2304];
            int produced, rate, channels;
            const int result = mp3dec_decode(&decoder, samples, sizeof(samples), &produced, &rate, &channels);
            benchmark::DoNotOptimize(samples);
            // Input goes in only when asked for, from where the last feed stopped. The pass ends
            // when the decoder asks again with the whole stream fed, or on any other result.
            if (result == kMp3NeedsInput && fed < stream.size())
                fed += size_t(mp3dec_feed(&decoder, stream.data() + fed, int(stream.size() - fed)));
            else if (result != kMp3Decoded)
                break;
        }
        mp3dec_close(&decoder);
    }
    Report(state, 500);
}
BENCHMARK(Mp3Stereo)->Unit(benchmark::kMillisecond);

static void AacStereo(benchmark::State& state)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    const auto units = MakeAacUnits(kRate, 2, 128000, false,
        Interleave(ToSamples(MakeMusic(kRate, kRate * kSeconds, 1)), ToSamples(MakeMusic(kRate, kRate * kSeconds, 2))));
    std::vector<uint8_t> samples(8192);
    for (auto _ : state) {
        // A new decoder for each pass, so that none starts with what the pass before left behind.
        // Both formats are set before the first unit goes in.
        AacDecoder decoder;
        const AacOutputFormat output { 6, 2, 1, 0 };
        const AacStreamFormat stream { kAacRaw, kAacLowComplexity, kRate, 2 };
        decoder.SetOutputFormat(&output);
        decoder.SetStreamFormat(&stream);
        for (const auto& bytes : units) {
            AacAccessUnit unit { bytes.data(), 0, int32_t(bytes.size()), int32_t(bytes.size()) };
            AacAccessUnitInfo info;
            AacFrameRecord record;
            AacPcmBuffer buffer { samples.data(), 0, 0, int32_t(samples.size()) };
            // RenderFrame runs only if the unit was decoded, by the order of the two tests.
            if (decoder.DecodeAccessUnit(&unit, &info) != kAacOk || decoder.RenderFrame(&buffer, &record) != kAacOk)
                state.SkipWithError("a frame didn't decode");
            benchmark::DoNotOptimize(samples);
        }
    }
    Report(state, 500);
}
BENCHMARK(AacStereo)->Unit(benchmark::kMillisecond);

// The high band alone, on top of the core's time.
static void HighBand(benchmark::State& state, int channels, bool hasStereo)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    constexpr int kCoreRate = 22050;
    const AacSbrPayload payload = SbrTestPayload { .channels = channels, .hasStereo = hasStereo }.Make();
    const std::vector<double> music = MakeMusic(kCoreRate, kCoreRate * kSeconds, 1);
    const std::vector<float> core(music.begin(), music.end());
    std::vector<float> out(2 * SbrDecoder::kOutputSamples);
    SbrDecoder decoder(kCoreRate);
    for (auto _ : state) {
        // Only whole frames go in: of 220500 samples, 215 frames take 220160 and the last 340 are
        // left out.
        for (size_t at = 0; at + kAacFrameSamples <= core.size(); at += kAacFrameSamples) {
            const float* const samples[2] = { &core[at], &core[at] };
            decoder.Process(payload, samples, channels, false, out.data());
            benchmark::DoNotOptimize(out);
        }
    }
    Report(state, 0);
}
BENCHMARK_CAPTURE(HighBand, Mono, 1, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(HighBand, Pair, 2, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(HighBand, ParametricStereo, 1, true)->Unit(benchmark::kMillisecond);

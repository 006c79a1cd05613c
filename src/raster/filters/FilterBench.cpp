#include "memory/PageHeap.h"
#include "raster/filters/BlurFilter.h"
#include "raster/filters/DropShadowFilter.h"
#include "tools/testkit/MemorySurface.h"

#include <benchmark/benchmark.h>
#include <random>

// Effects over a whole screen, on one thread. The goals are 12 ms for a blur and 10 ms for a
// shadow, as screens a second.

namespace {

void Run(benchmark::State& state, const BitmapFilter& filter, double ms)
{
    constexpr int kWidth = 1920, kHeight = 1080;
    PageHeap::Create();
    {
        MemorySurface source(kWidth, kHeight);
        std::mt19937 random(1);
        for (int i = 0; i < 300; i++) { // discs that overlap
            const int x = int(random() % kWidth), y = int(random() % kHeight), radius = 10 + int(random() % 60);
            const uint32_t color = 0xff000000 | random();
            for (int dy = -radius; dy <= radius; dy++) {
                for (int dx = -radius; dx <= radius; dx++) {
                    const bool isInside = x + dx >= 0 && x + dx < kWidth && y + dy >= 0 && y + dy < kHeight;
                    if (isInside && dx * dx + dy * dy <= radius * radius)
                        source.Set(x + dx, y + dy, color);
                }
            }
        }
        const IntRect all = { 0, kWidth, 0, kHeight };
        const IntRect area = filter.GetFilterRect(all, all, 1, {});
        MemorySurface result(area.Width(), area.Height());
        for (auto _ : state)
            filter.Apply(source, all, result, area, all, {});
    }
    state.SetItemsProcessed(state.iterations());
    state.counters["goal"] = 1000 / ms;
    PageHeap::Destroy();
}

void Blur(benchmark::State& state)
{
    BlurFilter filter;
    filter.blurX = filter.blurY = 16;
    filter.quality = 3;
    Run(state, filter, 12);
}

void DropShadow(benchmark::State& state, double blur, int quality)
{
    DropShadowFilter filter;
    filter.blurX = filter.blurY = blur;
    filter.quality = quality;
    Run(state, filter, 10);
}

} // namespace

BENCHMARK(Blur)->Name("BM_Blur")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(DropShadow, small, 4, 1)->Name("BM_DropShadow")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(DropShadow, large, 16, 3)->Name("BM_DropShadowLarge")->Unit(benchmark::kMillisecond);

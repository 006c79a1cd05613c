// How fast movies load and play, beside what cannot be avoided.

#include "memory/MemoryStats.h"
#include "player/NodeTree.h"
#include "player/movie/PlaceInfo.h"
#include "runtime/PlayerTrace.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/TestPlayer.h"

#include <benchmark/benchmark.h>
#include <lzma.h>
#include <random>
#include <windows.h>
#include <zlib.h>

namespace {

using Packing = MovieMaker::Packing;

// 20 MB in 50,000 tags: shapes, bytes of which some repeat, and frames that show them.
const Bytes& LargeMovie()
{
    static const Bytes movie = [] {
        std::minstd_rand random(1);
        MovieMaker maker(13);
        const int square = maker.Square(20, 0xff);
        Bytes data(600);
        for (int i = 0; i < 25000; i++) {
            for (size_t k = 0; k < data.size(); k += 1 + random() % 8)
                data[k] = uint8_t(random() % 64);
            maker.BinaryData(data);
            if (i % 2)
                maker.Square(int(random() % 1000), random() % 0x1000000);
            if (i % 4 == 0)
                maker.Place(square, 1 + i % 1000, i, i).ShowFrame();
        }
        return maker.Finish();
    }();
    return movie;
}

const Bytes& PackedMovie(Packing packing)
{
    static Bytes packed[3];
    Bytes& movie = packed[int(packing)];
    if (movie.empty())
        movie = PackMovie(LargeMovie(), packing);
    return movie;
}

constexpr size_t kPiece = 65536; // as files are read

void UnpackAlone(benchmark::State& state, Packing packing)
{
    const Bytes& movie = PackedMovie(packing);
    const size_t length = LargeMovie().size();
    for (auto _ : state) {
        // Fresh memory, as each movie has.
        auto* out = static_cast<uint8_t*>(VirtualAlloc(nullptr, length, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE));
        if (packing == Packing::zlib) {
            z_stream stream = {};
            inflateInit(&stream);
            stream.next_out = out;
            stream.avail_out = uInt(length);
            for (size_t i = 8; i < movie.size(); i += kPiece) {
                stream.next_in = const_cast<uint8_t*>(movie.data()) + i;
                stream.avail_in = uInt(std::min(kPiece, movie.size() - i));
                inflate(&stream, Z_NO_FLUSH);
            }
            inflateEnd(&stream);
        } else {
            lzma_stream stream = LZMA_STREAM_INIT;
            bool isGood = lzma_alone_decoder(&stream, UINT64_MAX) == LZMA_OK;
            Bytes head(movie.begin() + 12, movie.begin() + 17);
            head.resize(13, 0xff);
            stream.next_out = out;
            stream.avail_out = length;
            stream.next_in = head.data();
            stream.avail_in = head.size();
            isGood &= lzma_code(&stream, LZMA_RUN) == LZMA_OK;
            stream.next_in = movie.data() + 17;
            stream.avail_in = movie.size() - 17;
            isGood &= lzma_code(&stream, LZMA_RUN) <= LZMA_STREAM_END;
            lzma_end(&stream);
            if (!isGood)
                state.SkipWithError("the movie can't be unpacked");
        }
        benchmark::DoNotOptimize(out);
        VirtualFree(out, 0, MEM_RELEASE);
    }
}

void LoadMovie(benchmark::State& state, Packing packing)
{
    const Bytes& movie = PackedMovie(packing);
    for (auto _ : state) {
        std::optional<TestPlayer> player(std::in_place);
        const ScriptPlayer* root = player->Load(movie, int(kPiece));
        if (root->totalFrames != 6250)
            state.SkipWithError("the movie did not load");
        state.PauseTiming(); // the end of the player is another matter
        player.reset();
        state.ResumeTiming();
    }
    state.counters["goal"] = 0.67;
}

// Clips in clips, 50 deep, each moving a square of its own.
void AdvanceClips(benchmark::State& state)
{
    constexpr int kDepth = 50;
    constexpr int kClips = 5000;
    MovieMaker movie(8);
    const int square = movie.Square(20, 0xff);
    int inner = square;
    for (int i = 0; i < kDepth; i++) {
        TimelineMaker clip(8);
        clip.Place(inner, 1).Place(square, 2).ShowFrame().Move(2, 20 * i, 0).ShowFrame();
        inner = movie.Sprite(clip);
    }
    for (int i = 0; i < kClips / kDepth; i++)
        movie.Place(inner, i + 1);
    movie.ShowFrame();
    TestPlayer player;
    player.Load(movie.Finish());
    if (player->clipCount != kClips + 1)
        state.SkipWithError("clips are missing");
    player.RunFrames(2);
    for (auto _ : state)
        player.RunFrames(1);
}

// A million frames, in each of which a script makes a sprite and drops it. Growth is
// what the process uses more in the end than after a warm-up, in pages.
void HoldOpen(benchmark::State& state)
{
    MovieMaker movie(8);
    TimelineMaker frames(8);
    frames.ShowFrame();
    const int clip = movie.Sprite(frames);
    movie.Place(clip, 1).ShowFrame().Move(1, 20, 20).ShowFrame();
    TestPlayer player;
    ScriptPlayer* root = player.Load(movie.Finish());
    PlaceInfo attach;
    attach.flags = PlaceInfo::kByScript;
    attach.definition = root->FindCharacter(uint16_t(clip));
    attach.depth = 0x4000;
    const auto run = [&](int count) {
        for (int i = 0; i < count; i++) {
            const SObject* node = CreateDisplayObject(*player.player, root->node, attach);
            ScriptThread::Of(node)->GetScriptObject();
            player->tree.RemoveClip(ScriptThread::Of(node));
            player.RunFrames(1);
        }
    };
    run(50000);
    player.collector->CollectNow();
    const uint32_t before = MemoryStats::Get().pagesInUse;
    for (auto _ : state)
        run(1000000);
    player.collector->CollectNow();
    state.counters["pages"] = before;
    state.counters["growth"] = double(MemoryStats::Get().pagesInUse) - before;
}

// The goal: at most half as long again as unpacking alone.
BENCHMARK_CAPTURE(LoadMovie, zlib, Packing::zlib)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(UnpackAlone, zlib, Packing::zlib)->Name("LoadMovie/zlib/reference")->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadMovie, lzma, Packing::lzma)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(UnpackAlone, lzma, Packing::lzma)->Name("LoadMovie/lzma/reference")->Unit(benchmark::kMillisecond);
BENCHMARK(AdvanceClips)->Unit(benchmark::kMillisecond);
BENCHMARK(HoldOpen)->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace

#include "slvm1/SlvmOne.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/scriptc/Compiler.h"
#include "tools/testkit/TestPlayer.h"

#include <benchmark/benchmark.h>

// A program of the first script machine in the frame of a movie, a hundred thousand rounds.
static void RunScript(benchmark::State& state, const char* setup, const char* round)
{
    const std::string text
        = std::string("function run() {") + setup + "for (var i = 0; i < 100000; i++) {" + round + "} } run();";
    const ScriptFile source { "bench.sl2", text };
    const CompileResult code = CompileActions({ &source, 1 }, 8);
    if (!code.ok) {
        state.SkipWithError(code.messages.c_str());
        return;
    }
    ActionMaker actions;
    actions.bytes.assign(code.code.begin(), code.code.end());
    MovieMaker movie(8);
    movie.Actions(actions).ShowFrame().ShowFrame();
    TestPlayer player;
    SetTraceSink([](const char*) { return true; });
    SlvmOne::Attach(*player.player);
    player.Load(movie.Finish());
    player.RunFrames(2); // the classes are set up
    for (auto _ : state)
        player.RunFrames(2);
    state.counters["ns/round"] = benchmark::Counter(
        1e-9 * 100000, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
    SlvmOne::Detach(*player.player);
    SetTraceSink(nullptr);
}

static const int s_registered = [] {
    const struct {
        const char *name, *setup, *round;
    } programs[] = {
        { "Arithmetic", "var a = 1;", "a = (a * 3 + i) & 65535; if (a > 60000) a -= 7;" },
        { "Fractions", "var a = 0.5;", "a = a * 0.99 + 0.1;" },
        { "Calls", "var f = function (a, b) { return a + b; }; var a = 0;", "a = f(a, i);" },
        { "Members", "var o = {x: 1, y: 2, z: {w: 3}};", "o.x = o.y + o.z.w;" },
        { "Methods", "function P() { this.n = 0; } P.prototype.add = function (d) { this.n += d; }; var p = new P();",
            "p.add(1);" },
        { "Arrays", "var a = []; for (var j = 0; j < 100; j++) a[j] = j;", "a[i % 100] = a[(i + 1) % 100] + 1;" },
        { "Natives", "var a = 0;", "a += Math.floor(i / 2);" },
        { "Texts", "var s = '';", "s += 'x'; if (s.length > 1000) s = '';" },
        { "Clips", "var c = _root.createEmptyMovieClip('c', 1);", "c._x = c._x + 1;" },
    };
    for (const auto& program : programs)
        benchmark::RegisterBenchmark(
            (std::string("SlvmOne/") + program.name).c_str(), RunScript, program.setup, program.round)
            ->Unit(benchmark::kMillisecond);
    return 0;
}();

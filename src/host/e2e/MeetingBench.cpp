#include "host/e2e/Participant.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <thread>

// What a meeting costs each person's machine, and how late it shows what others show.

namespace {

using Clock = std::chrono::system_clock;

constexpr Participant::Look kAnn = { 0x00d000, 500, 0xd00000 }, kBen = { 0xe000e0, 800 };
constexpr uint32_t kShared = 0x00e0e0;

struct Meeting {
    Meeting()
    {
        const std::string movie = CompileMovie("@demo/meeting", "Meeting", true);
        ann.OpenWindow(kShared);
        isOpen = ann.Come(movie, server, kAnn) && ben.Come(movie, server, kBen) && ann.Meets(kBen) && ben.Meets(kAnn);
    }

    RunningServer server;
    Participant ann { "Ann" }, ben { "Ben" };
    bool isOpen;
};

Meeting* TheMeeting(benchmark::State& state)
{
    static Meeting s_meeting;
    if (s_meeting.isOpen)
        return &s_meeting;
    state.SkipWithError("They don't meet.");
    return nullptr;
}

double Middle(std::vector<double> values)
{
    std::ranges::sort(values);
    return values[values.size() / 2];
}

// From something that changes before Ann's camera to Ben's screen.
void BM_CameraToOtherScreen(benchmark::State& state)
{
    constexpr int kTimes = 21;
    Meeting* const meeting = TheMeeting(state);
    const auto shows = [&](uint32_t colour) { return IsNear(meeting->ben.Program().PixelAt(40, 180), colour); };
    std::vector<double> seconds;
    for (auto _ : state) {
        for (int i = 0; meeting && i < kTimes; i++) {
            const auto change = std::chrono::ceil<std::chrono::seconds>(Clock::now());
            const uint32_t next = Clock::to_time_t(change) % 2 ? kAnn.otherColour : kAnn.colour;
            std::this_thread::sleep_until(change);
            if (!WaitUntil(kPatienceMs, [&] { return shows(next); }))
                state.SkipWithError("Ben doesn't see Ann.");
            seconds.push_back(std::chrono::duration<double>(Clock::now() - change).count());
        }
        state.SetIterationTime(seconds.empty() ? 0 : Middle(seconds));
    }
    state.counters["goal"] = 0.2;
}
BENCHMARK(BM_CameraToOtherScreen)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

// From Ann's click on "Share" to Ben's screen.
void BM_ShareToOtherScreen(benchmark::State& state)
{
    constexpr int kTimes = 5;
    Meeting* const meeting = TheMeeting(state);
    std::vector<double> seconds;
    for (auto _ : state) {
        for (int i = 0; meeting && i < kTimes; i++) {
            Participant &ann = meeting->ann, &ben = meeting->ben;
            const auto isShared = [&] { return IsNear(ben.Program().PixelAt(220, 260), kShared); };
            ann.ClickOnShare(true);
            ann.ChooseWindow();
            const Clock::time_point start = Clock::now();
            ann.Drive("click 1");
            if (!WaitUntil(kPatienceMs, isShared))
                state.SkipWithError("Ben doesn't see what Ann shares.");
            seconds.push_back(std::chrono::duration<double>(Clock::now() - start).count());
            ann.ClickOnShare(false);
            WaitUntil(kPatienceMs, [&] { return !isShared(); });
        }
        state.SetIterationTime(seconds.empty() ? 0 : Middle(seconds));
    }
    state.counters["goal"] = 0.5;
}
BENCHMARK(BM_ShareToOtherScreen)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

// The time is that of one second's worth of processor.
void BM_SecondOfMeeting(benchmark::State& state)
{
    constexpr int kSeconds = 10;
    Meeting* const meeting = TheMeeting(state);
    for (auto _ : state) {
        if (!meeting)
            continue;
        const RunningProgram& program = meeting->ben.Program();
        const double used = program.ProcessorSeconds();
        std::this_thread::sleep_for(std::chrono::seconds(kSeconds));
        state.SetIterationTime((program.ProcessorSeconds() - used) / kSeconds);
        state.counters["MB"] = program.MemoryMB();
    }
    state.counters["goal"] = 0.25;
}
BENCHMARK(BM_SecondOfMeeting)->UseManualTime()->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace

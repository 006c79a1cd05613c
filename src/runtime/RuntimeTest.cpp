#include "memory/MemoryHooks.h"
#include "memory/PageHeap.h"
#include "memory/PlayerEntryGuard.h"
#include "runtime/Clock.h"
#include "runtime/CpuInfo.h"
#include "runtime/FixedDiv.h"
#include "runtime/PaintBreak.h"
#include "runtime/PlayerTrace.h"

#include <climits>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <string>

// --- Clock

// Timers that move on with every look at them.
static uint32_t timerStepMs;
static int64_t microseconds;
static int64_t counterStepMicroseconds;
static bool hasCounter;

static uint32_t TestTimer()
{
    microseconds += 100;
    return uint32_t(microseconds / 1000 / timerStepMs * timerStepMs);
}
static bool TestFrequency(int64_t* perSecond)
{
    *perSecond = 1000000;
    return hasCounter;
}
static bool TestCounter(int64_t* count)
{
    microseconds += 100;
    *count = microseconds / counterStepMicroseconds * counterStepMicroseconds;
    return hasCounter;
}

TEST(Clock, UsesTheCounterOnlyWhenItIsFiner)
{
    const struct {
        uint32_t timerStepMs;
        int64_t counterStepMicroseconds;
        bool hasCounter;
        uint64_t step; // of the clock
    } cases[] = { { 1, 100, true, 1 }, { 15, 100, true, 1 }, { 15, 100, false, 15 }, { 15, 50000, true, 15 } };
    for (const auto& c : cases) {
        timerStepMs = c.timerStepMs;
        counterStepMicroseconds = c.counterStepMicroseconds;
        hasCounter = c.hasCounter;
        microseconds = (INT64_C(1) << 31) * 1000 + 40000; // the timer has just wrapped in 31 bits
        const MillisecondClock clock({ TestTimer, TestFrequency, TestCounter });
        const uint64_t start = clock.Now();
        EXPECT_LT(start, 200u);
        uint64_t next = start;
        while (next == start)
            next = clock.Now();
        EXPECT_EQ(next - start, c.step);
        constexpr int64_t kDays = 400, kDayMs = 86400000;
        for (int i = 0; i < kDays; i++) {
            microseconds += kDayMs * 1000;
            clock.Now();
        }
        EXPECT_NEAR(double(clock.Now() - next), double(kDays * kDayMs), 1000);
    }
}

TEST(Clock, GoesOn)
{
    const uint64_t start = GetClockMs();
    while (GetPerformanceTime() < start + 3) { }
    EXPECT_LT(GetClockMs() - start, 2000u);
}

// --- Trace

TEST(PlayerTrace, CutsLongLinesAndPassesTheAnswerOn)
{
    static std::string line;
    SetTraceSink([](const char* text) {
        line = text;
        return line.size() > 3;
    });
    EXPECT_FALSE(PlayerTrace("%d", 12));
    EXPECT_EQ(line, "12");
    EXPECT_TRUE(PlayerTrace("%s", std::string(3000, 'x').c_str()));
    EXPECT_EQ(line, std::string(2047, 'x'));

    const MemoryHooks before = memoryHooks;
    ConnectMemoryHooks();
    MemoryAssert(false);
    EXPECT_TRUE(line.starts_with("Assert: RuntimeTest.cpp:")) << line;
    EXPECT_LE(memoryHooks.clockMs() - GetClockMs(), 0u);
    SetMemoryHooks(before);
    SetTraceSink(nullptr);
}

// --- Processor

TEST(CpuInfo, CountsHyperThreadedCoresOnce)
{
    const struct {
        CpuTopology topology;
        int cores;
    } cases[] = {
        { { 8, true, 8, 4 }, 4 },
        { { 4, true, 4, 2 }, 4 },
        { { 8, false, 8, 4 }, 8 },
        { { 8, true, 8, 0 }, 8 },
        { { 64, true, 128, 16 }, 32 },
        { { 0, false, 0, 0 }, 1 },
    };
    for (const auto& c : cases)
        EXPECT_EQ(CountCores(c.topology), c.cores);
    EXPECT_GE(GetCpuCoreCount(), 1);
}

TEST(CpuInfo, KnowsThisProcessor)
{
    EXPECT_EQ(strlen(QueryCpuInfo().vendor), 12u);
    EXPECT_TRUE(HasSSE() && HasSSE2()); // every processor of this kind
    EXPECT_EQ(CpuFeatureFlags().sse41, bool(__builtin_cpu_supports("sse4.1")));
    EXPECT_EQ(HasSSE3(), bool(__builtin_cpu_supports("sse3")));
    EXPECT_GE(GetCpuMhz(), 100);
    const double before = GetProcessCpuSeconds();
    while (GetProcessCpuSeconds() < before + 0.001) { }
}

// --- Fixed-point division

TEST(FixedDiv, RoundsAndStaysAtTheLimits)
{
    const struct {
        int32_t a, b, quotient;
    } cases[] = {
        { 1, 3, 21845 },
        { 2, 3, 43691 },
        { -2, 3, -43691 },
        { 1, 0x20000, 1 }, // a half rounds up
        { 1, -0x20000, -1 },
        { 1, 0x20001, 0 },
        { -1, 0, INT_MIN },
        { 1, 0, INT_MAX },
        { 0, 0, INT_MAX },
        { 32767, 1, 0x7fff0000 },
        { 32768, 1, INT_MAX },
        { -32768, 1, INT_MIN },
        { -32769, 1, INT_MIN },
        { INT_MIN, INT_MIN, 65536 },
        { INT_MIN, -1, INT_MAX },
    };
    for (const auto& c : cases)
        EXPECT_EQ(FixedDiv(c.a, c.b), c.quotient) << c.a << " / " << c.b;
    EXPECT_EQ(FixedDivShift(7, 2, 0), 4);
    EXPECT_EQ(FixedDivShift(1, 3, 30), 357913941);
    EXPECT_EQ(FixedDivShift(1, 1, 31), INT_MAX);
}

// --- PaintBreak

TEST(PaintBreak, EndsWhenMemoryRunsOut)
{
    ASSERT_TRUE(PageHeap::Create());
    PlayerEntryGuard::Run(nullptr, [] {
        PaintBreak::Begin(0, 1);
        while (!PaintBreak::IsDue()) { }
        PageHeap::Abort();
    });
    EXPECT_FALSE(PaintBreak::IsDue()); // of what a script paints next
    PageHeap::Destroy();
    PaintBreak::EndThread();
}

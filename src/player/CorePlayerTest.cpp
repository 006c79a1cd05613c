#include "memory/BackgroundWork.h"
#include "memory/WorkerPool.h"
#include "platform/kernel/MachineState.h"
#include "player/FrameLoop.h"
#include "player/script/ToyInterpreter.h"
#include "runtime/Clock.h"
#include "runtime/PlatformThread.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/TestPlayer.h"

#include <gtest/gtest.h>

namespace {

// A player that runs scripts.
struct ScriptedPlayer : ToyInterpreter, TestPlayer {
    ScriptedPlayer()
        : TestPlayer(this)
    {
        ToyInterpreter::player = TestPlayer::player;
    }
    using TestPlayer::operator->;
    CorePlayer& Core() { return *TestPlayer::player; }
};

TEST(CorePlayer, PlaysAMovieThatMoves)
{
    MovieMaker movie(8);
    const int square = movie.Square(2000, 0xff0000);
    movie.Place(square, 1, 400, 400).ShowFrame();
    movie.Move(1, 800, 400).ShowFrame();
    movie.Remove(1).ShowFrame();

    TestPlayer player;
    player.Load(movie.Finish());
    EXPECT_EQ(player.Children(), "1:1@400,400");
    const char* frames[] = { "1:1@400,400", "1:1@800,400", "", "1:1@400,400", "1:1@800,400" };
    for (const char* frame : frames) {
        player.RunFrames(1);
        EXPECT_EQ(player.Children(), frame);
    }
}

// Woken by its timer's thread, as one with a window is.
struct TimedPlayer : CorePlayer {
    using CorePlayer::CorePlayer;
    void PostFrameMessage() override { frame.Set(); }

    PlatformEvent frame;
};

// The clock counts whole milliseconds, so a wait without its fraction would end too early, over and over.
TEST(CorePlayer, EachFrameWakesItOnce)
{
    constexpr int kFrames = 100;
    MovieMaker movie(8, 100, 100, 60);
    movie.ShowFrame().ShowFrame();
    TestPlayer player(nullptr, nullptr, [](CoreGlobals& globals, Collector& collector, int) {
        return TestPlayer::MakePlayer<TimedPlayer>(globals, collector, 0);
    });
    SetMemoryHooks({ memoryHooks.trace, GetClockMs });
    player.Load(movie.Finish());
    int frames = 0, wakes = 0;
    while (frames < kFrames && wakes < 10 * kFrames) {
        ASSERT_FALSE(static_cast<TimedPlayer*>(player.player)->frame.Wait(60000));
        const double due = player->frames.nextFrameTime;
        player->frames.RunFrame(false);
        frames += player->frames.nextFrameTime != due;
        wakes++;
    }
    EXPECT_LT(wakes, 2 * kFrames);
}

// What the process holds.
struct Holdings {
    uint32_t pages = (FixedSizeHeap::ReleaseThreadBlocks(), PageHeap::Get()->PagesInUse());
    int handles = CountHandles();
    int threads = RunningThreads();

    bool operator==(const Holdings&) const = default;
    friend void PrintTo(const Holdings& holdings, std::ostream* out)
    {
        *out << holdings.pages << " pages, " << holdings.handles << " handles, " << holdings.threads << " threads";
    }
};

struct Job : BackgroundWorkItem {
    void Run() override { }
    void Complete() override { }
    void Cancel() override { }
};

// A player with all its threads, torn down in the middle of a movie.
void PlayForAWhile(const std::vector<uint8_t>& movie)
{
    TestPlayer player(nullptr, nullptr, [](CoreGlobals& globals, Collector& collector, int) {
        return TestPlayer::MakePlayer<CorePlayer>(globals, collector, 0);
    });
    player.Load(movie);
    player.RunFrames(2);
    EXPECT_GT(RunningThreads(), 0);
    player->GetBackgroundWorkManager()->Submit(new Job);
    WorkerThreadSlot* slots[WorkerPool::kMaxThreads];
    for (int workers = player.globals.workerPool->Run(WorkerPool::kMaxThreads, slots); workers > 0; workers--)
        slots[workers - 1]->WaitIdle();
}

TEST(StreamRegistry, ForgetsWhoGoesAndNobodyElse)
{
    struct Stream : RegisteredStream {
        void Close() override { }
    } streams[3];
    StreamRegistry registry;
    int ids[3];
    for (int i = 0; i < 3; i++)
        ids[i] = registry.Add(&streams[i], nullptr);
    for (const int gone : { 1, 2, 0 }) {
        EXPECT_EQ(registry.Find(ids[gone]), &streams[gone]);
        registry.Remove(&streams[gone]);
        EXPECT_EQ(registry.Find(ids[gone]), nullptr);
    }
    EXPECT_TRUE(registry.IsEmpty());
}

TEST(CorePlayer, LeavesNothingBehind)
{
    MovieMaker movie(8);
    const int square = movie.Square(2000, 0xff0000);
    TimelineMaker clip(8);
    clip.Place(square, 1).ShowFrame().Move(1, 20, 0).ShowFrame();
    movie.Place(movie.Sprite(clip), 1).Place(square, 2).ShowFrame().Remove(2).ShowFrame();
    const std::vector<uint8_t> bytes = movie.Finish();

    PlayForAWhile(bytes); // the first makes what the process keeps
    const Holdings before;
    for (int i = 0; i < 3; i++)
        PlayForAWhile(bytes);
    EXPECT_EQ(Holdings(), before);
}

} // namespace

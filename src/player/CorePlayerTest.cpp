#include "player/ToyInterpreter.h"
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

} // namespace

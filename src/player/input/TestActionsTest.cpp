#include "player/input/TestActions.h"

#include "tools/testkit/TestPlayer.h"

#include <gtest/gtest.h>
#include <limits>

namespace {

std::string s_done;

struct TestedPlayer : CorePlayer {
    using CorePlayer::CorePlayer;
    void SynthesizeMouse(int kind, int x, int y, int lines) override
    {
        s_done += "mouse " + std::to_string(kind) + ' ' + std::to_string(x) + ' ' + std::to_string(y) + ' '
            + std::to_string(lines) + '\n';
    }
    void SynthesizeKey(int action, int key) override
    {
        s_done += "key " + std::to_string(action) + ' ' + std::to_string(key) + '\n';
    }
};

} // namespace

TEST(TestActions, OnlyUnderTestAndInsideTheWindow)
{
    TestPlayer player(nullptr, nullptr, TestPlayer::MakePlayer<TestedPlayer>);
    player->mainDisplay->stageRect = { 0, 2000, 0, 2000 };
    player->mainDisplay->RecalcStageLayout(DisplayContext::kLayoutSize);
    for (const bool isTest : { false, true }) {
        s_done.clear();
        player.globals.testAutomation = isTest;
        DoTestKey(*player.player, "keyDown", 65);
        DoTestKey(*player.player, "mouseUp", 65);
        DoTestMouse(*player.player, "mouseMove", std::numeric_limits<double>::quiet_NaN(), 3, 0);
        DoTestMouse(*player.player, "mouseMove", 5000, 3, 0);
        DoTestMouse(*player.player, "mouseWheel", 12.4, 7, -3);
        DoTestMouse(*player.player, "sneeze", 1, 1, 0);
        DoTestKey(*player.player, "keyUp", 65);
        EXPECT_EQ(s_done, isTest ? "key 1 65\nmouse 4 12 7 -3\nkey 2 65\n" : "");
    }
}

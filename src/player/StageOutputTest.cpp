#include "player/StageOutput.h"
#include "player/PlayerView.h"
#include "tools/testkit/MemorySurface.h"
#include "tools/testkit/TestPlayer.h"

#include <gtest/gtest.h>

namespace {

struct Resource : OwnedListNode {
    explicit Resource(OwnedList* list, bool isThere = true)
        : OwnedListNode(list)
        , isThere(isThere)
    {
    }
    void Release() override
    {
        Detach();
        released = true;
    }
    bool Check() override { return isThere; }
    int GetSize() const override { return 10; }

    bool isThere;
    bool released = false;
};

TEST(OwnedList, PassesOverItsMembers)
{
    OwnedList list;
    Resource a(&list), b(&list, false);
    {
        Resource c(&list);
        EXPECT_EQ(list.SumSizes(), 30);
    }
    EXPECT_EQ(list.SumSizes(), 20);
    EXPECT_FALSE(list.CheckAll());
    b.isThere = true;
    EXPECT_TRUE(list.CheckAll());
    list.ReleaseAll();
    EXPECT_TRUE(a.released && b.released);
    EXPECT_EQ(list.GetFirst(), nullptr);
}

struct FullScreen : StageHostHooks {
    bool IsFullScreen() override { return isFullScreen; }
    void GetStageScreenSize(int& width, int& height) override
    {
        width = 1600;
        height = 900;
    }
    bool isFullScreen = true;
};

TEST(StageOutput, FitsTheStageIntoTheScreen)
{
    TestPlayer player;
    FullScreen host;
    StageOutput output(player.player, &host);
    IntRect source, destination, bars[2];

    player->wishes.fullScreenRect = { 0, 400, 0, 300 };
    EXPECT_EQ(output.ComputePresentRects(source, destination, bars), 2);
    EXPECT_EQ(source, (IntRect { 0, 400, 0, 300 }));
    EXPECT_EQ(destination, (IntRect { 200, 1400, 0, 900 }));
    EXPECT_EQ(bars[0], (IntRect { 0, 200, 0, 900 }));
    EXPECT_EQ(bars[1], (IntRect { 1400, 1600, 0, 900 }));

    player->wishes.fullScreenRect = { 0, 800, 0, 450 };
    EXPECT_EQ(output.ComputePresentRects(source, destination, bars), 0);
    EXPECT_EQ(destination, (IntRect { 0, 1600, 0, 900 }));
    player->wishes.fullScreenRect = { 0, 800, 0, 0 };
    EXPECT_EQ(output.ComputePresentRects(source, destination, bars), 0);
    EXPECT_EQ(source, (IntRect { 0, 1600, 0, 900 }));
}

} // namespace

#include "scriptapi/automation/CapturedPicture.h"

#include "tools/testkit/FullDisk.h"
#include "tools/testkit/TestPlayer.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <unistd.h>

TEST(CapturedPicture, TheLastOneStaysWhereANewOneFindsNoRoom)
{
    const std::string folder = testing::TempDir() + "pictures" + std::to_string(getpid());
    TestPlayer player;
    player.globals.captureFolder.SetUTF8(folder.c_str());
    const auto save = [&](uint8_t color) {
        const uint8_t pixels[] = { 255, color, color, color };
        return !CapturedPicture { pixels, 1, 1 }.Save(*player.player, "a.png").IsEmpty();
    };
    const auto content = [&] {
        std::ifstream file(folder + "/a.png", std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    ASSERT_TRUE(save(1));
    const std::string first = content();
    {
        const FullDisk disk;
        EXPECT_FALSE(save(2));
    }
    EXPECT_EQ(content(), first);
    EXPECT_TRUE(save(2));
    EXPECT_NE(content(), first);
    std::filesystem::remove_all(folder);
}

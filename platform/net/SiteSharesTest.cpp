#include "platform/net/SiteShares.h"

#include <gtest/gtest.h>
#include <string>

TEST(SiteShares, LeavesRoomForEverybody)
{
    static constexpr char kRoom[] = "room";
    const struct {
        std::string held; // a letter for each thing; '-' is the opened movie's
        char asking;
        std::string giver;
    } cases[] = {
        { "", 'a', kRoom },
        { "aaa", 'a', kRoom },
        { "aaaa", 'a', "a" }, // half of it
        { "aaaa", '-', kRoom },
        { "-------", '-', kRoom }, // alone it may have everything
        { "--------", '-', "-" },
        { "--------", 'a', "a" }, // and gives nothing to others
        { "aaaabbbb", '-', "a" },
        { "aabbbb--", '-', "b" }, // holds most
        { "aabbbb--", 'c', "b" },
        { "-------a", '-', "a" },
        { "aabbccdd", 'a', "a" }, // has most, with the new one
        { "aabbccdd", 'e', "a" },
        { "abcdefgh", 'i', "a" }, // everybody may have one
        { "abcdefgh", 'b', "b" },
    };
    const auto site = [](char letter) { return letter == '-' ? std::string() : std::string(1, letter); };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.held + " " + c.asking);
        SiteShares<std::string> shares(8);
        for (const char letter : c.held)
            shares.Add(site(letter));
        const std::optional<std::string> giver = shares.FindGiver(site(c.asking));
        EXPECT_EQ(!giver ? kRoom : giver->empty() ? "-" : *giver, c.giver);
    }
}

TEST(SiteShares, CountsWhatIsGivenBack)
{
    SiteShares<int> shares(100);
    shares.Add(1, 50);
    shares.Add(2, 40);
    EXPECT_EQ(shares.FindGiver(0, 20), 1);
    shares.Remove(1, 10);
    EXPECT_EQ(shares.FindGiver(0, 20), std::nullopt);
    EXPECT_EQ(shares.FindGiver(2, 20), 2);
}

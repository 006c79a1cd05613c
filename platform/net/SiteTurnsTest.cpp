/*
 * Checks that sites which come late are served between the things of a greedy one.
 */
#include "platform/net/SiteTurns.h"

#include <gtest/gtest.h>
#include <string>

TEST(SiteTurns, NobodyWaitsForTheThousandsOfAnother)
{
    SiteTurns<char, std::string> turns;
    for (const char* const greedy : { "g1", "g2", "g3", "g4" })
        turns.Add('g', greedy);
    std::string order = turns.TakeNext();
    for (const char* const honest : { "h1", "h2" })
        turns.Add('h', honest);
    // g2 to g4 wait with turns 2 to 4; h1 and i1 get turn 1, h2 turn 2.
    turns.Add('i', "i1");
    while (!turns.IsEmpty())
        order += " " + turns.TakeNext();
    EXPECT_EQ(order, "g1 h1 i1 g2 h2 g3 g4");
}

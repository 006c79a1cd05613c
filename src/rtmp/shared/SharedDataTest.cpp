#include "rtmp/shared/SharedData.h"

#include <gtest/gtest.h>

#include <string>

using namespace std::literals;

// The encoding, then names and values, each with a byte behind it.
TEST(SharedData, OnlyWhatChangedHereIsWrittenOverTheirs)
{
    const auto amf3 = [](const std::string& rest) { return rest.empty() ? rest : "\0\0\0\3"s + rest; };
    const auto amf0 = [](const std::string& rest) { return rest.empty() ? rest : "\0\0\0\0"s + rest; };
    const std::string a1 = "\3a\4\1\0"s, a2 = "\3a\4\2\0"s, b1 = "\3b\4\1\0"s, b2 = "\3b\4\2\0"s, c1 = "\3c\4\1\0"s;
    const std::string shared = "\3a\11\3\1\4\7\0\3b\11\0\0"s;         // b is the list that a is
    const std::string typed = "\3a\12\23\3T\3n\4\1\0\3c\12\1\4\2\0"s; // two objects of a class
    const std::string ordered = "\3a\12\13\1\3x\4\1\3y\4\2\1\0"s, otherwise = "\3a\12\13\1\3y\4\2\3x\4\1\1\0"s;
    const std::string old1 = "\0\1a\3\0\1n\5\0\0\11\0\0\1b\7\0\1\0"s; // b is the object that a is
    const struct {
        const char* name;
        std::string known, mine, theirs, joined;
    } cases[] = {
        { "both", amf3(a1 + b1), amf3(a2 + b1), amf3(a1 + b2), amf3(a2 + b2) },
        { "the same one: mine", amf3(a1), amf3(a2), amf3("\3a\4\3\0"s), amf3(a2) },
        { "mine is new", {}, amf3(a1), amf3(b1), amf3(b1 + a1) },
        { "mine was taken out", amf3(a1 + b1), amf3(b1), amf3(a1 + b1 + c1), amf3(b1 + c1) },
        { "all of mine", amf3(a1), {}, amf3(a1 + c1), amf3(c1) },
        { "theirs was taken out", amf3(a1 + b1), amf3(a1 + b2), amf3(a1), amf3(a1 + b2) },
        { "nothing is left", amf3(a1), {}, amf3(a1), {} },
        { "what belongs together stays so", amf3(c1), amf3(c1), amf3(shared), amf3(shared) },
        { "texts and objects get new numbers", amf3(c1), amf3(c1 + shared), amf3("\3x\6\3y\0"s),
            amf3("\3x\6\3y\0\3a\11\3\1\4\7\0\3b\11\0\0"s) },
        { "members in another order are no change", amf3(ordered), amf3(otherwise), amf3(a1), amf3(a1) },
        { "classes", amf3(typed), amf3(typed), amf3(typed + b1), amf3(typed + b1) },
        { "older", amf0(old1), amf0(old1 + "\0\1c\1\1\0"s), amf0("\0\1d\6\0"s + old1), // d is new
            amf0("\0\1d\6\0"s + old1 + "\0\1c\1\1\0"s) },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::string joined;
        EXPECT_TRUE(JoinSharedData(c.known, c.mine, c.theirs, joined));
        EXPECT_EQ(testing::PrintToString(joined), testing::PrintToString(c.joined));
    }
}

TEST(SharedData, DamageIsNotJoined)
{
    const std::string good = "\0\0\0\3\3a\12\23\3T\3n\4\1\0\3b\11\3\1\4\7\0"s;
    std::string joined;
    for (const std::string& bad : { "\0\0\0\3\3a\12\7\3T\1\0"s /* writes itself */, "\0\0\0\0\0\1a\6\0"s /* older */ })
        EXPECT_FALSE(JoinSharedData(good, good, bad, joined));
    const size_t whole = "\0\0\0\3\3a\12\23\3T\3n\4\1\0"s.size();
    for (size_t length = 1; length < good.size(); length++)
        EXPECT_EQ(JoinSharedData({}, good, good.substr(0, length), joined), length == 4 || length == whole) << length;
}

// Each object holds the one before it: the last is as deep as all of them.
TEST(SharedData, ChainsHaveAnEnd)
{
    constexpr uint32_t kObjects = 1000, kLevels = 150;
    const auto packed = [](uint32_t number) { // below 1 << 21
        return std::string { char(number >> 14 | 0x80), char(number >> 7 | 0x80), char(number & 0x7f) };
    };
    std::string chain = "\0\0\0\3"s;
    for (uint32_t i = 0; i < kObjects; i++) {
        chain += "\x09" + std::to_string(1000 + i);
        for (uint32_t level = 0; level < kLevels; level++)
            chain += "\x09\3\1"; // a list of one value
        chain += i == 0 ? "\1"s : "\x09" + packed((i - 1) * kLevels << 1);
        chain += '\0';
    }
    std::string joined;
    EXPECT_FALSE(JoinSharedData({}, chain, "\0\0\0\3\3a\4\1\0"s, joined));
    EXPECT_TRUE(JoinSharedData({}, chain.substr(0, chain.find("1001") - 1), "\0\0\0\3\3a\4\1\0"s, joined));
}

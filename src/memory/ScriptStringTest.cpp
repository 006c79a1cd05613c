#include "memory/ScriptString.h"
#include "tools/testkit/HeapTest.h"

#include <cmath>
#include <random>
#include <string>

class ScriptStringTest : public CollectorTest {
protected:
    ScriptStringRef Make(const char* text, int swfVersion = 8)
    {
        ScriptStringRef string;
        string.InitFromChars(collector(), text, swfVersion);
        return string;
    }
};

static std::u16string UnitsOf(const ScriptStringRef& string)
{
    int length;
    const char16_t* const units = string.GetBuffer(&length);
    EXPECT_EQ(units[length], 0);
    return { units, size_t(length) };
}

TEST_F(ScriptStringTest, AMillionJoinsFlatten)
{
    ScriptStringRef left = Make(""), right = Make("");
    const ScriptStringRef piece = Make("x");
    for (int i = 0; i < 1000000; i++) {
        left.Append(piece);
        ScriptStringRef joined = piece;
        joined.Append(right);
        right = joined;
    }
    EXPECT_EQ(left.Length(), 1000000);
    EXPECT_EQ(UnitsOf(left), std::u16string(1000000, u'x'));
    EXPECT_TRUE(left.Equals(right));

    ScriptStringRef longest = piece;
    for (int i = 0; i < 40; i++)
        longest.Append(longest);
    EXPECT_EQ(longest.Length(), 1 << 28);
}

// The collector runs all the time, and finds the strings on this stack only.
TEST_F(ScriptStringTest, JoinsOfAnyShapeKeepTheirOrder)
{
    std::mt19937 random(1);
    ScriptStringRef strings[300];
    std::vector<std::u16string> expected;
    const auto add = [&](const ScriptStringRef& string, std::u16string text) {
        strings[expected.size()] = string;
        expected.push_back(std::move(text));
    };
    for (const char* text : { "", "a", "bc", "0123456789", "abcdefghijklmnopqrstuvwxyz" })
        add(Make(text), { text, text + strlen(text) });
    memoryTest.collectEvery = 10;
    while (expected.size() < std::size(strings)) {
        const size_t a = random() % expected.size(), b = random() % expected.size();
        if (expected[a].size() + expected[b].size() > 100000)
            continue;
        ScriptStringRef joined = strings[a];
        joined.Append(strings[b]);
        add(joined, expected[a] + expected[b]);
        if (random() % 4 == 0) {
            ASSERT_EQ(UnitsOf(joined), expected.back());
        }
    }
    for (size_t i = 0; i < expected.size(); i++)
        ASSERT_EQ(UnitsOf(strings[i]), expected[i]) << i;
    memoryTest.collectEvery = 0;
}

TEST_F(ScriptStringTest, PartsAndCodes)
{
    const ScriptStringRef ab = Make("ab"), legacy = Make("ab", 5), empty = Make(nullptr);
    EXPECT_EQ(empty.Get(), collector()->EmptyScriptString());
    EXPECT_EQ(ab.Substring(2, 1).Get(), empty.Get());
    EXPECT_EQ(ab.Substring(0, 3).Get(), empty.Get());
    EXPECT_EQ(UnitsOf(ab.Substring(1, -1)), u"b");
    EXPECT_EQ(ab.CharCodeAt(1), 'b');
    EXPECT_TRUE(std::isnan(ab.CharCodeAt(9)));
    EXPECT_TRUE(std::isnan(legacy.CharCodeAt(-1)));
    EXPECT_EQ(legacy.CharCodeAt(9), 0);

    EXPECT_TRUE(ab.MatchesAt(1, 2, Make("b")));
    EXPECT_TRUE(ab.MatchesAt(0, -1, legacy));
    EXPECT_FALSE(ab.MatchesAt(0, 1, ab));
    EXPECT_FALSE(ab.MatchesAt(1, 3, ab));
    EXPECT_TRUE(empty.MatchesAt(5, 6, empty));
    EXPECT_FALSE(empty.MatchesAt(0, -1, ab));

    EXPECT_LT(ab.Compare(Make("abc")), 0);
    EXPECT_GT(Make("b").Compare(ab), 0);
    EXPECT_TRUE(ab.Equals(legacy));
}

TEST_F(ScriptStringTest, MapsCase)
{
    EXPECT_EQ(UnitsOf(Make("a\u00e9Z{").ToUpperCase()), u"A\u00c9Z{");
    EXPECT_EQ(UnitsOf(Make("\u0416aZ[").ToLowerCase()), u"\u0436az[");
    EXPECT_EQ(Make("").ToUpperCase().Get(), collector()->EmptyScriptString());
}

TEST_F(ScriptStringTest, LegacyFollowsTheLeftSide)
{
    ScriptStringRef legacy = Make("a", 5), modern = Make("b", 6);
    const ScriptStringRef first = modern;
    modern.Append(legacy);
    legacy.Append(first);
    EXPECT_FALSE(modern.Get()->IsLegacy());
    EXPECT_TRUE(legacy.Get()->IsLegacy());
    ScriptStringRef empty = Make("");
    empty.Append(legacy);
    EXPECT_EQ(empty.Get(), legacy.Get());
    empty.Init(static_cast<ScriptString*>(nullptr));
    EXPECT_EQ(empty.Get(), legacy.Get());

    char* const text = Make("\u00e9", 8).Get()->DupEncoded();
    EXPECT_STREQ(text, "\u00e9");
    FixedFree(text);
}

// Values of SL1 and SL2 scripts as numbers, texts and names.

#include "player/script/ScriptValues.h"
#include "player/RequestTexts.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptNumbers.h"
#include "player/script/ToyInterpreter.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/TestPlayer.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace {

class Conversions : public testing::Test {
protected:
    // As content of this version.
    void Begin(int swfVersion)
    {
        MovieMaker movie(swfVersion);
        movie.ShowFrame();
        player.Load(movie.Finish());
    }
    ScriptValue Text(const char* text) { return player->values.MakeStringForVersion(text, 6); }

    ToyInterpreter scripts;
    TestPlayer player { &scripts };
    const ScriptValue null = ScriptValue::FromWord(ScriptValue::kNull);
    Conversions() { scripts.player = player.player; }
};

const double kNaN = std::nan("");

TEST_F(Conversions, NumbersAreWrittenWithFifteenDigits)
{
    const struct {
        double number;
        const char* text;
    } cases[] = { { 0, "0" }, { -0.0, "0" }, { 1, "1" }, { -17, "-17" }, { 0.1, "0.1" },
        { 1.0 / 3, "0.333333333333333" }, { 2.0 / 3, "0.666666666666667" }, { 100, "100" },
        { 123456789012345, "123456789012345" }, { 1e15, "1e+15" }, { 1.5e21, "1.5e+21" }, { 0.00001, "0.00001" },
        { 0.000001, "1e-6" }, { 1e-7, "1e-7" }, { -2.5e-10, "-2.5e-10" }, { 0.1 + 0.2, "0.3" },
        { 999999999999999.9, "1e+15" }, { kNaN, "NaN" }, { INFINITY, "Infinity" }, { -INFINITY, "-Infinity" },
        { 1.7976931348623157e308, "1.79769313486232e+308" } };
    for (const auto& test : cases)
        EXPECT_STREQ(NumberToString(test.number).Text(), test.text) << test.number;
}

TEST_F(Conversions, NumbersAreReadFromText)
{
    const struct {
        const char* text;
        double strict, lenient; // NaN: refused
    } cases[] = { { "12", 12, 12 }, { "  -1.5e3", -1500, -1500 }, { "+.5", .5, .5 }, { "5.", 5, 5 },
        { "12px", kNaN, 12 }, { "1e", kNaN, 1 }, { "1e+", kNaN, 1 }, { "", kNaN, kNaN }, { ".", kNaN, kNaN },
        { "-", kNaN, kNaN }, { "e5", kNaN, kNaN }, { "1e999", INFINITY, INFINITY } };
    for (const auto& test : cases) {
        for (const bool lenient : { false, true }) {
            double number = 0;
            const double expected = lenient ? test.lenient : test.strict;
            EXPECT_EQ(ParseDecimalNumber(test.text, lenient, number), !std::isnan(expected)) << test.text;
            if (!std::isnan(expected)) {
                EXPECT_EQ(number, expected) << test.text;
            }
        }
    }
    std::mt19937_64 random(5);
    for (int i = 0; i < 2000; i++) { // what is written can be read
        const double number = std::ldexp(double(random() % 1000000), int(random() % 80) - 40);
        double again = 0;
        ASSERT_TRUE(ParseDecimalNumber(NumberToString(number).Text(), false, again));
        EXPECT_NEAR(again, number, number * 1e-14);
    }
}

TEST_F(Conversions, ToNumberFollowsTheVersion)
{
    const struct {
        const char* text; // null: undefined
        double legacy, six, seven;
    } cases[] = { { nullptr, 0, 0, kNaN }, { "12", 12, 12, 12 }, { "abc", 0, kNaN, kNaN }, { "", 0, kNaN, kNaN },
        { "0x1F", 0, 31, 31 }, { "010", 10, 8, 8 }, { "09", 9, 9, 9 }, { "-5", -5, -5, -5 } };
    for (const int version : { 5, 6, 7 }) {
        TestPlayer fresh;
        MovieMaker movie(version);
        movie.ShowFrame();
        fresh.Load(movie.Finish());
        for (const auto& test : cases) {
            const ScriptValue value = test.text ? fresh->values.MakeString(test.text) : ScriptValue();
            const double expected = version == 5 ? test.legacy : version == 6 ? test.six : test.seven;
            const double number = fresh->values.ToNumber(value);
            EXPECT_TRUE(number == expected || (std::isnan(number) && std::isnan(expected)))
                << (test.text ? test.text : "undefined") << " in version " << version << ": " << number;
        }
    }
}

TEST_F(Conversions, EqualityAndOrder)
{
    Begin(7);
    ScriptObject* object = player->classes.NewObject();
    const ScriptValue values[] = { ScriptValue(), null, ScriptValue::FromBoolean(true), ScriptValue::FromBoolean(false),
        player->values.MakeNumberValue(1), player->values.MakeNumberValue(0), player->values.MakeNumberValue(kNaN),
        Text("1"), Text("a"), ScriptValue::FromObject(object), player->values.MakeNumberValue(1.5), Text("1.5") };
    const char* equal[] = {
        "==..........",
        "==..........",
        "..=.=..=....",
        "...=.=......",
        "..=.=..=....",
        "...=.=......",
        "............",
        "..=.=..=....",
        "........=...",
        ".........=..",
        "..........==",
        "..........==",
    };
    for (int a = 0; a < 12; a++) {
        for (int b = 0; b < 12; b++)
            EXPECT_EQ(player->values.Equals(values[a], values[b]), equal[a][b] == '=') << a << " and " << b;
    }
    EXPECT_EQ(player->values.Less(Text("10"), Text("9")), 1);
    EXPECT_EQ(player->values.Less(Text("10"), player->values.MakeNumberValue(9)), 0);
    EXPECT_EQ(player->values.Less(Text("x"), player->values.MakeNumberValue(9)), -1);
    EXPECT_EQ(player->values.Less(player->values.MakeNumberValue(-1), player->values.MakeNumberValue(0.5)), 1);
}

TEST_F(Conversions, IntegersWrapAsScriptsExpect)
{
    Begin(8);
    const struct {
        double number;
        int32_t integer;
    } cases[] = { { 1.9, 1 }, { -1.9, -1 }, { 4294967296.0 + 5, 5 }, { 2147483648.0, INT32_MIN },
        { -2147483649.0, INT32_MAX }, { kNaN, 0 }, { INFINITY, 0 }, { 1e300, 0 }, { 6755399441055744.0 + 3, 3 } };
    for (const auto& test : cases)
        EXPECT_EQ(player->values.ToInteger(player->values.MakeNumberValue(test.number)), test.integer) << test.number;
}

TEST_F(Conversions, TextsAndTypes)
{
    Begin(8);
    const struct {
        ScriptValue value;
        const char* text;
        const char* type;
        bool truth;
    } cases[] = {
        { ScriptValue(), "undefined", "undefined", false },
        { null, "null", "null", false },
        { ScriptValue::FromBoolean(true), "true", "boolean", true },
        { player->values.MakeNumberValue(-2.5), "-2.5", "number", true },
        { player->values.MakeNumberValue(0), "0", "number", false },
        { player->values.MakeNumberValue(kNaN), "NaN", "number", false },
        { Text("\xc3\xa4"), "\xc3\xa4", "string", true },
        { Text(""), "", "string", false },
        { ScriptValue::FromObject(player->classes.NewObject()), "[type Object]", "object", true },
        { ScriptValue().InitMovieClipRef(player->RootMovie()), "_level0", "movieclip", true },
    };
    for (const auto& test : cases) {
        CharString text;
        player->values.ToStringInto(test.value, text);
        EXPECT_STREQ(text.Text(), test.text);
        EXPECT_STREQ(player->values.TypeOf(test.value), test.type);
        EXPECT_EQ(player->values.ToBoolean(test.value), test.truth) << test.text;
    }
}

TEST_F(Conversions, OldActionsOrderTextsByBytes)
{
    EXPECT_LT(CompareActionStrings("a", "b", 6), 0);
    EXPECT_GT(CompareActionStrings("ab", "a", 6), 0);
    EXPECT_EQ(CompareActionStrings("\xc3\xa9", "\xc3\xa9", 6), 0);
    EXPECT_GT(CompareActionStrings("\xe9", "z", 5), 0);
}

TEST_F(Conversions, UrlVariables)
{
    Begin(8);
    ScriptObject* object = player->classes.NewObject();
    DecodeUrlVariables(object, "a=1&b=x+y&c=%41%42&d&=e&b=last&f=%4&g=a=b&h=%C3%A4", 8);
    std::string all;
    ScriptPropertyIterator properties(object);
    while (const ScriptProperty* property = properties.Next()) {
        CharString name, value;
        player->values.ToStringInto(property->name, name);
        player->values.ToStringInto(property->value, value);
        all += std::string(name.Text()) + "=" + value.Text() + ";";
    }
    EXPECT_EQ(all, "a=1;b=last;c=AB;d=;f=%4;g=a=b;h=\xc3\xa4;");
}

} // namespace

#include "player/script/ScriptNumbers.h"

#include <cmath>
#include <gtest/gtest.h>

TEST(ScriptNumbers, ReadIntegersLikeParseInt)
{
    const struct {
        const char* text;
        int radix;
        double value; // NaN: none
    } cases[] = {
        { "  -ff", 16, -255 },
        { "12z", 10, 12 },
        { "+zz", 36, 1295 },
        { "12345678901", 10, 12345678901 },
        { "z", 10, NAN },
        { "", 10, NAN },
        { "1", 37, NAN },
        { "1", 1, NAN },
    };
    for (const auto& c : cases) {
        const double value = ParseIntegerInRadix(c.text, c.radix);
        EXPECT_TRUE(value == c.value || (std::isnan(value) && std::isnan(c.value))) << c.text << " gives " << value;
    }
    EXPECT_TRUE(IsHexLiteral("-0X1"));
    EXPECT_FALSE(IsHexLiteral("10x1"));
    EXPECT_TRUE(IsOctalLiteral("-017"));
    EXPECT_FALSE(IsOctalLiteral("0778"));
    EXPECT_FALSE(IsOctalLiteral("17"));
}

#include "memory/Numbers.h"
#include "memory/RandomState.h"
#include "tools/testkit/HeapTest.h"

#include <cmath>

TEST(Numbers, SpecialValues)
{
    EXPECT_TRUE(IsNaN(GetNaN()) && IsNaN(-GetNaN()));
    EXPECT_FALSE(IsNaN(GetInfinity()) || IsNaN(0));
    EXPECT_EQ(InfinitySign(-GetInfinity()), -1);
    EXPECT_EQ(InfinitySign(GetInfinity()), 1);
    EXPECT_EQ(InfinitySign(GetNaN()) || InfinitySign(1e308), 0);
    EXPECT_TRUE(IsNaN(NumberModulo(5, 0)));
    EXPECT_EQ(NumberModulo(-5, 3), -2);
    EXPECT_EQ(RoundHalfUp(-2.5), -2);
    EXPECT_EQ(TruncateNumber(-2.9), -2);
    const double one = 1, two = 2, nan = GetNaN();
    EXPECT_EQ(MaxDouble(&two, &one), &two);
    EXPECT_EQ(MaxDouble(&one, &two), &two);
    EXPECT_EQ(MaxDouble(&one, &nan), &nan);
}

TEST(Numbers, PowersOfTwo)
{
    const struct {
        uint32_t n, power;
    } cases[] = { { 0, 2 }, { 1, 2 }, { 2, 2 }, { 3, 4 }, { 1025, 2048 }, { 1u << 31, 1u << 31 } };
    for (const auto& c : cases)
        EXPECT_EQ(NextPowerOfTwo(c.n), c.power);
}

TEST(RandomState, ShiftsItsRegister)
{
    RandomState state { .shiftRegister = 1 };
    state.Next();
    EXPECT_EQ(state.shiftRegister, 0x48000000u);
    state.shiftRegister = 2;
    state.Next();
    EXPECT_EQ(state.shiftRegister, 1u);

    double sum = 0;
    for (int i = 0; i < 100000; i++) {
        const int value = state.Next();
        ASSERT_GE(value, 0);
        sum += value;
    }
    EXPECT_NEAR(sum / 100000 / 0x7fffffff, 0.5, 0.01);
}

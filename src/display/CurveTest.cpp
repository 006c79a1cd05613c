#include "display/Curve.h"

#include <gtest/gtest.h>

namespace {

Curve MakeCurve(IntPoint p0, IntPoint control, IntPoint p1)
{
    Curve c;
    c.Set(p0, control, p1);
    return c;
}

Curve MakeLine(IntPoint p0, IntPoint p1)
{
    Curve c;
    c.SetLine(p0, p1);
    return c;
}

} // namespace

TEST(Curve, ALineHasItsMiddleAsControlPoint)
{
    EXPECT_EQ(MakeLine({ 1, 1 }, { 2, 2 }).Control(), (IntPoint { 1, 1 }));
    EXPECT_EQ(MakeLine({ -1, -1 }, { -2, -2 }).Control(), (IntPoint { -2, -2 }));
}

TEST(Curve, Bounds)
{
    EXPECT_EQ(CurveExtremum(10, 0, 0), 5);
    EXPECT_EQ(CurveExtremum(5, 0, 10), 0);
    const Curve arch = MakeCurve({ 0, 0 }, { 10, 10 }, { 20, 0 });
    EXPECT_EQ(arch.GetTightBounds(), (IntRect { 0, 20, 0, 5 }));
    EXPECT_EQ(arch.GetControlBounds(), (IntRect { 0, 20, 0, 10 }));
    EXPECT_EQ(CurveExtremum(2000000000, -2000000000, -2000000000), 0); // wider than 32 bits
}

TEST(Curve, TellsWhereItTurnsSharply)
{
    EXPECT_TRUE(MakeCurve({ 0, 0 }, { 0, 7 }, { 1, 0 }).IsTooBent());
    EXPECT_FALSE(MakeCurve({ 0, 0 }, { 10, 3 }, { 20, 0 }).IsTooBent());
    EXPECT_TRUE(MakeCurve({ 0, 0 }, { 100, 0 }, { 0, 0 }).IsTooBent()); // there and back
    EXPECT_FALSE(MakeCurve({ 0, 0 }, { 0, 0 }, { 9, 9 }).IsTooBent());
}

TEST(Curve, RefitKeepsTheShape)
{
    Curve moved;
    MakeCurve({ 0, 0 }, { 10, 10 }, { 20, 0 }).Refit(moved, { 100, 0 }, { 140, 0 });
    EXPECT_EQ(moved.Control(), (IntPoint { 120, 20 }));
    MakeCurve({ 5, 5 }, { 8, 5 }, { 5, 5 }).Refit(moved, { 0, 0 }, { 0, 0 });
    EXPECT_EQ(moved.Control(), (IntPoint { 3, 0 }));
}

#include "swf/Geometry.h"

#include "swf/FixedTrig.h"
#include "swf/Morph.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace {

Matrix2D FixedMatrix(double a, double b, double c, double d, int tx = 0, int ty = 0)
{
    Matrix2D m;
    MatrixSet(m, a, b, c, d, tx, ty);
    return m;
}

Matrix2D RealMatrix(double a, double b, double c, double d, int tx = 0, int ty = 0)
{
    Matrix2D m;
    MatrixToFloat(m);
    MatrixSet(m, a, b, c, d, tx, ty);
    return m;
}

IntRect Rect(int xmin, int xmax, int ymin, int ymax)
{
    return { xmin, xmax, ymin, ymax };
}

} // namespace

TEST(Geometry, FloatsBecomeIntegersWithoutSurprises)
{
    const struct {
        double in;
        int32_t out;
    } cases[] = { { 0.5, 0 }, { 1.5, 2 }, { 2.5, 2 }, { -0.5, 0 }, { -1.5, -2 }, { 2147483647.0, INT32_MAX },
        { 2147483648.0, INT32_MAX }, { -1e30, INT32_MIN }, { NAN, 0 }, { INFINITY, INT32_MAX } };
    for (const auto& c : cases)
        EXPECT_EQ(RoundToInt(c.in), c.out) << c.in;
    EXPECT_EQ(TruncateToInt(-1.99), -1);
    EXPECT_EQ(TruncateToInt(4e9), INT32_MAX);
    EXPECT_EQ(TruncateToInt(NAN), 0);
}

TEST(Geometry, LengthsAgreeInBothForms)
{
    EXPECT_EQ(PointLength({ 3, 4 }), 5);
    EXPECT_EQ(PointLengthPlain({ 3, 4 }), 5);
    EXPECT_EQ(PointLengthPlain({ INT32_MIN, 0 }), INT32_MAX);
    EXPECT_EQ(PointApproxLength({ -10, 4 }), 12);

    std::mt19937 random(1);
    std::uniform_int_distribution<int> coordinate(-100000, 100000);
    for (int i = 0; i < 2000; i++) {
        const IntPoint v = { coordinate(random), coordinate(random) };
        const double exact = std::hypot(v.x, v.y);
        EXPECT_NEAR(PointLength(v), exact, 0.51);
        EXPECT_NEAR(PointLengthPlain(v), exact, 1 + exact * 3e-5);
    }
}

TEST(Geometry, VectorsGetANewLength)
{
    IntPoint v = { 30, -40 };
    PointNormalize(v, 10);
    EXPECT_EQ(v, (IntPoint { 6, -8 }));
    IntPoint none;
    PointNormalize(none, 10);
    EXPECT_EQ(none, IntPoint());
    EXPECT_EQ(PointPolar(100, 90 << 16, { 5, 5 }), (IntPoint { 5, 105 }));
    EXPECT_EQ(PointAngleFrom({ 0, 10 }, { 10, 10 }), 180 << 16);
}

TEST(Geometry, FixedAngles)
{
    constexpr int one = 0x10000;
    EXPECT_EQ(FixedSinDeg(90 * one, 16, 16), one);
    EXPECT_EQ(FixedSinDeg(-90 * one, 16, 16), -one);
    EXPECT_EQ(FixedCosDeg(0, 16, 16), one);
    EXPECT_EQ(FixedCosDeg(180 * one, 16, 16), -one);
    EXPECT_EQ(FixedSinDeg(30 * one, 16, 16), one / 2);
    EXPECT_EQ(FixedSinDeg((30 + 3600) * one, 16, 16), one / 2);
    EXPECT_EQ(FixedSinDeg((30 - 3600) * one, 16, 16), one / 2);

    const struct {
        int y, x, degrees;
    } directions[] = { { 0, 0, 90 }, { 1, 1, 45 }, { 0, -1, 180 }, { -1, -1, -135 }, { -1, 0, -90 }, { 0, 1, 0 } };
    for (const auto& d : directions)
        EXPECT_EQ(FixedAtan2Deg(d.y, d.x, 16, 16), d.degrees * one) << d.y << " " << d.x;
    EXPECT_NEAR(FixedAtanDeg(0x8000, 16, 16), 26.56505 * one, 1);

    std::mt19937 random(2);
    std::uniform_int_distribution<int> any(INT32_MIN, INT32_MAX);
    for (int i = 0; i < 2000; i++) {
        const int angle = any(random);
        const double radians = angle / 65536.0 * M_PI / 180;
        ASSERT_NEAR(FixedSinDeg(angle, 16, 16) / 65536.0, std::sin(radians), 2e-5) << angle;
        ASSERT_NEAR(FixedCosDeg(angle, 16, 16) / 65536.0, std::cos(radians), 2e-5) << angle;
        const int y = any(random) >> 8, x = any(random) >> 8;
        ASSERT_NEAR(FixedAtan2Deg(y, x, 16, 16) / 65536.0, std::atan2(y, x) * 180 / M_PI, 2e-3) << y << " " << x;
    }
}

TEST(IntRect, EmptyIsAStateOfItsOwn)
{
    IntRect empty;
    IntRect r;
    r.Union(empty, empty);
    EXPECT_TRUE(r.IsEmpty());
    r.Offset(5, 5);
    EXPECT_EQ(r, empty);
    r.AddPoint({ 3, 4 });
    EXPECT_EQ(r, Rect(3, 3, 4, 4));
    r.Union(r, empty);
    EXPECT_EQ(r, Rect(3, 3, 4, 4));
    r.Inflate(-1);
    EXPECT_TRUE(r.IsEmpty());

    r.Intersect(Rect(0, 10, 0, 10), Rect(10, 20, 0, 10));
    EXPECT_EQ(r, Rect(10, 10, 0, 10)); // touching: no width, but not empty
    r.Intersect(Rect(0, 10, 0, 10), Rect(11, 20, 0, 10));
    EXPECT_TRUE(r.IsEmpty());
    r = Rect(0, 10, 0, 10);
    r.IntersectWith(empty);
    EXPECT_EQ(r, Rect(0, 10, 0, 10));

    EXPECT_FALSE(empty.Overlaps(r));
    EXPECT_TRUE(r.Overlaps(Rect(10, 20, 10, 20)));
    EXPECT_FALSE(r.Overlaps(Rect(11, 20, 0, 10)));
}

TEST(IntRect, WhatIsLeftOfAnotherRectangle)
{
    IntRect parts[4];
    const IntRect whole = { 0, 10, 0, 10 };
    ASSERT_EQ(IntRect::Subtract({ 2, 8, 2, 8 }, whole, parts), 4);
    EXPECT_THAT(parts,
        testing::ElementsAre(
            IntRect { 0, 2, 0, 10 }, IntRect { 8, 10, 0, 10 }, IntRect { 2, 8, 0, 2 }, IntRect { 2, 8, 8, 10 }));
    EXPECT_EQ(IntRect::Subtract(whole, whole, parts), 0);
    ASSERT_EQ(IntRect::Subtract({ 20, 30, 0, 10 }, whole, parts), 1);
    EXPECT_EQ(parts[0], whole);

    EXPECT_TRUE(RectNearlyEqual(whole, { -1, 11, 1, 9 }, 1));
    EXPECT_FALSE(RectNearlyEqual(whole, { 0, 12, 0, 10 }, 1));
    EXPECT_FALSE(RectNearlyEqual(whole, IntRect(), INT32_MAX));
    EXPECT_TRUE(RectNearlyEqual(IntRect(), IntRect(), 0));
}

TEST(IntRect, ADestinationIsClippedAsItsSourceWas)
{
    IntRect destination = Rect(0, 200, 0, 50);
    destination.MapClip(Rect(0, 100, 0, 100), Rect(10, 100, 0, 60));
    EXPECT_EQ(destination, Rect(20, 200, 0, 30));
}

TEST(Matrix2D, HalvesRoundUpWhenFixedAndToEvenWhenFloat)
{
    EXPECT_EQ(MatrixTransformPoint(FixedMatrix(1.5, 0, 0, 1), { 1, 0 }).x, 2);
    EXPECT_EQ(MatrixTransformPoint(RealMatrix(1.5, 0, 0, 1), { 1, 0 }).x, 2);
    EXPECT_EQ(MatrixTransformPoint(FixedMatrix(2.5, 0, 0, 1), { 1, 0 }).x, 3);
    EXPECT_EQ(MatrixTransformPoint(RealMatrix(2.5, 0, 0, 1), { 1, 0 }).x, 2);
    EXPECT_EQ(FixedMatrix(0.99999, 0, 0, 1).Fixed()->a, 65535);
    EXPECT_EQ(FixedMatrix(1.9999999, 0, 0, 1).Fixed()->a, 131071);
}

TEST(Matrix2D, TermsAreReadAsWhatTheyAre)
{
    Matrix2D m = FixedMatrix(2, 0, 0, 3, 5, 7);
    EXPECT_EQ(m.Float(), nullptr);
    EXPECT_EQ(MatrixToFloat(m), (FloatTerms { 2, 0, 0, 3 }));
    EXPECT_EQ(m.Fixed(), nullptr);
    m.SetTerms(FixedTerms { 0x8000, 0, 0, 0x8000 });
    EXPECT_EQ(MatrixTransformPoint(m, { 10, 20 }), (IntPoint { 10, 17 }));
}

TEST(Matrix2D, ConcatAppliesTheInnerFirst)
{
    Matrix2D inner = FixedMatrix(0, 1, -1, 0, 10, 20); // a quarter turn
    Matrix2D outer = RealMatrix(2, 0, 0, 3, 5, 7);
    Matrix2D both;
    MatrixConcat(inner, outer, both);
    EXPECT_TRUE(inner.IsFloat());
    const IntPoint p = { 100, 30 };
    EXPECT_EQ(MatrixTransformPoint(both, p), MatrixTransformPoint(outer, MatrixTransformPoint(inner, p)));
    EXPECT_EQ(MatrixTransformPoint(both, p), (IntPoint { 2 * (-30 + 10) + 5, 3 * (100 + 20) + 7 }));
}

TEST(Matrix2D, RandomMatricesInvert)
{
    std::mt19937 random(3);
    std::uniform_real_distribution<double> term(-4, 4);
    std::uniform_int_distribution<int> whole(-20000, 20000);
    for (int i = 0; i < 2000; i++) {
        const double a = term(random), b = i % 3 ? term(random) : 0, c = i % 3 ? term(random) : 0, d = term(random);
        const double det = a * d - b * c;
        if (std::fabs(det) < 0.3)
            continue;
        for (const bool real : { false, true }) {
            const int tx = whole(random), ty = whole(random);
            const Matrix2D m = real ? RealMatrix(a, b, c, d, tx, ty) : FixedMatrix(a, b, c, d, tx, ty);
            Matrix2D inverse;
            ASSERT_TRUE(MatrixInvert(m, inverse));
            const IntPoint p = { whole(random), whole(random) };
            const IntPoint back = MatrixTransformPoint(inverse, MatrixTransformPoint(m, p));
            const double slack = 3 + 10 / std::fabs(det) + (real ? 0 : 2);
            ASSERT_NEAR(back.x, p.x, slack) << i << " " << real;
            ASSERT_NEAR(back.y, p.y, slack) << i << " " << real;
        }
    }
}

TEST(Matrix2D, WhatHasNoInverseGivesTheIdentity)
{
    Matrix2D inverse;
    EXPECT_FALSE(MatrixInvert(FixedMatrix(0, 0, 0, 1, 5, 5), inverse));
    EXPECT_TRUE(MatrixIsIdentity(inverse));
    EXPECT_FALSE(MatrixInvert(RealMatrix(1, 2, 2, 4), inverse));
    EXPECT_TRUE(MatrixInvert(FixedMatrix(0, 1, 1, 0, 30, 40), inverse));
    EXPECT_EQ(MatrixTransformPoint(inverse, { 30, 40 }), IntPoint());
}

TEST(Matrix2D, RectanglesAndWidths)
{
    EXPECT_EQ(MatrixTransformRect(FixedMatrix(-2, 0, 0, 1, 5, 0), Rect(0, 10, 0, 10)), Rect(-15, 5, 0, 10));
    EXPECT_EQ(MatrixTransformRect(FixedMatrix(0, 1, -1, 0), Rect(0, 10, 0, 20)), Rect(-20, 0, 0, 10));
    EXPECT_TRUE(MatrixTransformRect(FixedMatrix(2, 0, 0, 2), IntRect()).IsEmpty());

    EXPECT_EQ(MatrixTransformWidth(FixedMatrix(2, 0, 0, 2), 20), 40);
    EXPECT_EQ(MatrixTransformWidth(FixedMatrix(0.001, 0, 0, 0.001), 1), 1);
    EXPECT_EQ(MatrixTransformWidth(FixedMatrix(0.001, 0, 0, 0.001), 0), 0);

    Matrix2D map;
    MatrixMapRect(Rect(10, 20, 10, 20), Rect(100, 140, 0, 20), map);
    EXPECT_EQ(MatrixTransformRect(map, Rect(10, 20, 10, 20)), Rect(100, 140, 0, 20));
}

TEST(Matrix2D, DecomposeTellsSkewFromRotation)
{
    int32_t scales[2], rotation;
    bool skew;
    MatrixDecompose(RealMatrix(0, 2, -3, 0), scales, rotation, &skew, 8);
    EXPECT_EQ(scales[0], 2 << 16);
    EXPECT_EQ(scales[1], 3 << 16);
    EXPECT_EQ(rotation, 90 << 16);
    EXPECT_FALSE(skew);
    MatrixDecompose(FixedMatrix(1, 0, 1, 1), scales, rotation, &skew, 9);
    EXPECT_TRUE(skew);
}

TEST(ColorTransform, ClampsEachChannel)
{
    ColorTransformData t;
    t.aMul = -256;
    t.rMul = 512;
    t.gAdd = -300;
    EXPECT_EQ(t.Apply(0xff010203), 0xff010203u); // flags say identity
    t.UpdateFlags();
    EXPECT_EQ(t.flags, 3);
    EXPECT_EQ(t.Apply(0xffc86410), 0x00ff0010u);
}

TEST(ColorTransform, ConcatAppliesTheInnerFirst)
{
    ColorTransformData outer, inner;
    outer.rMul = 128;
    outer.rAdd = 10;
    outer.UpdateFlags();
    inner.rMul = 128;
    inner.rAdd = 100;
    inner.UpdateFlags();
    ColorTransformData both = outer;
    both.Concat(inner);
    EXPECT_EQ(both.rMul, 64);
    EXPECT_EQ(both.rAdd, 60);
    both.SetIdentity();
    both.Concat(inner);
    EXPECT_EQ(both, inner);
}

TEST(Morph, RunsFromStartToEnd)
{
    EXPECT_EQ(MorphColor32(0x00ff00ff, 0xff00ff00, 0x8000), 0x80808080u);
    EXPECT_EQ(MorphRect(Rect(0, 10, 0, 10), Rect(10, 30, 0, 10), 0x8000), Rect(5, 20, 0, 10));
    Matrix2D start = FixedMatrix(1, 0, 0, 1, 0, 0), end = RealMatrix(3, 0, 0, 1, 100, 0), out;
    MorphMatrix(start, end, 0x8000, out, nullptr);
    EXPECT_EQ(out.Fixed()->a, 0x20000);
    EXPECT_EQ(out.tx, 50);
    EXPECT_FALSE(end.IsFloat());
}

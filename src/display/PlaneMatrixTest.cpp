#include "display/PlaneMatrix.h"

#include "display/Matrix3D.h"

#include <gtest/gtest.h>
#include <limits>
#include <random>

namespace {

constexpr DoublePoint kCentre = { 5000, 3000 };
constexpr double kFocalLength = 9000;

class AnyPlane {
public:
    double Between(double from, double to) { return std::uniform_real_distribution(from, to)(m_random); }
    DoublePoint Point() { return { Between(-1000, 1000), Between(-1000, 1000) }; }
    Matrix3DData Place() // before the eye, however it is turned
    {
        Matrix3DData place;
        for (int axis = 0; axis < 3; axis++)
            place.MakeAxisRotation(axis, float(Between(-3, 3)), false);
        place.MakeTranslation(float(Between(0, 8000)), float(Between(0, 6000)), float(Between(-5000, 5000)), false);
        return place;
    }

private:
    std::mt19937 m_random { 1 };
};

double Distance(DoublePoint a, DoublePoint b)
{
    return std::hypot(a.x - b.x, a.y - b.y);
}

TEST(PlaneMatrix, SeesPointsWhereRaysMeetTheTarget)
{
    AnyPlane any;
    for (int i = 0; i < 200; i++) {
        const Matrix3DData place = any.Place();
        const DoublePoint point = any.Point();
        const Vector4 inSpace = place.TransformHomogeneous({ float(point.x), float(point.y), 0, 1 });
        const double nearer = kFocalLength / (kFocalLength + double(inSpace.z));
        DoublePoint seen = point;
        EXPECT_TRUE(PlaneMatrix(place, kCentre, kFocalLength).Map(seen));
        const DoublePoint expected
            = { kCentre.x + (inSpace.x - kCentre.x) * nearer, kCentre.y + (inSpace.y - kCentre.y) * nearer };
        ASSERT_LT(Distance(seen, expected), 0.1) << i;

        DoublePoint fromAfar = point;
        PlaneMatrix(place, {}, std::numeric_limits<double>::infinity()).Map(fromAfar);
        ASSERT_LT(Distance(fromAfar, { inSpace.x, inSpace.y }), 0.1) << i;
    }
}

TEST(PlaneMatrix, LeadsThereAndBack)
{
    AnyPlane any;
    for (int i = 0; i < 200; i++) {
        const PlaneMatrix first(any.Place(), kCentre, kFocalLength), second(any.Place(), kCentre, kFocalLength);
        PlaneMatrix back, backFromSecond;
        if (!first.Invert(back) || !second.Invert(backFromSecond))
            continue;
        const DoublePoint start = any.Point();
        DoublePoint point = start;
        EXPECT_TRUE(first.Then(back).Map(point));
        ASSERT_LT(Distance(point, start), 0.01) << i;
        EXPECT_TRUE(first.Then(backFromSecond).Then(second).Map(point));
        DoublePoint seen = start;
        first.Map(seen);
        ASSERT_LT(Distance(point, seen), 0.1) << i;

        // Close by, the flat matrix does the same.
        const IntRect around = { int(start.x) - 5, int(start.x) + 5, int(start.y) - 5, int(start.y) + 5 };
        const IntPoint flat = MatrixTransformPoint(first.FlattenAt(around), { int(start.x), int(start.y) });
        DoublePoint whole = { std::trunc(start.x), std::trunc(start.y) };
        first.Map(whole);
        ASSERT_LT(Distance(whole, { double(flat.x), double(flat.y) }), 1.5) << i;
    }
}

TEST(PlaneMatrix, KnowsWhatCanBeSeen)
{
    Matrix3DData edgeOn, behind, through;
    edgeOn.m[0] = 0;
    edgeOn.m[2] = 1;
    edgeOn.m[12] = float(kCentre.x);
    behind.MakeTranslation(0, 0, -20000, true);
    through.MakeAxisRotation(1, 1.5f, true); // its right side comes to the eye, and passes it
    through.MakeTranslation(float(kCentre.x), 0, 0, false);
    const auto see = [](const Matrix3DData& place) { return PlaneMatrix(place, kCentre, kFocalLength); };
    PlaneMatrix back;
    EXPECT_FALSE(see(edgeOn).Invert(back));

    const IntRect wide = { -20000, 20000, 0, 100 };
    EXPECT_TRUE(see(behind).Map(wide).IsEmpty());
    DoublePoint point = { 0, 0 };
    EXPECT_FALSE(see(behind).Map(point));

    const IntRect seen = see(through).Map(wide);
    EXPECT_LT(seen.Width(), 1000000); // not to the end of the world
    EXPECT_GT(seen.Width(), 10000);
    const SeenPolygon polygon(see(through), wide, 6000);
    ASSERT_GT(polygon.count, 2);
    for (int i = 0; i < polygon.count; i++)
        EXPECT_LE(std::max(std::abs(polygon.points[i].x), std::abs(polygon.points[i].y)), 6000.1);
}

} // namespace

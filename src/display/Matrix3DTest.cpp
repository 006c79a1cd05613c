#include "display/Matrix3D.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace {

Matrix3DData RandomMatrix(std::mt19937& random)
{
    std::uniform_real_distribution<float> any(-2, 2);
    Matrix3DData m;
    for (float& v : m.m)
        v = any(random);
    return m;
}

void ExpectNear(const Matrix3DData& a, const Matrix3DData& b, float tolerance)
{
    for (int i = 0; i < 16; i++)
        ASSERT_NEAR(a.m[i], b.m[i], tolerance) << "element " << i;
}

void ExpectNear(const Vector4& a, const Vector4& b)
{
    for (int i = 0; i < 3; i++)
        EXPECT_NEAR(a[i], b[i], 1e-4) << "component " << i;
}

} // namespace

TEST(Matrix3D, FastProductEqualsThePlainOne)
{
    std::mt19937 random(1);
    for (int i = 0; i < 1000; i++) {
        const Matrix3DData a = RandomMatrix(random), b = RandomMatrix(random);
        Matrix3DData fast = a, plain;
        Matrix3DMultiply(fast, fast, b);
        Matrix3DMultiplyPlain(plain, a, b);
        ExpectNear(fast, plain, 1e-5f);
        const Vector4 p = { 1, -2, 3, 1 };
        Vector4 both = p;
        a.TransformVectors4(&both, &both, 1);
        b.TransformVectors4(&both, &both, 1);
        ExpectNear(plain.TransformHomogeneous(p), both);
    }
}

TEST(Matrix3D, InvertsWhatIsNotFlat)
{
    std::mt19937 random(2);
    for (int i = 0; i < 500; i++) {
        const Matrix3DData m = RandomMatrix(random);
        if (std::fabs(m.Determinant()) < 0.5f)
            continue;
        Matrix3DData inverse = m;
        ASSERT_TRUE(Matrix3DInvert(inverse));
        Matrix3DData product = m;
        product.Append(inverse);
        ExpectNear(product, Matrix3DData(), 1e-3f);
        EXPECT_NEAR(inverse.Determinant() * m.Determinant(), 1, 1e-2);
    }
    Matrix3DData flat;
    flat.m[0] = 0;
    const Matrix3DData before = flat;
    EXPECT_FALSE(Matrix3DInvert(flat));
    EXPECT_EQ(flat, before);
}

TEST(Matrix3D, KeepsTwipsOf2DMatrices)
{
    Matrix2D m2d;
    MatrixSet(m2d, 2, 0, 0, 1, 40, 0);
    Matrix3DData m;
    m.SetFrom2D(m2d);
    EXPECT_EQ(m.m[0], 2);
    EXPECT_EQ(m.m[12], 40);
}

TEST(Matrix3D, RotationsAgree)
{
    const Vector4 axes[3] = { { 1, 0, 0 }, { 0, 1, 0 }, { 0, 0, 1 } };
    for (int axis = 0; axis < 3; axis++) {
        for (const float angle : { -2.5f, 0.3f, 1.5f }) {
            Matrix3DData byAxis, byVector, byQuaternion;
            byAxis.MakeAxisRotation(axis, angle, true);
            byVector.MakeRotation(angle, axes[axis], true);
            byQuaternion.FromQuaternion(byAxis.ToQuaternion(true));
            ExpectNear(byAxis, byVector, 1e-5f);
            ExpectNear(byAxis, byQuaternion, 1e-5f);
            // Axis i + 1 turns towards axis i + 2.
            const Vector4 turned = byAxis.TransformHomogeneous(axes[(axis + 1) % 3]);
            EXPECT_NEAR(turned[(axis + 2) % 3], std::sin(angle), 1e-5);
        }
    }
}

TEST(Matrix3D, TakenApartAndPutTogether)
{
    const Vector4 rotation = { 0.4f, -0.7f, 1.1f };
    Matrix3DData m;
    m.PrependTranslation(5, 6, 7);
    m.PrependRotationXYZ(rotation.x, rotation.y, rotation.z);
    m.PrependScale(2, 3, 4, false);
    Vector4 position, angles, scale;
    ASSERT_TRUE(m.Decompose(position, angles, scale));
    ExpectNear(position, { 5, 6, 7 });
    ExpectNear(angles, rotation);
    ExpectNear(scale, { 2, 3, 4 });

    Matrix3DData mirror;
    mirror.m[0] = -1;
    Matrix3DData basis;
    ASSERT_TRUE(mirror.DecomposeBasis(position, basis, scale));
    ExpectNear(scale, { 1, 1, -1 });

    Matrix3DData quarter; // rounding leaves sines a little above 1
    quarter.MakeAxisRotation(1, float(M_PI / 2), true);
    quarter.m[2] = -1.0000001f;
    EXPECT_FALSE(std::isnan(quarter.EulerAngles().y));
}

TEST(Matrix3D, InterpolatesHalfway)
{
    Matrix3DData from, to;
    to.MakeAxisRotation(2, 1.0f, true);
    to.SetPosition(10, 20, 30, 1);
    from.Interpolate(to, 0.5f);
    Matrix3DData half;
    half.MakeAxisRotation(2, 0.5f, true);
    half.SetPosition(5, 10, 15, 1);
    ExpectNear(from, half, 1e-5f);
}

TEST(Matrix3D, PointAtTurnsTheZAxis)
{
    Matrix3DData m;
    m.PrependTranslation(1, 2, 3);
    m.PrependScale(2, 2, 2, false);
    const Matrix3DData before = m;
    EXPECT_FALSE(m.PointAt({ 1, 2, 3 }, { 0, -1, 0 }));
    EXPECT_FALSE(m.PointAt({ 1, 9, 3 }, { 0, -1, 0 })); // along up
    EXPECT_EQ(m, before);

    ASSERT_TRUE(m.PointAt({ 11, 2, 3 }, { 0, -1, 0 }));
    ExpectNear(m.TransformHomogeneous({ 0, 0, 1 }), { 3, 2, 3 });
    ExpectNear(m.TransformHomogeneous({}), { 1, 2, 3 });
}

TEST(Matrix3D, ProjectsPoints)
{
    Matrix3DData projection;
    const float focal = projection.MakePerspective(100, 100, float(M_PI / 2));
    EXPECT_NEAR(focal, 100, 1e-3);
    Matrix3DData back;
    back.MakeTranslation(0, 0, 2, true);
    EXPECT_EQ(back.ProjectPoint2D({ 50, -30 }, &projection), (IntPoint { 25, -15 }));
}

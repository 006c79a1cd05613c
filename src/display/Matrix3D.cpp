#include "display/Matrix3D.h"

#include <algorithm>
#include <cmath>
#include <emmintrin.h>

namespace {

constexpr float kNearZero = 0.00001f;

float ClampedToUnit(float v)
{
    return std::clamp(v, -1.0f, 1.0f); // rounding leads a little beyond it
}

} // namespace

// ---- Vectors ---------------------------------------------------------------

Vector4 Vector4Add(const Vector4& a, const Vector4& b)
{
    return { a.x + b.x, a.y + b.y, a.z + b.z, a.w + b.w };
}

Vector4 Vector4Subtract(const Vector4& a, const Vector4& b)
{
    return { a.x - b.x, a.y - b.y, a.z - b.z, a.w - b.w };
}

Vector4 Vector4Scale(const Vector4& v, float s)
{
    return { v.x * s, v.y * s, v.z * s, v.w * s };
}

Vector4 Vector4Negate(const Vector4& v)
{
    return { -v.x, -v.y, -v.z, -v.w };
}

void Vector4DivideBy(Vector4& v, float s)
{
    v = Vector4Scale(v, 1 / s);
}

float Vector3Dot(const Vector4& a, const Vector4& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

float Vector4Dot(const Vector4& a, const Vector4& b)
{
    return Vector3Dot(a, b) + a.w * b.w;
}

Vector4 Vector3Cross(const Vector4& a, const Vector4& b)
{
    return { a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x, 1 };
}

float Vector3Length(const Vector4& v)
{
    const float squared = Vector3Dot(v, v);
    return squared > 0 ? std::sqrt(squared) : 0;
}

bool Vector3IsNearZero(const Vector4& v)
{
    return Vector3Dot(v, v) < kNearZero;
}

void Vector4Normalize(Vector4& v)
{
    const float length = Vector3Length(v);
    if (length != 0)
        Vector4DivideBy(v, length);
}

bool Vector3Equal(const Vector4& a, const Vector4& b)
{
    return a.x == b.x && a.y == b.y && a.z == b.z;
}

bool FloatsNearlyEqual(float a, float b, float tolerance)
{
    return std::fabs(a - b) < tolerance;
}

// ---- Quaternions -----------------------------------------------------------

void QuaternionNormalize(Quaternion& q)
{
    const float squared = q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w;
    if (squared == 0 || squared == 1)
        return;
    const float s = 1 / std::sqrt(squared);
    q = { q.x * s, q.y * s, q.z * s, q.w * s };
}

Quaternion QuaternionSlerp(const Quaternion& q1, const Quaternion& to, float t)
{
    Quaternion q2 = to;
    float dot = q1.x * q2.x + q1.y * q2.y + q1.z * q2.z + q1.w * q2.w;
    if (dot < 0) {
        q2 = { -q2.x, -q2.y, -q2.z, -q2.w };
        dot = -dot;
    }
    float w1 = 1 - t;
    float w2 = t;
    if (1 - dot > 0.01f) {
        const float angle = std::acos(dot);
        const float sine = std::sin(angle);
        w1 = std::sin((1 - t) * angle) / sine;
        w2 = std::sin(t * angle) / sine;
    }
    return { w1 * q1.x + w2 * q2.x, w1 * q1.y + w2 * q2.y, w1 * q1.z + w2 * q2.z, w1 * q1.w + w2 * q2.w };
}

void QuaternionToAxisAngle(const Quaternion& q, Vector4& axis, float& angle)
{
    angle = 2 * std::acos(ClampedToUnit(q.w));
    const float sine = std::sin(angle / 2);
    axis = sine == 0 ? Vector4 { 0, 0, 0, 1 } : Vector4 { q.x / sine, q.y / sine, q.z / sine, 1 };
}

// ---- Matrices --------------------------------------------------------------

Matrix3DData::Matrix3DData(float diagonal)
    : m()
{
    m[0] = m[5] = m[10] = m[15] = diagonal;
}

void Matrix3DData::SetFrom2D(const Matrix2D& m2d, float zScale)
{
    *this = Matrix3DData();
    m[0] = float(MatrixGetA(m2d));
    m[1] = float(MatrixGetB(m2d));
    m[4] = float(MatrixGetC(m2d));
    m[5] = float(MatrixGetD(m2d));
    m[10] = zScale;
    m[12] = float(m2d.tx);
    m[13] = float(m2d.ty);
}

void Matrix3DData::SetOrAppend(const Matrix3DData& other, bool replace)
{
    if (replace)
        *this = other;
    else
        Append(other);
}

void Matrix3DData::SetPosition(float x, float y, float z, float w)
{
    SetColumn(3, { x, y, z, w });
}

void Matrix3DData::Transpose()
{
    for (int row = 0; row < 4; row++) {
        for (int column = 0; column < row; column++)
            std::swap(m[4 * row + column], m[4 * column + row]);
    }
}

void Matrix3DData::SetColumn(int i, const Vector4& v)
{
    for (int row = 0; row < 4; row++)
        m[4 * i + row] = v[row];
}

void Matrix3DData::Append(const Matrix3DData& other)
{
    Matrix3DMultiply(*this, *this, other);
}

void Matrix3DData::Prepend(const Matrix3DData& other)
{
    const Matrix3DData own = *this;
    Matrix3DMultiply(*this, other, own);
}

void Matrix3DData::PrependTranslation(float x, float y, float z)
{
    for (int row = 0; row < 3; row++)
        m[12 + row] += x * m[row] + y * m[4 + row] + z * m[8 + row];
}

void Matrix3DData::PrependAxisRotation(int axis, float radians)
{
    Matrix3DData rotation;
    rotation.MakeAxisRotation(axis, radians, true);
    Prepend(rotation);
}

void Matrix3DData::PrependRotationXYZ(float x, float y, float z)
{
    PrependAxisRotation(2, z);
    PrependAxisRotation(1, y);
    PrependAxisRotation(0, x);
}

bool Matrix3DData::PrependScale(float sx, float sy, float sz, bool check)
{
    if (check && !ScaleIsSafe(sx, sy, sz))
        return false;
    for (int row = 0; row < 4; row++) {
        m[row] *= sx;
        m[4 + row] *= sy;
        m[8 + row] *= sz;
    }
    return true;
}

bool Matrix3DData::ScaleIsSafe(float sx, float sy, float sz) const
{
    if (std::fabs(sx) < kNearZero || std::fabs(sy) < kNearZero || std::fabs(sz) < kNearZero)
        return false;
    if (sx > 1 && sy > 1 && sz > 1)
        return true;
    Vector4 translation, scale;
    Matrix3DData basis;
    return DecomposeBasis(translation, basis, scale) && std::fabs(scale.x) >= kNearZero
        && std::fabs(scale.y) >= kNearZero && std::fabs(scale.z) >= kNearZero;
}

void Matrix3DMultiply(Matrix3DData& out, const Matrix3DData& a, const Matrix3DData& b)
{
    const __m128 b0 = _mm_loadu_ps(b.m);
    const __m128 b1 = _mm_loadu_ps(b.m + 4);
    const __m128 b2 = _mm_loadu_ps(b.m + 8);
    const __m128 b3 = _mm_loadu_ps(b.m + 12);
    for (int column = 0; column < 4; column++) {
        const float* from = a.m + 4 * column;
        const __m128 first = _mm_add_ps(_mm_mul_ps(b0, _mm_set1_ps(from[0])), _mm_mul_ps(b1, _mm_set1_ps(from[1])));
        const __m128 second = _mm_add_ps(_mm_mul_ps(b2, _mm_set1_ps(from[2])), _mm_mul_ps(b3, _mm_set1_ps(from[3])));
        _mm_storeu_ps(out.m + 4 * column, _mm_add_ps(first, second));
    }
}

void Matrix3DMultiplyPlain(Matrix3DData& out, const Matrix3DData& a, const Matrix3DData& b)
{
    Matrix3DData product;
    for (int column = 0; column < 4; column++) {
        for (int row = 0; row < 4; row++) {
            double sum = 0;
            for (int i = 0; i < 4; i++)
                sum += double(b.m[4 * i + row]) * a.m[4 * column + i];
            product.m[4 * column + row] = float(sum);
        }
    }
    out = product;
}

bool Matrix3DInvert(Matrix3DData& matrix)
{
    // Gauss-Jordan elimination with partial pivoting; the identity beside the matrix
    // becomes the inverse.
    float rows[4][8] = {};
    for (int row = 0; row < 4; row++) {
        for (int column = 0; column < 4; column++)
            rows[row][column] = matrix.m[4 * column + row];
        rows[row][4 + row] = 1;
    }
    for (int step = 0; step < 4; step++) {
        int pivot = step;
        for (int row = step + 1; row < 4; row++) {
            if (std::fabs(rows[row][step]) > std::fabs(rows[pivot][step]))
                pivot = row;
        }
        const float value = rows[pivot][step];
        if (value == 0)
            return false;
        if (pivot != step)
            std::swap(rows[pivot], rows[step]);
        for (float& v : rows[step])
            v /= value;
        for (int row = 0; row < 4; row++) {
            const float factor = rows[row][step];
            if (row == step || factor == 0)
                continue;
            for (int column = 0; column < 8; column++)
                rows[row][column] -= factor * rows[step][column];
        }
    }
    for (int row = 0; row < 4; row++) {
        for (int column = 0; column < 4; column++)
            matrix.m[4 * column + row] = rows[row][4 + column];
    }
    return true;
}

float Matrix3DData::Determinant() const
{
    const auto minor3 = [this](int row1, int row2, int row3, int c1, int c2, int c3) {
        const auto at = [this](int row, int column) { return m[4 * column + row]; };
        return at(row1, c1) * (at(row2, c2) * at(row3, c3) - at(row2, c3) * at(row3, c2))
            - at(row1, c2) * (at(row2, c1) * at(row3, c3) - at(row2, c3) * at(row3, c1))
            + at(row1, c3) * (at(row2, c1) * at(row3, c2) - at(row2, c2) * at(row3, c1));
    };
    const float affine = m[15] * minor3(0, 1, 2, 0, 1, 2);
    if (m[3] == 0 && m[7] == 0 && m[11] == 0)
        return affine;
    return affine - m[11] * minor3(0, 1, 2, 0, 1, 3) + m[7] * minor3(0, 1, 2, 0, 2, 3)
        - m[3] * minor3(0, 1, 2, 1, 2, 3);
}

// ---- Points

Vector4 Matrix3DData::TransformHomogeneous(const Vector4& p) const
{
    return { m[0] * p.x + m[4] * p.y + m[8] * p.z + m[12], m[1] * p.x + m[5] * p.y + m[9] * p.z + m[13],
        m[2] * p.x + m[6] * p.y + m[10] * p.z + m[14], m[3] * p.x + m[7] * p.y + m[11] * p.z + m[15] };
}

void Matrix3DData::TransformVectors4(Vector4* dst, const Vector4* src, int count) const
{
    for (int i = 0; i < count; i++) {
        const Vector4 v = src[i];
        for (int row = 0; row < 4; row++)
            dst[i][row] = m[row] * v.x + m[4 + row] * v.y + m[8 + row] * v.z + m[12 + row] * v.w;
    }
}

IntPoint Matrix3DData::ProjectPoint2D(IntPoint p, const Matrix3DData* projection) const
{
    const int32_t src[3] = { p.x, p.y, 0 };
    int32_t dst[3];
    ProjectPoint3D(src, dst, projection);
    return { dst[0], dst[1] };
}

void Matrix3DData::ProjectPoint3D(const int32_t src[3], int32_t dst[3], const Matrix3DData* projection) const
{
    Vector4 p = { float(src[0]), float(src[1]), float(src[2]), 1 };
    TransformVectors4(&p, &p, 1);
    if (projection)
        projection->TransformVectors4(&p, &p, 1);
    const float scale = p.w != 0 ? 1 / p.w : 1;
    for (int i = 0; i < 3; i++)
        dst[i] = RoundToInt(p[i] * scale);
}

// ---- Builders

void Matrix3DData::MakeScale(float x, float y, float z, bool replace)
{
    Matrix3DData made;
    made.m[0] = x;
    made.m[5] = y;
    made.m[10] = z;
    SetOrAppend(made, replace);
}

void Matrix3DData::MakeTranslation(float x, float y, float z, bool replace)
{
    Matrix3DData made;
    made.SetPosition(x, y, z, 1);
    SetOrAppend(made, replace);
}

void Matrix3DData::MakeAxisRotation(int axis, float radians, bool replace)
{
    if (axis < 0 || axis > 2)
        return;
    const float c = std::cos(radians);
    const float s = std::sin(radians);
    const int j = (axis + 1) % 3; // turns towards k
    const int k = (axis + 2) % 3;
    Matrix3DData made;
    made.m[5 * j] = c;
    made.m[4 * j + k] = s;
    made.m[4 * k + j] = -s;
    made.m[5 * k] = c;
    SetOrAppend(made, replace);
}

void Matrix3DData::MakeRotation(float radians, const Vector4& axis, bool replace)
{
    const float c = std::cos(-radians);
    const float s = std::sin(-radians);
    const float x = axis.x, y = axis.y, z = axis.z;
    Matrix3DData made;
    made.SetColumn(0, { x * x + c * (1 - x * x), (1 - c) * x * y - s * z, (1 - c) * x * z + s * y, 0 });
    made.SetColumn(1, { (1 - c) * x * y + s * z, y * y + c * (1 - y * y), (1 - c) * y * z - s * x, 0 });
    made.SetColumn(2, { (1 - c) * x * z - s * y, (1 - c) * y * z + s * x, z * z + c * (1 - z * z), 0 });
    SetOrAppend(made, replace);
}

void Matrix3DData::FromQuaternion(const Quaternion& q, bool replace)
{
    const float x = q.x, y = q.y, z = q.z, w = q.w;
    Matrix3DData made;
    made.SetColumn(0, { 1 - 2 * (y * y + z * z), 2 * x * y + 2 * w * z, 2 * x * z - 2 * w * y, 0 });
    made.SetColumn(1, { 2 * x * y - 2 * w * z, 1 - 2 * (x * x + z * z), 2 * y * z + 2 * w * x, 0 });
    made.SetColumn(2, { 2 * x * z + 2 * w * y, 2 * y * z - 2 * w * x, 1 - 2 * (x * x + y * y), 0 });
    SetOrAppend(made, replace);
}

float Matrix3DData::MakePerspective(float a, float b, float fieldOfView)
{
    const float e = std::cos(fieldOfView / 2) / std::sin(fieldOfView / 2);
    *this = Matrix3DData(0);
    m[0] = e;
    m[5] = a / b * e;
    m[10] = 1;
    m[11] = 1;
    return a * e;
}

// ---- Taking apart

Quaternion Matrix3DData::ToQuaternion(bool normalise) const
{
    Quaternion q;
    const float trace = m[0] + m[5] + m[10];
    if (trace > 0) {
        const float r = std::sqrt(trace + 1);
        const float k = 0.5f / r;
        q = { (m[6] - m[9]) * k, (m[8] - m[2]) * k, (m[1] - m[4]) * k, r / 2 };
    } else {
        int i = 0;
        if (m[5] > m[0])
            i = 1;
        if (m[10] > m[5 * i])
            i = 2;
        const int j = (i + 1) % 3;
        const int k = (j + 1) % 3;
        const auto d = [this](int a, int b) { return m[4 * a + b]; };
        const float r = std::sqrt(std::max(d(i, i) - (d(j, j) + d(k, k)) + 1, 0.0f));
        const float h = r != 0 ? 0.5f / r : r;
        float vector[3];
        vector[i] = r / 2;
        vector[j] = (d(i, j) + d(j, i)) * h;
        vector[k] = (d(i, k) + d(k, i)) * h;
        q = { vector[0], vector[1], vector[2], (d(j, k) - d(k, j)) * h };
    }
    if (normalise)
        QuaternionNormalize(q);
    return q;
}

bool Matrix3DData::DecomposeBasis(Vector4& translation, Matrix3DData& basis, Vector4& scale) const
{
    const Vector4 columns[3] = { Column(0), Column(1), Column(2) };
    if (Vector3Dot(columns[0], Vector3Cross(columns[1], columns[2])) == 0)
        return false;

    translation = { m[12], m[13], m[14], 0 };
    Vector4 axes[3];
    for (int i = 0; i < 3; i++) {
        Vector4 axis = { columns[i].x, columns[i].y, columns[i].z, 0 };
        for (int j = 0; j < i; j++)
            axis = Vector4Subtract(axis, Vector4Scale(axes[j], Vector3Dot(columns[i], axes[j])));
        scale[i] = Vector3Length(axis);
        Vector4Normalize(axis);
        if (FloatsNearlyEqual(scale[i], 1, 0.001f))
            scale[i] = 1;
        axes[i] = axis;
    }
    const float handedness = Vector3Dot(axes[0], Vector3Cross(axes[1], axes[2]));
    if (FloatsNearlyEqual(handedness, -1, kNearZero)) {
        scale.z = -scale.z;
        axes[2] = Vector4Negate(axes[2]);
    }
    scale.w = 1;

    basis = Matrix3DData();
    for (int i = 0; i < 3; i++)
        basis.SetColumn(i, axes[i]);
    return true;
}

Vector4 Matrix3DData::EulerAngles() const
{
    return { std::atan2(m[6], m[10]), -std::asin(ClampedToUnit(m[2])), std::atan2(m[1], m[0]), 0 };
}

bool Matrix3DData::Decompose(Vector4& translation, Vector4& rotation, Vector4& scale) const
{
    Matrix3DData basis;
    if (!DecomposeBasis(translation, basis, scale))
        return false;
    rotation = basis.EulerAngles();
    return true;
}

void Matrix3DData::Interpolate(const Matrix3DData& other, float t)
{
    Vector4 position;
    for (int i = 0; i < 3; i++)
        position[i] = (1 - t) * m[12 + i] + t * other.m[12 + i];
    FromQuaternion(QuaternionSlerp(ToQuaternion(true), other.ToQuaternion(true), t));
    SetPosition(position.x, position.y, position.z, 1);
}

void Matrix3DData::AddOuterProduct(const Vector4& u, const Vector4& s, float factor)
{
    for (int column = 0; column < 3; column++) {
        for (int row = 0; row < 3; row++)
            m[4 * column + row] += factor * u[row] * s[column];
    }
}

bool Matrix3DData::PointAt(const Vector4& target, const Vector4& up)
{
    Vector4 position, scale;
    Matrix3DData basis;
    if (!DecomposeBasis(position, basis, scale) || Vector3Equal(target, position))
        return false;
    const Vector4 axes[3] = { basis.Column(0), basis.Column(1), basis.Column(2) };

    Vector4 ahead = Vector4Subtract(target, position);
    ahead.w = 0;
    Vector4Normalize(ahead);
    Vector4 right = Vector3Cross(up, ahead);
    right.w = 0;
    Vector4Normalize(right);
    if (Vector3IsNearZero(right))
        return false;
    Vector4 down = Vector3Cross(ahead, right);
    down.w = 0;

    // What the basis and the scales leave of the second and third axis is shear.
    const Vector4 second = Column(1);
    const Vector4 third = Column(2);
    Matrix3DData shear1;
    shear1.AddOuterProduct(axes[0], axes[1], Vector3Dot(second, axes[0]) / scale.y);
    Matrix3DData shear2;
    const float along0 = Vector3Dot(third, axes[0]);
    const float along1 = Vector3Dot(third, axes[1]);
    const Vector4 sheared = Vector4Add(Vector4Scale(axes[0], along0), Vector4Scale(axes[1], along1));
    shear2.AddOuterProduct(sheared, axes[2], 1 / scale.z);

    Matrix3DData turned;
    turned.SetColumn(0, right);
    turned.SetColumn(1, down);
    turned.SetColumn(2, ahead);

    *this = Matrix3DData();
    PrependTranslation(position.x, position.y, position.z);
    Prepend(shear2);
    Prepend(shear1);
    Prepend(turned);
    PrependScale(scale.x, scale.y, scale.z, false);
    return true;
}

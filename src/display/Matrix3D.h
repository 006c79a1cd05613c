#pragma once

#include "swf/Geometry.h"

// 4 x 4 matrices and vectors of single-precision floats, for display objects in 3D
// and the scripts that move them. Angles are radians.

struct Vector4 {
    float x = 0;
    float y = 0;
    float z = 0;
    float w = 0;

    bool operator==(const Vector4&) const = default;
    float& operator[](int i) { return (&x)[i]; }
    float operator[](int i) const { return (&x)[i]; }
};

struct Quaternion {
    float x = 0;
    float y = 0;
    float z = 0;
    float w = 1;
};

// The operations on three components ignore w, unless a comment says otherwise.
Vector4 Vector4Add(const Vector4& a, const Vector4& b);
Vector4 Vector4Subtract(const Vector4& a, const Vector4& b);
Vector4 Vector4Scale(const Vector4& v, float s);
Vector4 Vector4Negate(const Vector4& v);
void Vector4DivideBy(Vector4& v, float s);
float Vector3Dot(const Vector4& a, const Vector4& b);
float Vector4Dot(const Vector4& a, const Vector4& b);
Vector4 Vector3Cross(const Vector4& a, const Vector4& b); // w = 1
float Vector3Length(const Vector4& v);
bool Vector3IsNearZero(const Vector4& v);
void Vector4Normalize(Vector4& v); // all four by the length of three; a zero vector stays
bool Vector3Equal(const Vector4& a, const Vector4& b);
bool FloatsNearlyEqual(float a, float b, float tolerance); // |a - b| < tolerance

void QuaternionNormalize(Quaternion& q);
Quaternion QuaternionSlerp(const Quaternion& q1, const Quaternion& q2, float t);
void QuaternionToAxisAngle(const Quaternion& q, Vector4& axis, float& angle);

// Stored column by column: m[0..3] is where the x axis goes, m[12..14] the translation.
// "A then B" is the matrix that applies A first.
class Matrix3DData {
public:
    explicit Matrix3DData(float diagonal = 1); // 0 elsewhere

    float m[16];

    bool operator==(const Matrix3DData&) const = default;

    void SetFrom2D(const Matrix2D& m2d, float zScale = 1);     // the translation stays in twips
    void SetOrAppend(const Matrix3DData& other, bool replace); // append: this, then the other
    void SetPosition(float x, float y, float z, float w);
    void Transpose();

    void Append(const Matrix3DData& other);  // this, then the other
    void Prepend(const Matrix3DData& other); // the other, then this
    void PrependTranslation(float x, float y, float z);
    void PrependAxisRotation(int axis, float radians);
    void PrependRotationXYZ(float x, float y, float z); // points turn about x first
    // With check nothing changes, and the answer is false, when the result would be flat.
    bool PrependScale(float sx, float sy, float sz, bool check);
    bool PrependUniformScale(float s, bool check) { return PrependScale(s, s, s, check); }
    bool ScaleIsSafe(float sx, float sy, float sz) const;

    float Determinant() const;

    // ---- Points

    Vector4 TransformHomogeneous(const Vector4& p) const; // of (x, y, z, 1)
    void TransformVectors4(Vector4* dst, const Vector4* src, int count) const;
    // Through this and then the projection, when there is one.
    IntPoint ProjectPoint2D(IntPoint p, const Matrix3DData* projection) const;
    void ProjectPoint3D(const int32_t src[3], int32_t dst[3], const Matrix3DData* projection) const;

    // ---- Builders: replace this, or are appended to it

    void MakeScale(float x, float y, float z, bool replace);
    void MakeTranslation(float x, float y, float z, bool replace);
    void MakeAxisRotation(int axis, float radians, bool replace);        // 0 x, 1 y, 2 z
    void MakeRotation(float radians, const Vector4& axis, bool replace); // of length 1
    void FromQuaternion(const Quaternion& q, bool replace = true);
    float MakePerspective(float a, float b, float fieldOfView); // the focal length

    // ---- Taking apart

    Quaternion ToQuaternion(bool normalise) const;
    // False for a flat matrix. The basis is orthonormal; a mirrored one has a negative z scale.
    bool DecomposeBasis(Vector4& translation, Matrix3DData& basis, Vector4& scale) const;
    Vector4 EulerAngles() const; // of an orthonormal matrix
    bool Decompose(Vector4& translation, Vector4& rotation, Vector4& scale) const;
    void Interpolate(const Matrix3DData& other, float t); // position and rotation; scale is lost
    // Turns the z axis to the target. False, unchanged, when that or up leaves no direction.
    bool PointAt(const Vector4& target, const Vector4& up);

private:
    Vector4 Column(int i) const { return { m[4 * i], m[4 * i + 1], m[4 * i + 2], m[4 * i + 3] }; }
    void SetColumn(int i, const Vector4& v);
    void AddOuterProduct(const Vector4& u, const Vector4& s, float factor);
};

// out = a, then b; out may be a. The plain form is its twin.
void Matrix3DMultiply(Matrix3DData& out, const Matrix3DData& a, const Matrix3DData& b);
void Matrix3DMultiplyPlain(Matrix3DData& out, const Matrix3DData& a, const Matrix3DData& b);
bool Matrix3DInvert(Matrix3DData& m); // false, unchanged, when singular

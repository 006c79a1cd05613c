#pragma once

#include "swf/FixedPoint.h"
#include "swf/IntPoint.h"
#include "swf/IntRect.h"

#include <cstdint>

class RasterPlayer;

struct FixedTerms { // 16.16
    int32_t a = 0x10000;
    int32_t b = 0;
    int32_t c = 0;
    int32_t d = 0x10000;

    bool operator==(const FixedTerms&) const = default;
};

struct FloatTerms {
    float a = 1;
    float b = 0;
    float c = 0;
    float d = 1;

    bool operator==(const FloatTerms&) const = default;
};

// x' = a*x + c*y + tx, y' = b*x + d*y + ty. The translation is always whole. The four terms are
// fixed or float: each kind is read and set as a whole, so that none is taken for the other.
struct Matrix2D {
    Matrix2D()
        : m_fixed()
    {
    }
    Matrix2D(const FixedTerms& terms, int32_t x, int32_t y)
        : tx(x)
        , ty(y)
        , m_fixed(terms)
    {
    }
    Matrix2D(const FloatTerms& terms, int32_t x, int32_t y)
        : tx(x)
        , ty(y)
        , m_isFloat(true)
        , m_float(terms)
    {
    }

    bool IsFloat() const { return m_isFloat; }
    const FixedTerms* Fixed() const { return m_isFloat ? nullptr : &m_fixed; } // null: they are float
    const FloatTerms* Float() const { return m_isFloat ? &m_float : nullptr; } // null: they are fixed

    // The translation stays.
    void SetTerms(const FixedTerms& terms) { *this = Matrix2D(terms, tx, ty); }
    void SetTerms(const FloatTerms& terms) { *this = Matrix2D(terms, tx, ty); }

    bool HasSameTerms(const Matrix2D& other) const // of the same kind
    {
        return m_isFloat == other.m_isFloat && (m_isFloat ? m_float == other.m_float : m_fixed == other.m_fixed);
    }
    bool operator==(const Matrix2D& other) const { return HasSameTerms(other) && tx == other.tx && ty == other.ty; }
    bool IsPositiveScaleOnly() const;

    int32_t tx = 0;
    int32_t ty = 0;

private:
    bool m_isFloat = false;
    union {
        FixedTerms m_fixed;
        FloatTerms m_float;
    };
};

// A player argument decides the kind of what is made: float when the player runs
// content of SWF 8 or later, fixed otherwise and without a player. (Built in raster/.)
bool UsesFloatMatrices(RasterPlayer* player);

void MatrixIdentity(Matrix2D& out, RasterPlayer* player = nullptr);
void MatrixSetTranslation(int32_t tx, int32_t ty, Matrix2D& out, RasterPlayer* player = nullptr);
void MatrixSetScaleFixed(int32_t a, int32_t d, Matrix2D& out);
void MatrixSetScaleFloat(float a, float d, Matrix2D& out);
void MatrixSetRotationFixed(int32_t angle, Matrix2D& out); // degrees in 16.16

// The kind stays. The fixed kind truncates.
void MatrixSet(Matrix2D& m, double a, double b, double c, double d, int32_t tx, int32_t ty);
double MatrixGetA(const Matrix2D& m);
double MatrixGetB(const Matrix2D& m);
double MatrixGetC(const Matrix2D& m);
double MatrixGetD(const Matrix2D& m);

// In place, unless it is so already. The terms are the matrix's own.
const FloatTerms& MatrixToFloat(Matrix2D& m);
const FixedTerms& MatrixToFixed(Matrix2D& m);

// The scale and translation that carry src onto dst.
void MatrixMapRect(const IntRect& src, const IntRect& dst, Matrix2D& out, RasterPlayer* player = nullptr);

bool MatrixIsIdentity(const Matrix2D& m);
bool MatrixIsUnscaled(const Matrix2D& m); // the translation does not count
bool MatrixHasRotation(const Matrix2D& m);

bool MatrixNearlyEqual(const Matrix2D& m1, const Matrix2D& m2, int32_t tolerance);    // both fixed
bool MatrixNearlyEqualFloat(const Matrix2D& m1, const Matrix2D& m2, float tolerance); // both float
// Of either kind; the second is converted in place to that of the first.
bool MatrixNearlyEqualAny(Matrix2D& m1, Matrix2D& m2, int32_t tolerance);

// Lengths of the two columns (16.16) and the direction of the first (degrees in
// 16.16). hasSkew, when asked for, says whether these do not give the matrix again.
void MatrixDecompose(const Matrix2D& m, int32_t scales[2], int32_t& rotation, bool* hasSkew, int swfVersion);

inline IntPoint MatrixTransformPoint(const Matrix2D& m, IntPoint p)
{
    const FixedTerms* const fixed = m.Fixed();
    if (!fixed) {
        // Terms of 0 add nothing, whatever the point.
        const FloatTerms& terms = *m.Float();
        const float x = float(p.x);
        const float y = float(p.y);
        return { WrapAdd(RoundToInt(terms.a * x + terms.c * y), m.tx),
            WrapAdd(RoundToInt(terms.b * x + terms.d * y), m.ty) };
    }
    int32_t x = WrapAdd(FixedMul(fixed->a, p.x), m.tx);
    int32_t y = WrapAdd(FixedMul(fixed->d, p.y), m.ty);
    if (fixed->b || fixed->c) {
        x = WrapAdd(x, FixedMul(fixed->c, p.y));
        y = WrapAdd(y, FixedMul(fixed->b, p.x));
    }
    return { x, y };
}
IntPoint MatrixDeltaTransformPoint(const Matrix2D& m, IntPoint v); // without translation
IntRect MatrixTransformRect(const Matrix2D& m, const IntRect& r);  // the bounding box
int32_t MatrixTransformWidth(const Matrix2D& m, int32_t width);    // of a line; at least 1 unless 0

// out = inner, then outer; it may be neither of them. When the kinds differ, the
// fixed operand is converted to float in place.
void MatrixConcat(Matrix2D& inner, Matrix2D& outer, Matrix2D& out);

// False, with the identity in out, when there is no inverse. The second form
// reports that as a fault.
bool MatrixInvert(const Matrix2D& m, Matrix2D& out, RasterPlayer* player = nullptr);
bool MatrixInvertChecked(const Matrix2D& m, Matrix2D& out, RasterPlayer* player = nullptr);

// Carries device positions into a fill (bitmap, gradient, shader): an inverse in
// 16.16 whose translation has as many fraction bits as the positions it is applied
// to, 16 for bitmaps and shaders, 8 for gradients. It needs 64 bits: what is shrunk
// to a fraction of its size lies far outside the picture.
struct FillMatrix {
    int32_t a = 0x10000;
    int32_t b = 0;
    int32_t c = 0;
    int32_t d = 0x10000;
    int64_t tx = 0;
    int64_t ty = 0;

    bool operator==(const FillMatrix&) const = default;
};

// All float, the translation too.
struct FloatMatrix {
    float a = 1;
    float b = 0;
    float c = 0;
    float d = 1;
    float tx = 0;
    float ty = 0;

    static FloatMatrix FromMatrix2D(const Matrix2D& m);
    FloatPoint TransformPoint(FloatPoint p) const;
};

#pragma once

#include <cstdint>
#include <emmintrin.h>

// Points, rectangles, 2D matrices and colour transforms: plain values that the
// whole player measures with.
//
// Coordinates are twips (1/20 pixel) in the display list and device units
// (pixels, or the rasteriser's sub-pixels) behind the last transform. Sums and
// products wrap at 32 bits like the content's own arithmetic; nothing here
// allocates or fails.

class RasterPlayer;

// ---- Fixed point -----------------------------------------------------------

// Product of two 16.16 numbers, rounded half up.
inline int32_t FixedMul(int32_t a, int32_t b)
{
    return int32_t((int64_t(a) * b + 0x8000) >> 16);
}

// 32-bit sums that wrap instead of being undefined.
inline int32_t WrapAdd(int32_t a, int32_t b)
{
    return int32_t(uint32_t(a) + uint32_t(b));
}
inline int32_t WrapSub(int32_t a, int32_t b)
{
    return int32_t(uint32_t(a) - uint32_t(b));
}
inline int32_t WrapMul(int32_t a, int32_t b)
{
    return int32_t(uint32_t(a) * uint32_t(b));
}

// Nearest integer, ties to even. What does not fit saturates, NaN gives 0.
inline int32_t RoundToInt(double v)
{
    const int32_t rounded = _mm_cvtsd_si32(_mm_set_sd(v)); // INT32_MIN also when it doesn't fit
    return rounded != INT32_MIN ? rounded : v > 0 ? INT32_MAX : v < 0 ? INT32_MIN : 0;
}
inline int32_t RoundToInt(float v)
{
    const int32_t rounded = _mm_cvtss_si32(_mm_set_ss(v));
    return rounded != INT32_MIN ? rounded : v > 0 ? INT32_MAX : v < 0 ? INT32_MIN : 0;
}

// Toward zero; saturates and treats NaN in the same way.
inline int32_t TruncateToInt(double v)
{
    if (v > -2147483649.0 && v < 2147483648.0)
        return int32_t(v);
    return v > 0 ? INT32_MAX : v < 0 ? INT32_MIN : 0;
}

bool NumbersNearlyEqual(double a, double b, double tolerance); // |a - b| <= tolerance

// ---- Points ----------------------------------------------------------------

struct IntPoint {
    int32_t x = 0;
    int32_t y = 0;

    bool operator==(const IntPoint&) const = default;
};

struct FloatPoint {
    float x = 0;
    float y = 0;

    bool operator==(const FloatPoint&) const = default;
};

struct DoublePoint {
    double x = 0;
    double y = 0;

    bool operator==(const DoublePoint&) const = default;
};

// Rounded Euclidean length; the plain form does without a square root and may
// differ by one.
int32_t PointLength(IntPoint v);
int32_t PointLengthPlain(IntPoint v);
int32_t PointDistance(IntPoint p, IntPoint q);

// Larger side plus half the smaller one.
inline int32_t PointApproxLength(IntPoint v)
{
    const int64_t a = v.x < 0 ? -int64_t(v.x) : v.x;
    const int64_t b = v.y < 0 ? -int64_t(v.y) : v.y;
    const int64_t length = a + b - ((a < b ? a : b) >> 1);
    return length < INT32_MAX ? int32_t(length) : INT32_MAX;
}
int32_t PointApproxDistance(IntPoint p, IntPoint q);

// Directions are degrees in 16.16.
int32_t PointAngleFrom(IntPoint p, IntPoint from);
IntPoint PointPolar(int32_t length, int32_t angle, IntPoint origin);

// Gives v the length; a zero vector stays.
void PointNormalize(IntPoint& v, int32_t length);

// a + (b - a) * t and v * s with 16.16 factors, each product rounded half up.
IntPoint PointLerp(IntPoint a, IntPoint b, int32_t t);
IntPoint PointScale(IntPoint v, int32_t s);

// ---- Rectangles ------------------------------------------------------------

// Edges are inclusive where the rectangle holds coordinates; users that count
// pixels treat xmax and ymax as exclusive. Empty is a state of its own, in which
// all four fields are kEmpty.
struct IntRect {
    static constexpr int32_t kEmpty = 0x7ffffff;

    int32_t xmin = kEmpty;
    int32_t xmax = kEmpty;
    int32_t ymin = kEmpty;
    int32_t ymax = kEmpty;

    bool operator==(const IntRect&) const = default;

    bool IsEmpty() const { return xmin == kEmpty; }
    void SetEmpty() { *this = IntRect(); }
    int32_t Width() const { return WrapSub(xmax, xmin); }
    int32_t Height() const { return WrapSub(ymax, ymin); }

    void Set(int32_t x1, int32_t y1, int32_t x2, int32_t y2); // any two corners
    void SetHuge();
    void Validate(); // empty when a maximum lies below its minimum

    void AddPoint(IntPoint p);
    void Union(const IntRect& r1, const IntRect& r2);     // into this
    void Intersect(const IntRect& r1, const IntRect& r2); // into this
    void UnionWith(const IntRect& other) { Union(*this, other); }
    void IntersectWith(const IntRect& other); // unchanged when either is empty
    void Offset(int32_t dx, int32_t dy);
    void Inflate(int32_t n);

    // Neither of the first two asks whether a rectangle is empty.
    bool ContainsPoint(IntPoint p) const;
    bool ContainsRect(const IntRect& r) const;
    bool Overlaps(const IntRect& r) const; // touching edges overlap

    // The parts of b that lie outside of a: up to 4 rectangles. Answers how many; b itself when
    // the two do not meet.
    static int Subtract(const IntRect& a, const IntRect& b, IntRect out[4]);

    // Moves each edge as the same edge moved from ref to changed, in proportion
    // to this rectangle's size: clips a destination as its source was clipped.
    void MapClip(const IntRect& ref, const IntRect& changed);
};

// Both empty, or no edge farther from the other's than the tolerance.
bool RectNearlyEqual(const IntRect& a, const IntRect& b, int32_t tolerance);

// Corners 0 to 3 (left bottom, right bottom, right top, left top, with ymax as
// bottom), edge middles 4 to 7 (bottom, right, top, left); anything else is the centre.
IntPoint RectGetAnchorPoint(const IntRect& r, int n);

struct FloatRect {
    float xmin = 0;
    float ymin = 0;
    float xmax = 0;
    float ymax = 0;

    IntRect ToIntRect() const; // each edge rounded to nearest
};

struct DoubleRect {
    double xmin = IntRect::kEmpty;
    double xmax = IntRect::kEmpty;
    double ymin = IntRect::kEmpty;
    double ymax = IntRect::kEmpty;

    bool operator==(const DoubleRect&) const = default;

    bool IsEmpty() const; // any edge has the value of an empty one
};

// ---- Matrices --------------------------------------------------------------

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
    void Concat(const FloatMatrix& outer, FloatMatrix& out) const; // this, then outer
    FloatPoint TransformPoint(FloatPoint p) const;
};

// ---- Colour transforms -----------------------------------------------------

// channel' = channel * multiplier / 256 + offset, clamped to 0..255.
struct ColorTransformData {
    enum Flag : int32_t {
        kHasMultipliers = 1, // some multiplier is not 256
        kHasOffsets = 2,     // some offset is not 0
    };

    int32_t flags = 0; // 0: the identity
    int16_t aMul = 256;
    int16_t aAdd = 0;
    int16_t rMul = 256;
    int16_t rAdd = 0;
    int16_t gMul = 256;
    int16_t gAdd = 0;
    int16_t bMul = 256;
    int16_t bAdd = 0;

    bool operator==(const ColorTransformData&) const = default;

    void SetIdentity() { *this = ColorTransformData(); }
    void UpdateFlags();
    void Concat(const ColorTransformData& inner); // inner first, then this
    static ColorTransformData ConcatChecked(const ColorTransformData& outer, const ColorTransformData& inner);
    uint32_t Apply(uint32_t argb) const;
    bool HasAlphaTransform() const;
};

// ---- Between the two ends of a morph ---------------------------------------

// ratio is 16.16: 0 gives the start, 0x10000 the end.
struct Color16 {
    uint16_t r = 0;
    uint16_t g = 0;
    uint16_t b = 0;
    uint16_t a = 0;
};

IntRect MorphRect(const IntRect& start, const IntRect& end, int32_t ratio);
// Operands of the wrong kind for the player are converted in place.
void MorphMatrix(Matrix2D& start, Matrix2D& end, int32_t ratio, Matrix2D& out, RasterPlayer* player);
uint32_t MorphColor32(uint32_t start, uint32_t end, int32_t ratio); // bytes

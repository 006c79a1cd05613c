#include "swf/Geometry.h"

#include "host/runtime/FixedDiv.h"
#include "host/runtime/PlayerTrace.h"
#include "swf/FixedTrig.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

namespace {

constexpr float kNearOne = 1.0f / 4096; // what counts as unscaled
constexpr int32_t kNearOneFixed = 16;

uint32_t Magnitude(int32_t v)
{
    return v < 0 ? 0u - uint32_t(v) : uint32_t(v);
}

// INT32_MIN counts as INT32_MAX.
int32_t SaturatedMagnitude(int32_t v)
{
    return int32_t(std::min<uint32_t>(Magnitude(v), INT32_MAX));
}

bool Near(int32_t a, int32_t b, int64_t tolerance)
{
    return std::llabs(int64_t(a) - b) <= tolerance;
}

int32_t MiddleOf(int32_t a, int32_t b)
{
    return int32_t((int64_t(a) + b) >> 1);
}

} // namespace

bool NumbersNearlyEqual(double a, double b, double tolerance)
{
    return std::fabs(a - b) <= tolerance;
}

// ---- Points ----------------------------------------------------------------

int32_t PointLength(IntPoint v)
{
    const float x = float(v.x);
    const float y = float(v.y);
    return RoundToInt(std::sqrt(x * x + y * y));
}

int32_t PointLengthPlain(IntPoint v)
{
    // sqrt(1 + (i / 64)^2) with 20 fraction bits; the last entry twice, for the
    // interpolation at the end.
    static const std::array<int32_t, 66> lengths = [] {
        std::array<int32_t, 66> t;
        for (int i = 0; i < 66; i++) {
            const double ratio = std::min(i, 64) / 64.0;
            t[i] = int32_t(std::lround(std::sqrt(1 + ratio * ratio) * (1 << 20)));
        }
        return t;
    }();

    const int32_t a = SaturatedMagnitude(v.x);
    const int32_t b = SaturatedMagnitude(v.y);
    const int32_t high = std::max(a, b);
    if (high == 0)
        return 0;
    const int32_t ratio = FixedDiv(std::min(a, b), high);
    const int32_t i = ratio >> 10;
    const int64_t f = ratio & 0x3ff;
    const int32_t scale = int32_t(((1024 - f) * lengths[i] + f * lengths[i + 1]) >> 14);
    return FixedMul(high, scale);
}

int32_t PointDistance(IntPoint p, IntPoint q)
{
    return PointLength({ WrapSub(p.x, q.x), WrapSub(p.y, q.y) });
}

int32_t PointApproxDistance(IntPoint p, IntPoint q)
{
    return PointApproxLength({ WrapSub(p.x, q.x), WrapSub(p.y, q.y) });
}

int32_t PointAngleFrom(IntPoint p, IntPoint from)
{
    return FixedAtan2Deg(WrapSub(p.y, from.y), WrapSub(p.x, from.x), 16, 16);
}

IntPoint PointPolar(int32_t length, int32_t angle, IntPoint origin)
{
    return { WrapAdd(FixedMul(length, FixedCosDeg(angle, 16, 16)), origin.x),
        WrapAdd(FixedMul(length, FixedSinDeg(angle, 16, 16)), origin.y) };
}

void PointNormalize(IntPoint& v, int32_t length)
{
    const float x = float(v.x);
    const float y = float(v.y);
    const float current = std::sqrt(x * x + y * y);
    if (current > 0) { // two 32-bit numbers cannot make it infinite
        const float scale = float(length) / current;
        v = { RoundToInt(x * scale), RoundToInt(y * scale) };
    }
}

IntPoint PointLerp(IntPoint a, IntPoint b, int32_t t)
{
    return { WrapAdd(a.x, FixedMul(t, WrapSub(b.x, a.x))), WrapAdd(a.y, FixedMul(t, WrapSub(b.y, a.y))) };
}

IntPoint PointScale(IntPoint v, int32_t s)
{
    return { FixedMul(s, v.x), FixedMul(s, v.y) };
}

// ---- Rectangles ------------------------------------------------------------

void IntRect::Set(int32_t x1, int32_t y1, int32_t x2, int32_t y2)
{
    xmin = std::min(x1, x2);
    xmax = std::max(x1, x2);
    ymin = std::min(y1, y2);
    ymax = std::max(y1, y2);
}

void IntRect::SetHuge()
{
    xmin = ymin = -0x400000;
    xmax = ymax = 0x3fffff;
}

void IntRect::Validate()
{
    if (xmax < xmin || ymax < ymin)
        SetEmpty();
}

void IntRect::AddPoint(IntPoint p)
{
    if (IsEmpty()) {
        *this = { p.x, p.x, p.y, p.y };
        return;
    }
    xmin = std::min(xmin, p.x);
    xmax = std::max(xmax, p.x);
    ymin = std::min(ymin, p.y);
    ymax = std::max(ymax, p.y);
}

void IntRect::Union(const IntRect& r1, const IntRect& r2)
{
    if (r1.IsEmpty())
        *this = r2;
    else if (r2.IsEmpty())
        *this = r1;
    else
        *this = { std::min(r1.xmin, r2.xmin), std::max(r1.xmax, r2.xmax), std::min(r1.ymin, r2.ymin),
            std::max(r1.ymax, r2.ymax) };
}

void IntRect::Intersect(const IntRect& r1, const IntRect& r2)
{
    if (r1.IsEmpty() || r2.IsEmpty()) {
        SetEmpty();
        return;
    }
    *this = { std::max(r1.xmin, r2.xmin), std::min(r1.xmax, r2.xmax), std::max(r1.ymin, r2.ymin),
        std::min(r1.ymax, r2.ymax) };
    Validate();
}

void IntRect::IntersectWith(const IntRect& other)
{
    if (!IsEmpty() && !other.IsEmpty())
        Intersect(*this, other);
}

void IntRect::Offset(int32_t dx, int32_t dy)
{
    if (IsEmpty())
        return;
    *this = { WrapAdd(xmin, dx), WrapAdd(xmax, dx), WrapAdd(ymin, dy), WrapAdd(ymax, dy) };
}

void IntRect::Inflate(int32_t n)
{
    if (IsEmpty())
        return;
    *this = { WrapSub(xmin, n), WrapAdd(xmax, n), WrapSub(ymin, n), WrapAdd(ymax, n) };
    Validate();
}

bool IntRect::ContainsPoint(IntPoint p) const
{
    return xmin <= p.x && p.x <= xmax && ymin <= p.y && p.y <= ymax;
}

bool IntRect::ContainsRect(const IntRect& r) const
{
    return xmin <= r.xmin && r.xmax <= xmax && ymin <= r.ymin && r.ymax <= ymax;
}

bool IntRect::Overlaps(const IntRect& r) const
{
    return !IsEmpty() && r.xmin <= xmax && r.xmax >= xmin && r.ymin <= ymax && r.ymax >= ymin;
}

int IntRect::Subtract(const IntRect& a, const IntRect& b, IntRect out[4])
{
    if (b.IsEmpty() || !a.Overlaps(b)) {
        out[0] = b;
        return 1;
    }
    int count = 0;
    if (b.xmin < a.xmin)
        out[count++] = { b.xmin, a.xmin, b.ymin, b.ymax };
    if (a.xmax < b.xmax)
        out[count++] = { a.xmax, b.xmax, b.ymin, b.ymax };
    const int32_t left = std::max(a.xmin, b.xmin);
    const int32_t right = std::min(a.xmax, b.xmax);
    if (b.ymin < a.ymin)
        out[count++] = { left, right, b.ymin, a.ymin };
    if (a.ymax < b.ymax)
        out[count++] = { left, right, a.ymax, b.ymax };
    return count;
}

bool RectNearlyEqual(const IntRect& a, const IntRect& b, int32_t tolerance)
{
    if (a.IsEmpty() || b.IsEmpty())
        return a.IsEmpty() && b.IsEmpty();
    const auto isNear = [&](int32_t p, int32_t q) { return std::abs(int64_t(p) - q) <= tolerance; };
    return isNear(a.xmin, b.xmin) && isNear(a.xmax, b.xmax) && isNear(a.ymin, b.ymin) && isNear(a.ymax, b.ymax);
}

void IntRect::MapClip(const IntRect& ref, const IntRect& changed)
{
    const int64_t refWidth = ref.Width() ? ref.Width() : 1;
    const int64_t refHeight = ref.Height() ? ref.Height() : 1;
    const int64_t width = Width();
    const int64_t height = Height();
    const auto move = [](int32_t edge, int32_t from, int32_t to, int64_t size, int64_t refSize) {
        return WrapAdd(edge, int32_t(WrapSub(to, from) * size / refSize));
    };
    xmin = move(xmin, ref.xmin, changed.xmin, width, refWidth);
    xmax = move(xmax, ref.xmax, changed.xmax, width, refWidth);
    ymin = move(ymin, ref.ymin, changed.ymin, height, refHeight);
    ymax = move(ymax, ref.ymax, changed.ymax, height, refHeight);
}

IntPoint RectGetAnchorPoint(const IntRect& r, int n)
{
    const int32_t cx = MiddleOf(r.xmin, r.xmax);
    const int32_t cy = MiddleOf(r.ymin, r.ymax);
    switch (n) {
    case 0:
        return { r.xmin, r.ymax };
    case 1:
        return { r.xmax, r.ymax };
    case 2:
        return { r.xmax, r.ymin };
    case 3:
        return { r.xmin, r.ymin };
    case 4:
        return { cx, r.ymax };
    case 5:
        return { r.xmax, cy };
    case 6:
        return { cx, r.ymin };
    case 7:
        return { r.xmin, cy };
    default:
        return { cx, cy };
    }
}

IntRect FloatRect::ToIntRect() const
{
    return { RoundToInt(xmin), RoundToInt(xmax), RoundToInt(ymin), RoundToInt(ymax) };
}

bool DoubleRect::IsEmpty() const
{
    constexpr double empty = IntRect::kEmpty;
    return xmin == empty || xmax == empty || ymin == empty || ymax == empty;
}

// ---- Matrices --------------------------------------------------------------

namespace {

bool HasNoSkewTerms(const Matrix2D& m)
{
    const FixedTerms* const fixed = m.Fixed();
    return fixed ? fixed->b == 0 && fixed->c == 0 : m.Float()->b == 0 && m.Float()->c == 0;
}

FloatTerms AsFloat(const Matrix2D& m)
{
    const FixedTerms* const fixed = m.Fixed();
    if (!fixed)
        return *m.Float();
    return { float(fixed->a) / 65536, float(fixed->b) / 65536, float(fixed->c) / 65536, float(fixed->d) / 65536 };
}

} // namespace

void MatrixIdentity(Matrix2D& out, RasterPlayer* player)
{
    MatrixSetTranslation(0, 0, out, player);
}

void MatrixSetTranslation(int32_t tx, int32_t ty, Matrix2D& out, RasterPlayer* player)
{
    if (UsesFloatMatrices(player))
        MatrixSetScaleFloat(1, 1, out);
    else
        MatrixSetScaleFixed(0x10000, 0x10000, out);
    out.tx = tx;
    out.ty = ty;
}

void MatrixSetScaleFixed(int32_t a, int32_t d, Matrix2D& out)
{
    out = { FixedTerms { a, 0, 0, d }, 0, 0 };
}

void MatrixSetScaleFloat(float a, float d, Matrix2D& out)
{
    out = { FloatTerms { a, 0, 0, d }, 0, 0 };
}

void MatrixSetRotationFixed(int32_t angle, Matrix2D& out)
{
    const int32_t cosine = FixedCosDeg(angle, 16, 16);
    const int32_t sine = FixedSinDeg(angle, 16, 16);
    out = { FixedTerms { cosine, sine, -sine, cosine }, 0, 0 };
}

void MatrixSet(Matrix2D& m, double a, double b, double c, double d, int32_t tx, int32_t ty)
{
    const auto fixed = [](double v) { return TruncateToInt(v * 65536.0); };
    if (m.IsFloat())
        m = { FloatTerms { float(a), float(b), float(c), float(d) }, tx, ty };
    else
        m = { FixedTerms { fixed(a), fixed(b), fixed(c), fixed(d) }, tx, ty };
}

double MatrixGetA(const Matrix2D& m)
{
    return m.IsFloat() ? m.Float()->a : m.Fixed()->a / 65536.0;
}
double MatrixGetB(const Matrix2D& m)
{
    return m.IsFloat() ? m.Float()->b : m.Fixed()->b / 65536.0;
}
double MatrixGetC(const Matrix2D& m)
{
    return m.IsFloat() ? m.Float()->c : m.Fixed()->c / 65536.0;
}
double MatrixGetD(const Matrix2D& m)
{
    return m.IsFloat() ? m.Float()->d : m.Fixed()->d / 65536.0;
}

const FloatTerms& MatrixToFloat(Matrix2D& m)
{
    if (!m.IsFloat())
        m.SetTerms(AsFloat(m));
    return *m.Float();
}

const FixedTerms& MatrixToFixed(Matrix2D& m)
{
    const auto fixed = [](float v) { return RoundToInt(v * 65536); };
    if (const FloatTerms* const terms = m.Float())
        m.SetTerms(FixedTerms { fixed(terms->a), fixed(terms->b), fixed(terms->c), fixed(terms->d) });
    return *m.Fixed();
}

void MatrixMapRect(const IntRect& src, const IntRect& dst, Matrix2D& out, RasterPlayer* player)
{
    if (src.IsEmpty() || dst.IsEmpty())
        PlayerTrace("Assert\n");
    const int32_t srcWidth = std::max(src.Width(), 1);
    const int32_t srcHeight = std::max(src.Height(), 1);
    if (UsesFloatMatrices(player)) {
        const float a = float(dst.Width()) / float(srcWidth);
        const float d = float(dst.Height()) / float(srcHeight);
        MatrixSetScaleFloat(a, d, out);
        out.tx = WrapSub(dst.xmin, RoundToInt(float(src.xmin) * a));
        out.ty = WrapSub(dst.ymax, RoundToInt(float(src.ymax) * d));
    } else {
        const int32_t a = FixedDiv(dst.Width(), srcWidth);
        const int32_t d = FixedDiv(dst.Height(), srcHeight);
        MatrixSetScaleFixed(a, d, out);
        out.tx = WrapSub(dst.xmin, FixedMul(src.xmin, a));
        out.ty = WrapSub(dst.ymax, FixedMul(src.ymax, d));
    }
}

bool MatrixIsIdentity(const Matrix2D& m)
{
    if (m.tx || m.ty)
        return false;
    return m.IsFloat() ? *m.Float() == FloatTerms() : *m.Fixed() == FixedTerms();
}

bool MatrixIsUnscaled(const Matrix2D& m)
{
    if (const FloatTerms* const terms = m.Float()) {
        return std::fabs(terms->a - 1) <= kNearOne && std::fabs(terms->b) <= kNearOne && std::fabs(terms->c) <= kNearOne
            && std::fabs(terms->d - 1) <= kNearOne;
    }
    const FixedTerms& terms = *m.Fixed();
    return Near(terms.a, 0x10000, kNearOneFixed) && Near(terms.b, 0, kNearOneFixed) && Near(terms.c, 0, kNearOneFixed)
        && Near(terms.d, 0x10000, kNearOneFixed);
}

bool Matrix2D::IsPositiveScaleOnly() const
{
    if (m_isFloat) {
        return std::fabs(m_float.b) <= kNearOne && std::fabs(m_float.c) <= kNearOne && m_float.a > 0 && m_float.d > 0;
    }
    return Near(m_fixed.b, 0, kNearOneFixed) && Near(m_fixed.c, 0, kNearOneFixed) && m_fixed.a > 0 && m_fixed.d > 0;
}

bool MatrixHasRotation(const Matrix2D& m)
{
    const bool quarterTurn = MatrixGetA(m) == 0 && MatrixGetD(m) == 0;
    return !HasNoSkewTerms(m) && !quarterTurn;
}

bool MatrixNearlyEqual(const Matrix2D& m1, const Matrix2D& m2, int32_t tolerance)
{
    const FixedTerms* const a = m1.Fixed();
    const FixedTerms* const b = m2.Fixed();
    if (!a || !b) {
        PlayerTrace("Assert\n");
        return false;
    }
    return Near(a->a, b->a, tolerance) && Near(a->b, b->b, tolerance) && Near(a->c, b->c, tolerance)
        && Near(a->d, b->d, tolerance) && Near(m1.tx, m2.tx, tolerance) && Near(m1.ty, m2.ty, tolerance);
}

bool MatrixNearlyEqualFloat(const Matrix2D& m1, const Matrix2D& m2, float tolerance)
{
    const FloatTerms* const a = m1.Float();
    const FloatTerms* const b = m2.Float();
    if (!a || !b) {
        PlayerTrace("Assert\n");
        return false;
    }
    return std::fabs(a->a - b->a) <= tolerance && std::fabs(a->b - b->b) <= tolerance
        && std::fabs(a->c - b->c) <= tolerance && NumbersNearlyEqual(a->d, b->d, tolerance)
        && std::fabs(double(m1.tx) - m2.tx) <= tolerance && std::fabs(double(m1.ty) - m2.ty) <= tolerance;
}

bool MatrixNearlyEqualAny(Matrix2D& m1, Matrix2D& m2, int32_t tolerance)
{
    if (m1.IsFloat() != m2.IsFloat())
        PlayerTrace("Assert\n");
    if (m1.IsFloat()) {
        MatrixToFloat(m2);
        return MatrixNearlyEqualFloat(m1, m2, float(tolerance) / 65536);
    }
    MatrixToFixed(m2);
    return MatrixNearlyEqual(m1, m2, tolerance);
}

void MatrixDecompose(const Matrix2D& m, int32_t scales[2], int32_t& rotation, bool* hasSkew, int swfVersion)
{
    const auto fixed = [](double v) { return RoundToInt(v * 65536); };
    const int32_t a = fixed(MatrixGetA(m));
    const int32_t b = fixed(MatrixGetB(m));
    const int32_t c = fixed(MatrixGetC(m));
    const int32_t d = fixed(MatrixGetD(m));
    scales[0] = PointLength({ a, b });
    scales[1] = PointLength({ c, d });
    rotation = FixedAtan2Deg(b, a, 16, 16);
    if (!hasSkew)
        return;

    Matrix2D scale, turn, rebuilt;
    MatrixSetScaleFixed(scales[0], scales[1], scale);
    MatrixSetRotationFixed(rotation, turn);
    MatrixConcat(scale, turn, rebuilt);
    Matrix2D original = { FixedTerms { a, b, c, d }, 0, 0 };
    const int32_t smaller = std::min(scales[0], scales[1]);
    const int32_t tolerance = smaller > 4351 ? smaller >> 8 : 16;
    *hasSkew = swfVersion < 9 ? !MatrixNearlyEqual(rebuilt, original, tolerance)
                              : !MatrixNearlyEqualAny(rebuilt, original, tolerance);
}

IntPoint MatrixDeltaTransformPoint(const Matrix2D& m, IntPoint v)
{
    Matrix2D linear = m;
    linear.tx = linear.ty = 0;
    return MatrixTransformPoint(linear, v);
}

IntRect MatrixTransformRect(const Matrix2D& m, const IntRect& r)
{
    IntRect out;
    if (r.IsEmpty())
        return out;
    // Two opposite corners are enough when the axes stay parallel.
    const int corners = HasNoSkewTerms(m) ? 2 : 4;
    for (int i = 0; i < corners; i++) {
        const IntPoint corner = RectGetAnchorPoint(r, corners == 2 ? 1 + 2 * i : i);
        out.AddPoint(MatrixTransformPoint(m, corner));
    }
    return out;
}

int32_t MatrixTransformWidth(const Matrix2D& m, int32_t width)
{
    constexpr int32_t kInverseSqrt2 = 0xB505;
    const int32_t result = FixedMul(PointLength(MatrixDeltaTransformPoint(m, { width, width })), kInverseSqrt2);
    return width > 0 ? std::max(result, 1) : result;
}

static void ConcatFloat(const Matrix2D& inner, const Matrix2D& outer, Matrix2D& out)
{
    const FloatTerms& in = *inner.Float();
    const FloatTerms& by = *outer.Float();
    const float tx = float(inner.tx);
    const float ty = float(inner.ty);
    if (HasNoSkewTerms(inner) && HasNoSkewTerms(outer)) {
        out = { FloatTerms { by.a * in.a, 0, 0, by.d * in.d }, WrapAdd(RoundToInt(by.a * tx), outer.tx),
            WrapAdd(RoundToInt(by.d * ty), outer.ty) };
        return;
    }
    const FloatTerms terms = { by.a * in.a + by.c * in.b, by.b * in.a + by.d * in.b, by.a * in.c + by.c * in.d,
        by.b * in.c + by.d * in.d };
    out = { terms, WrapAdd(RoundToInt(by.a * tx + by.c * ty), outer.tx),
        WrapAdd(RoundToInt(by.b * tx + by.d * ty), outer.ty) };
}

void MatrixConcat(Matrix2D& inner, Matrix2D& outer, Matrix2D& out)
{
    if (inner.IsFloat() || outer.IsFloat()) {
        MatrixToFloat(inner);
        MatrixToFloat(outer);
        ConcatFloat(inner, outer, out);
        return;
    }
    const FixedTerms& in = *inner.Fixed();
    const FixedTerms& by = *outer.Fixed();
    FixedTerms terms = { FixedMul(by.a, in.a), 0, 0, FixedMul(by.d, in.d) };
    if (!HasNoSkewTerms(inner) || !HasNoSkewTerms(outer)) {
        terms.a = WrapAdd(terms.a, FixedMul(by.c, in.b));
        terms.b = WrapAdd(FixedMul(by.b, in.a), FixedMul(by.d, in.b));
        terms.c = WrapAdd(FixedMul(by.a, in.c), FixedMul(by.c, in.d));
        terms.d = WrapAdd(terms.d, FixedMul(by.b, in.c));
    }
    const IntPoint translation = MatrixTransformPoint(outer, { inner.tx, inner.ty });
    out = { terms, translation.x, translation.y };
}

namespace {

bool HasZeroExponent(float v)
{
    return v == 0 || std::fpclassify(v) == FP_SUBNORMAL;
}

bool InvertFloat(const FloatTerms& m, float tx, float ty, Matrix2D& out)
{
    if (m.b == 0 && m.c == 0) {
        if (HasZeroExponent(m.a) || HasZeroExponent(m.d))
            return false;
        const FloatTerms terms = { 1 / m.a, 0, 0, 1 / m.d };
        out = { terms, WrapSub(0, RoundToInt(tx * terms.a)), WrapSub(0, RoundToInt(ty * terms.d)) };
        return true;
    }
    const float det = m.d * m.a - m.c * m.b;
    if (det == 0)
        return false;
    const FloatTerms terms = { m.d / det, -m.b / det, -m.c / det, m.a / det };
    out = { terms, WrapSub(0, RoundToInt(ty * terms.c + terms.a * tx)),
        WrapSub(0, RoundToInt(ty * terms.d + terms.b * tx)) };
    return true;
}

// Arithmetic shift right, rounded by the last bit shifted out; s > 0.
int64_t ShiftRounded(int64_t v, int s)
{
    return (v >> s) + ((v >> (s - 1)) & 1);
}

int32_t ShiftTerm(int32_t v, int left)
{
    return left >= 0 ? int32_t(uint32_t(v) << left) : v >> -left;
}

bool InvertFixed(const FixedTerms& m, int32_t tx, int32_t ty, Matrix2D& out)
{
    const auto [a, b, c, d] = m;
    if (b == 0 && c == 0) {
        if (a == 0 || d == 0)
            return false;
        const FixedTerms terms = { FixedDiv(0x10000, a), 0, 0, FixedDiv(0x10000, d) };
        out = { terms, WrapSub(0, FixedMul(terms.a, tx)), WrapSub(0, FixedMul(terms.d, ty)) };
        return true;
    }

    // The determinant keeps as many bits as the terms leave room for.
    uint32_t bits = Magnitude(a) | Magnitude(b) | Magnitude(c) | Magnitude(d);
    int room = 0;
    for (; bits < 0x01000000; bits <<= 6)
        room += 6;
    for (; bits < 0x20000000; bits <<= 1)
        room++;
    const int shift = std::max(2 * (16 - room), 0);
    const int64_t ad = int64_t(a) * d;
    const int64_t bc = int64_t(b) * c;
    const int32_t det = int32_t(shift ? ShiftRounded(ad, shift) - ShiftRounded(bc, shift) : ad - bc);
    if (det == 0)
        return false;

    const int left = 16 - shift;
    const auto divided = [left, det](int32_t term) { return FixedDiv(ShiftTerm(term, left), det); };
    out = { FixedTerms { divided(d), WrapSub(0, divided(b)), WrapSub(0, divided(c)), divided(a) }, 0, 0 };
    const IntPoint translation = MatrixTransformPoint(out, { tx, ty });
    out.tx = WrapSub(0, translation.x);
    out.ty = WrapSub(0, translation.y);
    return true;
}

} // namespace

bool MatrixInvert(const Matrix2D& m, Matrix2D& out, RasterPlayer* player)
{
    if (&m == &out)
        PlayerTrace("Assert\n");
    const Matrix2D source = m;
    const FloatTerms* const terms = source.Float();
    if (terms ? InvertFloat(*terms, float(source.tx), float(source.ty), out)
              : InvertFixed(*source.Fixed(), source.tx, source.ty, out))
        return true;
    MatrixIdentity(out, player);
    return false;
}

bool MatrixInvertChecked(const Matrix2D& m, Matrix2D& out, RasterPlayer* player)
{
    const bool inverted = MatrixInvert(m, out, player);
    if (!inverted)
        PlayerTrace("Assert: %s\n", "Non-invertible matrix in MatrixInvert (see geom for details)\n");
    return inverted;
}

FloatMatrix FloatMatrix::FromMatrix2D(const Matrix2D& m)
{
    const FloatTerms terms = AsFloat(m);
    return { terms.a, terms.b, terms.c, terms.d, float(m.tx), float(m.ty) };
}

void FloatMatrix::Concat(const FloatMatrix& outer, FloatMatrix& out) const
{
    if (b == 0 && c == 0 && outer.b == 0 && outer.c == 0) {
        out = { outer.a * a, 0, 0, outer.d * d, outer.a * tx + outer.tx, outer.d * ty + outer.ty };
        return;
    }
    out = { outer.a * a + outer.c * b, outer.b * a + outer.d * b, outer.a * c + outer.c * d, outer.b * c + outer.d * d,
        outer.a * tx + outer.c * ty + outer.tx, outer.b * tx + outer.d * ty + outer.ty };
}

FloatPoint FloatMatrix::TransformPoint(FloatPoint p) const
{
    return { a * p.x + c * p.y + tx, b * p.x + d * p.y + ty };
}

// ---- Colour transforms -----------------------------------------------------

namespace {

// The four multiplier and offset pairs lie one behind the other.
struct ColorPair {
    int16_t mul;
    int16_t add;
};

ColorPair* PairsOf(ColorTransformData& t)
{
    return reinterpret_cast<ColorPair*>(&t.aMul);
}
const ColorPair* PairsOf(const ColorTransformData& t)
{
    return reinterpret_cast<const ColorPair*>(&t.aMul);
}

void CheckIdentity(const ColorTransformData& t)
{
    for (int i = 0; i < 4; i++) {
        if (PairsOf(t)[i].mul != 256)
            PlayerTrace("Assert\n");
        if (PairsOf(t)[i].add != 0)
            PlayerTrace("Assert\n");
    }
}

uint32_t ApplyPair(ColorPair pair, uint32_t channel)
{
    const int16_t r = int16_t(((int32_t(channel) * pair.mul) >> 8) + pair.add);
    if ((r & 0xff00) == 0)
        return uint32_t(r);
    return r > 0 ? 255 : 0;
}

} // namespace

void ColorTransformData::UpdateFlags()
{
    flags = 0;
    for (int i = 0; i < 4; i++) {
        if (PairsOf(*this)[i].mul != 256)
            flags |= kHasMultipliers;
        if (PairsOf(*this)[i].add != 0)
            flags |= kHasOffsets;
    }
}

void ColorTransformData::Concat(const ColorTransformData& inner)
{
    if (inner.flags == 0) {
        CheckIdentity(inner);
        return;
    }
    if (flags == 0) {
        CheckIdentity(*this);
        *this = inner;
        return;
    }
    for (int i = 0; i < 4; i++) {
        ColorPair& own = PairsOf(*this)[i];
        const ColorPair other = PairsOf(inner)[i];
        own.add = int16_t(own.add + ((other.add * own.mul) >> 8));
        own.mul = int16_t((other.mul * own.mul) >> 8);
    }
    UpdateFlags();
}

ColorTransformData ColorTransformData::ConcatChecked(const ColorTransformData& outer, const ColorTransformData& inner)
{
    ColorTransformData result = outer;
    result.Concat(inner);
    return result;
}

uint32_t ColorTransformData::Apply(uint32_t argb) const
{
    if (flags == 0)
        return argb;
    const ColorPair* pairs = PairsOf(*this);
    return ApplyPair(pairs[0], argb >> 24) << 24 | ApplyPair(pairs[1], argb >> 16 & 0xff) << 16
        | ApplyPair(pairs[2], argb >> 8 & 0xff) << 8 | ApplyPair(pairs[3], argb & 0xff);
}

bool ColorTransformData::HasAlphaTransform() const
{
    return flags != 0 && (aMul != 256 || aAdd != 0);
}

// ---- Between the two ends of a morph ---------------------------------------

namespace {

int32_t MorphInt(int32_t start, int32_t end, int32_t ratio)
{
    return WrapAdd(start, FixedMul(ratio, WrapSub(end, start)));
}

} // namespace

IntRect MorphRect(const IntRect& start, const IntRect& end, int32_t ratio)
{
    return { MorphInt(start.xmin, end.xmin, ratio), MorphInt(start.xmax, end.xmax, ratio),
        MorphInt(start.ymin, end.ymin, ratio), MorphInt(start.ymax, end.ymax, ratio) };
}

void MorphMatrix(Matrix2D& start, Matrix2D& end, int32_t ratio, Matrix2D& out, RasterPlayer* player)
{
    const int32_t tx = MorphInt(start.tx, end.tx, ratio);
    const int32_t ty = MorphInt(start.ty, end.ty, ratio);
    if (UsesFloatMatrices(player)) {
        const FloatTerms& from = MatrixToFloat(start);
        const FloatTerms& to = MatrixToFloat(end);
        const auto term = [ratio](float s, float e) { return s + (e - s) * float(ratio) / 65536; };
        out = { FloatTerms { term(from.a, to.a), term(from.b, to.b), term(from.c, to.c), term(from.d, to.d) }, tx, ty };
    } else {
        const FixedTerms& from = MatrixToFixed(start);
        const FixedTerms& to = MatrixToFixed(end);
        const auto term = [ratio](int32_t s, int32_t e) { return MorphInt(s, e, ratio); };
        out = { FixedTerms { term(from.a, to.a), term(from.b, to.b), term(from.c, to.c), term(from.d, to.d) }, tx, ty };
    }
}

uint32_t MorphColor32(uint32_t start, uint32_t end, int32_t ratio)
{
    if (ratio <= 0)
        return start;
    if (ratio >= 0x10000)
        return end;
    uint32_t result = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        const int32_t channel = MorphInt(start >> shift & 0xff, end >> shift & 0xff, ratio);
        result |= uint32_t(channel & 0xff) << shift;
    }
    return result;
}

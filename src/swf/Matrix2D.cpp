#include "swf/Matrix2D.h"

#include "runtime/FixedDiv.h"
#include "runtime/PlayerTrace.h"
#include "swf/FixedTrig.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

constexpr float kNearOne = 1.0f / 4096; // what counts as unscaled
constexpr int32_t kNearOneFixed = 16;

bool Near(int32_t a, int32_t b, int64_t tolerance)
{
    return std::llabs(int64_t(a) - b) <= tolerance;
}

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
        TraceAssert();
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
        TraceAssert();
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
        TraceAssert();
        return false;
    }
    return std::fabs(a->a - b->a) <= tolerance && std::fabs(a->b - b->b) <= tolerance
        && std::fabs(a->c - b->c) <= tolerance && NumbersNearlyEqual(a->d, b->d, tolerance)
        && std::fabs(double(m1.tx) - m2.tx) <= tolerance && std::fabs(double(m1.ty) - m2.ty) <= tolerance;
}

bool MatrixNearlyEqualAny(Matrix2D& m1, Matrix2D& m2, int32_t tolerance)
{
    if (m1.IsFloat() != m2.IsFloat())
        TraceAssert();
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
    uint32_t bits = uint32_t(std::llabs(a) | std::llabs(b) | std::llabs(c) | std::llabs(d));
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
        TraceAssert();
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

FloatPoint FloatMatrix::TransformPoint(FloatPoint p) const
{
    return { a * p.x + c * p.y + tx, b * p.x + d * p.y + ty };
}

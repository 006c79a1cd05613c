#include "display/FillMatrices.h"

#include <cmath>
#include <initializer_list>

namespace {

// A chain of matrices in double precision: whole translations and 16.16 terms would
// move a finely scaled picture by whole texels.
struct Affine {
    double a = 1, b = 0, c = 0, d = 1, tx = 0, ty = 0;

    static Affine From(const Matrix2D& m)
    {
        return { MatrixGetA(m), MatrixGetB(m), MatrixGetC(m), MatrixGetD(m), double(m.tx), double(m.ty) };
    }
    Affine Then(const Affine& o) const
    {
        return { o.a * a + o.c * b, o.b * a + o.d * b, o.a * c + o.c * d, o.b * c + o.d * d, o.a * tx + o.c * ty + o.tx,
            o.b * tx + o.d * ty + o.ty };
    }
    double Determinant() const { return a * d - b * c; }
};

Affine ContentToPixels(const FillPlacement& p)
{
    Affine chain = Affine::From(p.content);
    if (p.refit && !p.refitOnDevice)
        chain = chain.Then(Affine::From(*p.refit));
    chain = chain.Then(Affine::From(p.device));
    if (p.refit && p.refitOnDevice)
        chain = chain.Then(Affine::From(*p.refit));
    const double pixel = 1.0 / p.pixelUnit;
    return chain.Then({ pixel, 0, 0, pixel, 0, 0 });
}

// False when a term does not fit.
bool Invert(const Affine& m, double translationUnit, FillMatrix& out)
{
    const double det = m.Determinant();
    if (!(std::fabs(det) > 0) || !std::isfinite(det))
        return false;
    const Affine inverse = { m.d / det, -m.b / det, -m.c / det, m.a / det, (m.c * m.ty - m.d * m.tx) / det,
        (m.b * m.tx - m.a * m.ty) / det };

    constexpr double kTermLimit = 32767.0;
    for (const double term : { inverse.a, inverse.b, inverse.c, inverse.d }) {
        if (!(std::fabs(term) < kTermLimit))
            return false;
    }
    const double tx = inverse.tx * translationUnit;
    const double ty = inverse.ty * translationUnit;
    constexpr double kTranslationLimit = 1e15; // leaves the samplers room to step
    if (!(std::fabs(tx) < kTranslationLimit && std::fabs(ty) < kTranslationLimit))
        return false;
    const auto fixed = [](double v) { return RoundToInt(v * 65536); };
    out = { fixed(inverse.a), fixed(inverse.b), fixed(inverse.c), fixed(inverse.d), std::llrint(tx), std::llrint(ty) };
    return true;
}

} // namespace

bool ComputeBitmapFillMatrix(const FillPlacement& placement, FillMatrix& out)
{
    out = FillMatrix();
    return Invert(ContentToPixels(placement), 65536, out);
}

void ComputeGradientFillMatrix(const FillPlacement& placement, bool linear, FillMatrix& out)
{
    out = FillMatrix();
    Affine m = ContentToPixels(placement);
    if (Invert(m, 256, out))
        return;
    // A linear gradient may be squeezed to a line across its stripes, a radial one to a
    // dot: what lies outside shows the last colour.
    if (linear && m.d == 0) {
        m.d = 1;
    } else if (!linear && m.b == 0 && m.c == 0) {
        constexpr double kTiny = 1.0 / 32000;
        m.a = std::fabs(m.a) < kTiny ? kTiny : m.a;
        m.d = std::fabs(m.d) < kTiny ? kTiny : m.d;
    }
    Invert(m, 256, out);
}

#include "swf/Morph.h"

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

#include "swf/ColorTransformData.h"

#include "runtime/PlayerTrace.h"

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
            TraceAssert();
        if (PairsOf(t)[i].add != 0)
            TraceAssert();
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

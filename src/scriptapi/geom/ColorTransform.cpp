#include "scriptapi/geom/ColorTransform.h"

#include <algorithm>

static int16_t ToFixed(double value, double scale)
{
    return int16_t(std::clamp(TruncateToInt(value * scale), -0x8000, 0x7fff));
}

ColorTransformData ColorTransformObject::toData() const
{
    constexpr double kOne = 256;
    ColorTransformData data;
    data.rMul = ToFixed(slots.redMultiplier, kOne);
    data.gMul = ToFixed(slots.greenMultiplier, kOne);
    data.bMul = ToFixed(slots.blueMultiplier, kOne);
    data.aMul = ToFixed(slots.alphaMultiplier, kOne);
    data.rAdd = ToFixed(slots.redOffset, 1);
    data.gAdd = ToFixed(slots.greenOffset, 1);
    data.bAdd = ToFixed(slots.blueOffset, 1);
    data.aAdd = ToFixed(slots.alphaOffset, 1);
    data.UpdateFlags();
    return data;
}

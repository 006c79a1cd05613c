#include "scriptapi/filters/BitmapFilter.h"

#include <algorithm>

BitmapFilterObject* BitmapFilterObject::create(MovieToplevel* toplevel, const BitmapFilter& filter)
{
    const auto classOf = [&]() -> ClassClosure* {
        switch (filter.GetType()) {
        case kDropShadowFilter:
            return toplevel->playerClass<"DropShadowFilter">();
        case kBlurFilter:
            return toplevel->playerClass<"BlurFilter">();
        case kGlowFilter:
            return toplevel->playerClass<"GlowFilter">();
        case kBevelFilter:
            return toplevel->playerClass<"BevelFilter">();
        case kGradientGlowFilter:
            return toplevel->playerClass<"GradientGlowFilter">();
        case kConvolutionFilter:
            return toplevel->playerClass<"ConvolutionFilter">();
        case kColorMatrixFilter:
            return toplevel->playerClass<"ColorMatrixFilter">();
        case kGradientBevelFilter:
            return toplevel->playerClass<"GradientBevelFilter">();
        case kDisplacementMapFilter:
            return toplevel->playerClass<"DisplacementMapFilter">();
        case kShaderFilter:
            return toplevel->playerClass<"ShaderFilter">();
        default:
            return nullptr;
        }
    };
    ClassClosure* const cls = classOf();
    BitmapFilterObject* const object = cls ? Of(Construct(cls)) : nullptr;
    if (object)
        object->assign(filter);
    return object;
}

double ClampTo(double value, double low, double high)
{
    return value < low ? low : value > high ? high : value;
}

uint32_t WithAlpha(uint32_t argb, double alpha)
{
    return (argb & 0xffffff) | uint32_t(TruncateToInt(ClampTo(alpha, 0, 1) * 255)) << 24;
}

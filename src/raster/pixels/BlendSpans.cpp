/*
 * Blends a span of premultiplied pixels onto another by a blend mode. RuleOf turns the mode into
 * one function for the colour channels and one for alpha, and BlendPixel applies them and clamps
 * what they return. Modes without a rule are painted as source-over. The formulas therefore may
 * leave 0 to 255, but their intermediate products must suit Div255.
 */
#include "raster/pixels/BlendSpans.h"

#include "raster/pixels/ArgbSpans.h"

#include <algorithm>

// s and d are a colour channel of source and destination, sa and da their alphas. All are
// premultiplied, so results are too.

// Exact rounded division for products of two channels.
static int Div255(int x)
{
    // Drops the remainder: 254 gives 0 and 255 gives 1. It holds for 0 to 65534, and 255 * 255
    // gives 255.
    return (x + (x >> 8) + 1) >> 8;
}

static int Multiply(int s, int sa, int d, int da)
{
    // This is s * d plus each colour where the other picture does not cover it, so a transparent
    // side leaves the other unchanged.
    return Div255(s * (d - da + 255) + d * (255 - sa));
}

static int Screen(int s, int, int d, int)
{
    return Div255(d * 255 + s * (255 - d));
}

static int Lighten(int s, int sa, int d, int da)
{
    // Compares source over destination with destination over source and takes the larger; Darken
    // takes the smaller.
    return std::max(s + Div255(d * (255 - sa)), d + Div255(s * (255 - da)));
}

static int Darken(int s, int sa, int d, int da)
{
    return std::min(s + Div255(d * (255 - sa)), d + Div255(s * (255 - da)));
}

static int Difference(int s, int sa, int d, int da)
{
    // With both opaque this is the distance: 200 and 50 give (63750 - 25500) / 255 = 150.
    return Div255((s + d) * 255 - 2 * std::min(s * da, d * sa));
}

static int Add(int s, int, int d, int)
{
    return s + d;
}

static int Subtract(int s, int, int d, int)
{
    // May be negative; BlendPixel raises it to 0.
    return d - s;
}

static int Invert(int, int sa, int d, int)
{
    // Equals sa * (255 - d) + d * (255 - sa): the source's alpha says how far d is turned round,
    // and its colour has no part.
    return Div255(sa * 255 + d * (255 - 2 * sa));
}

static int Alpha(int, int sa, int d, int)
{
    return Div255(d * sa);
}

static int Erase(int, int sa, int d, int)
{
    return Div255(d * (255 - sa));
}

// The two halves of overlay and hardlight: one lightens, the other darkens.
static int ScreenTwice(int s, int sa, int d, int da)
{
    // The added 255 raises the quotient by one. For s and d of 200, both opaque, 400 - 169 gives
    // 231.
    return s + d - Div255((2 * s - sa) * d + (sa - s) * da + 255);
}

static int MultiplyTwice(int s, int sa, int d, int da)
{
    return Div255((2 * d - da + 255) * s + (255 - sa) * d);
}

static int Overlay(int s, int sa, int d, int da)
{
    // The destination decides which half applies; in Hardlight the source does.
    return d > da >> 1 ? ScreenTwice(s, sa, d, da) : MultiplyTwice(s, sa, d, da);
}

static int Hardlight(int s, int sa, int d, int da)
{
    return s > sa >> 1 ? ScreenTwice(s, sa, d, da) : MultiplyTwice(s, sa, d, da);
}

static int AlphaOver(int sa, int da)
{
    return da == 255 ? 255 : sa + Div255(da * (255 - sa));
}

static int AlphaSum(int sa, int da)
{
    return sa + da;
}

struct BlendRule {
    int (*color)(int s, int sa, int d, int da);
    int (*alpha)(int sa, int da);
};

static BlendRule RuleOf(BlendMode mode)
{
    switch (mode) {
    case kBlendMultiply:
        return { Multiply, AlphaOver };
    case kBlendScreen:
        return { Screen, AlphaOver };
    case kBlendLighten:
        return { Lighten, AlphaOver };
    case kBlendDarken:
        return { Darken, AlphaOver };
    case kBlendDifference:
        return { Difference, AlphaOver };
    case kBlendAdd:
        return { Add, AlphaSum };
    case kBlendSubtract:
        return { Subtract, AlphaSum };
    case kBlendInvert:
        return { Invert, AlphaOver };
    case kBlendAlpha:
        // Alpha shrinks by the same formula as the colours, so the result stays premultiplied.
        // Erase does likewise.
        return { Alpha, [](int sa, int da) { return Div255(da * sa); } };
    case kBlendErase:
        return { Erase, [](int sa, int da) { return Div255(da * (255 - sa)); } };
    case kBlendOverlay:
        return { Overlay, AlphaOver };
    case kBlendHardlight:
        return { Hardlight, AlphaOver };
    case kBlendOpaque:
    case kBlendNormal:
    case kBlendLayer:
    case kBlendShader:
    case kBlendModeCount:
        break;
    }
    // Both pointers are null, so callers must test color before using the rule.
    return {};
}

// Over an empty pixel Multiply, for one, gives just the source. Subtract gives black there, Invert
// white with the source's alpha, Alpha and Erase nothing.
bool NeedsPictureBelow(BlendMode mode)
{
    switch (mode) {
    case kBlendSubtract:
    case kBlendInvert:
    case kBlendAlpha:
    case kBlendErase:
    case kBlendShader:
        return true;
    case kBlendOpaque:
    case kBlendNormal:
    case kBlendLayer:
    case kBlendMultiply:
    case kBlendScreen:
    case kBlendLighten:
    case kBlendDarken:
    case kBlendDifference:
    case kBlendAdd:
    case kBlendOverlay:
    case kBlendHardlight:
    case kBlendModeCount:
        break;
    }
    return false;
}

static uint32_t BlendPixel(const BlendRule& rule, uint32_t source, uint32_t destination)
{
    const int sa = int(source >> 24);
    const int da = int(destination >> 24);
    uint32_t result = uint32_t(std::clamp(rule.alpha(sa, da), 0, 255)) << 24;
    for (int shift = 0; shift < 24; shift += 8) {
        const int channel = rule.color(int(source >> shift & 0xff), sa, int(destination >> shift & 0xff), da);
        // Without the clamp a sum above 255 or a negative value would spill into the neighbouring
        // channels.
        result |= uint32_t(std::clamp(channel, 0, 255)) << shift;
    }
    return result;
}

void BlendSpanPlain(BlendMode mode, const uint32_t* source, uint32_t* destination, int count)
{
    const BlendRule rule = RuleOf(mode);
    if (!rule.color) {
        CompositeSpanOverPlain(source, destination, count);
        return;
    }
    for (int i = 0; i < count; i++)
        destination[i] = BlendPixel(rule, source[i], destination[i]);
}

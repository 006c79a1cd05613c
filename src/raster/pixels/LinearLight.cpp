/*
 * Converts colours between sRGB and linear light with one pair of curves, ToLinear and ToSrgb,
 * that work on 0 to 1. The 8-bit functions cut their results, while those for WidePixel divide by
 * alpha, convert, multiply by alpha again and round.
 */
#include "raster/pixels/LinearLight.h"

#include <algorithm>
#include <cmath>

template <class Real> static Real ToLinear(Real v)
{
    return v <= Real(0.04045) ? v / Real(12.92) : std::pow((v + Real(0.055)) / Real(1.055), Real(2.4));
}

template <class Real> static Real ToSrgb(Real v)
{
    return v <= Real(0.003130805) ? v * Real(12.92) : Real(1.055) * std::pow(v, Real(1 / 2.4)) - Real(0.055);
}

template <double (*Convert)(double)> static uint32_t ConvertChannels(uint32_t argb)
{
    uint32_t result = argb & 0xff000000;
    // Alpha is copied as it is. The cut loses dark tones: 10 becomes about 0.77 in linear light
    // and so 0.
    for (int shift = 0; shift < 24; shift += 8)
        result |= uint32_t(std::clamp(int(Convert((argb >> shift & 0xff) / 255.0) * 255), 0, 255)) << shift;
    return result;
}

uint32_t SrgbToLinear8(uint32_t argb)
{
    return ConvertChannels<ToLinear<double>>(argb);
}

uint32_t LinearToSrgb8(uint32_t argb)
{
    return ConvertChannels<ToSrgb<double>>(argb);
}

float LinearToSrgbFloat(float channel)
{
    return ToSrgb(channel / 255) * 255;
}

void SrgbToLinear(WidePixel& p)
{
    if (p.alpha == 0)
        return;
    const float alpha = p.alpha;
    // A colour above its alpha counts as full.
    for (uint16_t* lane : { &p.blue, &p.green, &p.red })
        *lane = uint16_t(std::lrint(ToLinear(std::min(*lane / alpha, 1.0f)) * alpha));
}

WidePixel AverageToSrgb(const WidePixel& sum, int shift)
{
    WidePixel result;
    result.alpha = uint16_t(sum.alpha >> shift);
    if (result.alpha == 0)
        return result;
    // Built from the alpha already rounded down, so a lane can slightly exceed it; the minimum
    // below holds the ratio at 1.
    const float full = float(result.alpha) * float(1 << shift);
    const auto channel = [&](uint16_t lane) {
        return uint16_t(std::lrint(ToSrgb(std::min(lane / full, 1.0f)) * float(result.alpha)));
    };
    result.blue = channel(sum.blue);
    result.green = channel(sum.green);
    result.red = channel(sum.red);
    return result;
}

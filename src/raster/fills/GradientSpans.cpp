#include "raster/fills/GradientSpans.h"

#include "raster/pixels/ArgbSpans.h"

#include <algorithm>
#include <cmath>

// The gradient square spans -2^22 to 2^22, which is -1 to 1 in radii and 0 to 256 in entries
// of the ramp.
static constexpr double kRadius = 1 << 22;

// Device positions have 8 fraction bits and terms 16, so that a term moved by one pixel
// counts 1/256 of a gradient unit.
struct GradientPoint {
    int64_t u; // 8 fraction bits
    int64_t v;
};

static GradientPoint PointAt(const FillMatrix& m, int x, int y)
{
    // Farther away nothing changes any more, and products must not overflow.
    const int64_t farthest = int64_t(1) << 50;
    const auto product = [](int32_t term, int position) { return (int64_t(term) * position + 128) >> 8; };
    const int64_t u = product(m.c, y) + std::clamp(m.tx, -farthest, farthest);
    const int64_t v = product(m.d, y) + std::clamp(m.ty, -farthest, farthest);
    return { int64_t(m.a) * x + 128 + u * 256, int64_t(m.b) * x + 128 + v * 256 };
}

// ---- Linear

// How many steps lead from a position to the first one at or beyond the limit.
static int64_t StepsTo(int64_t limit, int64_t position, int64_t step)
{
    return step > 0 ? (limit - position + step - 1) / step : (position - limit) / -step + 1;
}

static void GetLinearColors(const GradientFillData& gradient, int x, int y, int count, uint32_t* out)
{
    // An entry of the ramp takes 15 bits of the gradient square, with the fraction 23.
    const uint32_t* ramp = gradient.ramp->colors;
    const int32_t step = gradient.matrix.a;
    const bool isEven = step >= 0 && step < 256; // a row has one colour, wherever its spans begin
    int64_t position = PointAt(gradient.matrix, isEven ? 0 : x, y).u + (int64_t(128) << 23);
    const int spread = gradient.spread & kSpreadMask;
    if (isEven) {
        const int64_t entry = position >> 23;
        const int index = spread == kSpreadReflect || spread == kSpreadRepeat ? int(entry & 0x1ff)
                                                                              : int(std::clamp<int64_t>(entry, 0, 256));
        return FillWords32(out, ramp[SpreadIndex(index, spread)], count);
    }
    if (spread == kSpreadReflect || spread == kSpreadRepeat) {
        // Two periods fill a word, so that it may wrap.
        uint32_t place = uint32_t(position);
        for (int i = 0; i < count; i++, place += uint32_t(step))
            out[i] = ramp[SpreadIndex(int(place >> 23), spread)];
        return;
    }
    // Before and behind the ramp the colours do not change.
    const int64_t end = int64_t(256) << 23;
    const int64_t first = step > 0 ? position < 0 ? StepsTo(0, position, step) : 0
        : position >= end          ? StepsTo(end, position, step)
                                   : 0;
    const int before = int(std::min<int64_t>(first, count));
    FillWords32(out, ramp[step > 0 ? 0 : 256], before);
    position += int64_t(step) * before;
    const int64_t inside = step > 0 ? position < end ? StepsTo(end, position, step) : 0
        : position >= 0             ? StepsTo(0, position, step)
                                    : 0;
    const int last = before + int(std::min<int64_t>(inside, count - before));
    uint32_t place = uint32_t(position);
    for (int i = before; i < last; i++, place += uint32_t(step))
        out[i] = ramp[place >> 23];
    FillWords32(out + last, ramp[step > 0 ? 256 : 0], count - last);
}

// ---- Circles

static float FocalOf(const GradientFillData& gradient)
{
    return float(std::clamp<int>(gradient.focal, -250, 250)) / 256;
}

void GetRadialColorsPlain(const RadialSpan& span, int begin, int end, uint32_t* out)
{
    // The pixel lies at the fraction t of the way from the focal point to the circle:
    // t = sqrt(g (x^2 + y^2) + l^2) + l with g = 1 / (1 - focal^2) and l = g focal x.
    const float g = 1 / (1 - span.focal * span.focal);
    const float gFocal = g * span.focal;
    for (int i = begin; i < end; i++) {
        const float x = span.x + float(i) * span.stepX;
        const float y = span.y + float(i) * span.stepY;
        const float l = gFocal * x;
        const float t = std::sqrt(g * (x * x + y * y) + l * l) + l;
        const float index = std::min(t * 256 + span.round, 1e9f);
        out[i - begin] = span.ramp[SpreadIndex(int(index), span.spread)];
    }
}

static void GetCircleColors(const GradientFillData& gradient, int x, int y, int count, uint32_t* out)
{
    // From the row's first pixel on, so that each has the same colour whatever is painted with it.
    const GradientPoint start = PointAt(gradient.matrix, 0, y);
    const double unit = 1 / (kRadius * 256);
    const bool focal = gradient.type == GradientFillData::kFocal;
    RadialSpan span;
    span.focal = focal ? FocalOf(gradient) : 0;
    span.x = float(double(start.u) * unit) - span.focal;
    span.y = float(double(start.v) * unit);
    span.stepX = float(gradient.matrix.a * unit);
    span.stepY = float(gradient.matrix.b * unit);
    span.round = focal ? 0.5f : 0.0f;
    span.spread = GradientSpread(gradient.spread & kSpreadMask);
    span.ramp = gradient.ramp->colors;
    GetRadialColors(span, x, x + count, out);
}

// ---- Dithered

static constexpr uint8_t kBayerDither[8][8] = {
    { 0, 32, 8, 40, 2, 34, 10, 42 },
    { 48, 16, 56, 24, 50, 18, 58, 26 },
    { 12, 44, 4, 36, 14, 46, 6, 38 },
    { 60, 28, 52, 20, 62, 30, 54, 22 },
    { 3, 35, 11, 43, 1, 33, 9, 41 },
    { 51, 19, 59, 27, 49, 17, 57, 25 },
    { 15, 47, 7, 39, 13, 45, 5, 37 },
    { 63, 31, 55, 23, 61, 29, 53, 21 },
};

static double SpreadPosition(double t, int spread)
{
    if (spread == kSpreadRepeat)
        return t - std::floor(t);
    if (spread != kSpreadReflect)
        return std::clamp(t, 0.0, 1.0);
    const double size = std::abs(t);
    const double whole = std::floor(size);
    return std::fmod(whole, 2) == 1 ? 1 - (size - whole) : size - whole;
}

static void GetDitheredColors(const GradientFillData& gradient, int x, int y, int count, uint32_t* out)
{
    const GradientPoint start = PointAt(gradient.matrix, x, y);
    const double unit = 1 / (kRadius * 256);
    const double focal = FocalOf(gradient);
    const double g = 1 / (1 - focal * focal);
    for (int i = 0; i < count; i++) {
        const double px = (double(start.u) + double(gradient.matrix.a) * i) * unit;
        const double py = (double(start.v) + double(gradient.matrix.b) * i) * unit;
        double t = px / 2 + 0.5;
        if (gradient.type != GradientFillData::kLinear) {
            const double fromFocal = px - focal;
            const double l = g * focal * fromFocal;
            t = std::sqrt(g * (fromFocal * fromFocal + py * py) + l * l) + l;
        }
        const double place = SpreadPosition(t, gradient.spread & kSpreadMask) * 256;
        const int whole = std::min(int(place), 255);
        const float fraction = float(place - whole);
        const float dither = kBayerDither[y & 7][(x + i) & 7] / 64.0f;
        const GradientRampFloat::Entry& left = gradient.rampFloat->entries[whole];
        const GradientRampFloat::Entry& right = gradient.rampFloat->entries[whole + 1];
        const auto channel = [&](float a, float b) { return uint32_t(a + (b - a) * fraction + dither); };
        out[i] = channel(left.alpha, right.alpha) << 24 | channel(left.red, right.red) << 16
            | channel(left.green, right.green) << 8 | channel(left.blue, right.blue);
    }
}

void GetGradientColors(const GradientFillData& gradient, int scale, int x, int y, int count, uint32_t* out)
{
    if (scale >= 8 && gradient.rampFloat)
        GetDitheredColors(gradient, x, y, count, out);
    else if (gradient.type == GradientFillData::kLinear)
        GetLinearColors(gradient, x, y, count, out);
    else
        GetCircleColors(gradient, x, y, count, out);
}

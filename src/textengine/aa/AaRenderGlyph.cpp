/*
 * Turns a placed outline into coverage: it is flattened, a grid of samples takes the distances to
 * it, filled shapes get their inside marked, and a ramp maps each sample to a byte or to a channel
 * of a word. The image comes from AaCreateGlyphImage as one block. Samples and flattened outline
 * last for one call, and when either can't be had the image stays cleared.
 */
#include "textengine/aa/AaDistanceField.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

AaGlyphImage* AaCreateGlyphImage(const AaContext*, int format, int width, int height, int extraCount)
{
    AaGlyphImage shape;
    shape.format = uint16_t(format != 0);
    shape.width = uint16_t(width);
    shape.height = uint16_t(height);
    shape.extraCount = uint16_t(extraCount);
    AaWork<uint8_t> block(AaGlyphImageSize(shape));
    if (!block)
        return nullptr;
    // The copy brings null pointers along, so both are set afterwards. Extra words come before the
    // pixels, which keeps the pixels of format 1 aligned as words too.
    auto* image = ::new (static_cast<void*>(block.Take())) AaGlyphImage(shape);
    image->extra = reinterpret_cast<uint32_t*>(image + 1);
    image->pixels = reinterpret_cast<uint8_t*>(image->extra + image->extraCount);
    return image;
}

static size_t PixelBytes(const AaGlyphImage& image)
{
    // Widened before multiplying, since 65535 * 65535 doesn't fit an int.
    return size_t(image.width) * image.height * (image.format ? 4 : 1);
}

size_t AaGlyphImageSize(const AaGlyphImage& image)
{
    return sizeof(AaGlyphImage) + 4 * size_t(image.extraCount) + PixelBytes(image);
}

// ---- From distances to coverage

namespace {

class CoverageRamp {
public:
    CoverageRamp(float outside, float inside)
        : m_outside(outside)
        , m_inside(inside)
        , m_slope(inside != outside ? 1 / (inside - outside) : 0)
        , m_start(-outside * m_slope)
    {
    }

    bool IsOutside(float distance) const { return distance < m_outside; }
    bool IsInside(float distance) const { return distance > m_inside; }

    uint8_t Coverage(float distance, float rounding = 0) const
    {
        if (distance < m_outside)
            return 0;
        if (distance >= m_inside)
            return 255;
        return uint8_t(std::clamp(AaToInt((distance * m_slope + m_start) * 255 + rounding), 0, 255));
    }

private:
    float m_outside;
    float m_inside;
    float m_slope;
    float m_start;
};

// Draws the three channels towards their common brightness when they differ too much.
uint32_t LimitColour(int red, int green, int blue, int limit)
{
    // For 43, 128, 213 and a limit of 64, light is 12 + 75 + 24 = 111 and the difference 68 + 17 +
    // 102 = 187. Scaled by 64 / 187 the channels become 88, 116 and 145. The limit mustn't be
    // negative; then the divisor is above 0 whenever it is used.
    const int light = int(float(red) * 0.299f) + int(float(green) * 0.587f) + int(float(blue) * 0.114f);
    const int difference = std::abs(red - light) + std::abs(green - light) + std::abs(blue - light);
    const auto draw = [&](int channel) {
        return difference > limit ? uint32_t(light + (channel - light) * limit / difference) : uint32_t(channel);
    };
    return draw(red) << 16 | draw(green) << 8 | draw(blue);
}

void WriteGrey(const AaDistanceGrid& grid, const CoverageRamp& ramp, uint8_t* out)
{
    const size_t count = size_t(grid.columns) * size_t(grid.rows);
    for (size_t i = 0; i < count; i++)
        out[i] = ramp.Coverage(grid.samples[i]);
}

// A pixel's channels come from a third of a pixel before, at and behind its middle.
void WriteStripes(const AaDistanceGrid& grid, const CoverageRamp& ramp, const AaPlacement& placement, uint32_t* out)
{
    constexpr int kMostDifference = 64;
    const float strength = placement.colourLimitStrength;
    // Strength 0 allows a difference of 64, 0.5 one of 32, and 1 none; -1 switches the limit off.
    const int limit = placement.colourLimitOn ? std::clamp(AaToInt((1 - strength) * kMostDifference), 0, 1024) : -1;
    const float* sample = grid.samples;
    for (int row = 0; row < grid.rows; row++) {
        // The third sample of a pixel lies a third before the next one's middle, so it is carried
        // over as that pixel's red. Nothing comes before the first pixel of a row.
        int carried = 0;
        for (int column = 0; column < grid.columns; column += 3, sample += 3, out++) {
            if (carried == 0 && ramp.IsOutside(sample[0]) && ramp.IsOutside(sample[1])) {
                *out = 0;
            } else if (carried == 255 && ramp.IsInside(sample[0]) && ramp.IsInside(sample[1])) {
                *out = 0xffffffff;
            } else {
                const int green = ramp.Coverage(sample[0], 0.5f);
                const int blue = ramp.Coverage(sample[1], 0.5f);
                const bool isGrey = carried == green && green == blue;
                *out = 0xff000000
                    | (limit >= 0 && !isGrey ? LimitColour(carried, green, blue, limit)
                                             : uint32_t(carried) << 16 | uint32_t(green) << 8 | uint32_t(blue));
            }
            carried = ramp.Coverage(sample[2], 0.5f);
        }
    }
}

// Comparisons with NaN are false, so the ramp couldn't sort samples by such a cut-off.
float CutoffOf(float value)
{
    return std::isnan(value) ? 0 : value;
}

} // namespace

void AaRenderGlyph(
    const AaContext* context, const AaNormalizedOutline* outline, const AaPlacement& placement, AaGlyphImage& image)
{
    if (image.width == 0 || image.height == 0)
        return;
    // Cleared first, so that each return below leaves an empty glyph.
    std::memset(image.pixels, 0, PixelBytes(image));
    const bool isGrey = placement.lcdMode == 0;
    const bool isStriped = placement.lcdMode == 1 && image.format != 0;
    if (!outline || outline->magic != AaNormalizedOutline::kMagic || (!isGrey && !isStriped))
        return;

    AaDistanceGrid grid = { image.width, image.height, 1, 1, 1, 1, nullptr };
    if (isStriped) {
        grid.columns *= 3;
        grid.spacingX = 1.0f / 3;
        grid.densityX = 3;
    }
    const AaWork<float> samples(size_t(grid.columns) * size_t(grid.rows));
    AaFlatOutline flat;
    if (!AaFlatten(context, *outline, placement, flat) || !samples)
        return;
    grid.samples = samples.Data();
    grid.Clear();

    const bool isStroked = outline->kind == kAaStroked;
    // Distances to a centre line stay negative, so half the width moves the cut-offs instead:
    // width 2 turns -0.5 and 0.5 into -1.5 and -0.5.
    const float half = isStroked ? flat.strokeWidth / 2 : 0;
    const float outside = CutoffOf(placement.outsideCutoff) - half;
    const float inside = CutoffOf(placement.insideCutoff) - half;
    // Samples further away than both cut-offs need no exact distance, which keeps the work near
    // the outline.
    grid.AddDistances(flat, std::max(std::fabs(outside), std::fabs(inside)));
    if (!isStroked && !grid.SignInside(flat))
        return;
    const CoverageRamp ramp(outside, inside);
    if (isGrey)
        WriteGrey(grid, ramp, image.pixels);
    else
        WriteStripes(grid, ramp, placement, reinterpret_cast<uint32_t*>(image.pixels));
}

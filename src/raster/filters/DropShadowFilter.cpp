#include "raster/filters/DropShadowFilter.h"

#include "player/CorePlayer.h"
#include "raster/filters/BlurLines.h"

#include "display/BitmapSurface.h"

#include <algorithm>
#include <cmath>

DropShadowFilter::DropShadowFilter(int filterType)
    : type(filterType)
{
    constexpr double kEighthTurn = 0.785398163;
    if (type == kGlowFilter) {
        color = 0xffff0000;
        blurX = blurY = 6;
        strength = 512;
        return;
    }
    angle = kEighthTurn;
    distance = 4;
    if (type == kBevelFilter) {
        color = 0xffffffff;
        inner = bevel = true;
    }
}

BitmapFilter* DropShadowFilter::Clone() const
{
    DropShadowFilter* copy = new DropShadowFilter(*this);
    copy->next = nullptr;
    return copy;
}

bool DropShadowFilter::Equals(const BitmapFilter& other) const
{
    if (other.GetType() != type)
        return false;
    const auto& b = static_cast<const DropShadowFilter&>(other);
    return color == b.color && secondColor == b.secondColor && blurX == b.blurX && blurY == b.blurY
        && quality == b.quality && strength == b.strength && angle == b.angle && distance == b.distance
        && inner == b.inner && knockout == b.knockout && compositeSource == b.compositeSource && bevel == b.bevel
        && onTop == b.onTop;
}

// ---- Geometry

IntPoint DropShadowFilter::GetOffset(const FilterScale& scale) const
{
    constexpr double kQuarterTurn = 1.57079632;
    static constexpr double kFarthest = 1 << 22; // scripts may ask for any distance
    if (std::isnan(angle) || std::isnan(distance))
        return { 0, 0 };
    const auto fixed = [](double pixels) {
        return std::isnan(pixels) ? 0 : int(std::nearbyint(std::clamp(pixels, -kFarthest, kFarthest) * 256));
    };
    return { fixed(std::sin(angle + kQuarterTurn) * distance * scale.x),
        fixed(-std::cos(angle + kQuarterTurn) * distance * scale.y) };
}

IntPoint DropShadowFilter::GetReach(const FilterScale& scale) const
{
    const auto reach = [this](double blur) {
        return int(std::nearbyint(std::min((BlurPassFactor(quality) * std::max(1.0, blur) + 1) * 0.5, 1e6)));
    };
    return { reach(ScaleBlur(blurX, scale.x)), reach(ScaleBlur(blurY, scale.y)) };
}

IntRect DropShadowFilter::GetFilterRect(
    const IntRect& sourceBounds, const IntRect& input, int multiplier, const FilterScale& scale) const
{
    const IntPoint offset = GetOffset(scale);
    const IntPoint reach = GetReach(scale);
    const int x = multiplier * (offset.x >> 8);
    const int y = multiplier * (offset.y >> 8);
    const int wide = multiplier * reach.x;
    const int high = multiplier * reach.y;
    IntRect out = input;
    if (bevel) {
        out = { input.xmin - std::abs(x) - wide, input.xmax + std::abs(x) + wide, input.ymin - std::abs(y) - high,
            input.ymax + std::abs(y) + high };
    } else {
        out.xmin += std::min(x - wide, 0);
        out.xmax += std::max(x + wide, 0);
        out.ymin += std::min(y - high, 0);
        out.ymax += std::max(y + high, 0);
    }
    if (inner)
        out = { std::max(out.xmin, sourceBounds.xmin), std::min(out.xmax, sourceBounds.xmax),
            std::max(out.ymin, sourceBounds.ymin), std::min(out.ymax, sourceBounds.ymax) };
    return out;
}

// ---- Colours

static uint32_t Scale(uint32_t pixel, uint32_t alpha)
{
    uint32_t out = 0;
    for (int shift = 0; shift < 32; shift += 8)
        out |= ((pixel >> shift & 255) * alpha + 127) / 255 << shift;
    return out;
}

static uint32_t Over(uint32_t below, uint32_t above)
{
    const uint32_t rest = 256 - (above >> 24);
    uint32_t out = 0;
    for (int shift = 0; shift < 32; shift += 8)
        out |= std::min(((below >> shift & 255) * rest >> 8) + (above >> shift & 255), 255u) << shift;
    return out;
}

uint32_t DropShadowFilter::ColorOf(int value) const
{
    const uint32_t chosen = value < 0 ? secondColor : color;
    const uint32_t amount = uint32_t(std::min<int64_t>(255, int64_t(std::abs(value)) * strength >> 8));
    return Scale(Scale(chosen | 0xff000000, chosen >> 24), amount);
}

uint32_t DropShadowFilter::Compose(uint32_t source, uint32_t effect, bool inside) const
{
    const uint32_t alpha = source >> 24;
    if (inner) {
        if (!inside)
            return 0;
        const uint32_t covered = Scale(effect, alpha);
        return compositeSource && !knockout ? Over(source, covered) : covered;
    }
    if (knockout)
        return onTop || !inside ? effect : Scale(effect, 255 - alpha);
    if (!compositeSource)
        return effect;
    return onTop ? Over(source, effect) : Over(effect, source);
}

// ---- Pixels

// The outline: one byte for each pixel of an area of the source, blurred.
struct DropShadowFilter::Plane {
    Plane(int left, int top, int width, int height)
        : left(left)
        , top(top)
        , width(width)
        , height(height)
        , bytes(static_cast<uint8_t*>(FixedAlloc(size_t(width) * size_t(height), kZeroFill | kMayFail)))
    {
    }
    ~Plane() { FixedFree(bytes); }
    Plane(const Plane&) = delete;
    Plane& operator=(const Plane&) = delete;

    bool Blur(double blurWidth, double blurHeight, int passes)
    {
        if (passes <= 0 || (blurWidth <= 1.00001 && blurHeight <= 1.00001))
            return true;
        Plane turned(0, 0, height, width);
        return turned.bytes
            && BlurAlphaPlane({ bytes, width, turned.bytes, height, width, height, std::max(1.0, blurWidth), passes })
            && BlurAlphaPlane({ turned.bytes, height, bytes, width, height, width, std::max(1.0, blurHeight), passes });
    }

    // Between four pixels, by the fractions of the offset in 1/256.
    int Sample(int x, int y, int offsetX, int offsetY) const
    {
        const int column = x - left + (offsetX >> 8);
        const int row = y - top + (offsetY >> 8);
        if (column < 0 || row < 0 || column + 1 >= width || row + 1 >= height)
            return 0;
        const uint8_t* at = bytes + ptrdiff_t(row) * width + column;
        const int fx = offsetX & 255;
        const int fy = offsetY & 255;
        const int w00 = (256 - fx) * (256 - fy) >> 8;
        const int w10 = fx * (256 - fy) >> 8;
        const int w01 = (256 - fx) * fy >> 8;
        return (w00 * at[0] + w10 * at[1] + w01 * at[width] + (256 - w00 - w10 - w01) * at[width + 1]) >> 8;
    }

    int left, top, width, height;
    uint8_t* bytes;
};

bool DropShadowFilter::Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
    const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const
{
    if (source.GetFormat() == kSurfaceBgr24 || destination.GetFormat() != kSurfaceArgb32)
        return false;
    if (sourceRect.IsEmpty() || destinationRect.IsEmpty())
        return true;
    const IntPoint offset = GetOffset(scale);
    const IntPoint reach = GetReach(scale);
    const IntRect probe = inner ? IntRect { 0, 0, 0, 0 } : GetFilterRect({}, { 0, 100, 0, 100 }, 1, scale);
    const IntRect window = GetFilterRect(sourceBounds, sourceRect, 1, scale);
    // From destination to source.
    const int shiftX = window.xmin - (destinationRect.xmin - probe.xmin);
    const int shiftY = window.ymin - (destinationRect.ymin - probe.ymin);
    const int x0 = std::max(destinationRect.xmin - probe.xmin, 0) + shiftX;
    const int x1 = std::min(destinationRect.xmax - probe.xmin, destination.GetWidth()) + shiftX;
    const int y0 = std::max(destinationRect.ymin - probe.ymin, 0) + shiftY;
    const int y1 = std::min(destinationRect.ymax - probe.ymin, destination.GetHeight()) + shiftY;
    if (x0 >= x1 || y0 >= y1)
        return true;

    const int marginX = std::abs(offset.x >> 8) + reach.x + 2;
    const int marginY = std::abs(offset.y >> 8) + reach.y + 2 + int(std::min(ScaleBlur(blurY, scale.y), 255.0));
    const int64_t width = int64_t(x1) - x0 + 2 * int64_t(marginX);
    const int64_t height = int64_t(y1) - y0 + 2 * int64_t(marginY);
    if (width > INT32_MAX || height > INT32_MAX || !CorePlayer::IsValidBitmapSize(int(width), int(height), 13))
        return false;
    Plane plane(x0 - marginX, y0 - marginY, int(width), int(height));
    // The source as it was, for the result may go over it.
    const int columns = x1 - x0;
    uint32_t* const window32
        = static_cast<uint32_t*>(FixedAlloc(size_t(columns) * size_t(y1 - y0) * 4, kZeroFill | kMayFail));
    bool done = plane.bytes && window32 && source.Lock();
    const IntRect bounds = { std::max(sourceBounds.xmin, 0), std::min(sourceBounds.xmax, source.GetWidth()),
        std::max(sourceBounds.ymin, 0), std::min(sourceBounds.ymax, source.GetHeight()) };
    // An inner shadow is that of what surrounds the source.
    const uint8_t invert = inner && type != kBevelFilter ? 255 : 0;
    if (done) {
        std::fill_n(plane.bytes, size_t(width) * size_t(height), invert);
        int step;
        const uint8_t* from = SurfacePixelAddress(source, { 0, source.GetWidth(), 0, source.GetHeight() }, step);
        const uint32_t opaque = source.GetFormat() == kSurfaceRgb32 ? 0xff000000 : 0;
        for (int y = std::max(bounds.ymin, plane.top); y < std::min(bounds.ymax, plane.top + plane.height); y++) {
            const uint32_t* in = reinterpret_cast<const uint32_t*>(from + ptrdiff_t(y) * step);
            uint8_t* out = plane.bytes + ptrdiff_t(y - plane.top) * plane.width - plane.left;
            for (int x = std::max(bounds.xmin, plane.left); x < std::min(bounds.xmax, plane.left + plane.width); x++)
                out[x] = uint8_t((in[x] | opaque) >> 24) ^ invert;
            for (int x = std::max(bounds.xmin, x0); y >= y0 && y < y1 && x < std::min(bounds.xmax, x1); x++)
                window32[ptrdiff_t(y - y0) * columns + x - x0] = in[x] | opaque;
        }
        source.Unlock();
        done = plane.Blur(ScaleBlur(blurX, scale.x), ScaleBlur(blurY, scale.y), quality) && destination.Lock();
    }
    if (done) {
        int step;
        uint8_t* to = SurfacePixelAddress(destination, { 0, destination.GetWidth(), 0, destination.GetHeight() }, step);
        int lastValue = 0;
        uint32_t effect = 0;
        for (int y = y0; y < y1; y++) {
            uint32_t* out = reinterpret_cast<uint32_t*>(to + ptrdiff_t(y - shiftY) * step) - shiftX;
            const uint32_t* in = window32 + ptrdiff_t(y - y0) * columns - x0;
            for (int x = x0; x < x1; x++) {
                int value = plane.Sample(x, y, -offset.x, -offset.y);
                if (bevel)
                    value = plane.Sample(x, y, offset.x, offset.y) - value;
                if (value != lastValue) {
                    lastValue = value;
                    effect = ColorOf(value);
                }
                const bool inside = x >= bounds.xmin && x < bounds.xmax && y >= bounds.ymin && y < bounds.ymax;
                out[x] = Compose(in[x], effect, inside);
            }
        }
        destination.Unlock();
    }
    FixedFree(window32);
    return done;
}

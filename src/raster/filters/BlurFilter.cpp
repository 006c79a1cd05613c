#include "raster/filters/BlurFilter.h"

#include "player/CorePlayer.h"
#include "raster/filters/BlurLines.h"

#include "display/BitmapSurface.h"

#include <algorithm>
#include <cmath>
#include <cstring>

BitmapFilter* BlurFilter::Clone() const
{
    BlurFilter* copy = new BlurFilter;
    copy->blurX = blurX;
    copy->blurY = blurY;
    copy->quality = quality;
    return copy;
}

bool BlurFilter::Equals(const BitmapFilter& other) const
{
    if (other.GetType() != GetType())
        return false;
    const BlurFilter& blur = static_cast<const BlurFilter&>(other);
    return blurX == blur.blurX && blurY == blur.blurY && quality == blur.quality;
}

IntPoint BlurFilter::GetReach(const FilterScale& scale) const
{
    const auto reach = [this](double blur) {
        return int(std::nearbyint(std::min(BlurPassFactor(quality) * std::max(1.0, blur) + 1, 1e6))) >> 1;
    };
    return { reach(ScaleBlur(blurX, scale.x)), reach(ScaleBlur(blurY, scale.y)) };
}

IntRect BlurFilter::GetFilterRect(const IntRect&, const IntRect& input, int multiplier, const FilterScale& scale) const
{
    const IntPoint reach = GetReach(scale);
    return { input.xmin - multiplier * reach.x, input.xmax + multiplier * reach.x, input.ymin - multiplier * reach.y,
        input.ymax + multiplier * reach.y };
}

// Whether the pixels at the result's edge repeat outward; else it is transparent there.
bool BlurFilter::BlursInPlace(
    const BitmapSurface& destination, const IntRect& area, const IntRect& sourceRect, const FilterScale& scale) const
{
    if (area.xmin > 0 || area.ymin > 0 || area.xmax < destination.GetWidth() || area.ymax < destination.GetHeight())
        return false;
    if (destination.GetPlayer() && destination.GetPlayer()->GetSwfVersion() < 10)
        return true;
    const bool isExact = area.xmin == 0 && area.ymin == 0 && area.xmax == destination.GetWidth()
        && area.ymax == destination.GetHeight();
    const bool isLarge = int64_t(sourceRect.Width()) * sourceRect.Height() > 4000;
    return area.Width() * 0.5 >= ScaleBlur(blurX, scale.x) && area.Height() * 0.5 >= ScaleBlur(blurY, scale.y)
        && !(isLarge && isExact && scale.y * blurY <= sourceRect.Height());
}

bool BlurFilter::Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
    const IntRect& destinationRect, const IntRect& sourceBounds, const FilterScale& scale) const
{
    if (source.GetFormat() == kSurfaceBgr24 || destination.GetFormat() == kSurfaceBgr24)
        return false;
    if (destinationRect.IsEmpty() || sourceRect.IsEmpty())
        return true;
    const IntPoint reach = GetReach(scale);
    IntRect area = destinationRect; // in destination pixels
    area.Offset(reach.x, reach.y);
    const bool inPlace = BlursInPlace(destination, area, sourceRect, scale);
    const int marginX = inPlace ? 0 : reach.x + 1;
    const int marginY = inPlace ? 0 : reach.y + 1;
    const int left = sourceRect.xmin - reach.x - marginX; // of what is blurred, in the source
    const int top = sourceRect.ymin - reach.y - marginY;
    const int width = area.Width() + 2 * marginX;
    const int height = area.Height() + 2 * marginY;
    if (int64_t(width) * height > INT32_MAX / 4)
        return false;

    const size_t bytes = size_t(width) * size_t(height) * 4;
    uint32_t* const pixels = static_cast<uint32_t*>(FixedAlloc(bytes, kZeroFill | kMayFail));
    uint32_t* const turned = static_cast<uint32_t*>(FixedAlloc(bytes, kMayFail));
    bool done = pixels && turned && source.Lock();
    if (done) {
        const IntRect all = { 0, source.GetWidth(), 0, source.GetHeight() };
        int step;
        const uint8_t* const from = SurfacePixelAddress(source, all, step);
        const int x0 = std::max({ left, 0, sourceBounds.xmin });
        const int x1 = std::min({ left + width, all.xmax, sourceBounds.xmax });
        const int y0 = std::max({ top, 0, sourceBounds.ymin });
        const int y1 = std::min({ top + height, all.ymax, sourceBounds.ymax });
        const uint32_t opaque = source.GetFormat() == kSurfaceRgb32 ? 0xff000000 : 0;
        for (int y = y0; y < y1; y++) {
            const uint32_t* in = reinterpret_cast<const uint32_t*>(from + ptrdiff_t(y) * step);
            uint32_t* out = pixels + ptrdiff_t(y - top) * width - left;
            for (int x = x0; x < x1; x++)
                out[x] = in[x] | opaque;
        }
        source.Unlock();
        const double blurWidth = std::max(1.0, ScaleBlur(blurX, scale.x));
        const double blurHeight = std::max(1.0, ScaleBlur(blurY, scale.y));
        const auto bytesOf = [](uint32_t* data) { return reinterpret_cast<uint8_t*>(data); };
        if (quality > 0 && (blurWidth > 1.00001 || blurHeight > 1.00001))
            done = BlurArgbLines({ bytesOf(pixels), width * ptrdiff_t(4), bytesOf(turned), height * ptrdiff_t(4), width,
                       height, blurWidth, quality })
                && BlurArgbLines({ bytesOf(turned), height * ptrdiff_t(4), bytesOf(pixels), width * ptrdiff_t(4),
                    height, width, blurHeight, quality });
    }
    if (done && destination.Lock()) {
        const IntRect all = { 0, destination.GetWidth(), 0, destination.GetHeight() };
        int step;
        uint8_t* const to = SurfacePixelAddress(destination, all, step);
        const int x0 = std::max(area.xmin, 0);
        const int x1 = std::min(area.xmax, all.xmax);
        for (int y = std::max(area.ymin, 0); x0 < x1 && y < std::min(area.ymax, all.ymax); y++)
            memcpy(to + ptrdiff_t(y) * step + ptrdiff_t(x0) * 4,
                pixels + ptrdiff_t(y - area.ymin + marginY) * width + x0 - area.xmin + marginX, size_t(x1 - x0) * 4);
        destination.Unlock();
    } else {
        done = false;
    }
    FixedFree(turned);
    FixedFree(pixels);
    return done;
}

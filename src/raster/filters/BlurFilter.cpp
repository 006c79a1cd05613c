#include "raster/filters/BlurFilter.h"

#include "player/CorePlayer.h"
#include "raster/filters/BlurLines.h"
#include "raster/filters/FilterPixels.h"

#include "display/BitmapSurface.h"

#include <algorithm>
#include <cmath>

BitmapFilter* BlurFilter::Clone() const
{
    return new (kMayFail) BlurFilter(*this);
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
    if (!IsFilterFormat(source) || !IsFilterFormat(destination))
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

    const FilterInput input(source, sourceBounds, false);
    const LockedPixels out(destination);
    const FilterBuffer pixels(size_t(width) * size_t(height) * 4), turned(size_t(area.Width()) * size_t(height) * 4);
    if (!input || !out || !pixels || !turned)
        return false;
    for (int y = 0; y < height; y++)
        input.CopyRow({ left, left + width, top + y, top + y + 1 }, top + y, pixels.Pixels() + ptrdiff_t(y) * width);

    // The result goes over the copy when a part of it lies outside of the destination.
    const bool fits = area.xmin >= 0 && area.ymin >= 0 && area.xmax <= out.GetWidth() && area.ymax <= out.GetHeight();
    uint32_t* const result = fits ? out[area.ymin] + area.xmin : pixels.Pixels();
    const ptrdiff_t resultStep
        = fits ? reinterpret_cast<uint8_t*>(out[1]) - reinterpret_cast<uint8_t*>(out[0]) : ptrdiff_t(area.Width()) * 4;
    const double blurWidth = std::max(1.0, ScaleBlur(blurX, scale.x));
    const double blurHeight = std::max(1.0, ScaleBlur(blurY, scale.y));
    const int passes = std::max(quality, 1);
    const ptrdiff_t columnBytes = ptrdiff_t(height) * 4;
    const bool isDone = BlurArgbLines({ pixels.Bytes(), ptrdiff_t(width) * 4, turned.Bytes(), columnBytes, width,
                            height, quality > 0 ? blurWidth : 1, passes, marginX })
        && BlurArgbLines({ turned.Bytes(), columnBytes, reinterpret_cast<uint8_t*>(result), resultStep, height,
            area.Width(), quality > 0 ? blurHeight : 1, passes, marginY });
    if (!isDone || fits)
        return isDone;
    const int x0 = std::max(area.xmin, 0);
    const int x1 = std::min(area.xmax, out.GetWidth());
    for (int y = std::max(area.ymin, 0); x0 < x1 && y < std::min(area.ymax, out.GetHeight()); y++)
        std::copy_n(result + ptrdiff_t(y - area.ymin) * area.Width() + x0 - area.xmin, x1 - x0, out[y] + x0);
    return true;
}

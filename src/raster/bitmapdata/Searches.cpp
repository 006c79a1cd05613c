// Finding pixels: what a flood reaches, where a colour is, whether something is hit.

#include "raster/BitmapSurface.h"
#include "raster/PlayerBitmapData.h"
#include "raster/RArena.h"
#include "raster/filters/FilterPixels.h"
#include "raster/pixels/ArgbSpans.h"

#include <algorithm>

namespace {

IntRect ClipToSurface(const BitmapSurface& surface, const IntRect& rect)
{
    return { std::max(rect.xmin, 0), std::min(rect.xmax, surface.GetWidth()), std::max(rect.ymin, 0),
        std::min(rect.ymax, surface.GetHeight()) };
}

bool HasArea(const IntRect& rect)
{
    return rect.xmin < rect.xmax && rect.ymin < rect.ymax;
}

// Goes from the filled part of a row to its neighbours above and below.
class Flood {
public:
    Flood(const LockedPixels& pixels, const IntRect& area, uint32_t color)
        : m_pixels(pixels)
        , m_area(area)
        , m_color(color)
    {
    }

    bool Run(int x, int y)
    {
        m_seed = m_pixels[y][x];
        if (m_seed == m_color)
            return false;
        Push({ y, x, x });
        while (m_count > 0) {
            const Stretch stretch = m_stack[--m_count];
            uint32_t* const row = m_pixels[stretch.y];
            for (int at = stretch.left; at <= stretch.right; at++) {
                if (row[at] == m_seed)
                    at = Fill(row, stretch.y, at);
            }
        }
        return true;
    }
    const IntRect& GetChanged() const { return m_changed; }

private:
    struct Stretch {
        int y, left, right; // to be looked through
    };

    // All that hangs together with the pixel in its row; its last column.
    int Fill(uint32_t* row, int y, int x)
    {
        int left = x;
        int right = x;
        while (left > m_area.xmin && row[left - 1] == m_seed)
            left--;
        while (right + 1 < m_area.xmax && row[right + 1] == m_seed)
            right++;
        std::fill(row + left, row + right + 1, m_color);
        m_changed.UnionWith({ left, right + 1, y, y + 1 });
        if (y > m_area.ymin)
            Push({ y - 1, left, right });
        if (y + 1 < m_area.ymax)
            Push({ y + 1, left, right });
        return right;
    }
    void Push(const Stretch& stretch)
    {
        if (m_stack.Reserve(m_count + 1, m_count))
            m_stack[m_count++] = stretch;
    }

    const LockedPixels& m_pixels;
    const IntRect m_area;
    const uint32_t m_color;
    uint32_t m_seed = 0;
    IntRect m_changed;
    RBuffer<Stretch> m_stack;
    size_t m_count = 0;
};

} // namespace

bool PlayerBitmapData::FloodFill(
    BitmapSurface* surface, const IntRect& rect, int x, int y, uint32_t color, IntRect& changed)
{
    changed.SetEmpty();
    if (!surface || !surface->IsValid() || !IsFilterFormat(*surface) || rect.IsEmpty())
        return false;
    const IntRect area = ClipToSurface(*surface, rect);
    if (x < area.xmin || x >= area.xmax || y < area.ymin || y >= area.ymax)
        return false;
    const LockedPixels pixels(*surface);
    if (!pixels)
        return false;
    Flood flood(pixels, area, color | pixels.GetOpaqueBits());
    const bool done = flood.Run(x, y);
    changed = flood.GetChanged();
    return done;
}

bool PlayerBitmapData::GetColorBoundsRect(
    BitmapSurface* surface, const IntRect& rect, uint32_t mask, uint32_t color, bool findColor, IntRect& out)
{
    out = { 0, 0, 0, 0 };
    if (!surface || !surface->IsValid() || !IsFilterFormat(*surface))
        return false;
    const LockedPixels pixels(*surface);
    if (!pixels)
        return false;
    mask |= pixels.GetOpaqueBits();
    color |= pixels.GetOpaqueBits();
    const IntRect area = rect.IsEmpty() ? IntRect { 0, 0, 0, 0 } : ClipToSurface(*surface, rect);
    IntRect found;
    for (int y = area.ymin; y < area.ymax; y++) {
        const uint32_t* row = pixels[y];
        const auto matches = [&](int x) { return ((row[x] & mask) == color) == findColor; };
        int left = area.xmin;
        while (left < area.xmax && !matches(left))
            left++;
        if (left == area.xmax)
            continue;
        int right = area.xmax - 1;
        while (right > left && !matches(right))
            right--;
        found.UnionWith({ left, right + 1, y, y + 1 });
    }
    if (!found.IsEmpty())
        out = { found.xmin - rect.xmin, found.xmax - rect.xmin, found.ymin - rect.ymin, found.ymax - rect.ymin };
    return true;
}

// ---- Hit tests

bool PlayerBitmapData::HitTestPoint(int alpha, IntPoint position, IntPoint point) const
{
    const int x = WrapSub(point.x, position.x);
    const int y = WrapSub(point.y, position.y);
    if (!HasSurface() || x < 0 || x > GetWidth() || y < 0 || y > GetHeight())
        return false;
    return !IsTransparent() || GetPixel(x, y) > uint32_t(alpha & 255) << 24;
}

bool PlayerBitmapData::HitTestRect(int alpha, IntPoint position, const IntRect& rect) const
{
    if (!HasSurface() || rect.IsEmpty())
        return false;
    const IntRect area = ClipToSurface(*m_surface,
        { WrapSub(rect.xmin, position.x), WrapSub(rect.xmax, position.x), WrapSub(rect.ymin, position.y),
            WrapSub(rect.ymax, position.y) });
    if (!HasArea(area))
        return false;
    const uint32_t least = uint32_t(alpha & 255) << 24;
    for (int y = area.ymin; IsTransparent() && y < area.ymax; y++) {
        const uint32_t* row = PixelAt(0, y);
        if (std::any_of(row + area.xmin, row + area.xmax, [least](uint32_t pixel) { return pixel >= least; }))
            return true;
    }
    return !IsTransparent();
}

bool PlayerBitmapData::HitTestBitmap(
    int alpha, IntPoint position, const PlayerBitmapData& other, int otherAlpha, IntPoint otherPosition) const
{
    const auto place = [](const PlayerBitmapData& bitmap, IntPoint at) {
        return IntRect { at.x, WrapAdd(at.x, bitmap.GetWidth()), at.y, WrapAdd(at.y, bitmap.GetHeight()) };
    };
    if (!HasSurface() || !other.HasSurface())
        return false;
    const IntRect otherPlace = place(other, otherPosition);
    if (!IsTransparent() && !other.IsTransparent())
        return place(*this, position).Overlaps(otherPlace);
    if (!other.IsTransparent())
        return HitTestRect(alpha, position, otherPlace);
    if (!IsTransparent())
        return other.HitTestRect(otherAlpha, otherPosition, place(*this, position));

    const int dx = WrapSub(position.x, otherPosition.x);
    const int dy = WrapSub(position.y, otherPosition.y);
    const IntRect area = ClipToSurface(
        *m_surface, { WrapSub(0, dx), WrapSub(other.GetWidth(), dx), WrapSub(0, dy), WrapSub(other.GetHeight(), dy) });
    const uint32_t least = uint32_t(alpha & 255) << 24;
    const uint32_t otherLeast = uint32_t(otherAlpha & 255) << 24;
    for (int y = area.ymin; y < area.ymax; y++) {
        for (int x = area.xmin; x < area.xmax; x++) {
            if (*PixelAt(x, y) >= least && *other.PixelAt(x + dx, y + dy) >= otherLeast)
                return true;
        }
    }
    return false;
}

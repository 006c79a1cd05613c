#include "raster/filters/FilterPixels.h"

#include "raster/BitmapSurface.h"
#include "raster/RasterPlayer.h"
#include "raster/pixels/ArgbSpans.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>

// ---- Surfaces

LockedPixels::LockedPixels(BitmapSurface& surface)
    : m_surface(surface)
    , m_width(surface.GetWidth())
    , m_height(surface.GetHeight())
    , m_opaqueBits(surface.GetFormat() == kSurfaceRgb32 ? 0xff000000 : 0)
{
    if (surface.Lock())
        m_pixels = SurfacePixelAddress(surface, { 0, m_width, 0, m_height }, m_step);
}

LockedPixels::~LockedPixels()
{
    if (m_pixels)
        m_surface.Unlock();
}

FilterInput::FilterInput(BitmapSurface& source, const IntRect& bounds, bool copies)
    : m_source(source)
    , m_width(std::clamp(bounds.xmax, 0, source.GetWidth()))
    , m_height(std::clamp(bounds.ymax, 0, source.GetHeight()))
    , m_isThere(m_source && m_width > 0 && m_height > 0)
{
    if (!m_isThere || !copies)
        return;
    auto* const copy
        = static_cast<uint32_t*>(FixedAlloc(size_t(m_width) * size_t(m_height) * sizeof(uint32_t), kMayFail));
    m_isThere = copy;
    for (int y = 0; copy && y < m_height; y++)
        std::copy_n(m_source[y], m_width, copy + ptrdiff_t(y) * m_width);
    m_copy = copy;
}

FilterInput::~FilterInput()
{
    FixedFree(m_copy);
}

void FilterInput::CopyRow(const IntRect& part, int y, uint32_t* out) const
{
    const int width = part.Width();
    const int first = std::clamp(-part.xmin, 0, width);
    const int last = y >= 0 && y < m_height ? std::clamp(m_width - part.xmin, first, width) : first;
    std::fill(out, out + first, 0);
    if (last > first) {
        std::copy_n((*this)[y] + part.xmin + first, last - first, out + first);
        if (GetOpaqueBits())
            MakeSpanOpaque(out + first, last - first);
    }
    std::fill(out + last, out + width, 0);
}

bool IsFilterFormat(const BitmapSurface& surface)
{
    const bool fits = surface.GetFormat() == kSurfaceRgb32 || surface.GetFormat() == kSurfaceArgb32;
    if (!fits)
        TraceAssert();
    return fits;
}

bool UsesBands(RasterPlayer* player, int64_t pixels)
{
    return player && pixels >= 2 * kPixelsEach && player->GetWorkerPool();
}

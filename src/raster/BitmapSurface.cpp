#include "raster/BitmapSurface.h"

#include "raster/BitmapImage.h"
#include "raster/GpuTarget.h"
#include "raster/SurfaceHooks.h"
#include "raster/pixels/ArgbSpans.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <atomic>
#include <cstring>

SpinLockWord SurfaceLockWord;

namespace {

std::atomic<int> nextSerial { 0 };

bool HasNoPixels(const IntRect& r) // maxima exclusive
{
    return r.xmin >= r.xmax || r.ymin >= r.ymax;
}

// The part of the rectangle that lies in a picture of the size.
IntRect ClipToSize(const IntRect& r, int width, int height)
{
    return { std::max(r.xmin, 0), std::min(r.xmax, width), std::max(r.ymin, 0), std::min(r.ymax, height) };
}

} // namespace

int BitsPerPixel(int format)
{
    if (format < kSurfaceBgr24 || format > kSurfaceArgb32)
        TraceAssert();
    return format == kSurfaceBgr24 ? 24 : 32;
}

BitmapSurface::BitmapSurface(
    RasterPlayer* player, SurfaceHooks* host, int width, int height, int format, uint32_t flags)
    : m_serial(nextSerial++)
    , m_height(height)
    , m_width(width)
    , m_format(format)
    , m_host(host)
    , m_player(player)
    , m_flags(flags)
{
}

BitmapSurface::~BitmapSurface()
{
    delete m_link;
}

void BitmapSurface::SetLink(SurfaceLink* link)
{
    if (link == m_link)
        return;
    delete m_link;
    m_link = link;
}

void BitmapSurface::ChangeSize(int width, int height)
{
    m_width = width;
    m_height = height;
    m_serial = nextSerial++;
}

bool BitmapSurface::Lock(const IntRect* rect, uint8_t)
{
    const SpinLockGuard guard(SurfaceLockWord);
    if (rect && (rect->xmin > rect->xmax || rect->ymin > rect->ymax))
        TraceAssert();
    if (m_lockCount < 0 || m_lockCount > 255)
        TraceAssert();
    if (m_lockCount == 0) {
        m_lockedRect = ClipToSize(rect ? *rect : IntRect { 0, m_width, 0, m_height }, m_width, m_height);
        if (HasNoPixels(m_lockedRect) || !MapBits())
            return false;
    }
    m_lockCount++;
    return true;
}

void BitmapSurface::Unlock(int flag)
{
    const SpinLockGuard guard(SurfaceLockWord);
    if (m_lockCount <= 0)
        TraceAssert();
    if (m_lockCount == 1)
        FlushBits(flag);
    m_lockCount--;
}

uint8_t* BitmapSurface::GetLockedBits() const
{
    if (m_lockCount == 0) {
        TraceAssert();
        return nullptr;
    }
    if (!m_bits)
        TraceAssert();
    return m_bits;
}

int BitmapSurface::GetLockCount() const
{
    if (m_lockCount < 0)
        TraceAssert();
    return m_lockCount;
}

size_t BitmapSurface::GetByteSize() const
{
    return size_t(std::abs(m_rowBytes)) * m_height;
}

bool BitmapSurface::MapBits()
{
    if (m_lockCount != 0)
        TraceAssert();
    return m_bits != nullptr;
}

bool BitmapSurface::DescribePixels(BitmapImage& image)
{
    if (!Lock())
        return false;
    image.format = kBitmap32;
    image.pixels = GetLockedBits();
    image.rowBytes = m_rowBytes;
    if (IsBottomUp()) {
        image.pixels += ptrdiff_t(m_height - 1) * m_rowBytes;
        image.rowBytes = -m_rowBytes;
    }
    Unlock();
    return true;
}

void BitmapSurface::ClearRect(const IntRect& rect)
{
    if (!Lock(&rect))
        return;
    IntRect area = ClipToSize(rect, m_width, m_height);
    area = { std::max(area.xmin, m_lockedRect.xmin), std::min(area.xmax, m_lockedRect.xmax),
        std::max(area.ymin, m_lockedRect.ymin), std::min(area.ymax, m_lockedRect.ymax) };
    if (!HasNoPixels(area)) {
        int rowStep;
        uint8_t* row = SurfacePixelAddress(*this, area, rowStep);
        const size_t bytes = size_t(area.Width()) * SurfaceBytesPerPixel(*this);
        for (int y = area.ymin; y < area.ymax; y++, row += rowStep)
            std::memset(row, 0, bytes);
    }
    Unlock();
}

// ---- A view of another surface

SubSurfaceView::SubSurfaceView(BitmapSurface& parent, const IntRect* rect)
    : BitmapSurface(parent.GetPlayer(), parent.GetHost(), rect ? rect->Width() : parent.GetWidth(),
        rect ? rect->Height() : parent.GetHeight(), parent.GetFormat(), kFlags)
    , m_parent(parent)
    , m_rect(rect ? *rect : IntRect { 0, parent.GetWidth(), 0, parent.GetHeight() })
{
    if (parent.GetLockCount() != 0)
        TraceAssert();
    m_parentLocked = parent.Lock();
}

SubSurfaceView::~SubSurfaceView()
{
    if (m_parentLocked)
        m_parent.Unlock();
}

bool SubSurfaceView::IsValid() const
{
    return m_parentLocked && m_parent.IsValid();
}

bool SubSurfaceView::MapBits()
{
    // Its pixels must all be there; nobody else checks the rectangle.
    const IntRect whole = { 0, m_parent.GetWidth(), 0, m_parent.GetHeight() };
    if (!m_parentLocked || !whole.ContainsRect(m_rect))
        return false;
    m_bits = SurfacePixelAddress(m_parent, m_rect, m_rowBytes);
    return m_bits != nullptr;
}

// ---- Small operations

int SurfaceBytesPerPixel(const BitmapSurface& surface)
{
    return BitsPerPixel(surface.GetFormat()) / 8;
}

uint8_t* SurfacePixelAddress(const BitmapSurface& surface, const IntRect& rect, int& rowStep)
{
    uint8_t* bits = surface.GetLockedBits();
    const ptrdiff_t pitch = surface.GetRowBytes();
    const bool bottomUp = surface.IsBottomUp();
    const ptrdiff_t row = bottomUp ? surface.GetHeight() - rect.ymin - 1 : rect.ymin;
    rowStep = int(bottomUp ? -pitch : pitch);
    return bits ? bits + ptrdiff_t(SurfaceBytesPerPixel(surface)) * rect.xmin + pitch * row : nullptr;
}

bool SurfaceFillRect(BitmapSurface* surface, const IntRect& rect, uint32_t value)
{
    if (!surface || !surface->IsValid())
        return false;
    const IntRect area = ClipToSize(rect, surface->GetWidth(), surface->GetHeight());
    if (HasNoPixels(area))
        return true;
    if (GpuTarget* target = surface->GetGpuTarget()) {
        target->Prepare(surface->GetWidth(), surface->GetHeight());
        if (target->FillRect(area, value))
            return true;
    }
    if (SurfaceBytesPerPixel(*surface) != 4) {
        TraceAssert();
        return false;
    }
    if (!surface->Lock(&area))
        return false;
    int rowStep;
    uint8_t* row = SurfacePixelAddress(*surface, area, rowStep);
    for (int y = area.ymin; row && y < area.ymax; y++, row += rowStep)
        FillWords32(reinterpret_cast<uint32_t*>(row), value, area.Width());
    surface->Unlock();
    return true;
}

#include "host/GdiBitmapSurface.h"

#include "display/StageHostHooks.h"
#include "memory/MemoryStats.h"
#include "player/CorePlayer.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>

GdiBitmapSurface::GdiBitmapSurface(
    CorePlayer* player, StageHostHooks* host, int width, int height, int format, uint32_t flags)
    : BitmapSurface(player, host, width, height, format, flags)
{
}

GdiBitmapSurface::~GdiBitmapSurface()
{
    FreePixels();
}

bool GdiBitmapSurface::MapPixels(bool forceDib)
{
    if (m_bits)
        return true;
    const bool wantsSection = forceDib || (GetFormat() != kSurfaceArgb32 && !(GetFlags() & kOnHeap));
    return wantsSection ? MapSection(forceDib) : MapHeap();
}

bool GdiBitmapSurface::MapSection(bool forceDib)
{
    // Windows that grow a little keep the size of their section.
    constexpr int kWidthStep = 64;
    constexpr int kLeastRounded = 16;
    int width = std::max(GetWidth(), 1);
    if (forceDib && width > kLeastRounded)
        width = (width + kWidthStep - 1) / kWidthStep * kWidthStep;

    BITMAPINFO info = {};
    info.bmiHeader.biSize = sizeof info.bmiHeader;
    info.bmiHeader.biWidth = width;
    info.bmiHeader.biHeight = IsBottomUp() ? std::max(GetHeight(), 1) : -std::max(GetHeight(), 1);
    info.bmiHeader.biPlanes = 1;
    info.bmiHeader.biBitCount = WORD(BitsPerPixel(GetFormat()));
    void* pixels = nullptr;
    m_section = CreateDIBSection(nullptr, &info, DIB_RGB_COLORS, &pixels, nullptr, 0);
    BITMAP bitmap = {};
    if (!m_section || !GetObjectW(m_section, sizeof bitmap, &bitmap)) {
        TraceAssert();
        FreePixels();
        return false;
    }
    m_bits = static_cast<uint8_t*>(pixels);
    m_rowBytes = (int(bitmap.bmWidthBytes) + 3) & ~3;
    MemoryStats::AddGdiBytes(SectionBytes());
    return true;
}

bool GdiBitmapSurface::MapHeap()
{
    constexpr int64_t kRowStep = 256;
    const int64_t rowBytes = (int64_t(GetWidth()) * 4 + kRowStep - 1) / kRowStep * kRowStep;
    const int64_t size = rowBytes * GetHeight();
    if (GetWidth() <= 0 || GetHeight() <= 0 || size > INT32_MAX)
        return false;
    m_bits = static_cast<uint8_t*>(FixedAlloc(size_t(size), kMayFail | ::kZeroFill));
    m_rowBytes = int(rowBytes);
    return m_bits != nullptr;
}

void GdiBitmapSurface::FreePixels()
{
    if (m_bits && m_section)
        MemoryStats::RemoveGdiBytes(SectionBytes());
    if (m_section)
        DeleteObject(m_section);
    else
        FixedFree(m_bits);
    m_section = nullptr;
    m_bits = nullptr;
    m_rowBytes = 0;
}

bool GdiBitmapSurface::Resize(int width, int height, bool forceDib)
{
    if (width == GetWidth() && height == GetHeight())
        return true;
    FreePixels();
    ChangeSize(width, height);
    return MapPixels(forceDib);
}

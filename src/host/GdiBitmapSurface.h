#pragma once

#include "raster/BitmapSurface.h"

#include "windows.h"

class CorePlayer;
class StageHostHooks;

// Pixels that GDI can draw from: they lie in a DIB section, or on the heap when nobody
// needs a device context. Call MapPixels before anything else.
class GdiBitmapSurface : public BitmapSurface {
public:
    GdiBitmapSurface(CorePlayer* player, StageHostHooks* host, int width, int height, int format, uint32_t flags);
    ~GdiBitmapSurface() override;

    bool MapPixels(bool forceDib);
    void FreePixels();
    bool Resize(int width, int height, bool forceDib); // the content is lost

    HBITMAP Section() const { return m_section; } // null: on the heap

    bool IsValid() const override { return m_bits != nullptr; }

private:
    bool MapSection(bool forceDib);
    bool MapHeap();
    uint32_t SectionBytes() const { return uint32_t(m_rowBytes) * uint32_t(GetHeight()); }

    HBITMAP m_section = nullptr;
};

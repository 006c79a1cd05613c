#pragma once

#include "raster/BitmapSurface.h"
#include "raster/PurgeManager.h"

// Counts the pixels of a surface among the player's purgeable memory, for as long as the surface
// lives. Code that can draw the surface again derives from it, and lets it be purged.
class SurfaceOwnerLink : public SurfaceLink, public PurgeableItem {
public:
    // The surface has its pixels already.
    SurfaceOwnerLink(PurgeManager* manager, Kind kind, const BitmapSurface& surface)
        : PurgeableItem(manager, kind)
        , m_byteSize(surface.GetByteSize())
    {
        PurgeableItem::Register();
    }

    size_t GetByteSize() const override { return m_byteSize; }

private:
    const size_t m_byteSize;
};

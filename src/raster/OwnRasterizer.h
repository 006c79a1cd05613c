#pragma once

#include "memory/Locks.h"
#include "raster/RRasterizer.h"

// Goes, also when memory runs out while it draws.
class OwnRasterizer : AbortableLock {
public:
    explicit OwnRasterizer(RasterPlayer* player)
        : m_rasterizer(new RRasterizer(player, RRasterizer::Use::forOneDrawing))
    {
        Lock();
    }
    ~OwnRasterizer() override { Unlock(); }
    RRasterizer& Get() const { return *m_rasterizer; }

private:
    void Enter() override { }
    void Leave() override { delete m_rasterizer; }

    RRasterizer* const m_rasterizer;
};

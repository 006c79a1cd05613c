#pragma once

#include "raster/sweep/PaintJob.h"
#include "raster/sweep/RowRuns.h"

#include <cstdint>

struct FillLayers;
struct RasterPools;

// Lays the fills of a stack over each other, from the lowest up, for one band.
//
// Fills without blend groups are composed one over the other. Fills with groups are taken
// group by group: what belongs to a group is composed by itself, and the result is laid
// over the rest in the group's mode.
class StackPainter {
public:
    static constexpr int kChunk = 256; // pixels that are composed at once

    StackPainter(const RPaintJob& job, RasterPools& pools, int band)
        : m_job(job)
        , m_pools(pools)
        , m_band(band)
    {
    }

    void SetRow(int y, uint32_t* pixels)
    {
        m_y = y;
        m_pixels = pixels;
    }

    // The stack covers the pixels x0 to x1 - 1 of the row completely.
    void Paint(const RStack& stack, int x0, int x1);

    // The stack's own colours, for samples; at most kChunk pixels. Those of a special stack
    // hold the target's pixels already.
    void GetColors(const RStack& stack, int x0, int x1, uint32_t* out);

    // Composes a fill over pixels, or replaces them when it is opaque.
    void LayFill(uint32_t slot, int x0, int x1, uint32_t* out);

private:
    bool IsComposedAlone(const RStack& stack) const;
    void ReadBackground(int x0, int x1, uint32_t* out);
    void Lay(const RStack& stack, int x0, int x1, uint32_t* out);
    void LayEach(const RStack& stack, int x0, int x1, uint32_t* out);
    int ComposeGroup(const RStack& stack, int left, int x0, int x1, uint32_t* out, int level);
    void GetFillColors(const RFillStyle& fill, int x0, int x1, uint32_t* out);

    const RPaintJob& m_job;
    RasterPools& m_pools;
    int m_band;
    int m_y = 0;
    uint32_t* m_pixels = nullptr; // of the row; pixel 0 is the first of the clip
};

#pragma once

#include "raster/RArena.h"
#include "raster/sweep/ActiveEdges.h"
#include "raster/sweep/RowSums.h"
#include "raster/sweep/TileEdges.h"

#include <cstdint>

class GlyphCursor;

// The colour of a set of fills that lie over each other.
struct KnownColor {
    static constexpr int kTableBits = 12;

    uint64_t signature; // of the set
    WidePixel color;
};

// What one band of a paint works with. It stays from paint to paint.
struct RasterPools : FixedObject {
    RArena rowArena;   // for one row of pixels
    RArena paintArena; // for one paint
    ActiveEdges::Memory edges;
    RBuffer<uint64_t> openFills;
    RBuffer<int32_t> openCounts; // by slot: winding numbers
    RBuffer<int32_t> clipAreas;  // by slot: open areas of a clip
    RBuffer<uint64_t> changes;   // of the row's sums
    RBuffer<uint8_t> changedBlocks;
    RBuffer<RowSums::WithTarget> withTarget;
    KnownColor knownColors[1 << KnownColor::kTableBits] = {};
    RBuffer<uint8_t> tile;              // pixels of a TilePainter
    RBuffer<uint8_t> tileWindings;      // all zero but while a fill is painted
    RBuffer<uint32_t> row;              // pixels of a target that has no 32-bit ones
    RBuffer<GlyphCursor*> glyphCursors; // by slot
    TileEdges* spareTiles = nullptr;    // of the last drawing, for the next one

    ~RasterPools() { delete spareTiles; }
    void EndPaint()
    {
        rowArena.Reset();
        paintArena.Reset();
    }
};

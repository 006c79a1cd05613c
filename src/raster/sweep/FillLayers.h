#pragma once

#include "raster/LayerList.h"
#include "raster/pixels/ColorTransformTable.h"

class RArena;

// The blend groups of an object's fills as a paint uses them.
struct FillLayers {
    int count;
    BlendLevel levels[LayerList::kMaxLevels];
    const ColorTransformTable* tables[LayerList::kMaxLevels]; // of levels with a colour transform; else null

    // Null when memory fails.
    static const FillLayers* Make(const LayerList& layers, RArena& arena);
};

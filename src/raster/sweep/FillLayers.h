#pragma once

#include "raster/LayerList.h"
#include "raster/pixels/ColorTransformTable.h"

class RArena;

// The blend groups of an object's fills as a paint uses them.
struct FillLayers {
    int count;
    BlendLevel levels[LayerList::kMaxLevels];
    const ColorTransformTable* tables[LayerList::kMaxLevels]; // of levels with a colour transform; else null

    // Null when memory fails. Neighbours have most of their groups in common: with the previous ones of the paint,
    // which may be null, they share tables.
    static const FillLayers* Make(const LayerList& layers, const FillLayers* previous, RArena& arena);

    // The first level from there on that is more than a place in the tree; count when there is none.
    int FindBlend(int from) const;
    // Whether anything from that level on cuts into what lies below.
    bool HasMaskMode(int from) const;
    // Whether a fill that is alone in its group at a level can be laid over the rest directly:
    // deeper groups that look at what lies below them need a picture of their own.
    bool CanBlendDirectly(int level) const;
    // The colour transforms of that level and of the deeper ones.
    void ApplyColors(int from, uint32_t* pixels, int pixelCount) const;
};

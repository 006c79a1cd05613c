#include "raster/sweep/FillLayers.h"

#include "raster/RArena.h"
#include "raster/pixels/BlendSpans.h"

#include <algorithm>
#include <new>

const FillLayers* FillLayers::Make(const LayerList& layers, const FillLayers* previous, RArena& arena)
{
    FillLayers* made = arena.Alloc<FillLayers>();
    if (!made)
        return nullptr;
    made->count = layers.GetCount();
    for (int i = 0; i < made->count; i++) {
        made->levels[i] = layers[i];
        made->tables[i] = nullptr;
        if (!layers[i].hasTransform || layers[i].transform.flags == 0)
            continue;
        if (previous && i < previous->count && previous->levels[i].hasTransform
            && previous->levels[i].transform == layers[i].transform)
            made->tables[i] = previous->tables[i];
        else if (ColorTransformTable* table = arena.Alloc<ColorTransformTable>())
            made->tables[i] = ColorTransformTable::MakeForGroup(layers[i].transform, table);
    }
    return made;
}

int FillLayers::FindBlend(int from) const
{
    return int(std::find_if(levels + from, levels + count, [](const BlendLevel& level) {
        return level.type != kBlendNormal;
    }) - levels);
}

bool FillLayers::HasMaskMode(int from) const
{
    return std::any_of(levels + from, levels + count,
        [](const BlendLevel& level) { return level.type == kBlendAlpha || level.type == kBlendErase; });
}

bool FillLayers::CanBlendDirectly(int level) const
{
    return std::none_of(levels + std::min(level + 1, count), levels + count,
        [](const BlendLevel& deeper) { return NeedsPictureBelow(BlendMode(deeper.type)); });
}

void FillLayers::ApplyColors(int from, uint32_t* pixels, int pixelCount) const
{
    for (int i = count - 1; i >= from; i--) {
        if (tables[i])
            ApplyColorTransformSpan(*tables[i], pixels, pixelCount);
    }
}

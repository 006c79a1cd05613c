#include "raster/sweep/FillLayers.h"

#include "raster/RArena.h"

#include <new>

const FillLayers* FillLayers::Make(const LayerList& layers, RArena& arena)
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
        if (ColorTransformTable* table = arena.Alloc<ColorTransformTable>())
            made->tables[i] = ColorTransformTable::MakeForGroup(layers[i].transform, table);
    }
    return made;
}

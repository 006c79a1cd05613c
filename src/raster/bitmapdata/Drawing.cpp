// BitmapData that display objects and other bitmaps are drawn into.

#include "display/BitmapSurface.h"
#include "display/SObject.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "raster/PlayerBitmapData.h"
#include "raster/bitmapdata/DrawImage.h"

bool PlayerBitmapData::DrawDisplayObject(
    SecurityContext* caller, SObject* source, const DrawTransform& transform, const IntRect& clip, DrawError& error)
{
    const int nodes = source->CheckDrawPermission(caller, error);
    if (nodes < 0)
        return false;
    if (!HasSurface())
        return true;
    PrepareForText(*source);
    const IntRect changed = source->DrawIntoSurface(m_surface, transform, clip, nodes);
    if (!changed.IsEmpty())
        InvalidateRect(changed);
    return true;
}

void PlayerBitmapData::DrawBitmapData(
    PlayerBitmapData& source, DrawTransform& transform, const IntRect& clip, bool smoothing)
{
    const int scale = GetAntialiasScale(nullptr, m_player);
    if (!HasSurface() || !source.HasPixels())
        return;
    IntRect area;
    area.Intersect(clip, { 0, GetWidth(), 0, GetHeight() });
    if (area.IsEmpty() || area.xmin >= area.xmax || area.ymin >= area.ymax)
        return;
    // A bitmap drawn into itself is read as it was before.
    PlayerBitmapData* copy = &source == this ? Clone(m_player, source) : nullptr;
    DrawImageIntoSurface(*m_player, m_surface, *(copy ? *copy : source).GetImage(), transform, area, smoothing, scale);
    if (copy)
        copy->Release(nullptr);

    IntRect drawn = MatrixTransformRect(transform.matrix, { 0, source.GetWidth() * 20, 0, source.GetHeight() * 20 });
    drawn = { drawn.xmin / 20 - 1, drawn.xmax / 20 + 1, drawn.ymin / 20 - 1, drawn.ymax / 20 + 1 };
    IntRect changed;
    changed.Intersect(drawn, area);
    if (!changed.IsEmpty())
        InvalidateRect(changed);
}

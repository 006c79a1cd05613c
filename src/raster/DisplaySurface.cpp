#include "raster/DisplaySurface.h"

#include "raster/Node3DRecord.h"
#include "raster/RRasterizer.h"

DisplaySurface::DisplaySurface(CorePlayer* owner, DisplayContext* shownOn, const CacheParams* params)
    : RenderContext(owner, shownOn)
{
    if (params)
        current = applied = *params;
    pixelScale = GetAntialiasScale(shownOn, owner);
}

DisplaySurface::~DisplaySurface()
{
    delete record3D;
}

void DisplaySurface::FreeSurfaces(bool reset)
{
    if (!reset)
        return;
    applied = current;
    isCached = false;
}

void DisplaySurface::SetFiltersFromScript(ScriptObject*) { }

ScriptObject* DisplaySurface::GetFiltersForScript(ScriptThread*) const
{
    return nullptr;
}

void DisplaySurface::AddScrollClip(RRasterizer&, RFillStyle*&) { }

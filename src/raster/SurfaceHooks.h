#pragma once

#include "HarmlessBases.h"

HARMLESS_BASES_BEGIN

class BitmapSurface;

// Makes surfaces: a stage in its window, which knows what they can be shown with.
class SurfaceHooks {
public:
    virtual ~SurfaceHooks() = default;
    virtual BitmapSurface* CreateSurface(int width, int height, int format, int flags) { return nullptr; }
};

HARMLESS_BASES_END

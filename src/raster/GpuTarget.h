#pragma once

#include "HarmlessBases.h"
#include "swf/Geometry.h"

#include <cstdint>

HARMLESS_BASES_BEGIN

class BitmapSurface;
struct DrawTransform;

// What a surface that lives on the graphics card can do by itself. A target that
// declines an operation gets the pixels from the software rasteriser. Surfaces of a real card would derive from
// it; this program paints in memory.
class GpuTarget {
public:
    virtual ~GpuTarget() = default;

    // Makes the device ready for drawing into this target at the display's size.
    virtual void Prepare(int displayWidth, int displayHeight) { }
    virtual void GetSize(int& width, int& height) const { width = height = 0; }
    virtual bool FillRect(const IntRect& rect, uint32_t color) { return false; } // device pixels
    virtual bool FillTransformedRect(const IntRect& rect, uint32_t color, const DrawTransform& transform)
    {
        return false;
    }
    virtual bool StretchSurface(BitmapSurface& source, const IntRect& to, bool smooth) { return false; }

    // The pixels of the rectangle were painted in software and belong on the card now.
    virtual void TakePixels(const IntRect& rect) { }

    // Composition of whole nodes on the card. A node is registered with what it
    // brings along; false when it has to be drawn in software.
    virtual bool BlendsPerspective() const { return false; }
    virtual bool RegisterNode(void* node, int blendMode, const ColorTransformData& color) { return false; }
    virtual void SaveTransform(const DrawTransform& transform) { }
    virtual void RestoreTransform() { }
};

HARMLESS_BASES_END

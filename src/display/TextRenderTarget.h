#pragma once

#include "memory/FixedSizeHeap.h"
#include "swf/Geometry.h"

class BitmapSurface;

// Where the platform's own fonts are drawn. The host makes one for each lock of a
// surface and adds what it draws with.
class TextRenderTarget : public FixedObject {
public:
    explicit TextRenderTarget(BitmapSurface* target, const IntRect* clipRect = nullptr)
        : surface(target)
        , clip(clipRect ? *clipRect : IntRect())
    {
    }
    virtual ~TextRenderTarget() = default;

    BitmapSurface* surface; // null: a printer
    IntRect clip;           // empty: none
};

#pragma once

#include "memory/FixedSizeHeap.h"
#include "swf/Geometry.h"

class BitmapImage;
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

    BitmapSurface* surface;         // null: a printer, or a picture
    IntRect clip;                   // empty: none
    BitmapImage* picture = nullptr; // instead of a surface: the pixels of the clip alone, 32 bits each
};

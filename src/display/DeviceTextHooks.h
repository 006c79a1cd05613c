#pragma once

#include "HarmlessBases.h"

#include <cstdint>

HARMLESS_BASES_BEGIN

class BitmapSurface;
class TextRenderTarget;
struct IntRect;

// Text in fonts of the platform; host/ draws it.
class DeviceTextHooks {
public:
    virtual ~DeviceTextHooks() = default;

    virtual TextRenderTarget* NewGdiTextContext(BitmapSurface* surface, const IntRect* clip) { return nullptr; }
    virtual void ReleaseTextContext(TextRenderTarget* target) { }
    virtual bool SelectFont(
        int height, const uint8_t* name, int infoFlags, TextRenderTarget* target, bool probe, int swfVersion)
    {
        return false;
    }
    virtual bool DrawCodes(TextRenderTarget* target, int height, int ratio, int x, int y, uint32_t rgb,
        const uint8_t* codes, int count, const int* advances, int swfVersion)
    {
        return false;
    }
};

HARMLESS_BASES_END

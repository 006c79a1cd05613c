#pragma once

#include "memory/FixedSizeHeap.h"
#include "raster/WidePixel.h"
#include "swf/Geometry.h"

#include <cstdint>

// A colour transform made ready for rows of pixels.
struct ColorTransformTable : FixedObject {
    enum Mode : uint8_t {
        kPlain = 0,           // on the colours as they are stored: alpha does not fall
        kUnpremultiplied = 1, // on straight colours
        kAlphaOnly = 3,       // scales all channels
    };

    uint8_t red[256];
    uint8_t green[256];
    uint8_t blue[256];
    uint8_t alpha[256]; // 0 stays 0
    Mode mode;
    ColorTransformData transform;

    ColorTransformTable(const ColorTransformData& transform, Mode mode);

    // Null when the transform changes nothing, and when memory fails. Content up to SWF 6
    // has its alpha scaled by the general rule.
    static ColorTransformTable* Make(const ColorTransformData& transform, int swfVersion, bool mayBeTransparent);
    // For whole groups, whose pixels may always be transparent; made in the given place.
    static ColorTransformTable* MakeForGroup(const ColorTransformData& transform, void* place);
};

// In place.
void ApplyColorTransformSpan(const ColorTransformTable& table, uint32_t* pixels, int count);
void ApplyColorTransformSpanPlain(const ColorTransformTable& table, uint32_t* pixels, int count);

// Straight channels of 0 to 255, without a table.
void ApplyColorTransformToWide(const ColorTransformData& transform, WidePixel* pixels, int count);

#pragma once

#include "raster/LayerList.h"

#include <cstdint>

// Lays a row of source pixels over a row of destination pixels in a blend mode. The
// modes that need no arithmetic of their own (opaque, normal, layer) compose the source
// over the destination; so does the shader mode, whose shader runs elsewhere.

void BlendSpan(BlendMode mode, const uint32_t* source, uint32_t* destination, int count);
void BlendSpanPlain(BlendMode mode, const uint32_t* source, uint32_t* destination, int count);

// The same with one colour for all, which is no brighter than its alpha.
void BlendConstant(BlendMode mode, uint32_t source, uint32_t* destination, int count);

// Whether a group in this mode changes or reads the picture below it, and so needs that as a whole.
bool NeedsPictureBelow(BlendMode mode);

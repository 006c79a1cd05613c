#pragma once

#include "raster/FillData.h"

// The colours of a fill with a texture in perspective for the pixels x to x + count - 1
// of row y.
void GetTriangleColors(const TriangleFillData& triangles, int x, int y, int count, uint32_t* out);

#pragma once

#include "display/SObject.h"

// Content that has a faster way than edges; false when it must go the usual one.

bool DrawVideo(SObject& node, RRasterizer& rasterizer, DrawTransform& transform, RFillStyle* clip);
bool DrawBitmapFast(SObject& node, RRasterizer& rasterizer, const DrawTransform& transform, bool hasClip);

#pragma once

#include "display/SObject.h"

// Whether the node's own content covers a point of the device.
bool HitTestOutline(SObject& node, DrawTransform& transform, const Scale9Mapping* scale9, IntPoint point);

bool HasLines(SObject& node); // a shape; reads all of it

// Content that has a faster way than edges; false when it must go the usual one.

bool DrawVideo(SObject& node, RRasterizer& rasterizer, DrawTransform& transform, RFillStyle* clip);
bool DrawBitmapFast(SObject& node, RRasterizer& rasterizer, const DrawTransform& transform, bool hasClip);

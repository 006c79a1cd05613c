#pragma once

#include "display/SObject.h"

// Nodes in space; see Space.cpp.

void ProjectBounds(SObject& node, IntRect& rect);
IntRect MeasureInSpace(SObject& node);
bool UpdateSpatialPicture(SObject& node, DisplaySurface& picture, uint32_t inherited);
void DrawSpatialPicture(SObject& node, RRasterizer& rasterizer, DrawTransform& transform, RFillStyle* clip);
bool MapIntoPicture3D(SObject& node, Matrix2D& out, IntPoint* point);

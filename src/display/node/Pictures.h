#pragma once

#include "display/SObject.h"

// Nodes that are drawn from a picture of their own; see Pictures.cpp.

bool UpdatePicture(SObject& node, Matrix2D& toDevice, uint32_t& inherited);
void UpdatePlacedPicture(SObject& node, DisplaySurface& picture, uint32_t inherited);
IntRect MeasureShown(SObject& node, Matrix2D& toDevice, bool withFilters);
bool DrawPicture(SObject& node, const ColorTransformData& colors);
IntPoint GetSurfaceOffset(SObject& node);
DisplaySurface* FindShownOn(SObject& node);
void PlaceScriptedMask(SObject& mask, DrawTransform& out); // where its parents put it

#pragma once

#include "textengine/aa/AaRasterizer.h"

// Moves the points of a glyph in pixels so that its strokes fall on whole rows and
// columns: for characters whose many strokes would else run together.

// False for an outline that can't be read as closed contours; it isn't drawn then.
bool AaFitFilledOutline(const AaContext* context, AaElement* elements, int count, float pixelsPerUnit);

// Also rounds the stroke's width. The box is that of the glyph.
bool AaFitStrokedOutline(const AaContext* context, AaElement* elements, int count, float& strokeWidth, float boxMinX,
    float boxMinY, float boxMaxX, float boxMaxY);

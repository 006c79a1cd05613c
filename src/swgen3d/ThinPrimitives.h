#pragma once

#include "swgen3d/RenderState.h"

// Points and lines, made of two triangles each: a square as large as the point, and a band that is
// one pixel wide across the longer direction of the line. Both show themselves however triangles
// are culled.

// They write behind the output and answer where the next one goes.
ProcessedVertex* WidenPoint(const RenderState& state, const ProcessedVertex& point, ProcessedVertex* output);
ProcessedVertex* WidenLine(const RenderState& state, const ProcessedVertex (&ends)[2], ProcessedVertex* output);

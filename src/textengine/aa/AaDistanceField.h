#pragma once

#include "textengine/aa/AaNumbers.h"
#include "textengine/aa/AaRasterizer.h"

// Signed distances of samples to an outline of lines: what AaRenderGlyph turns into
// coverage and AaHints.h looks for edges in.

// An outline in pixels: moves and lines only.
struct AaFlatOutline {
    int32_t kind;
    float strokeWidth; // pixels
    int32_t count;
    AaElement* elements; // owned

    ~AaFlatOutline() { FixedFree(elements); }
};

// False without memory, or when the strokes can't be fitted.
bool AaFlatten(
    const AaContext* context, const AaNormalizedOutline& outline, const AaPlacement& placement, AaFlatOutline& out);

// Sample (i, j) stands for the point (i * spacingX, j * spacingY).
struct AaDistanceGrid {
    static constexpr float kFar = -1000;

    int32_t columns;
    int32_t rows;
    float spacingX; // pixels
    float spacingY;
    float densityX; // samples a pixel
    float densityY;
    float* samples; // the caller's

    void Clear();
    // Minus the distance to the outline, for samples within the band around it.
    void AddDistances(const AaFlatOutline& outline, float band);
    // Turns the samples inside a filled outline positive. False without memory.
    bool SignInside(const AaFlatOutline& outline);

private:
    void AddSegment(float x0, float y0, float x1, float y1, float band);
    void AddVertex(float x, float y, float band);
};

#pragma once

#include "memory/Address.h"

#include <cstddef>
#include <cstdint>

// What generated routines hand on to each other, and how they lie in memory.
//
// Pixels are drawn as quads of 2 x 2: lanes 0 and 1 are the upper row.

constexpr int kMaxTargetRows = 8192;

// A vertex after its program has run.
struct alignas(16) ProcessedVertex {
    float position[4]; // before the division by w
    float colours[2][4];
    float texCoords[8][4];
    float fog;
    float pointSize;
    uint32_t clipFlags;
    uint32_t reserved;
};

enum ClipFlag : uint32_t {
    kBeyondRight = 0x01, // x > w
    kBeyondTop = 0x02,   // y > w
    kBeyondFar = 0x04,   // z > w
    kBeyondLeft = 0x08,  // x < -w
    kBeyondBottom = 0x10,
    kBeyondNear = 0x20, // z < 0
    kFinite = 0x80,
};

// A value over the screen.
struct alignas(16) InterpolationPlane {
    float gradientX;
    float gradientY;
    float value; // at the reference vertex
    float unused;
};
enum PlaneLanes : int { kGradientX = 0x00, kGradientY = 0x55, kValue = 0xaa }; // each in all four lanes

// The planes of a triangle.
enum PlaneNumber {
    kDepthPlane,
    kReciprocalWPlane,
    kTexCoordPlanes,
    kColourPlanes = kTexCoordPlanes + 32,
    kFogPlane = kColourPlanes + 8,
    kPlaneCount
};

struct RowSpan {
    int16_t left;  // the first covered column
    int16_t right; // the first not covered any more
};

// A triangle, ready to be drawn. Behind it lie the planes that the state uses, and no others
// (RenderState::PlaneOffset).
struct alignas(16) SetupRecord {
    int32_t firstRow;
    int32_t endRow;
    uint32_t spans; // the address of row 0's; there are those from one row before the first to one behind the last
    int32_t area;   // in pixels, roughly
    float quadX[4]; // columns of a quad's pixels, less that of the reference vertex
    float quadY[4];
    uint64_t frontMask; // all ones when the triangle shows its front
    uint64_t backMask;  // the complement

    RowSpan& Span(int row) const { return FromWord<RowSpan>(spans)[row]; }
};

// Vertices that the current draw has processed, by the low bits of their index.
struct alignas(16) VertexCache {
    static constexpr int kSize = 64;
    static constexpr uint32_t kEmpty = 0x80000000;

    ProcessedVertex vertices[kSize];
    uint32_t tags[kSize];
};

#pragma once

#include "codecs/h263/BlockKernels.h"
#include "codecs/BorderedPlane.h"
#include "codecs/h263/MotionVectors.h"

// The luma of a reference picture: itself, and the pictures half a pixel to the
// right, below and both, so that every vector finds its pixels ready.
struct MotionReference {
    BorderedPlane planes[4];

    void FillHalfPixels(const H263BlockKernels& kernels); // after the edges of the first one
    const uint8_t* At(int x, int y, MotionVector vector, int& pitch) const
    {
        const BorderedPlane& plane = planes[(vector.y & 1) * 2 + (vector.x & 1)];
        pitch = plane.pitch;
        return plane.At(x + (vector.x >> 1), y + (vector.y >> 1));
    }
};

struct MotionFound {
    MotionVector whole;
    int wholeCost; // 0 vectors are favoured by 100
    MotionVector blocks[4];
    int blocksCost;
};

constexpr int kZeroVectorBonus = 100;

// Looks for the macroblock whose top left pixel lies at x, y of the picture. pixels
// are its own, zeroDifference is what they differ from the same place.
MotionFound SearchMotion(const H263BlockKernels& kernels, const MotionReference& reference, const uint8_t* pixels,
    int pitch, int x, int y, int zeroDifference);

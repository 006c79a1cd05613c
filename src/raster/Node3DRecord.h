#pragma once

#include "display/Matrix3D.h"
#include "memory/FixedSizeHeap.h"

class PerspectiveProjectionData;

// What a display node with a 3D transform has beside the others.
class Node3DRecord : public FixedObject {
public:
    virtual ~Node3DRecord() = default;

    // Where a rectangle of the node's plane appears, in sub-pixels. False when nothing
    // of it can be seen.
    bool Project(const PerspectiveProjectionData& projection, const IntRect& rect, IntRect& out) const;

    Matrix3DData matrix;       // to the parent's space
    Matrix3DData concatenated; // to the eye's, in sub-pixels
};

#pragma once

#include <cstdint>

// Cuts a triangle along the planes of the picture.
class Clipper {
public:
    struct Position {
        float x, y, z, w;
    };
    static constexpr int kMaxVertices = 16;

    void SetClipPlaneMask(uint32_t mask) { m_planeMask = mask; } // a bit for each user plane
    void SetClipPlane(int plane, const float equation[4]);

    bool HasUserPlanes() const { return m_planeMask; }

    // What is left of the corners, on the planes that the flags name (ClipFlag). False when
    // nothing is.
    struct Polygon {
        Position corners[kMaxVertices];
        int count = 0;
    };
    bool Clip(Polygon& polygon, uint32_t flags) const;

private:
    static constexpr int kUserPlanes = 6;

    uint32_t m_planeMask = 0;
    float m_planes[kUserPlanes][4] = {};
};

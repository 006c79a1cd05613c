#pragma once

#include "swf/FixedPoint.h"
#include "swf/IntPoint.h"

#include <cstdint>

// Edges are inclusive where the rectangle holds coordinates; users that count
// pixels treat xmax and ymax as exclusive. Empty is a state of its own, in which
// all four fields are kEmpty.
struct IntRect {
    static constexpr int32_t kEmpty = 0x7ffffff;

    int32_t xmin = kEmpty;
    int32_t xmax = kEmpty;
    int32_t ymin = kEmpty;
    int32_t ymax = kEmpty;

    bool operator==(const IntRect&) const = default;

    bool IsEmpty() const { return xmin == kEmpty; }
    void SetEmpty() { *this = IntRect(); }
    int32_t Width() const { return WrapSub(xmax, xmin); }
    int32_t Height() const { return WrapSub(ymax, ymin); }

    void Set(int32_t x1, int32_t y1, int32_t x2, int32_t y2); // any two corners
    void SetHuge();
    void Validate(); // empty when a maximum lies below its minimum

    void AddPoint(IntPoint p);
    void Union(const IntRect& r1, const IntRect& r2);     // into this
    void Intersect(const IntRect& r1, const IntRect& r2); // into this
    void UnionWith(const IntRect& other) { Union(*this, other); }
    void IntersectWith(const IntRect& other); // unchanged when either is empty
    void Offset(int32_t dx, int32_t dy);
    void Inflate(int32_t n);

    // Neither of the first two asks whether a rectangle is empty.
    bool ContainsPoint(IntPoint p) const;
    bool ContainsRect(const IntRect& r) const;
    bool Overlaps(const IntRect& r) const; // touching edges overlap

    // The parts of b that lie outside of a: up to 4 rectangles. Answers how many; b itself when
    // the two do not meet.
    static int Subtract(const IntRect& a, const IntRect& b, IntRect out[4]);

    // Moves each edge as the same edge moved from ref to changed, in proportion
    // to this rectangle's size: clips a destination as its source was clipped.
    void MapClip(const IntRect& ref, const IntRect& changed);
};

// Both empty, or no edge farther from the other's than the tolerance.
bool RectNearlyEqual(const IntRect& a, const IntRect& b, int32_t tolerance);

// Corners 0 to 3 (left bottom, right bottom, right top, left top, with ymax as
// bottom), edge middles 4 to 7 (bottom, right, top, left); anything else is the centre.
IntPoint RectGetAnchorPoint(const IntRect& r, int n);

struct FloatRect {
    float xmin = 0;
    float ymin = 0;
    float xmax = 0;
    float ymax = 0;

    IntRect ToIntRect() const; // each edge rounded to nearest
};

struct DoubleRect {
    double xmin = IntRect::kEmpty;
    double xmax = IntRect::kEmpty;
    double ymin = IntRect::kEmpty;
    double ymax = IntRect::kEmpty;

    bool operator==(const DoubleRect&) const = default;

    bool IsEmpty() const; // any edge has the value of an empty one
};

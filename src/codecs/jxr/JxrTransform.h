#pragma once

#include <cstdint>

// The inverse transforms of JPEG XR, in whole numbers: each step can be undone
// exactly. Samples of a block lie in rows of 4, step values apart; the same
// operations serve pixels and, one level up, the first values of blocks.

struct JxrBlockOf4 {
    int32_t* values; // null outside of the picture
    int step;

    int32_t& operator[](int i) const { return values[i * step]; }
};

void JxrInverse4x4(const JxrBlockOf4& block);
void JxrInverse2x2(int32_t& a, int32_t& b, int32_t& c, int32_t& d);
void JxrInverse2x4(int32_t* values, int step); // 2 columns, 4 rows

// Undoes the overlap of blocks at a point where four of them meet: upper left, upper
// right, lower left, lower right. Where a hard edge runs through the point, or the
// picture ends, blocks overlap with those on their own side only.
void JxrOverlap4x4(const JxrBlockOf4 (&blocks)[4], bool isHardHorizontal, bool isHardVertical);

// The same for the small blocks of chroma: the samples next to the point.
void JxrOverlap2x2(int32_t* const (&samples)[4], bool isHardHorizontal, bool isHardVertical);

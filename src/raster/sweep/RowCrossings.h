#pragma once

#include "raster/REdge.h"

#include <cstdint>
#include <span>

// An edge as it crosses the four sub-rows of a row of pixels.
struct RCrossing {
    uint64_t columns; // 16 bits for each sub-row, the first in the lowest
    uint64_t fills;   // as in RActiveEdge
    REdgeKind kind;
    int8_t direction;
    uint8_t first; // of the sub-rows that it crosses; on others its column is that of the nearest
    uint8_t end;
    bool endsGroup = true; // see FindGroups
    uint64_t farthest = 0; // FindGroups' own

    bool IsWhole() const { return end - first == 4; }
};

// The same 16 bits in all four lanes.
inline uint64_t SpreadColumn(uint64_t column)
{
    return (column & 0xffff) * 0x0001000100010001;
}

// All bits in the lanes of some sub-rows.
inline uint64_t LanesOf(int first, int end)
{
    const auto before = [](int subRow) { return subRow < 4 ? (uint64_t(1) << 16 * subRow) - 1 : ~uint64_t(0); };
    return before(end) & ~before(first);
}

// Joins edges where an outline has a corner within the row of pixels. One that goes on where
// another ends becomes a part of it. Two that begin or end together have nothing between them
// on the sub-rows that they don't cross, so they may as well cross those, too.
class RowCorners {
public:
    // For each crossing that isn't whole, from left to right. Answers whether it has become a part
    // of an earlier one.
    bool Join(RCrossing& crossing);

private:
    template <class Fits> RCrossing* Take(const RCrossing& crossing, Fits fits);

    static constexpr int kMostWaiting = 8; // those that belong together lie close together
    RCrossing* m_waiting[kMostWaiting];
    int m_count = 0;
};

// Most edges keep their order all through a row of pixels. So the row falls into groups: all
// sub-rows agree on their order, and on the fills that are open between them. A group of one edge
// is crossed once for all sub-rows.
void FindGroups(std::span<RCrossing> crossings);

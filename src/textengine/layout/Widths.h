#pragma once

#include "textengine/engine/Array.h"

#include <climits>

// How far a line can shrink and stretch.
//
// Each piece of space says how much it may give or take, and when: smaller priorities come
// first, each used up before the next begins. A level is such a point on the way, in 1/2048
// priorities, negative for shrinking. What stretching all of them doesn't fill the lowest
// group takes.

struct tle_spacing {
    int32_t shrinkPriority;
    int32_t minimum; // 1/2048 of a reference length
    int32_t natural; // 1/2048 of it
    int32_t maximum; // 1/2048 of it
    int32_t stretchPriority;
    int32_t group; // -1: none
};

constexpr int32_t kNoGroup = INT32_MAX;

struct tle_width_fit {
    int32_t level = 0;
    int32_t groupLevel = kNoGroup; // of the group that took the rest
    int32_t groupAdjustment = 0;   // a reference unit
    int32_t groupSum = 0;
    int32_t groupTotal = 0;
};

class tle_width_acc {
public:
    tle_width_acc(tle_allocator* allocator, tle_status* status)
        : m_allocator(allocator)
        , m_stretch(allocator, status)
        , m_shrink(allocator, status)
    {
    }
    void CopyFrom(const tle_width_acc& other);
    void Reset(); // only the natural width stays

    int32_t Natural() const { return m_natural; }
    void AddFixed(int32_t width) { m_natural = tle_saturated(int64_t(m_natural) + width); }
    // A negative length takes an earlier contribution back. Null adds nothing.
    void Add(const tle_spacing* spacing, int32_t length);

    // Makes the line so wide; answers how wide it gets. rounding: priorities with odd
    // numbers stay as they are.
    int32_t Solve(int32_t width, bool rounding, tle_width_fit& fit) const;
    bool Fits(int32_t width) const; // it can be made so narrow
    int32_t LowestGroup() const { return m_lowestGroup; }

    struct Adjustment {
        int32_t level;
        int32_t amount;

        bool IsLessThan(const Adjustment& other) const // or equal
        {
            return level != other.level ? level < other.level : amount <= other.amount;
        }
    };
    Adjustment AdjustmentFor(int32_t width) const; // how much a reader would notice

private:
    static int32_t tle_saturated(int64_t value);

    // Amounts by priority; a priority is one level long.
    struct Share {
        int32_t priority;
        int64_t amount;
    };
    using Shares = tle_array<Share>;

    static void AddShare(Shares& shares, int32_t priority, int32_t amount);
    static int64_t Spend(const Shares& shares, int64_t need, bool rounding, int32_t& level);
    static void CopyShares(const Shares& from, Shares& to);

    tle_allocator* m_allocator;
    int32_t m_natural = 0;
    Shares m_stretch; // by priority
    Shares m_shrink;
    int32_t m_lowestGroup = kNoGroup;
    int64_t m_groupTotal = 0;
};

// How wide one piece becomes.
int32_t tle_width_element(const tle_width_fit& fit, const tle_spacing* spacing, int32_t length, bool naturally);

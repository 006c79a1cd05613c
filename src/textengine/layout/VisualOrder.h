#pragma once

#include <algorithm>
#include <cstdint>

// Which piece stands beside which on a line while it grows, in text of both directions.
//
// Of two pieces of a line the first is the left one when the lowest level from one to the
// other is even. So it is enough to remember, for each level that is still the lowest from
// somewhere up to the line's end, which pieces stand outermost there.
class tle_visual_order {
public:
    struct Neighbours {
        int left = -1; // none
        int right = -1;
    };

    tle_visual_order() = default;
    tle_visual_order(const tle_visual_order&) = delete;
    tle_visual_order& operator=(const tle_visual_order& other)
    {
        m_count = other.m_count;
        std::copy_n(other.m_stretches, m_count, m_stretches);
        return *this;
    }

    void Clear() { m_count = 0; }
    // A piece behind all others in the text. Those it comes between were neighbours.
    Neighbours Append(int piece, uint8_t level);

private:
    static constexpr int kLevels = 64; // more than there are

    struct Stretch {
        int level;
        int left;
        int right;
    };

    Stretch m_stretches[kLevels]; // by rising level
    int m_count = 0;
};

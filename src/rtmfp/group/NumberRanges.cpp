#include "rtmfp/group/NumberRanges.h"

#include <algorithm>

void NumberRanges::Add(uint64_t first, uint64_t last)
{
    if (first > last)
        return;
    auto range = m_ranges.upper_bound(first);
    if (range != m_ranges.begin() && std::prev(range)->second + 1 >= first)
        --range;
    while (range != m_ranges.end() && range->first <= last + 1) {
        first = std::min(first, range->first);
        last = std::max(last, range->second);
        range = m_ranges.erase(range);
    }
    if (m_ranges.size() < kMost)
        m_ranges[first] = last;
}

void NumberRanges::Remove(uint64_t first, uint64_t last)
{
    if (first > last)
        return;
    auto range = m_ranges.upper_bound(first);
    if (range != m_ranges.begin() && std::prev(range)->second >= first)
        --range;
    while (range != m_ranges.end() && range->first <= last) {
        const auto [start, end] = *range;
        range = m_ranges.erase(range);
        if (start < first)
            m_ranges[start] = first - 1;
        if (end > last)
            m_ranges[last + 1] = end;
    }
}

bool NumberRanges::Contains(uint64_t number) const
{
    const auto range = m_ranges.upper_bound(number);
    return range != m_ranges.begin() && std::prev(range)->second >= number;
}

#include "gpu3d/UploadRangeSet.h"

void UploadRangeSet::Reset(uint32_t count)
{
    m_count = count;
    m_missing.clear();
    if (count)
        m_missing.push_back({ 0, count });
}

bool UploadRangeSet::Remove(uint32_t start, uint32_t count)
{
    const uint64_t end = uint64_t(start) + count;
    if (end > m_count)
        return false;
    std::vector<Range> rest;
    for (const Range& range : m_missing) {
        if (range.start < start)
            rest.push_back({ range.start, range.end < start ? range.end : start });
        if (range.end > end)
            rest.push_back({ range.start > end ? range.start : uint32_t(end), range.end });
    }
    m_missing = std::move(rest);
    return true;
}

#pragma once

#include <cstdint>
#include <vector>

// Which elements of a buffer nobody has written yet.
class UploadRangeSet {
public:
    void Reset(uint32_t count);

    // False, and nothing changes, when the elements don't all exist.
    bool Remove(uint32_t start, uint32_t count);
    bool IsEmpty() const { return m_missing.empty(); }

private:
    struct Range {
        uint32_t start, end;
    };

    uint32_t m_count = 0;
    std::vector<Range> m_missing; // sorted, apart from each other
};

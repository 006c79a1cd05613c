#pragma once

#include <cstdint>
#include <map>

// Sets of whole numbers, kept as ranges. Ends belong to them.
class NumberRanges {
public:
    static constexpr size_t kMost = 4096; // ranges; more are not taken

    void Add(uint64_t first, uint64_t last);
    void Remove(uint64_t first, uint64_t last);
    bool Contains(uint64_t number) const;
    const std::map<uint64_t, uint64_t>& Get() const { return m_ranges; } // first -> last

private:
    std::map<uint64_t, uint64_t> m_ranges;
};

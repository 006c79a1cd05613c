#pragma once

#include "memory/PlainArray.h"

#include <cstdint>

// Distinct formats, each known by its index. A text may have as many as it has links, so
// equal ones are found through a hash.
template <class Format> class FormatTable {
public:
    FormatTable() = default;
    FormatTable(const FormatTable&) = delete;
    FormatTable& operator=(const FormatTable&) = delete;
    ~FormatTable() { Clear(); }

    int Count() const { return m_formats.Count(); }
    Format* Get(int index) const { return index >= 0 && index < Count() ? m_formats[index] : nullptr; }

    uint32_t Add(const Format& format)
    {
        if (m_slots.Count() < 2 * (Count() + 1))
            Rehash();
        uint32_t slot = FirstSlot(format);
        for (; m_slots[int(slot)] >= 0; slot = Next(slot)) {
            if (m_formats[m_slots[int(slot)]]->Equals(format))
                return uint32_t(m_slots[int(slot)]);
        }
        m_formats.Add(new Format(format)); // first: memory may run out
        m_slots[int(slot)] = Count() - 1;
        return uint32_t(Count() - 1);
    }

    // After formats were changed in place.
    void Rehash()
    {
        const int size = std::max(8, 4 * Count());
        int slots = 8;
        while (slots < size)
            slots *= 2;
        m_slots.Clear();
        std::fill_n(m_slots.Insert(0, slots), slots, -1);
        for (int i = 0; i < Count(); i++) {
            uint32_t slot = FirstSlot(*m_formats[i]);
            while (m_slots[int(slot)] >= 0)
                slot = Next(slot);
            m_slots[int(slot)] = i;
        }
    }

    void Clear()
    {
        for (Format* format : m_formats)
            delete format;
        m_formats.Clear();
        m_slots.Clear();
    }

private:
    uint32_t FirstSlot(const Format& format) const { return format.Hash() & uint32_t(m_slots.Count() - 1); }
    uint32_t Next(uint32_t slot) const { return (slot + 1) & uint32_t(m_slots.Count() - 1); }

    PlainArray<Format*> m_formats;
    PlainArray<int32_t> m_slots; // a power of two of them; -1: free
};

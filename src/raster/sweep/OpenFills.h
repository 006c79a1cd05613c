#pragma once

#include "raster/RArena.h"

#include <bit>
#include <cstdint>

// Random, and the same until the program ends. A movie that could foresee signatures would choose fills that come to
// the same as others, and show itself beside its mask.
inline uint64_t g_signatureKey = 0;

// A number for a fill, so that a set of them can be told from others by the sum or the exclusive
// or of theirs.
inline uint64_t SignatureOf(uint64_t fill)
{
    const uint64_t mixed = (fill + g_signatureKey) * 0x9e3779b97f4a7c15;
    return (mixed ^ mixed >> 29) * 0xbf58476d1ce4e5b9;
}

// The fills that are open at the current place of a sub-row: a set of slots, ordered by depth.
// Opening and closing is one exclusive or; the one on top is found by looking for the highest bit.
class OpenFills {
public:
    // hides: the slots that hide what lies below. Slot 0 is one, and always open.
    bool Attach(uint32_t slotCount, const uint64_t* hides, RBuffer<uint64_t>& words)
    {
        const size_t wordCount = slotCount / 64 + 1;
        const size_t summaryCount = wordCount / 64 + 1;
        if (!words.Reserve(wordCount + summaryCount))
            return false;
        m_words = words.Data();
        m_summary = m_words + wordCount;
        m_summaryCount = int(summaryCount);
        m_hides = hides;
        for (size_t i = 0; i < wordCount + summaryCount; i++)
            m_words[i] = 0;
        Toggle(0);
        return true;
    }

    void Toggle(uint32_t slot)
    {
        m_words[slot >> 6] ^= uint64_t(1) << (slot & 63);
        m_summary[slot >> 12] |= uint64_t(1) << (slot >> 6 & 63);
    }

    bool IsOpen(uint32_t slot) const { return m_words[slot >> 6] >> (slot & 63) & 1; }

    // The highest open slot below the given one.
    uint32_t Below(uint32_t slot) { return Find<false>(slot); }
    // The highest open slot below the given one that hides what lies below it.
    uint32_t HidingBelow(uint32_t slot) { return Find<true>(slot); }
    uint32_t Top() { return Find<false>(uint32_t(m_summaryCount) << 12); }

private:
    template <bool kOnlyHiding> uint64_t Word(uint32_t i) const
    {
        return kOnlyHiding ? m_words[i] & m_hides[i] : m_words[i];
    }

    template <bool kOnlyHiding> uint32_t Find(uint32_t below)
    {
        uint32_t word = below >> 6;
        uint32_t group = below >> 12;
        uint64_t groups = 0;
        if (below & 4095) {
            if (below & 63) {
                const uint64_t bits = Word<kOnlyHiding>(word) & ((uint64_t(1) << (below & 63)) - 1);
                if (bits) [[likely]]
                    return word * 64 + 63 - uint32_t(std::countl_zero(bits));
            }
            groups = m_summary[group] & ((uint64_t(1) << (word & 63)) - 1);
        }
        for (;;) {
            while (groups) {
                const uint32_t top = 63 - uint32_t(std::countl_zero(groups));
                groups ^= uint64_t(1) << top;
                word = group * 64 + top;
                const uint64_t bits = Word<kOnlyHiding>(word);
                if (bits)
                    return word * 64 + 63 - uint32_t(std::countl_zero(bits));
                if (!m_words[word])
                    m_summary[group] ^= uint64_t(1) << top;
            }
            if (group == 0)
                return 0;
            groups = m_summary[--group];
        }
    }

    uint64_t* m_words = nullptr;
    // A bit for each word that may hold open slots; cleared when a search finds none.
    uint64_t* m_summary = nullptr;
    const uint64_t* m_hides = nullptr;
    int m_summaryCount = 0;
};

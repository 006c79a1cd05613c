/*
 * Builds a two-step lookup for prefix codes: 512 entries reached by the next 9 bits, then, in the
 * same vector, one more table for each 9-bit start that longer codes share. Widths must be known
 * before the tables can be placed, and tables placed before symbols can be filled in, so the order
 * of the three loops matters.
 */
#include "codecs/PrefixCode.h"

#include <algorithm>
#include <bit>

PrefixCode::PrefixCode(const uint32_t* codes, int count, int width)
    : m_entries(1 << kFirstBits)
{
    const auto lengthOf = [](uint32_t code) { return std::bit_width(code) - 1; };
    const auto fill
        = [&](size_t from, size_t entries, Entry entry) { std::fill_n(m_entries.begin() + from, entries, entry); };

    // The second tables, each as wide as its longest code needs.
    for (int i = 0; i < count; i++) {
        const int more = lengthOf(codes[i]) - kFirstBits;
        if (more <= 0)
            continue;
        Entry& first = m_entries[(codes[i] >> more) & ((1 << kFirstBits) - 1)];
        first.moreBits = std::max(first.moreBits, uint8_t(more));
    }
    for (int i = 0; i < 1 << kFirstBits; i++) {
        if (!m_entries[i].moreBits)
            continue;
        const size_t begin = m_entries.size();
        m_entries[i].symbol = int16_t(begin);
        m_entries.resize(begin + (size_t(1) << m_entries[i].moreBits));
    }

    for (int i = 0; i < count; i++) {
        const int length = lengthOf(codes[i]);
        const uint32_t bits = codes[i] - (1u << length);
        const Entry entry { int16_t(width == count ? i : i / width * 16 + i % width), uint8_t(length), 0 };
        if (length <= kFirstBits) {
            const int free = kFirstBits - length;
            // Every index that starts with the code gets its entry: a 7-bit code leaves 2 bits
            // free and fills 4 entries.
            fill(size_t(bits) << free, size_t(1) << free, entry);
            continue;
        }
        const int more = length - kFirstBits;
        const Entry first = m_entries[bits >> more];
        // An 11-bit code in a table made for 12 bits fills 2 of its 8 entries.
        const int free = first.moreBits - more;
        fill(size_t(first.symbol) + (size_t(bits & ((1u << more) - 1)) << free), size_t(1) << free, entry);
    }
}

#pragma once

#include "codecs/BitReader.h"

#include <vector>

// A prefix (Huffman) code, made ready for decoding from the list of its codes.
//
// In such a list every code has a 1 in front of its first bit, which tells how long
// it is: 0b1010 is the code 010. Codes have up to 20 bits.
class PrefixCode {
public:
    PrefixCode(const uint32_t* codes, int count)
        : PrefixCode(codes, count, count)
    {
    }
    // For codes in rows of width: the symbol is 16 * row + column instead of the index.
    PrefixCode(const uint32_t* codes, int count, int width);

    // The symbol that comes next, and past it; -1, without moving, where no code fits.
    int Read(BitReader& reader) const
    {
        const uint32_t bits = reader.Peek32();
        Entry entry = m_entries[bits >> (32 - kFirstBits)];
        if (entry.moreBits)
            entry = m_entries[size_t(entry.symbol) + ((bits << kFirstBits) >> (32 - entry.moreBits))];
        reader.Skip(entry.length);
        return entry.symbol;
    }

private:
    static constexpr int kFirstBits = 9; // looked up at once; longer codes take a second table

    struct Entry {
        int16_t symbol = -1; // or where the second table begins
        uint8_t length = 0;  // of the whole code
        uint8_t moreBits = 0;
    };

    std::vector<Entry> m_entries;
};

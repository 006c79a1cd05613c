/*
 * Holds the constant code tables of H.263 and builds the larger lookup tables that codecs share.
 * Quantiser and dequantiser results are worked out once for each quantiser and value, so that
 * coding a coefficient is one array read. Each shared table has its own count of users: an acquire
 * has to come before the row or code getters give anything but null, and their pointers hold only
 * until the last release. The run and level index turns the run-level list around, from a symbol
 * to its place in the list.
 */
#include "codecs/h263/H263Tables.h"
#include "memory/FixedSizeHeap.h"

#include <algorithm>
#include <cstdlib>

// clang-format off
const uint32_t kH263IntraTypeCodes[kH263IntraStuffing + 1] = {
    0b11, 0b1001, 0b1010, 0b1011, 0b10001, 0b1000001, 0b1000010, 0b1000011,
    0b1000000001,
};

// Each code has an extra 1 bit in front, which isn't sent but keeps the leading zeros: 0b10011
// stands for the four bits 0011. The length is therefore the position of the highest set bit. The
// other code tables here do the same. The index is four times the macroblock type plus the two
// chroma pattern bits, with stuffing as the last entry.
const uint32_t kH263InterTypeCodes[kH263InterStuffing + 1] = {
    0b11, 0b10011, 0b10010, 0b1000101, 0b1011, 0b10000111, 0b10000110, 0b1000000101,
    0b1010, 0b10000101, 0b10000100, 0b100000101, 0b100011, 0b100000100, 0b100000011, 0b10000011,
    0b1000100, 0b1000000100, 0b1000000011, 0b1000000010, 0b1000000001,
};

// Indexed by the pattern as intra macroblocks mean it: 15, with all four luma blocks coded, has
// the short code 11. For inter macroblocks H.263 gives the same codes to the inverted patterns.
const uint32_t kH263LumaPatternCodes[16] = {
    0b10011, 0b100101, 0b100100, 0b11001, 0b100011, 0b10111, 0b1000010, 0b11011,
    0b100010, 0b1000011, 0b10101, 0b11010, 0b10100, 0b11000, 0b10110, 0b111,
};

// The index is the vector difference in half pixels plus 32, from -32 to 31. No difference is
// entry 32 with the single bit 1; half a pixel more is entry 33 with 010.
const uint32_t kH263VectorCodes[64] = {
    0b10000000000101, 0b10000000000111, 0b1000000000101, 0b1000000000111, 0b1000000001001, 0b1000000001011, 0b1000000001101, 0b1000000001111,
    0b100000001001, 0b100000001011, 0b100000001101, 0b100000001111, 0b100000010001, 0b100000010011, 0b100000010101, 0b100000010111,
    0b100000011001, 0b100000011011, 0b100000011101, 0b100000011111, 0b100000100001, 0b100000100011, 0b10000010011, 0b10000010101,
    0b10000010111, 0b100000111, 0b100001001, 0b100001011, 0b10000111, 0b100011, 0b10011, 0b1011,
    0b11, 0b1010, 0b10010, 0b100010, 0b10000110, 0b100001010, 0b100001000, 0b100000110,
    0b10000010110, 0b10000010100, 0b10000010010, 0b100000100010, 0b100000100000, 0b100000011110, 0b100000011100, 0b100000011010,
    0b100000011000, 0b100000010110, 0b100000010100, 0b100000010010, 0b100000010000, 0b100000001110, 0b100000001100, 0b100000001010,
    0b100000001000, 0b1000000001110, 0b1000000001100, 0b1000000001010, 0b1000000001000, 0b1000000000110, 0b1000000000100, 0b10000000000110,
};

// Runs parallel to kH263RunLevels, so both must keep the same order; the extra entry at the end is
// the escape code. The sign isn't part of a code: in H.263 it follows as one more bit.
const uint32_t kH263RunLevelCodes[kH263Escape + 1] = {
    0b110, 0b11111, 0b1010101, 0b10010111, 0b100011111, 0b1000100101, 0b1000100100, 0b10000100001,
    0b10000100000, 0b100000000111, 0b100000000110, 0b100000100000, 0b1110, 0b1010100, 0b100011110, 0b10000001111,
    0b100000100001, 0b1000001010000, 0b11110, 0b100011101, 0b10000001110, 0b1000001010001, 0b101101, 0b1000100011,
    0b10000001101, 0b101100, 0b1000100010, 0b1000001010010, 0b101011, 0b10000001100, 0b1000001010011, 0b1010011,
    0b10000001011, 0b1000001010100, 0b1010010, 0b10000001010, 0b1010001, 0b10000001001, 0b1010000, 0b10000001000,
    0b10010110, 0b1000001010101, 0b10010101, 0b10010100, 0b100011100, 0b100011011, 0b1000100001, 0b1000100000,
    0b1000011111, 0b1000011110, 0b1000011101, 0b1000011100, 0b1000011011, 0b1000011010, 0b100000100010, 0b100000100011,
    0b1000001010110, 0b1000001010111, 0b10111, 0b1000011001, 0b100000000101, 0b1001111, 0b100000000100, 0b1001110,
    0b1001101, 0b1001100, 0b10010011, 0b10010010, 0b10010001, 0b10010000, 0b100011010, 0b100011001,
    0b100011000, 0b100010111, 0b100010110, 0b100010101, 0b100010100, 0b100010011, 0b1000011000, 0b1000010111,
    0b1000010110, 0b1000010101, 0b1000010100, 0b1000010011, 0b1000010010, 0b1000010001, 0b10000000111, 0b10000000110,
    0b10000000101, 0b10000000100, 0b100000100100, 0b100000100101, 0b100000100110, 0b100000100111, 0b1000001011000, 0b1000001011001,
    0b1000001011010, 0b1000001011011, 0b1000001011100, 0b1000001011101, 0b1000001011110, 0b1000001011111, 0b10000011,
};

// Last flag, run and level. Levels are magnitudes, and the entries with the last flag clear come
// first.
const H263RunLevel kH263RunLevels[kH263Escape] = {
    { 0, 0, 1 }, { 0, 0, 2 }, { 0, 0, 3 }, { 0, 0, 4 }, { 0, 0, 5 }, { 0, 0, 6 }, { 0, 0, 7 }, { 0, 0, 8 },
    { 0, 0, 9 }, { 0, 0, 10 }, { 0, 0, 11 }, { 0, 0, 12 }, { 0, 1, 1 }, { 0, 1, 2 }, { 0, 1, 3 }, { 0, 1, 4 },
    { 0, 1, 5 }, { 0, 1, 6 }, { 0, 2, 1 }, { 0, 2, 2 }, { 0, 2, 3 }, { 0, 2, 4 }, { 0, 3, 1 }, { 0, 3, 2 },
    { 0, 3, 3 }, { 0, 4, 1 }, { 0, 4, 2 }, { 0, 4, 3 }, { 0, 5, 1 }, { 0, 5, 2 }, { 0, 5, 3 }, { 0, 6, 1 },
    { 0, 6, 2 }, { 0, 6, 3 }, { 0, 7, 1 }, { 0, 7, 2 }, { 0, 8, 1 }, { 0, 8, 2 }, { 0, 9, 1 }, { 0, 9, 2 },
    { 0, 10, 1 }, { 0, 10, 2 }, { 0, 11, 1 }, { 0, 12, 1 }, { 0, 13, 1 }, { 0, 14, 1 }, { 0, 15, 1 }, { 0, 16, 1 },
    { 0, 17, 1 }, { 0, 18, 1 }, { 0, 19, 1 }, { 0, 20, 1 }, { 0, 21, 1 }, { 0, 22, 1 }, { 0, 23, 1 }, { 0, 24, 1 },
    { 0, 25, 1 }, { 0, 26, 1 }, { 1, 0, 1 }, { 1, 0, 2 }, { 1, 0, 3 }, { 1, 1, 1 }, { 1, 1, 2 }, { 1, 2, 1 },
    { 1, 3, 1 }, { 1, 4, 1 }, { 1, 5, 1 }, { 1, 6, 1 }, { 1, 7, 1 }, { 1, 8, 1 }, { 1, 9, 1 }, { 1, 10, 1 },
    { 1, 11, 1 }, { 1, 12, 1 }, { 1, 13, 1 }, { 1, 14, 1 }, { 1, 15, 1 }, { 1, 16, 1 }, { 1, 17, 1 }, { 1, 18, 1 },
    { 1, 19, 1 }, { 1, 20, 1 }, { 1, 21, 1 }, { 1, 22, 1 }, { 1, 23, 1 }, { 1, 24, 1 }, { 1, 25, 1 }, { 1, 26, 1 },
    { 1, 27, 1 }, { 1, 28, 1 }, { 1, 29, 1 }, { 1, 30, 1 }, { 1, 31, 1 }, { 1, 32, 1 }, { 1, 33, 1 }, { 1, 34, 1 },
    { 1, 35, 1 }, { 1, 36, 1 }, { 1, 37, 1 }, { 1, 38, 1 }, { 1, 39, 1 }, { 1, 40, 1 },
};

// From scan position to place in the block, row by row: position 2 is 8, the first coefficient of
// the second row.
const uint8_t kH263Zigzag[64] = {
    0, 1, 8, 16, 9, 2, 3, 10, 17, 24, 32, 25, 18, 11, 4, 5,
    12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6, 7, 14, 21, 28,
    35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
    58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63,
};
// clang-format on

H263RunLevelIndex::H263RunLevelIndex()
{
    std::fill(std::begin(m_notLast), std::end(m_notLast), kH263Escape);
    std::fill(std::begin(m_last), std::end(m_last), kH263Escape);
    for (int i = 0; i < kH263Escape; i++) {
        // Levels reach 12 in entries that aren't last and 3 in those that are, so these strides
        // give each pair a slot of its own: run 1, level 1 is slot 13 or 4. A larger level would
        // run into the next run's slots, as run 0, level 13 also makes 13. Slots without an entry
        // keep the escape value.
        const H263RunLevel& entry = kH263RunLevels[i];
        (entry.last ? m_last : m_notLast)[(entry.last ? 3 : 12) * entry.run + entry.level] = uint8_t(i);
    }
}

// Tables that the first user builds and the last one frees.
namespace {

template <class Table> class SharedTable {
public:
    void Acquire()
    {
        if (!m_table)
            m_table = new Table; // before it counts: there may be no memory
        m_users++;
    }
    int Release()
    {
        // A release without a user changes nothing and returns 0, so the count can't go negative.
        if (m_users > 0 && --m_users == 0) {
            delete m_table;
            m_table = nullptr;
        }
        return m_users;
    }
    const Table* Get() const { return m_table; }

private:
    Table* m_table = nullptr;
    int m_users = 0;
};

// About 250 KB, one row for each quantiser from 1 to 31, which is why codecs share it.
struct QuantTable : FixedObject {
    QuantTable();
    int16_t levels[31][4096];
};

struct DequantTable : FixedObject {
    DequantTable();
    int16_t values[31][2048];
};

} // namespace

QuantTable::QuantTable()
{
    for (int q = 1; q <= 31; q++) {
        for (int value = -2048; value < 2048; value++) {
            // Taking off q / 2 before the division widens the range that becomes 0: with q = 5, a
            // value of 11 gives 0, 12 gives 1 and 37 gives (37 - 2) / 10 = 3. A negative numerator
            // also truncates to 0.
            const int level = (std::abs(value) - q / 2) / (2 * q);
            levels[q - 1][value + 2048] = int16_t(std::clamp(value < 0 ? -level : level, -1024, 1023));
        }
    }
}

DequantTable::DequantTable()
{
    for (int q = 1; q <= 31; q++) {
        for (int level = -1024; level < 1024; level++) {
            // The H.263 rule, which makes every size but 0 odd: level 3 gives 5 * 7 = 35 with q =
            // 5, and 4 * 7 - 1 = 27 with q = 4. Large products are cut to 12 bits with sign below,
            // as 31 * 67 = 2077 becomes 2047.
            const int size = level ? q * (2 * std::abs(level) + 1) - (q % 2 ? 0 : 1) : 0;
            values[q - 1][level + 1024] = int16_t(std::clamp(level < 0 ? -size : size, -2048, 2047));
        }
    }
}

static SharedTable<QuantTable> quantTable;
static SharedTable<DequantTable> dequantTable;
static SharedTable<H263Codes> codes;

void h263_quant_table_acquire()
{
    quantTable.Acquire();
}

void h263_quant_table_release()
{
    quantTable.Release();
}

void h263_dequant_table_acquire()
{
    dequantTable.Acquire();
}

void h263_dequant_table_release()
{
    dequantTable.Release();
}

void h263_vlc_tables_acquire()
{
    codes.Acquire();
}

// Returns how many users are left, 0 once the table is gone.
int h263_vlc_tables_release()
{
    return codes.Release();
}

// Points at the middle of the row, so that a coefficient from -2048 to 2047 is the index as it
// stands. The quantiser must be from 1 to 31, as it isn't checked.
const int16_t* H263QuantRow(int quantiser)
{
    const QuantTable* table = quantTable.Get();
    return table ? table->levels[quantiser - 1] + 2048 : nullptr;
}

// Centred in the same way, for levels from -1024 to 1023, which is just the range that the
// quantiser rows produce.
const int16_t* H263DequantRow(int quantiser)
{
    const DequantTable* table = dequantTable.Get();
    return table ? table->values[quantiser - 1] + 1024 : nullptr;
}

const H263Codes* H263GetCodes()
{
    return codes.Get();
}

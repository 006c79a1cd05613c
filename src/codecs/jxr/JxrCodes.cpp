/*
 * Holds the prefix codes, scan orders and adaptation rules of JPEG XR's coefficient decoding. Each
 * accessor builds its tables on the first call and shares them from then on, while the adapting
 * state lives in the objects of the decoder. Read only keeps accounts and Adapt switches tables,
 * whereas Take reorders its scan at once. Scans and model bits need a Reset before use, as their
 * constructors leave the arrays unset.
 */
#include "codecs/jxr/JxrCodes.h"
#include "codecs/jxr/JxrPixelFormats.h"

#include <algorithm>

// clang-format off
static constexpr uint32_t kCodes4[4] = { 0b11, 0b101, 0b1000, 0b1001 };
// The highest set bit only marks the start, which keeps leading zeros: 0b1001 is the three bits
// 001. Rows are tables, columns symbols.
static constexpr uint32_t kCodes5[2][5] = {
    { 0b11, 0b101, 0b1001, 0b10000, 0b10001 },
    { 0b11, 0b1000, 0b1001, 0b1010, 0b1011 },
};
static constexpr uint32_t kCodes6[4][6] = {
    { 0b11, 0b100000, 0b1001, 0b100001, 0b101, 0b10001 },
    { 0b101, 0b10000, 0b110, 0b10001, 0b111, 0b1001 },
    { 0b10000, 0b10001, 0b101, 0b110, 0b111, 0b1001 },
    { 0b100000, 0b100001, 0b101, 0b11, 0b10001, 0b1001 },
};
static constexpr uint32_t kCodes7[2][7] = {
    { 0b101, 0b110, 0b111, 0b1001, 0b10001, 0b100000, 0b100001 },
    { 0b11, 0b101, 0b1001, 0b10001, 0b100001, 0b1000000, 0b1000001 },
};
static constexpr uint32_t kCodes8[8]
    = { 0b110, 0b1001, 0b100001, 0b10001, 0b111, 0b1010, 0b100000, 0b1011 };
static constexpr uint32_t kCodes9[2][9] = {
    { 0b1010, 0b100000, 0b10010, 0b100001, 0b100010, 0b11, 0b1011, 0b100011, 0b10011 },
    { 0b11, 0b1001, 0b1010, 0b10001, 0b1000001, 0b1011, 0b100001, 0b10000000, 0b10000001 },
};
static constexpr uint32_t kCodes12[5][12] = {
    { 0b100001, 0b1000001, 0b10000000, 0b10000001, 0b100100, 0b1010,
      0b100101, 0b11, 0b100110, 0b10001, 0b100111, 0b1011 },
    { 0b10010, 0b100010, 0b1000000, 0b1000001, 0b10011, 0b1010,
      0b100011, 0b111, 0b1011, 0b1100, 0b100001, 0b1101 },
    { 0b111, 0b1001, 0b10000000, 0b10000001, 0b100001, 0b1010,
      0b10000010, 0b1011, 0b1100, 0b1101, 0b10000011, 0b10001 },
    { 0b1001, 0b111, 0b10000000, 0b100001, 0b100010, 0b1010,
      0b10000001, 0b1011, 0b100011, 0b1100, 0b1000001, 0b1101 },
    { 0b1010, 0b11, 0b10000001, 0b10001, 0b10000010, 0b1011,
      0b100000000, 0b10010, 0b10000011, 0b10011, 0b100000001, 0b100001 },
};

const uint8_t kJxrScanHorizontal[16] = { 0, 4, 1, 5, 8, 2, 9, 6, 12, 3, 10, 13, 7, 14, 11, 15 };
const uint8_t kJxrScanVertical[16] = { 0, 1, 2, 5, 4, 3, 6, 9, 8, 7, 12, 15, 13, 10, 11, 14 };
// clang-format on

const JxrCodeList kJxrCodeLists[17] = {
    { kCodes4, 4 },
    { kCodes5[0], 5 },
    { kCodes5[1], 5 },
    { kCodes6[0], 6 },
    { kCodes6[1], 6 },
    { kCodes6[2], 6 },
    { kCodes6[3], 6 },
    { kCodes7[0], 7 },
    { kCodes7[1], 7 },
    { kCodes8, 8 },
    { kCodes9[0], 9 },
    { kCodes9[1], 9 },
    { kCodes12[0], 12 },
    { kCodes12[1], 12 },
    { kCodes12[2], 12 },
    { kCodes12[3], 12 },
    { kCodes12[4], 12 },
};

namespace {

// The tables point into the object's own prefixCodes and lengths, so it must stay where it was
// built; the accessors keep theirs static.
template <int kTables, int kSymbols> struct TableSet {
    explicit TableSet(const uint32_t (&codes)[kTables][kSymbols])
    {
        for (int i = 0; i < kTables; i++) {
            // The marker's position is the length: 0b1001 has 28 leading zeros, and 31 - 28 is 3.
            for (int j = 0; j < kSymbols; j++)
                lengths[i][j] = uint8_t(31 - __builtin_clz(codes[i][j]));
            prefixCodes.emplace_back(codes[i], kSymbols);
        }
        // This waits until the vector is full, since emplace_back may move earlier elements and
        // leave pointers to them dangling.
        for (int i = 0; i < kTables; i++)
            tables[i] = { &prefixCodes[size_t(i)], lengths[i] };
    }

    std::vector<PrefixCode> prefixCodes;
    uint8_t lengths[kTables][kSymbols];
    JxrAdaptiveCode::Table tables[kTables];
};

} // namespace

const JxrAdaptiveCode::Table* JxrTables5()
{
    static const TableSet set(kCodes5);
    return set.tables;
}

const JxrAdaptiveCode::Table* JxrTables6()
{
    static const TableSet set(kCodes6);
    return set.tables;
}

const JxrAdaptiveCode::Table* JxrTables7()
{
    static const TableSet set(kCodes7);
    return set.tables;
}

const JxrAdaptiveCode::Table* JxrTables9()
{
    static const TableSet set(kCodes9);
    return set.tables;
}

const JxrAdaptiveCode::Table* JxrTables12()
{
    static const TableSet set(kCodes12);
    return set.tables;
}

const PrefixCode& JxrChromaBlocksCode()
{
    static const PrefixCode code(kCodes4, 4);
    return code;
}

const PrefixCode& JxrDcPresenceCode()
{
    static const PrefixCode code(kCodes8, 8);
    return code;
}

void JxrAdaptiveCode::Reset()
{
    // With more than two tables it starts at the second, so the first Adapt can go either way.
    m_current = m_count > 2 ? 1 : 0;
    m_previous = m_next = 0;
}

void JxrAdaptiveCode::Adapt()
{
    static constexpr int kThreshold = 8, kLimit = 64;
    if (m_current > 0 && m_previous < -kThreshold)
        m_current--;
    else if (m_current + 1 < m_count && m_next > kThreshold)
        m_current++;
    else {
        // The limit keeps a long good run from blocking a later switch: from 64, m_previous has to
        // fall by 73 to get below -8.
        m_previous = std::clamp(m_previous, -kLimit, kLimit);
        m_next = std::clamp(m_next, -kLimit, kLimit);
        return;
    }
    m_previous = m_next = 0;
}

// Symbol 0 takes 2 bits in the first table of kCodes7 and 1 in the second, so reading it adds 1 to
// m_next. After nine of them alone the balance is above 8 and Adapt moves on.
int JxrAdaptiveCode::Read(BitReader& reader)
{
    const int symbol = m_tables[m_current].code->Read(reader);
    const int length = m_tables[m_current].lengths[symbol];
    if (m_current > 0)
        m_previous += m_tables[m_current - 1].lengths[symbol] - length;
    if (m_current + 1 < m_count)
        m_next += length - m_tables[m_current + 1].lengths[symbol];
    return symbol;
}

void JxrAdaptiveScan::Reset()
{
    std::copy_n(m_initial, 16, m_order);
    ResetTotals();
}

void JxrAdaptiveScan::ResetTotals()
{
    m_totals[0] = 0xFFFF; // nothing comes before the DC coefficient
    for (int i = 1; i < 16; i++)
        m_totals[i] = uint16_t(34 - 2 * i);
}

// position must be 1 to 15, as the total before it is read. With fresh totals, position 2 holds 30
// against 32, so its third take in a row makes 33 and moves the coefficient forward.
int JxrAdaptiveScan::Take(int position)
{
    const int coefficient = m_order[position];
    if (++m_totals[position] > m_totals[position - 1]) {
        std::swap(m_totals[position], m_totals[position - 1]);
        std::swap(m_order[position], m_order[position - 1]);
    }
    return coefficient;
}

void JxrModelBits::Reset()
{
    static constexpr int kInitial[3] = { 8, 4, 0 };
    bits[0] = bits[1] = kInitial[m_band];
    m_state[0] = m_state[1] = 0;
}

void JxrModelBits::Update(int colourFormat, int channels, int luma, int chroma)
{
    // They bring the counts of all bands to the same scale.
    static constexpr int kLuma[3] = { 240, 12, 1 };
    static constexpr int kChroma420[3] = { 120, 37, 2 };
    static constexpr int kChroma422[3] = { 120, 18, 1 };
    // The column is the number of chroma channels. The kHp row is in sixteenths, hence the shift
    // by 4 below: with two channels a count weighs 8 / 16.
    static constexpr int kChroma[3][16] = {
        { 0, 240, 120, 80, 60, 48, 40, 34, 30, 27, 24, 22, 20, 18, 17, 16 },
        { 0, 12, 6, 4, 3, 2, 2, 2, 2, 1, 1, 1, 1, 1, 1, 1 },
        { 0, 16, 8, 5, 4, 3, 3, 2, 2, 2, 2, 1, 1, 1, 1, 1 },
    };
    int counts[2] = { luma * kLuma[m_band], chroma };
    if (colourFormat == kJxrYuv420)
        counts[1] *= kChroma420[m_band];
    else if (colourFormat == kJxrYuv422)
        counts[1] *= kChroma422[m_band];
    else
        counts[1] = counts[1] * kChroma[m_band][channels - 1] >> (m_band == kHp ? 4 : 0);

    for (int i = 0; i < (colourFormat == kJxrGrey ? 1 : 2); i++) {
        // Scaled counts from 42 to 101 change nothing. 102 gives a change of 8 and adds 4 to the
        // state, so from 0 the third such macroblock reaches 12 and raises the bits by one.
        const int change = (counts[i] - 70) >> 2;
        if (change <= -8) {
            m_state[i] += std::max(change + 4, -16);
            if (m_state[i] < -8) {
                m_state[i] = bits[i] == 0 ? -8 : 0;
                bits[i] = std::max(bits[i] - 1, 0);
            }
        } else if (change >= 8) {
            m_state[i] += std::min(change - 4, 15);
            if (m_state[i] > 8) {
                m_state[i] = bits[i] >= 15 ? 8 : 0;
                bits[i] = std::min(bits[i] + 1, 15);
            }
        }
    }
}

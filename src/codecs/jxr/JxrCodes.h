#pragma once

#include "codecs/PrefixCode.h"

#include <cstdint>

// The adaptive parts of JPEG XR's entropy coding.

// A code with several tables of the same symbols. Two balances keep account of how
// many bits the neighbouring tables would have saved.
class JxrAdaptiveCode {
public:
    struct Table {
        const PrefixCode* code;
        const uint8_t* lengths; // by symbol
    };

    JxrAdaptiveCode(const Table* tables, int count)
        : m_tables(tables)
        , m_count(count)
    {
    }

    void Reset();
    void Adapt(); // between macroblocks
    int Read(BitReader& reader);

private:
    const Table* const m_tables;
    const int m_count;
    int m_current = 0;
    int m_previous = 0; // what the table before would have saved, negative
    int m_next = 0;     // what the table behind would have saved
};

// Sets of tables, by their number of symbols.
const JxrAdaptiveCode::Table* JxrTables5();  // 2: how many blocks, which of them
const JxrAdaptiveCode::Table* JxrTables6();  // 4: what follows a coefficient
const JxrAdaptiveCode::Table* JxrTables7();  // 2: sizes of levels
const JxrAdaptiveCode::Table* JxrTables9();  // 2: which blocks, with chroma
const JxrAdaptiveCode::Table* JxrTables12(); // 5: the first coefficient
const PrefixCode& JxrChromaBlocksCode();     // 4 symbols: so many blocks, less one
const PrefixCode& JxrDcPresenceCode();       // 8: a bit each for Y, U and V

struct JxrCodeList {
    const uint32_t* codes; // as PrefixCode has them
    int count;
};
extern const JxrCodeList kJxrCodeLists[17]; // of all tables

// The order of coefficients, in which those come first that were seen most often.
class JxrAdaptiveScan {
public:
    explicit JxrAdaptiveScan(const uint8_t (&initial)[16])
        : m_initial(initial)
    {
    }

    void Reset();
    void ResetTotals();
    int Take(int position); // the coefficient there, which is counted

private:
    const uint8_t (&m_initial)[16];
    uint8_t m_order[16];
    uint16_t m_totals[16];
};

extern const uint8_t kJxrScanHorizontal[16]; // coefficients count 4 * vertical + horizontal frequency
extern const uint8_t kJxrScanVertical[16];

// How many low bits of coefficients lie outside the codes, for luma and for chroma.
class JxrModelBits {
public:
    enum Band { kDc, kLp, kHp };
    explicit JxrModelBits(Band band)
        : m_band(band)
    {
    }

    void Reset();
    // With the number of coefficients that a macroblock had, by luma and chroma.
    void Update(int colourFormat, int channels, int luma, int chroma);

    int bits[2];

private:
    const Band m_band;
    int m_state[2];
};

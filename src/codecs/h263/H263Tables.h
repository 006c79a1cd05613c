#pragma once

#include "codecs/PrefixCode.h"
#include "memory/FixedSizeHeap.h"

#include <cstdint>

// Codes, scan order and quantisers, shared by decoder and encoder.
//
// Code lists are as PrefixCode wants them, by symbol.

// Macroblock types, as a P picture numbers them.
enum H263MacroblockType : int16_t { kH263Inter, kH263InterQ, kH263Inter4V, kH263Intra, kH263IntraQ };

// 4 * type + coded chroma blocks; an I picture has the two intra types only.
constexpr int kH263IntraStuffing = 8;
constexpr int kH263InterStuffing = 20;
extern const uint32_t kH263IntraTypeCodes[kH263IntraStuffing + 1];
extern const uint32_t kH263InterTypeCodes[kH263InterStuffing + 1];

extern const uint32_t kH263LumaPatternCodes[16]; // the coded luma blocks of an intra macroblock
extern const uint32_t kH263VectorCodes[64];      // differences from -32 on

struct H263RunLevel {
    uint8_t last;
    uint8_t run;
    uint8_t level; // its sign follows the code
};
constexpr int kH263Escape = 102;
extern const uint32_t kH263RunLevelCodes[kH263Escape + 1];
extern const H263RunLevel kH263RunLevels[kH263Escape];

// Finds the code of a run and a level.
class H263RunLevelIndex {
public:
    H263RunLevelIndex();

    // The symbol, or kH263Escape.
    int Find(bool last, int run, int level) const // level > 0
    {
        const int levels = last ? 3 : 12;
        const int runs = last ? 40 : 26;
        if (level > levels || run > runs)
            return kH263Escape;
        return (last ? m_last : m_notLast)[levels * run + level];
    }

private:
    uint8_t m_notLast[12 * 26 + 12 + 1];
    uint8_t m_last[3 * 40 + 3 + 1];
};

extern const uint8_t kH263Zigzag[64];

// The shared tables live from the first acquire to the last release. Nothing here
// takes a lock: one thread at a time.
void h263_quant_table_acquire(); // for encoders
void h263_quant_table_release();
void h263_dequant_table_acquire(); // for both sides
void h263_dequant_table_release();
void h263_vlc_tables_acquire(); // each decoder does it by itself
int h263_vlc_tables_release();  // users left

// The row of a quantiser (1 to 31): levels by coefficient (-2048 to 2047) and
// coefficients by level (-1024 to 1023). Null without the table.
const int16_t* H263QuantRow(int quantiser);
const int16_t* H263DequantRow(int quantiser);

struct H263Codes : FixedObject {
    PrefixCode intraType { kH263IntraTypeCodes, kH263IntraStuffing + 1 };
    PrefixCode interType { kH263InterTypeCodes, kH263InterStuffing + 1 };
    PrefixCode lumaPattern { kH263LumaPatternCodes, 16 };
    PrefixCode vector { kH263VectorCodes, 64 };
    PrefixCode runLevel { kH263RunLevelCodes, kH263Escape + 1 };
};
const H263Codes* H263GetCodes();

#pragma once

#include <cstdint>

// Tables that generated pixel code reads.

// Entry m has the elements set whose bits are set in m.
struct LaneMasks {
    LaneMasks();

    alignas(16) uint32_t lanes[16][4];
    uint32_t pairs[16][4];     // 64 bits each from bits 0 and 1
    uint32_t highPairs[16][4]; // from bits 2 and 3
    uint32_t whole[4][16][4];  // all from bit 0, 1, 2 or 3
    uint32_t channels[16][4];  // a byte for each bit, blue before red, in all four pixels
    uint8_t bytes[16][8];      // twice
    uint16_t words[16][4];
    uint32_t dwords[16][2];     // from bits 0 and 1
    uint32_t highDwords[16][2]; // from bits 2 and 3
    uint64_t qwords[4][16];     // all from bit 0, 1, 2 or 3
};

const LaneMasks& GetLaneMasks();

// Between colours as they are stored for the eye and their light, by numbers with 12 bits behind the point.
struct SrgbTables {
    SrgbTables();

    uint16_t toLinear12[65536];
    uint16_t fromLinear16[65536];
};

const SrgbTables& GetSrgbTables();

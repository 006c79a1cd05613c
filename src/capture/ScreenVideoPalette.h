#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstddef>
#include <cstdint>

// The colours of reduced blocks. A pixel is one byte, an index into 128 colours,
// or two bytes: 0x8000 and 5 bits each of red, green and blue.
class ScreenVideoPalette : public FixedObject {
public:
    static constexpr size_t kBytes = 384; // 128 times red, green, blue

    ScreenVideoPalette();

    void Load(const uint8_t* colours);

    // Both give the bytes written. Pixels are blue, green, red.
    size_t DecodePaletteCodes(const uint8_t* codes, size_t length, uint8_t* pixels, size_t room) const;
    // Codes need two thirds of length.
    size_t EncodePaletteCodes(const uint8_t* pixels, size_t length, uint8_t* codes) const;

private:
    void InitColourTable();
    void InitCodeMap();
    void MapPaletteCodes();

    uint32_t m_colours[128];
    uint32_t m_expanded[32768]; // by 15-bit colour
    uint16_t m_codes[32768];
};

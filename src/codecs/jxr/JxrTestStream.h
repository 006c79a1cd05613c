#pragma once

#include "codecs/TestBits.h"
#include "codecs/jxr/JxrHeaders.h"

#include <cstdlib>

// Writes JPEG XR codestreams element by element.
struct JxrTestHeader {
    int width = 16;
    int height = 16;
    int colour = kJxrGrey; // of the output
    int depth = kJxrBits8;
    int overlap = 0;
    bool hasAlpha = false;
    bool isByFrequency = false;
    bool hasIndexTable = false;
    std::vector<int> columns; // tiles; none: one of each
    std::vector<int> rows;
};

inline TestBits JxrTestImageHeader(const JxrTestHeader& header)
{
    TestBits bits;
    for (const char c : { 'W', 'M', 'P', 'H', 'O', 'T', 'O', '\0' })
        bits.Add(uint8_t(c), 8);
    const bool isTiled = !header.columns.empty() || !header.rows.empty();
    bits.Add(1, 4).Add(0, 4);
    bits.Add(isTiled, 1)
        .Add(header.isByFrequency, 1)
        .Add(0, 3)
        .Add(header.hasIndexTable, 1)
        .Add(uint32_t(header.overlap), 2);
    bits.Add(1, 1).Add(0, 6).Add(header.hasAlpha, 1);
    bits.Add(uint32_t(header.colour), 4).Add(uint32_t(header.depth), 4);
    bits.Add(uint32_t(header.width - 1), 16).Add(uint32_t(header.height - 1), 16);
    if (isTiled) {
        bits.Add(uint32_t(header.columns.size()), 12).Add(uint32_t(header.rows.size()), 12);
        for (int size : header.columns)
            bits.Add(uint32_t(size), 8);
        for (int size : header.rows)
            bits.Add(uint32_t(size), 8);
    }
    return bits;
}

// A plane that has the same quantisers everywhere: 1 for the step of 1.
inline void JxrTestPlaneHeader(TestBits& bits, int colour, int bands, int quantiser = 1)
{
    bits.Add(uint32_t(colour), 3).Add(0, 1).Add(uint32_t(bands), 4);
    if (colour == kJxrYuv420 || colour == kJxrYuv422 || colour == kJxrYuv444)
        bits.Add(0, 8);
    const auto add = [&] {
        bits.Add(1, 1);
        if (colour != kJxrGrey)
            bits.Add(0, 2);
        bits.Add(uint32_t(quantiser), 8);
    };
    add();
    if (bands != kJxrDcOnly) {
        bits.Add(0, 1);
        add();
        if (bands != kJxrNoHighPass) {
            bits.Add(0, 1);
            add();
        }
    }
    bits.PadToByte();
}

// What the DC band adds to a value of 256 * size + low, before anything adapted. With
// bits of its own the model keeps 8 low ones.
inline void JxrTestDc(TestBits& bits, int value)
{
    const int size = std::abs(value);
    bits.Add(size > 255, 1);
    if (size > 511)
        bits.Add(0b10, 2); // 2, the second size
    else if (size > 255)
        bits.Add(0b01, 2);
    bits.Add(uint32_t(size) & 255, 8);
    if (size)
        bits.Add(value < 0, 1);
}

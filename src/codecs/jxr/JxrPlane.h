#pragma once

#include "codecs/jxr/JxrPixelFormats.h"
#include "codecs/jxr/JxrStatus.h"

#include <cstddef>
#include <cstdint>

// What the header of an image plane (or of an alpha plane) says, and its macroblocks.

constexpr int kJxrMaxChannels = 8;

enum JxrBands : uint8_t { kJxrAllBands, kJxrNoFlexBits, kJxrNoHighPass, kJxrDcOnly };

struct JxrQuantiserSets {
    int count = 1;
    uint8_t quantisers[16][kJxrMaxChannels] = {};
};

struct JxrMacroblock {
    // 16 values a block, blocks row by row. The first value of each block holds a
    // coefficient of the low-pass band, until the transform makes it the block's DC.
    int32_t* values;
    uint16_t pattern;    // blocks with high-pass coefficients, in the order they are coded
    uint8_t dcQuantiser; // each as coded
    uint8_t lpQuantiser;
    uint8_t hpQuantiser;
    uint8_t lpSet;
    uint8_t prediction; // of high-pass coefficients
    uint8_t modelBits;  // that the flexible bits refine
};

class JxrPlane {
public:
    JxrPlane() = default;
    ~JxrPlane();
    JxrPlane(const JxrPlane&) = delete;
    JxrPlane& operator=(const JxrPlane&) = delete;

    uint8_t colour = kJxrGrey; // as coded; 4 is YUVK
    bool isScaled = false;
    uint8_t bands = kJxrAllBands;
    uint8_t centeringX = 0;
    uint8_t centeringY = 0;
    int channels = 1;
    uint8_t shiftBits = 0;
    uint8_t mantissaBits = 0;
    uint8_t exponentBias = 0;
    bool hasUniformDc = false; // otherwise tiles have their own quantisers
    bool hasUniformLp = false;
    bool hasUniformHp = false;
    JxrQuantiserSets dc, lp, hp;

    bool IsSubsampled() const { return colour == kJxrYuv420 || colour == kJxrYuv422; }
    // Blocks of 4x4 that a macroblock of the channel has.
    int BlockColumns(int channel) const { return channel && IsSubsampled() ? 2 : 4; }
    int BlockRows(int channel) const { return channel && colour == kJxrYuv420 ? 2 : 4; }
    int Blocks(int channel) const { return BlockColumns(channel) * BlockRows(channel); }

    // Room for so many rows at a time; a later row takes the place of an earlier one.
    JxrStatus Allocate(int columns, int rowsKept);
    void ClearRow(int row);
    JxrMacroblock& At(int channel, int column, int row) const
    {
        return m_macroblocks[channel][size_t(row % m_rowsKept) * size_t(m_columns) + size_t(column)];
    }

private:
    int m_columns = 0;
    int m_rowsKept = 0;
    JxrMacroblock* m_macroblocks[kJxrMaxChannels] = {};
    int32_t* m_values[kJxrMaxChannels] = {};
};

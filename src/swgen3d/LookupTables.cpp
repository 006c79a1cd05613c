/*
 * Builds two sets of lookup tables, masks for the elements of vectors and conversions between sRGB
 * values and linear light, when their getter is first called. Later calls return the same constant
 * object, so pointers into it hold until the program ends.
 */
#include "swgen3d/LookupTables.h"

#include <algorithm>
#include <cmath>

LaneMasks::LaneMasks()
{
    for (unsigned m = 0; m < 16; m++) {
        const auto ones = [m](int bit) { return m >> bit & 1 ? ~uint64_t(0) : 0; };
        for (int i = 0; i < 4; i++) {
            lanes[m][i] = uint32_t(ones(i));
            pairs[m][i] = uint32_t(ones(i / 2));
            highPairs[m][i] = uint32_t(ones(2 + i / 2));
            std::fill_n(whole[i][m], 4, uint32_t(ones(i)));
            // Bit 0 selects red in bits 16 to 23 and bit 2 blue in the lowest byte: m = 5 gives
            // 0x00ff00ff.
            channels[m][i] = uint32_t((ones(0) & 0xff0000) | (ones(1) & 0xff00) | (ones(2) & 0xff) | ones(3) << 24);
            bytes[m][i] = bytes[m][i + 4] = uint8_t(ones(i));
            words[m][i] = uint16_t(ones(i));
            qwords[i][m] = ones(i);
        }
        for (int i = 0; i < 2; i++) {
            dwords[m][i] = uint32_t(ones(i));
            highDwords[m][i] = uint32_t(ones(2 + i));
        }
    }
}

const LaneMasks& GetLaneMasks()
{
    static const LaneMasks masks;
    return masks;
}

static float ToLinear(float stored)
{
    return stored <= 0.04045f ? stored * (1 / 12.92f)
                              : float(std::pow(double((stored + 0.055f) * (1 / 1.055f)), double(2.4f)));
}

static float FromLinear(float light)
{
    return light <= 0.0031308f ? light * 12.92f
                               : float(std::pow(double(light), double(0.416666687f))) * 1.055f - 0.055f;
}

SrgbTables::SrgbTables()
{
    // Inputs from 1 upwards stay at 65535; without the clamp they would not fit into 16 bits.
    const auto toWord = [](float value) { return uint16_t(std::clamp(65535 * value + 0.5f, 0.0f, 65535.0f)); };
    for (int i = 0; i < 65536; i++) {
        // Index 4096 is 1.0, and the last index lies just under 16.
        const float x = float(i) / 4096;
        const float linear = ToLinear(x);
        toLinear12[i] = uint16_t(int(4096 * linear + 0.5f));
        fromLinear16[i] = toWord(FromLinear(x));
    }
}

const SrgbTables& GetSrgbTables()
{
    static const SrgbTables tables;
    return tables;
}

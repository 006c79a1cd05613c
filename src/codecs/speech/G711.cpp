/*
 * Converts single samples between 16-bit linear and A-law or mu-law bytes, without any state. Each
 * encoder takes the sign apart, finds the magnitude's segment with G711SegmentSearch and packs it
 * above four bits of the magnitude; each decoder rebuilds the middle of that step.
 */
#include "codecs/speech/G711.h"

#include <algorithm>

// Ends of the eight segments, on the 13-bit magnitude and on the biased 14-bit one.
static constexpr int16_t kALawSegmentEnds[8] = { 0x1F, 0x3F, 0x7F, 0xFF, 0x1FF, 0x3FF, 0x7FF, 0xFFF };
static constexpr int16_t kMuLawSegmentEnds[8] = { 0x3F, 0x7F, 0xFF, 0x1FF, 0x3FF, 0x7FF, 0xFFF, 0x1FFF };

static constexpr int kMuLawBias = 33;
static constexpr int kMuLawClip = 8159;

int G711SegmentSearch(int value, const int16_t* table, int count)
{
    int segment = 0;
    while (segment < count && table[segment] < value)
        segment++;
    return segment;
}

uint8_t G711LinearToALaw(int16_t sample)
{
    int value = sample >> 3;
    int mask = 0xD5;
    if (value < 0) {
        mask = 0x55;
        // Maps -1 to 0 and -4096 to 4095, so the lowest sample still fits the last segment.
        value = ~value;
    }
    const int segment = G711SegmentSearch(value, kALawSegmentEnds, 8);
    if (segment == 8)
        return uint8_t(0x7F ^ mask);
    // Segments 0 and 1 have equally wide steps, hence the same shift.
    const int shift = std::max(segment, 1);
    return uint8_t(((segment << 4) | ((value >> shift) & 0xF)) ^ mask);
}

int16_t G711ALawToLinear(uint8_t code)
{
    const int bits = code ^ 0x55;
    const int segment = (bits >> 4) & 7;
    int value = (bits & 0xF) << 4;
    if (segment == 0)
        value += 8;
    else
        value = (value + 0x108) << (segment - 1);
    return int16_t(bits & 0x80 ? value : -value);
}

uint8_t G711LinearToMuLaw(int16_t sample)
{
    int value = sample >> 2;
    int mask = 0xFF;
    if (value < 0) {
        mask = 0x7F;
        value = -value;
    }
    // 32767 becomes 8191, is clipped to 8159 and biased to 8192, which is past the last segment
    // and gives 0x80.
    value = std::min(value, kMuLawClip) + kMuLawBias;
    const int segment = G711SegmentSearch(value, kMuLawSegmentEnds, 8);
    if (segment == 8)
        return uint8_t(0x7F ^ mask);
    return uint8_t(((segment << 4) | ((value >> (segment + 1)) & 0xF)) ^ mask);
}

int16_t G711MuLawToLinear(uint8_t code)
{
    const int bits = ~code & 0xFF;
    const int value = (((bits & 0xF) << 3) + 0x84) << ((bits >> 4) & 7);
    return int16_t(bits & 0x80 ? 0x84 - value : value - 0x84);
}

/*
 * Turns the samples of one row of macroblocks into output values. Format copies each channel from
 * the plane into m_lines, doubling small chroma unless the output is planar, then converts the
 * colours and finally scales, offsets and clips. Write hands out single macroblocks from m_lines,
 * so it needs a Format of the same row before it. The plane isn't changed, but the rows next to
 * the formatted one must hold finished samples when chroma is blended across their edge.
 */
#include "codecs/jxr/JxrOutput.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

bool JxrOutput::IsPlanar(const JxrImageHeader& header)
{
    return (header.colour >= kJxrYuv420 && header.colour <= kJxrYuv444) || header.colour == kJxrCmykDirect;
}

int JxrOutput::Width(int channel) const
{
    return m_header.MacroblockColumns() * m_plane.BlockColumns(channel) * 4;
}

int JxrOutput::Height(int channel) const
{
    return m_plane.BlockRows(channel) * 4;
}

// y counts from the top of a row of macroblocks, and may lie outside of it.
void JxrOutput::ReadLine(int channel, int y, int row, int32_t* line) const
{
    const int columns = m_plane.BlockColumns(channel);
    const int height = Height(channel);
    y = std::clamp(row * height + y, m_first * height, m_end * height - 1);
    const int offset = y % height / 4 * columns * 16 + y % 4 * 4;
    for (int column = 0; column < m_header.MacroblockColumns(); column++) {
        const int32_t* values = m_plane.At(channel, column, y / height).values + offset;
        for (int block = 0; block < columns; block++, line += 4)
            std::copy_n(values + block * 16, 4, line);
    }
}

void JxrOutput::Gather(int channel, int row)
{
    m_width[channel] = Width(channel);
    m_lines[channel].resize(size_t(m_width[channel]) * size_t(Height(channel)));
    for (int y = 0; y < Height(channel); y++)
        ReadLine(channel, y, row, Line(channel, y));
}

// Between two samples, with the chroma centred in eighths of their distance.
static int32_t Between(int position, int centering, int32_t before, int32_t here, int32_t behind)
{
    if (centering > 4)
        centering = 0;
    // An even position lies between the sample before and this one, an odd one between this and
    // the one behind. With a centering of 1 an odd position takes 3 eighths from behind: 10 here
    // and 20 behind give (60 + 50 + 4) >> 3 = 14.
    const int weight = position & 1 ? 4 - centering : centering;
    return int32_t((int64_t(position & 1 ? behind : before) * weight + int64_t(here) * (8 - weight) + 4) >> 3);
}

void JxrOutput::Upsample(int channel, int row)
{
    const int smallWidth = Width(channel);
    const int height = Height(channel);
    m_width[channel] = smallWidth * 2;
    m_lines[channel].resize(size_t(m_width[channel]) * 16);
    // The lines of the row, with one more above and below.
    std::vector<int32_t> lines(size_t(smallWidth) * size_t(height + 2));
    const auto lineAt = [&](int y) { return lines.data() + size_t(y + 1) * size_t(smallWidth); };
    for (int y = -1; y <= height; y++)
        ReadLine(channel, y, row, lineAt(y));
    std::vector<int32_t> whole(static_cast<size_t>(smallWidth));
    for (int y = 0; y < 16; y++) {
        // 4:2:2 chroma has 16 lines already and needs just the horizontal step; 4:2:0 has each
        // line blended from two first.
        const int32_t* small = height == 16 ? lineAt(y) : whole.data();
        if (height == 8) {
            const int32_t* here = lineAt(y / 2);
            for (int x = 0; x < smallWidth; x++)
                whole[size_t(x)] = Between(y, m_plane.centeringY, here[x - smallWidth], here[x], here[x + smallWidth]);
        }
        int32_t* line = Line(channel, y);
        for (int x = 0; x < m_width[channel]; x++) {
            const int i = x / 2;
            line[x] = Between(
                x, m_plane.centeringX, small[std::max(i - 1, 0)], small[i], small[std::min(i + 1, smallWidth - 1)]);
        }
    }
}

void JxrOutput::ConvertColours()
{
    if (m_plane.colour == kJxrGrey || m_plane.colour == kJxrNComponent)
        return;
    for (size_t i = 0; i < m_lines[0].size(); i++) {
        int32_t& first = m_lines[0][i];
        int32_t& second = m_lines[1][i];
        int32_t& third = m_lines[2][i];
        const int32_t y = first;
        const int32_t u = second;
        const int32_t v = third;
        if (m_plane.colour == kJxrCmyk) {
            int32_t& key = m_lines[3][i];
            key += y >> 1;
            second = key - (u >> 1) - y;
            first = second + u + (v >> 1);
            third = first - v;
        } else {
            // Each result builds on the one before, so the order matters. y = 0, u = 5 and v = 0
            // give 0 - (-5 >> 1) = 3, then 3 - 5 = -2, and -2 again.
            second = y - (-u >> 1);
            first = second - u - ((v + 1) >> 1);
            third = first + v;
        }
    }
}

// Splits the magnitude at mantissaBits, moves the exponent to a float's bias of 127 and adds the
// sign last. A bias of 128 or more, or a mantissa of more than 23 bits, gives 0.
int32_t JxrPackFloat(int32_t value, int mantissaBits, int exponentBias)
{
    if (exponentBias >= 128 || mantissaBits > 23 || value == 0 || value == INT_MIN)
        return 0;
    const int64_t size = std::abs(int64_t(value));
    const int64_t leading = int64_t(1) << mantissaBits;
    int exponent = int(size >> mantissaBits);
    int64_t mantissa = size & (leading - 1);
    if (exponent == 0)
        exponent = 1;
    else
        mantissa |= leading;
    exponent += 127 - exponentBias;
    // Numbers without a leading 1 get one if the exponent allows. With 13 bits and a bias of 4,
    // 4096 starts at exponent 124, is shifted once to 8192 and ends at 123, which is 1/16.
    while (!(mantissa & leading) && exponent > 1 && mantissa) {
        mantissa <<= 1;
        exponent--;
    }
    if (mantissa & leading)
        mantissa -= leading;
    else
        exponent = 0;
    const uint32_t bits = uint32_t(mantissa) << (23 - mantissaBits) | uint32_t(std::min(exponent, 255)) << 23;
    return int32_t(bits | (value < 0 ? 0x80000000 : 0));
}

void JxrOutput::PackSharedExponents(int shift, int round)
{
    m_width[3] = m_width[0];
    m_lines[3].resize(m_lines[0].size());
    for (size_t i = 0; i < m_lines[0].size(); i++) {
        int mantissas[3];
        int exponents[3];
        for (int channel = 0; channel < 3; channel++) {
            const int value = (m_lines[channel][i] + round) >> shift;
            // From 256 on, the low 7 bits are a mantissa without its leading 1 and the bits above
            // are the exponent: 300 gives 44 + 128 = 172 and 300 >> 7 = 2.
            mantissas[channel] = value <= 0 ? 0 : value < 256 ? value : value % 128 + 128;
            exponents[channel] = value <= 0 ? 0 : value < 256 ? 1 : value >> 7;
        }
        const int shared = *std::max_element(exponents, exponents + 3);
        for (int channel = 0; channel < 3; channel++) {
            const int down = shared - exponents[channel];
            // Mantissas shrink as their exponent rises to the shared one: beside an exponent of 2,
            // a mantissa of 100 with exponent 1 becomes 201 >> 2 = 50. Past 8 nothing of its 8
            // bits would be left.
            if (down > 0)
                mantissas[channel] = down > 8 ? 0 : (2 * mantissas[channel] + 1) >> (down + 1);
            m_lines[channel][i] = mantissas[channel] & 0xFF;
        }
        m_lines[3][i] = shared;
    }
}

JxrStatus JxrOutput::Scale()
{
    struct Range {
        int64_t offset, lowest, highest;
    };
    const auto rangeOf = [](JxrBitDepth depth) -> Range {
        switch (depth) {
        case kJxrBit1White:
        case kJxrBit1Black:
            return { 0, 0, 1 };
        case kJxrBits8:
            return { 128, 0, 255 };
        case kJxrBits16:
            return { 32768, 0, 65535 };
        case kJxrBits16Signed:
            return { 0, -32768, 32767 };
        case kJxrBits5:
            return { 16, 0, 31 };
        case kJxrBits10:
            return { 512, 0, 1023 };
        case kJxrBits565:
            return { 32, 0, 63 };
        default:
            return { 0, INT_MIN, INT_MAX };
        }
    };
    const Range range = rangeOf(m_header.depth);
    const int shift = m_plane.isScaled ? 3 : 0;
    const bool roundsUp
        = m_header.depth == kJxrBits16 || m_header.depth == kJxrBit1White || m_header.depth == kJxrBit1Black;
    const int round = !shift ? 0 : roundsUp ? 4 : 3;
    const int up = std::min<int>(m_plane.shiftBits, 31);
    const bool isSmallColour = m_header.depth == kJxrBits565;
    // Both formats treat channels 0 to 2 by position, and the shared exponents take the place of
    // channel 3.
    if ((isSmallColour || m_header.colour == kJxrRgbe) && m_plane.channels != 3)
        return kJxrMalformed;
    if (m_header.colour == kJxrRgbe) {
        PackSharedExponents(shift, round);
        return kJxrOk;
    }
    const bool isInk = m_plane.colour == kJxrCmyk && m_header.colour == kJxrCmyk;
    for (int channel = 0; channel < m_plane.channels; channel++) {
        // Shrunk here because the sum is multiplied by 1 << up below: 32768 >> 4 = 2048, plus a
        // sample of 100, times 16 gives 34368.
        int64_t offset = range.offset >> up << shift;
        if (isInk)
            offset = (range.offset >> (up + 1) << shift) * (channel == 3 ? -1 : 1);
        // With 5, 6 and 5 bits the outer channels lose one bit more: a sample of 1 gives 33 >> 1 =
        // 16 there, but 33 in the middle.
        const int down = shift + (isSmallColour && channel != 1);
        const int64_t highest = isSmallColour && channel != 1 ? 31 : range.highest;
        for (int32_t& value : m_lines[channel]) {
            const int64_t scaled = (value + offset + round) >> down;
            if (m_header.depth == kJxrHalf)
                value = int32_t(std::min<int64_t>(std::abs(scaled), 32767) | (scaled < 0 ? 0x8000 : 0));
            else if (m_header.depth == kJxrFloat)
                value = JxrPackFloat(int32_t(scaled), m_plane.mantissaBits, m_plane.exponentBias);
            else
                value = int32_t(std::clamp(scaled * (int64_t(1) << up), range.lowest, highest));
        }
    }
    return kJxrOk;
}

JxrStatus JxrOutput::Format(int row)
{
    const bool isPlanar = IsPlanar(m_header);
    for (int channel = 0; channel < m_plane.channels; channel++) {
        if (channel && m_plane.IsSubsampled() && !isPlanar)
            Upsample(channel, row);
        else
            Gather(channel, row);
    }
    // Has to come before Scale, as it works on signed samples without an offset.
    if (!isPlanar)
        ConvertColours();
    return Scale();
}

void JxrOutput::Write(int channel, int column, int32_t* target, int step) const
{
    // Both sizes come from what Format stored, so small chroma of a planar format gives 8x8 or
    // 8x16 values. Before a first Format the width is 0 and can't be divided by.
    const int width = m_width[channel] / m_header.MacroblockColumns();
    const int height = int(m_lines[channel].size() / size_t(m_width[channel]));
    for (int y = 0; y < height; y++) {
        const int32_t* line = m_lines[channel].data() + size_t(y) * size_t(m_width[channel]) + column * width;
        for (int x = 0; x < width; x++, target += step)
            *target = line[x];
    }
}

/*
 * Writes the bit stream and reads and writes the picture header. The writer collects bits in a
 * 64-bit word and stores them as whole bytes; after the last write, AlignToByte must push out the
 * rest. Errors are kept in reader and writer, so callers can make a row of calls and ask once. The
 * two header functions mirror each other field by field and must change together.
 */
#include "codecs/h263/H263Bits.h"

#include <algorithm>

void H263BitWriter::Write(uint32_t value, int count)
{
    if (count > m_capacity - m_position) {
        m_error = kH263OutputFull;
        return;
    }
    // The 64-bit shift keeps a count of 32 valid.
    const uint64_t mask = (uint64_t(1) << count) - 1;
    m_held = m_held << count | (value & mask);
    int held = int(m_position % 8) + count;
    uint8_t* out = m_buffer + m_position / 8;
    // At most 7 + 32 bits are pending. At position 5, six more bits make 11: one byte goes out and
    // 3 bits wait in m_held.
    for (; held >= 8; held -= 8)
        *out++ = uint8_t(m_held >> (held - 8));
    m_position += count;
}

void H263BitWriter::WriteCode(const uint32_t* codes, int count, int symbol)
{
    if (symbol < 0 || symbol >= count) {
        m_error = kH263UnknownSymbol;
        return;
    }
    // The highest set bit marks the length and is not written: 101 in binary stands for the two
    // bits 01. An entry of 0 would leave __builtin_clz undefined.
    Write(codes[symbol], 31 - __builtin_clz(codes[symbol]));
}

void H263BitWriter::AlignToByte()
{
    // At position 13 this adds 3 zero bits, on a byte boundary none. It fits even in a full
    // buffer, as the capacity is a multiple of 8.
    Write(0, int(-m_position & 7));
}

static constexpr struct {
    int16_t width;
    int16_t height;
} kFixedSizes[] = { { 352, 288 }, { 176, 144 }, { 128, 96 }, { 320, 240 }, { 160, 120 } };
// Size codes 2 to 6 index the table; 0 and 1 announce explicit sizes.
static constexpr int kFirstFixedSize = 2;

int h263_read_start_code(H263BitReader& reader)
{
    // Checking the length first leaves the reader without an error when the data simply stops.
    if (reader.BitsLeft() <= 16 || reader.Read(17) != 1)
        return -1;
    return int(reader.Read(5));
}

int h263_read_picture_header(H263BitReader& reader, H263PictureHeader& header)
{
    header.temporalReference = int32_t(reader.Read(8));
    const int sizeCode = int(reader.Read(3));
    if (sizeCode < kFirstFixedSize) {
        const int bits = sizeCode == 0 ? 8 : 16;
        header.width = int32_t(reader.Read(bits));
        header.height = int32_t(reader.Read(bits));
    } else if (sizeCode < 7) {
        header.width = kFixedSizes[sizeCode - kFirstFixedSize].width;
        header.height = kFixedSizes[sizeCode - kFirstFixedSize].height;
    } else {
        return kH263Malformed;
    }
    if (header.width == 0 || header.height == 0)
        return kH263Malformed;
    header.alignedWidth = H263Align(header.width);
    header.alignedHeight = H263Align(header.height);
    header.pictureType = int32_t(reader.Read(2));
    if (header.pictureType > kH263DisposableP)
        return kH263Malformed;
    header.deblocking = int32_t(reader.Read(1));
    header.quantiser = std::max<int32_t>(1, int32_t(reader.Read(5)));
    // Skips optional bytes, each announced by a 1 bit. At the end of the data Read gives 0, which
    // ends the loop.
    while (reader.Read(1))
        reader.Read(8);
    return kH263Ok;
}

void h263_write_picture_header(H263BitWriter& writer, const H263PictureHeader& header)
{
    writer.Write(1 << 5 | 1, 22); // start code and version 1
    writer.Write(uint32_t(header.temporalReference), 8);
    const auto* size = std::find_if(std::begin(kFixedSizes), std::end(kFixedSizes),
        [&](const auto& fixed) { return fixed.width == header.width && fixed.height == header.height; });
    if (size != std::end(kFixedSizes)) {
        writer.Write(uint32_t(size - kFixedSizes + kFirstFixedSize), 3);
    } else {
        // Both sides get the same number of bits: 177 by 144 takes 8 each, 300 by 100 takes 16
        // each.
        const bool large = header.width >= 256 || header.height >= 256;
        writer.Write(large, 3);
        writer.Write(uint32_t(header.width), large ? 16 : 8);
        writer.Write(uint32_t(header.height), large ? 16 : 8);
    }
    writer.Write(uint32_t(header.pictureType), 2);
    writer.Write(uint32_t(header.deblocking), 1);
    writer.Write(uint32_t(header.quantiser), 5);
    writer.Write(0, 1);
}

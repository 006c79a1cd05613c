/*
 * Appends byte fields and bit fields to one public vector, low byte first for whole numbers and
 * high bit first within bit fields. The only other state is the number of bits still free in the
 * last byte. Byte-wise calls drop those bits, so a later Bits call opens a new byte, while
 * consecutive Bits calls share bytes. Rect, Matrix and ColorTransform align before and after
 * themselves and can stand between byte fields.
 */
#include "tools/moviemaker/TagWriter.h"

#include <cmath>
#include <cstring>

TwipsMatrix TwipsMatrix::Rotate(double degrees, int tx, int ty)
{
    const double angle = degrees * 3.14159265358979323846 / 180;
    return { std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle), tx, ty };
}

int SignedBitCount(int value)
{
    if (value == 0)
        return 0;
    int count = 1;
    // Flipping a negative value leaves the bits that differ from its sign, and the count starts at
    // 1 for the sign itself. So 5 and -8 both need 4 bits, and -1 needs 1.
    for (uint32_t rest = value < 0 ? ~uint32_t(value) : uint32_t(value); rest; rest >>= 1)
        count++;
    return count;
}

int SignedBitCount(std::initializer_list<int> values)
{
    int count = 0;
    for (int value : values)
        count = std::max(count, SignedBitCount(value));
    return count;
}

TagWriter& TagWriter::U8(int value)
{
    m_bitsFree = 0;
    bytes.push_back(uint8_t(value));
    return *this;
}

TagWriter& TagWriter::U16(int value)
{
    return U8(value).U8(value >> 8);
}

TagWriter& TagWriter::U32(uint32_t value)
{
    return U16(int(value & 0xffff)).U16(int(value >> 16));
}

TagWriter& TagWriter::Float(float value)
{
    uint32_t bits;
    memcpy(&bits, &value, 4);
    return U32(bits);
}

TagWriter& TagWriter::EncodedU32(uint32_t value)
{
    // Seven bits per byte, lowest first, the high bit telling that more follow: 300 becomes ac 02.
    for (; value >= 0x80; value >>= 7)
        U8(int(value & 0x7f) | 0x80);
    return U8(int(value));
}

TagWriter& TagWriter::Text(std::string_view text)
{
    m_bitsFree = 0;
    bytes.insert(bytes.end(), text.begin(), text.end());
    return U8(0);
}

TagWriter& TagWriter::Data(const Bytes& data)
{
    m_bitsFree = 0;
    bytes.insert(bytes.end(), data.begin(), data.end());
    return *this;
}

TagWriter& TagWriter::Data(std::initializer_list<uint8_t> data)
{
    return Data(Bytes(data));
}

TagWriter& TagWriter::Bits(uint32_t value, int count)
{
    // Bits of the value above the count are ignored, so a negative number cast to uint32_t comes
    // out in two's complement. A count of 0 writes nothing. Bits(5, 3) in a new byte gives 0xa0.
    while (count > 0) {
        if (m_bitsFree == 0) {
            bytes.push_back(0);
            m_bitsFree = 8;
        }
        count--;
        m_bitsFree--;
        bytes.back() |= uint8_t((value >> count & 1) << m_bitsFree);
    }
    return *this;
}

TagWriter& TagWriter::Align()
{
    m_bitsFree = 0;
    return *this;
}

TagWriter& TagWriter::Rect(const TwipsRect& rect)
{
    Align();
    // All four sides share the widest side's width: 0, 2000, 0, 1000 take 12 bits each, 53 with
    // the width field, so 7 bytes.
    const int count = SignedBitCount({ rect.xmin, rect.xmax, rect.ymin, rect.ymax });
    Bits(uint32_t(count), 5);
    for (int value : { rect.xmin, rect.xmax, rect.ymin, rect.ymax })
        Bits(uint32_t(value), count);
    return Align();
}

TagWriter& TagWriter::Matrix(const TwipsMatrix& matrix)
{
    Align();
    const auto pair = [this](double first, double second) {
        // 16.16 fixed point: 0.5 becomes 32768.
        const int a = int(std::lround(first * 65536));
        const int b = int(std::lround(second * 65536));
        const int count = SignedBitCount({ a, b });
        Bits(1, 1).Bits(uint32_t(count), 5).Bits(uint32_t(a), count).Bits(uint32_t(b), count);
    };
    // A scale of 1 shrinks to a single zero bit, as does a missing rotation below; the identity
    // matrix is one zero byte.
    if (matrix.a != 1 || matrix.d != 1)
        pair(matrix.a, matrix.d);
    else
        Bits(0, 1);
    if (matrix.b != 0 || matrix.c != 0)
        pair(matrix.b, matrix.c);
    else
        Bits(0, 1);
    const int count = SignedBitCount({ matrix.tx, matrix.ty });
    Bits(uint32_t(count), 5).Bits(uint32_t(matrix.tx), count).Bits(uint32_t(matrix.ty), count);
    return Align();
}

TagWriter& TagWriter::Color(uint32_t argb, bool withAlpha)
{
    // Alpha is the top byte of the value but comes last in the output.
    U8(int(argb >> 16)).U8(int(argb >> 8)).U8(int(argb));
    return withAlpha ? U8(int(argb >> 24)) : *this;
}

TagWriter& TagWriter::ColorTransform(const ColorChange& change, bool withAlpha)
{
    Align();
    const int channels = withAlpha ? 4 : 3;
    bool multiplies = false;
    bool adds = false;
    int count = 0;
    for (int i = 0; i < channels; i++) {
        multiplies |= change.multiply[i] != 256;
        adds |= change.add[i] != 0;
        // One width serves multipliers and offsets alike, and counts multipliers even if they
        // aren't written: the default 256 already makes it 10.
        count = std::max(count, SignedBitCount({ change.multiply[i], change.add[i] }));
    }
    // The flag for offsets comes first, although the multipliers are written before the offsets.
    Bits(adds, 1).Bits(multiplies, 1).Bits(uint32_t(count), 4);
    for (int i = 0; multiplies && i < channels; i++)
        Bits(uint32_t(change.multiply[i]), count);
    for (int i = 0; adds && i < channels; i++)
        Bits(uint32_t(change.add[i]), count);
    return Align();
}

TagWriter& TagWriter::Tag(int code, const Bytes& body, bool forceLong)
{
    // The low six bits of the header hold the length, and 63 there announces a 32-bit length. Code
    // 9 with 3 bytes gives 0x243.
    const bool isLong = forceLong || body.size() >= 63;
    U16(code << 6 | (isLong ? 63 : int(body.size())));
    if (isLong)
        U32(uint32_t(body.size()));
    return Data(body);
}

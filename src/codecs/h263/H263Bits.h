#pragma once

#include "codecs/BitReader.h"
#include "codecs/PrefixCode.h"

#include <cstdint>

enum H263Status : int {
    kH263Ok = 0,
    kH263NoState = 1,
    kH263OutputFull = 2,
    kH263DataEnded = 4,
    kH263WrongFormat = 6,
    kH263WrongSize = 7,
    kH263Malformed = 12,
    kH263UnknownSymbol = 13,
    kH263BadOption = 16,
    kH263SizeChanged = 30,
    kH263NullContext = 49,
};

enum H263PictureType : int32_t { kH263I, kH263P, kH263DisposableP };

// Reads a picture. What fails gives 0, stays where it is and leaves its error behind;
// the last one counts.
class H263BitReader {
public:
    H263BitReader(const uint8_t* data, size_t size)
        : m_bits(data, size, BitReader::kZeros)
    {
    }

    uint32_t Read(int count)
    {
        if (m_bits.BitsLeft() < size_t(count)) {
            m_error = kH263DataEnded;
            return 0;
        }
        return m_bits.Read(count);
    }

    // False when no code fits; symbol then keeps its value.
    bool ReadCode(const PrefixCode& code, int& symbol)
    {
        const size_t position = m_bits.Position();
        const int found = code.Read(m_bits);
        if (found >= 0 && !m_bits.Overrun()) [[likely]] {
            symbol = found;
            return true;
        }
        m_bits.Seek(position);
        m_error = found >= 0 || m_bits.BitsLeft() < kLongestCode ? kH263DataEnded : kH263Malformed;
        return false;
    }

    size_t BitsLeft() const { return m_bits.BitsLeft(); }
    int Error() const { return m_error; }

private:
    static constexpr size_t kLongestCode = 13;

    BitReader m_bits;
    int m_error = kH263Ok;
};

// Writes a picture. The last three bytes of the buffer stay as they are. What does not
// fit is left out, and Error() tells.
class H263BitWriter {
public:
    H263BitWriter() = default;
    H263BitWriter(uint8_t* buffer, int size)
        : m_buffer(buffer)
        , m_capacity(size > 3 ? int64_t(size) * 8 - 24 : 0)
    {
    }

    void Write(uint32_t value, int count);                        // 0 to 32 bits
    void WriteCode(const uint32_t* codes, int count, int symbol); // as PrefixCode has them
    void AlignToByte();                                           // flushes what is held back

    int64_t Position() const { return m_position; } // in bits
    int Error() const { return m_error; }

private:
    uint8_t* m_buffer = nullptr;
    int64_t m_capacity = 0;
    int64_t m_position = 0;
    uint64_t m_held = 0; // the low Position() % 8 bits are not in the buffer yet
    int m_error = kH263Ok;
};

struct H263PictureHeader {
    int32_t temporalReference;
    int32_t width;
    int32_t height;
    int32_t alignedWidth; // in whole macroblocks
    int32_t alignedHeight;
    int32_t pictureType;
    int32_t deblocking;
    int32_t quantiser; // 1 to 31
};

inline int H263Align(int size)
{
    return (size + 15) & ~15;
}

// The version, or -1 where no picture starts.
int h263_read_start_code(H263BitReader& reader);
int h263_read_picture_header(H263BitReader& reader, H263PictureHeader& header);
void h263_write_picture_header(H263BitWriter& writer, const H263PictureHeader& header);

#pragma once

#include <cstddef>
#include <cstdint>

// What a sequence parameter set says of its pictures.
struct H264SpsInfo {
    int profile = 0;
    int level = 0;
    int chromaFormat = 1; // 1: 4:2:0
    int lumaDepth = 8;
    int chromaDepth = 8;
    bool isProgressive = true;
    int width = 0; // of what is to be seen
    int height = 0;
    int matrix = 0; // a ColorMatrix
    bool isFullRange = false;
};

// Reads bits, without the bytes that keep start codes out of the data. Past the end come
// zeros, and the reader remembers that.
class RbspReader {
public:
    RbspReader(const uint8_t* data, size_t size)
        : m_next(data)
        , m_end(data + size)
    {
    }

    uint32_t Bits(int count); // up to 32
    bool Flag() { return Bits(1) != 0; }
    uint32_t Unsigned(); // Exp-Golomb
    int32_t Signed();
    bool Failed() const { return m_failed; }

private:
    uint8_t NextByte();

    const uint8_t* m_next;
    const uint8_t* const m_end;
    int m_zeros = 0; // bytes in a row
    int m_bitsLeft = 0;
    uint8_t m_byte = 0;
    bool m_failed = false;
};

// The NAL unit begins with its header. False when it is damaged.
bool ParseSpsNal(const uint8_t* nal, size_t size, H264SpsInfo& out);

// How two views lie in the pictures, a StereoSettings::Layout. False for a NAL unit that doesn't say it.
bool ParseFramePackingSei(const uint8_t* nal, size_t size, int& layout);

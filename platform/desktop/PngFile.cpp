#include "DesktopDriver.h"

#include <cstdio>

// Pictures for people to look at: a PNG file without compression.

namespace {

uint32_t Checksum(std::string_view bytes)
{
    uint32_t sum = ~0u;
    for (const char byte : bytes) {
        sum ^= uint8_t(byte);
        for (int bit = 0; bit < 8; bit++)
            sum = sum >> 1 ^ (sum & 1 ? 0xedb88320 : 0);
    }
    return ~sum;
}

std::string BigEndian(uint32_t value)
{
    return { char(value >> 24), char(value >> 16), char(value >> 8), char(value) };
}

std::string Chunk(const std::string& typeAndData)
{
    return BigEndian(uint32_t(typeAndData.size() - 4)) + typeAndData + BigEndian(Checksum(typeAndData));
}

std::string Rows(const DesktopPicture& picture)
{
    std::string rows;
    for (int y = 0; y < picture.height; y++) {
        rows += '\0'; // no filter
        for (int x = 0; x < picture.width; x++) {
            const uint32_t pixel = picture.At(x, y);
            rows += { char(pixel >> 16), char(pixel >> 8), char(pixel) };
        }
    }
    return rows;
}

// A zlib stream of stored blocks.
std::string Stored(const std::string& bytes)
{
    constexpr size_t kMost = 0xffff;
    constexpr uint32_t kPrime = 65521;
    std::string stream = "\x78\x01";
    uint32_t a = 1;
    uint32_t b = 0;
    for (const char byte : bytes) {
        a = (a + uint8_t(byte)) % kPrime;
        b = (b + a) % kPrime;
    }
    for (size_t start = 0; start < bytes.size(); start += kMost) {
        const std::string block = bytes.substr(start, kMost);
        const uint16_t length = uint16_t(block.size());
        const uint16_t inverse = uint16_t(~length);
        stream += { char(start + kMost >= bytes.size()), char(length), char(length >> 8), char(inverse),
            char(inverse >> 8) };
        stream += block;
    }
    return stream + BigEndian(b << 16 | a);
}

} // namespace

bool DesktopPicture::SavePng(const std::string& path) const
{
    const std::string header
        = BigEndian(uint32_t(width)) + BigEndian(uint32_t(height)) + std::string("\x8\x2\0\0\0", 5);
    const std::string bytes
        = "\x89PNG\r\n\x1a\n" + Chunk("IHDR" + header) + Chunk("IDAT" + Stored(Rows(*this))) + Chunk("IEND");
    std::FILE* file = std::fopen(path.c_str(), "wb");
    if (!file)
        return false;
    const bool isWritten = std::fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size();
    return std::fclose(file) == 0 && isWritten;
}

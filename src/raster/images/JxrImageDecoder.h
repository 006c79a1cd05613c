#pragma once

#include <cstdint>

class BitmapImage;
struct JpegXrDecoder;

// Decodes the first image of a JPEG XR file, which lies in memory, to premultiplied
// 32-bit pixels. ReadHeader comes first.
class JxrImageDecoder {
public:
    JxrImageDecoder(const uint8_t* data, int size, int swfVersion)
        : m_data(data)
        , m_size(size)
        , m_swfVersion(swfVersion)
    {
    }

    bool ReadHeader();
    int GetWidth() const { return m_width; }
    int GetHeight() const { return m_height; }
    bool HasAlpha() const { return m_hasAlpha; }

    // False, too, when the separate alpha is missing; the colours are there then.
    bool Decode(BitmapImage& image);

private:
    struct Stream { // in the file
        uint32_t offset = 0;
        uint32_t length = 0;
    };

    bool Contains(const Stream& stream) const;
    JpegXrDecoder* NewDecoder(bool forAlpha);
    void PutColors(const JpegXrDecoder* decoder, int column, int row, const int32_t* samples);
    void PutAlpha(const JpegXrDecoder* decoder, int column, int row, const int32_t* samples);

    const uint8_t* m_data;
    int m_size;
    int m_swfVersion;
    int m_width = 0;
    int m_height = 0;
    int m_pixelFormat = 0;
    bool m_hasAlpha = false;
    Stream m_colors;
    Stream m_alpha; // length 0: none
    uint8_t m_colorBands = 0;
    uint8_t m_alphaBands = 0;
    BitmapImage* m_image = nullptr; // while it decodes
};

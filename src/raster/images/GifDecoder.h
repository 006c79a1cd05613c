#pragma once

#include "raster/BitmapImage.h"

#include <cstdint>

// Decodes the first image of a GIF file, which lies in memory, to 8-bit pixels of the
// size of its screen. ReadHeader comes first.
class GifDecoder {
public:
    GifDecoder(const uint8_t* data, int size)
        : m_data(data)
        , m_size(size)
    {
    }

    bool ReadHeader();
    int GetWidth() const { return m_width; }
    int GetHeight() const { return m_height; }

    bool Decode(BitmapImage& image); // after a failure it holds what there was

private:
    struct Area {
        int left, top, width, height;
        bool interlaced;
    };

    const uint8_t* Take(int count); // null when there are fewer
    bool ReadColorTable(int count, ColorTable& table);
    bool ReadExtension();
    const uint8_t* FindImage();
    int ReadCode(int bits); // kEndOfData or kDamaged
    bool DecodeCodes(BitmapImage& image, const Area& area, int indexMask);

    static constexpr int kEndOfData = -1;
    static constexpr int kDamaged = -2;

    const uint8_t* m_data;
    int m_size;
    int m_position = 0;
    int m_width = 0;
    int m_height = 0;
    int m_background = 0;
    int m_transparent = -1;
    ColorTable m_colors;

    uint32_t m_bits = 0; // read, not yet used
    int m_bitCount = 0;
    int m_blockLeft = 0;
};

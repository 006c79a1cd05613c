#pragma once

#include <cstdint>

class BitmapImage;

// Decodes a PNG file, which lies in memory, to premultiplied 32-bit pixels.
//
// ReadHeader comes first. Of the optional chunks, transparency and gamma count. A
// damaged chunk ends the file: the image is made from what came before it.
class PngDecoder {
public:
    PngDecoder(const uint8_t* data, int size, int swfVersion)
        : m_data(data)
        , m_size(size)
        , m_swfVersion(swfVersion)
    {
    }

    bool ReadHeader();
    int GetWidth() const { return m_width; }
    int GetHeight() const { return m_height; }
    bool HasAlpha() const { return m_hasAlpha; }

    bool Decode(BitmapImage& image);

private:
    struct Pass {
        int64_t rowBytes; // with the byte that names the filter
        int rows;
        int columns;
    };

    int NextChunk(uint32_t& type); // the length of its data, at the read position; -1 at the end
    bool CheckColorType();
    bool MayFindChunk(uint32_t type, bool behindData) const;
    Pass GetPass(int pass) const;
    int SampleBits() const; // of a pixel
    bool ReadPalette(int length);
    bool ReadTransparency(int length);
    bool ReadGamma(int length);
    uint8_t ScaleGrey(int sample) const;
    struct Rows;
    bool ReadChunks(Rows& rows, bool& hasData);
    bool PaintPart(Rows& rows);
    bool PrepareImage(BitmapImage& image);
    bool DecodeInParts(BitmapImage& image);
    bool DecodeAtOnce(BitmapImage& image);
    void PaintPass(uint8_t* rows, int pass, BitmapImage& image, uint32_t* line);
    void ConvertRow(const uint8_t* samples, int count, uint32_t* out) const;
    void FinishRow(uint32_t* pixels, int count) const;

    const uint8_t* m_data;
    int m_size;
    int m_swfVersion;
    int m_position = 0;
    int m_width = 0;
    int m_height = 0;
    int m_colorType = 0;
    int m_depth = 0;
    bool m_interlaced = false;
    bool m_hasAlpha = false;
    bool m_hasPalette = false;
    bool m_hasGamma = false;
    uint32_t m_colorKey = 0; // opaque; 0: none
    uint32_t m_palette[256] = {};
    uint8_t m_gamma[256] = {};
};

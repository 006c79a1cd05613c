#pragma once

#include "codecs/VideoFrame.h"
#include "memory/FixedSizeHeap.h"

enum ColorMatrix : int32_t { kBt601, kBt709, kSmpte240M, kFcc };

// What the fast form multiplies with: luma by 128 times, chroma by 64 times its gain.
struct YuvFactors {
    int32_t yOffset;
    int32_t yGain;
    int32_t vToR;
    int32_t uToB;
    int32_t vToG; // these two are subtracted
    int32_t uToG;
};

// Two rows that share their chroma, or one. Alpha is null where there is none.
struct YuvRows {
    const uint8_t* y[2];
    const uint8_t* a[2];
    const uint8_t* u;
    const uint8_t* v;
    uint32_t* out[2];
    int count;
};

// Turns 4:2:0 pictures into pixels.
//
// The plain form adds three table entries a pixel, the fast one calculates; they
// round differently. With an alpha plane the result is premultiplied.
class YuvToRgbConverter : public FixedObject {
public:
    static YuvToRgbConverter* Create(int matrix, bool fullRange); // an unknown matrix is BT.601
    static void Destroy(YuvToRgbConverter* converter);

    void Configure(int matrix, bool fullRange);

    // Converts planes, which may begin inside a picture, to 32-bit pixels with the
    // frame's converter. Writes nothing to an output that is too small. Always 0.
    static int Convert(const VideoFrame& frame, int width, int rows, const VideoPlanes& planes, int yPitch,
        int chromaPitch, int alphaPitch, const PixelBufferDesc& output);

    // Parts of a row: x and y count 1/65536 pixels, but only whole ones matter.
    // Outside of the picture all is black, or 0 with 16 bits.
    static void ConvertRowArgb(const VideoFrame& frame, int x, int y, int count, uint32_t* out);
    static void ConvertRow16(const VideoFrame& frame, int x, int y, int count, uint16_t* out, int format);
    static void SamplePixel16(const VideoFrame& frame, int x, int y, uint16_t* out, int format);
    static void SamplePixelArgb(const VideoFrame& frame, int x, int y, uint32_t* out); // in whole pixels

    const YuvFactors& Factors() const { return m_factors; }

    // The plain form. Chroma samples lie chromaStep bytes apart.
    void ConvertRowsPlain(const YuvRows& rows, int width, int chromaStep) const;

private:
    uint32_t Pixel(uint8_t y, uint8_t u, uint8_t v) const;
    static bool Holds(const VideoFrame& frame, int column, int row, int count);

    int32_t m_matrix = -1;
    bool m_fullRange = false;
    YuvFactors m_factors {};
    // What a sample adds to blue, green and red: fields of ten bits from bit 2 on.
    uint32_t m_luma[256];
    uint32_t m_v[256];
    uint32_t m_u[256];
};

void ConvertYuvRowsSse2(const YuvFactors& factors, const YuvRows& rows, int width);

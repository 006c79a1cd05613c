#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

class BitmapImage;
class SParser;
struct JpegLibrary;

// Decodes the JPEG data of bitmap tags and files.
//
// One decoder serves one image, or first reads the tables that a movie's images
// share and then, by SetSource, one image after the other. Failures of the library
// come back as false. Data that ends early gives the part of the image there is.
class JpegDecoder : public FixedObject {
public:
    JpegDecoder() = default;
    ~JpegDecoder() { Close(); }
    JpegDecoder(const JpegDecoder&) = delete;
    JpegDecoder& operator=(const JpegDecoder&) = delete;

    // Reads the header, or tables alone. The reader stays in use until Close.
    bool Open(SParser* source, bool* hasBadTables = nullptr);
    void SetSource(SParser* source);
    void Close();

    int ImageWidth() const;
    int ImageHeight() const;

    // Gives the bitmap the image's size and format, but no pixels yet.
    bool ReadImageInfo(BitmapImage& bitmap);

    // deblocking: how much to soften the edges of the 8x8 blocks, in 1/256; a marker in
    // the data may ask for it, too. The image is made smaller by 1, 2, 4 or 8. The
    // reader is left behind the data.
    bool Decode(BitmapImage& bitmap, uint16_t deblocking, int downscale);

private:
    JpegLibrary* m_library = nullptr;
};

// Pixels of grey or of CMYK samples, whose values are inverted; the colour space is the
// library's. False, with nothing written, for any other.
bool JpegConvertRow(const uint8_t* samples, int colourSpace, uint32_t* pixels, int count);

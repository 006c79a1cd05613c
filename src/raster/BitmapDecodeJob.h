#pragma once

#include "swf/SParser.h"

class BitmapImage;

// Makes the pixels of a bitmap character from its tag, or reads only how large they are.
//
//   BitmapDecodeJob(image).Run(false);
//
// The first and the last step run on the main thread, the second one on any.
class BitmapDecodeJob {
public:
    explicit BitmapDecodeJob(BitmapImage& image);

    // False when the image has no (or not all) pixels now.
    bool Run(bool headerOnly);

    void Prepare(bool headerOnly);
    void Decode();
    bool Finish();

private:
    friend class BitmapImage;

    bool DecodeTag();
    bool ParseJpegHeader();
    bool DecodeShared();
    bool DecodeImageFile();
    // Image files other than JPEG: a new format is a loader and a row.
    struct ImageFormat {
        bool (*matches)(const uint8_t* data, int length);
        bool (BitmapDecodeJob::*load)(const uint8_t* data, int length);
    };
    static const ImageFormat kImageFormats[];
    const ImageFormat* FindImageFormat() const; // null: a JPEG, or nothing that is known
    template <class Decoder> bool DecodeWith(const uint8_t* data, int length);
    bool DecodeGif(const uint8_t* data, int length);
    bool DecodeJpeg();
    void DecodeAlpha(BitmapImage& target, int zoom);
    bool DecodeLossless();
    bool DecodeSmallJpeg(BitmapImage& level, int zoom);
    bool DecodeSmallLossless(BitmapImage& level, int zoom);

    BitmapImage& m_image;
    SParser m_reader;
    const int m_tagCode;
    const int m_swfVersion;
    int m_alphaEnd = 0;
    uint16_t m_deblocking = 0;
    bool m_headerOnly = false;
    bool m_isNeeded = true; // there are no pixels yet
    bool m_done = false;
};

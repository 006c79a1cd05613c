#pragma once

#include "player/SParser.h"

class BitmapImage;
class ScriptPlayer;

// Makes the pixels of a bitmap character from its tag, or reads only how large they are.
//
//   BitmapDecodeJob(image).Run(false);
class BitmapDecodeJob {
public:
    explicit BitmapDecodeJob(BitmapImage& image);

    // False when the image has no (or not all) pixels now.
    bool Run(bool headerOnly);

private:
    bool Decode();
    bool ParseJpegHeader();
    bool DecodeShared();
    bool DecodeImageFile();
    template <class Decoder> bool DecodeWith(Decoder decoder);
    bool DecodeJpeg();
    void DecodeAlpha();
    bool DecodeLossless();
    int GetSwfVersion() const;

    BitmapImage& m_image;
    ScriptPlayer* m_movie;
    SParser m_reader;
    int m_tagCode;
    int m_alphaEnd = 0;
    uint16_t m_deblocking = 0;
    bool m_headerOnly = false;
    bool m_corrupt = false;
};

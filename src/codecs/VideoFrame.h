#pragma once

#include <cstdint>

class YuvToRgbConverter;

// Decoded pictures, as all video decoders hand them out.

// The top left visible pixel of each plane; null where there is none. A sample of
// u and v belongs to 2x2 pixels.
struct VideoPlanes {
    uint8_t* y;
    uint8_t* u;
    uint8_t* v;
    uint8_t* a; // as large as y
};

enum PixelBufferFormat : int32_t {
    kPixelsBgr24 = 2,
    kPixelsBgra32 = 3,
    kPixels15 = 4, // 5 bits each, red highest
    kPixels16 = 5, // green moved up by a bit
};

struct PixelBufferDesc {
    int32_t format;
    int32_t width;
    int32_t height;
    int32_t bottomUp; // the picture's first row is the last one in memory
    int32_t pitch;    // positive
    uint8_t* pixels;
};

// A decoder's or an encoder's context. It owns all it points to but the planes.
struct VideoFrame {
    void* codec;
    YuvToRgbConverter* converter;
    int32_t width;
    int32_t height;
    uint8_t* encoderY; // the encoder's input, in whole macroblocks
    uint8_t* encoderU;
    uint8_t* encoderV;
    VideoPlanes* planes; // of the last decoded picture; the record is owned
    int32_t yPitch;
    int32_t chromaPitch; // of u and v
    int32_t alphaPitch;
    int32_t postProcessingType;
};

// To 32-bit pixels; 0, or 50 for any other format.
int video_frame_to_rgb(const VideoFrame* frame, PixelBufferDesc* output);

// Field 1 or 2 converts every second row into the same row of the output, which is
// then described as that field; field 0 is the whole picture.
int video_frame_field_to_rgb(const VideoFrame* frame, PixelBufferDesc* output, int field);

#pragma once

#include "codecs/VideoFrame.h"

#include <cstddef>

// The codec of FLV video 4 and, with an alpha stream beside it, 5. Every call gives 0 or a
// code.

enum Vp6CodecStatus : int {
    kVp6HeaderFailed = 5,
    kVp6ConversionFailed = 6,
    kVp6DecodeFailed = 7, // or the picture is smaller than what was asked for
};

// Takes a picture's planes; first is 0.
using Vp6PlanesCallback = void (*)(void* consumer, const VideoPlanes* planes, int32_t first, int32_t height,
    int32_t yPitch, int32_t chromaPitch, int32_t alphaPitch);

VideoFrame* vp6_decoder_create();
int vp6_decoder_destroy(VideoFrame* frame);

// The deblocking of a Video object: 1 to 5 are fixed levels, all others let the decoder
// choose by the time it has; with fast, that is more.
int vp6_decoder_set_postprocessing(VideoFrame* frame, int32_t setting, bool fast);

// Reads the size that the next picture will have, in whole macroblocks.
int vp6_decoder_peek_header(VideoFrame* frame, const uint8_t* data, size_t length, int32_t* width, int32_t* height);

// Without data the last picture stays.
int vp6_decoder_decode(VideoFrame* frame, const uint8_t* data, size_t length);

// Gives the frame the last picture's planes and the size wanted, which the picture must have
// at least. They are valid until the next picture. Output, consumer and callback may be null.
int vp6_decoder_get_frame(VideoFrame* frame, PixelBufferDesc* output, int32_t width, int32_t height, void* consumer,
    Vp6PlanesCallback callback);

// Takes the luma of another frame, which lives as long as this uses it, for alpha. Null: none.
// An alpha picture that is smaller than the frame is left out.
int vp6_decoder_set_alpha_source(VideoFrame* frame, const VideoFrame* alphaFrame);

#pragma once

#include "codecs/jxr/JxrStatus.h"

#include <cstdint>

// Decodes JPEG XR codestreams, which lie in memory as a whole.
//
// A decoder serves one codestream. Its first error stays; from then on calls do
// nothing and answer 0 or the error.
struct JpegXrDecoder;

// Gets each macroblock, in raster order, from inside jxr_decoder_decode: 16x16 pixels of
// the image with its margins, in the range of the output format. The samples are valid
// during the call. They lie pixel by pixel with alpha last, or 256 of each channel in
// turn where the output is YUV or direct CMYK.
using jxr_output_callback = void (*)(JpegXrDecoder* decoder, int column, int row, const int32_t* samples);

JpegXrDecoder* jxr_decoder_create();                        // null without memory
JpegXrDecoder* jxr_decoder_destroy(JpegXrDecoder* decoder); // null is accepted

// What the container says of the image. isAlphaImage: the codestream is the one that
// holds the alpha of another.
void jxr_decoder_configure(JpegXrDecoder* decoder, int pixelFormat, uint32_t width, uint32_t height,
    uint32_t alphaOffset, uint8_t imageBands, uint8_t alphaBands, int isAlphaImage);
JpegXrDecoder* jxr_decoder_set_output_callback(JpegXrDecoder* decoder, jxr_output_callback callback);
JpegXrDecoder* jxr_decoder_set_user_data(JpegXrDecoder* decoder, void* data);
void* jxr_decoder_get_user_data(const JpegXrDecoder* decoder);
JpegXrDecoder* jxr_decoder_select_tile_row(JpegXrDecoder* decoder, int tileRow); // only this one

// 0, or an error of the headers or the tiles. Damage inside a macroblock ends the
// output, too, but may only show in jxr_decoder_get_error.
int jxr_decoder_decode(JpegXrDecoder* decoder, const uint8_t* data, int32_t length, int headerOnly);
int jxr_decoder_get_error(const JpegXrDecoder* decoder);

// Of the header.
uint32_t jxr_decoder_image_width(const JpegXrDecoder* decoder);
uint32_t jxr_decoder_image_height(const JpegXrDecoder* decoder);
int jxr_decoder_tile_rows(const JpegXrDecoder* decoder);
int jxr_decoder_has_free_tile_rows(const JpegXrDecoder* decoder); // each can be decoded without the others
int jxr_decoder_has_alpha_plane(const JpegXrDecoder* decoder);
int jxr_decoder_channel_count(const JpegXrDecoder* decoder);

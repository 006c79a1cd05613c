#pragma once

#include "codecs/VideoFrame.h"
#include "codecs/h263/H263Tables.h"

#include <cstddef>
#include <cstdint>

// The codec of FLV video 2. Every call gives 0 or a code of H263Status.
//
// Before a decoder works, and for as long as it lives, its owner holds the inverse
// quantisation table (h263_dequant_table_acquire); an encoder needs both tables.
// No call takes a lock: one thread at a time creates, destroys, acquires and
// releases, and one thread at a time uses a context.

struct H263DecoderOption {
    int32_t id;    // 8: deblocking
    int32_t value; // 0: as the pictures ask, 1: never, 2: always
};

struct H263EncoderParams {
    int32_t size = 28; // of this record
    int32_t disposableRun;
    int32_t rateCap; // pictures may be dropped, and quality limits the quantiser
    int32_t quality;
    int32_t noMotionSearch;
    int32_t deblockingFlag;
    int32_t useAdjustedQuant;
};
static_assert(sizeof(H263EncoderParams) == 28);

VideoFrame* h263_decoder_create(int width, int height);
int h263_decoder_destroy(VideoFrame* frame);
int h263_decoder_set_option(VideoFrame* frame, const H263DecoderOption* option);
int h263_decoder_peek_header(VideoFrame* frame, const uint8_t* data, size_t length, int32_t* pictureType,
    int32_t* width, int32_t* height); // each may be null

// The frame's planes are valid until its next picture. output may be null. 30: the
// picture has another size, which takes another decoder.
int h263_decoder_decode(VideoFrame* frame, const uint8_t* data, size_t length, PixelBufferDesc* output);

VideoFrame* h263_encoder_create(int width, int height);
int h263_encoder_destroy(VideoFrame* frame);
int h263_encoder_get_params(const VideoFrame* frame, H263EncoderParams* params);
int h263_encoder_set_params(VideoFrame* frame, const H263EncoderParams* params);

// Size is the room in output and then the bytes written, 0 for a picture dropped.
// estimate may be null. The type is 0 (key), 1 or 2 (disposable).
int h263_encoder_encode(VideoFrame* frame, const PixelBufferDesc* source, int keyFrame, int bytesPerFrame, int quality,
    float frameRate, uint8_t* output, int32_t* size, int32_t* estimate, int32_t* frameType);

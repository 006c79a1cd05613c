/*
 * Wraps the decoder and encoder states in a VideoFrame, checks arguments and converts between RGB
 * and planar YUV. Decoding runs a picture through the state, publishes the resulting planes in the
 * frame and converts them to RGB; encoding fills the frame's own planes from RGB and hands them to
 * the state. The codec pointer has no type of its own, so a frame must stay with the family of
 * calls that created it. A frame of unusable size is still created, but without a state, and calls
 * that need one answer kH263NullContext.
 */
#include "codecs/h263/H263Codec.h"
#include "codecs/h263/H263Decoder.h"
#include "codecs/h263/H263Encoder.h"
#include "codecs/yuv/RgbToYuv.h"
#include "codecs/yuv/YuvToRgbConverter.h"

#include <algorithm>

static constexpr int kSizeLimit = 32767;

static VideoFrame* CreateFrame(int width, int height)
{
    auto* frame = static_cast<VideoFrame*>(FixedAlloc(sizeof(VideoFrame), kZeroFill));
    frame->width = width;
    frame->height = height;
    frame->converter = YuvToRgbConverter::Create(kBt601, false);
    return frame;
}

// Accepts 1 to 32766 for both sides.
static bool IsUsableSize(int width, int height)
{
    return width > 0 && height > 0 && width < kSizeLimit && height < kSizeLimit;
}

// The cast is unchecked. Null comes back for a missing frame as well as for one without a state,
// so callers test both at once.
static H263DecoderState* Decoder(const VideoFrame* frame)
{
    return frame ? static_cast<H263DecoderState*>(frame->codec) : nullptr;
}

static H263EncoderState* Encoder(const VideoFrame* frame)
{
    return frame ? static_cast<H263EncoderState*>(frame->codec) : nullptr;
}

VideoFrame* h263_decoder_create(int width, int height)
{
    VideoFrame* frame = CreateFrame(width, height);
    // Holds just the three plane pointers, which h263_decoder_decode fills in.
    frame->planes = static_cast<VideoPlanes*>(FixedAlloc(sizeof(VideoPlanes), kZeroFill));
    if (IsUsableSize(width, height))
        frame->codec = H263DecoderState::Create(width, height);
    return frame;
}

int h263_decoder_destroy(VideoFrame* frame)
{
    if (!frame)
        return kH263Ok;
    YuvToRgbConverter::Destroy(frame->converter);
    // Goes through the typed pointer so that the state's destructor runs; deleting null is
    // harmless.
    delete Decoder(frame);
    FixedFree(frame->planes);
    FixedFree(frame);
    return kH263Ok;
}

int h263_decoder_set_option(VideoFrame* frame, const H263DecoderOption* option)
{
    static constexpr int kDeblockingOption = 8;
    // The id is tested before the frame, so an unknown option gives kH263BadOption even without a
    // decoder.
    if (option->id != kDeblockingOption)
        return kH263BadOption;
    if (!Decoder(frame))
        return kH263NullContext;
    Decoder(frame)->deblocking = H263DeblockingMode(option->value);
    return kH263Ok;
}

int h263_decoder_peek_header(
    VideoFrame* frame, const uint8_t* data, size_t length, int32_t* pictureType, int32_t* width, int32_t* height)
{
    if (!Decoder(frame))
        return kH263NullContext;
    H263BitReader reader(data, length);
    const int version = h263_read_start_code(reader);
    // Also turns away -1, the answer when no picture starts here.
    if (version != 0 && version != 1)
        return kH263Malformed;
    H263PictureHeader header;
    if (const int error = h263_read_picture_header(reader, header))
        return error;
    // Each takes at least a bit. Callers that ask for the size make room for that many, but for none that other codecs
    // can't have either: half a megabyte could want all memory.
    constexpr int64_t kMostMacroblocks = 1 << 16;
    const int64_t macroblocks = int64_t(H263Align(header.width) / 16) * (H263Align(header.height) / 16);
    // 352 by 288 has 22 * 18 = 396 macroblocks and so needs at least 50 bytes. The outputs are
    // written after this last check, so a failure leaves them as they were.
    if (macroblocks > std::min(int64_t(length) * 8, kMostMacroblocks))
        return kH263Malformed;
    if (pictureType)
        *pictureType = header.pictureType;
    if (width)
        *width = header.width;
    if (height)
        *height = header.height;
    return kH263Ok;
}

int h263_decoder_decode(VideoFrame* frame, const uint8_t* data, size_t length, PixelBufferDesc* output)
{
    if (!Decoder(frame))
        return kH263NullContext;
    const BorderedPlane* planes;
    // On failure the frame keeps the planes and pitches of the picture before.
    if (const int error = Decoder(frame)->Decode(data, length, planes))
        return error;
    frame->planes->y = planes[0].pixels;
    frame->planes->u = planes[1].pixels;
    frame->planes->v = planes[2].pixels;
    frame->yPitch = planes[0].pitch;
    // One pitch serves both chroma planes; it is taken from the first.
    frame->chromaPitch = planes[1].pitch;
    video_frame_to_rgb(frame, output);
    return kH263Ok;
}

VideoFrame* h263_encoder_create(int width, int height)
{
    VideoFrame* frame = CreateFrame(width, height);
    if (!IsUsableSize(width, height))
        return frame;
    frame->codec = H263EncoderState::Create(width, height);
    // Sides are rounded up to multiples of 16, so a quarter of the luma size is exactly a chroma
    // plane of half the width and height. 100 by 50 becomes 112 by 64: 7168 bytes of luma and 1792
    // for each chroma plane.
    const size_t luma = size_t(H263Align(width)) * size_t(H263Align(height));
    // Left unfilled, as h263_encoder_encode converts a picture into these planes before it
    // encodes.
    frame->encoderY = static_cast<uint8_t*>(FixedAlloc(luma));
    frame->encoderU = static_cast<uint8_t*>(FixedAlloc(luma / 4));
    frame->encoderV = static_cast<uint8_t*>(FixedAlloc(luma / 4));
    return frame;
}

int h263_encoder_destroy(VideoFrame* frame)
{
    if (!frame)
        return kH263Ok;
    YuvToRgbConverter::Destroy(frame->converter);
    delete Encoder(frame);
    FixedFree(frame->encoderY);
    FixedFree(frame->encoderU);
    FixedFree(frame->encoderV);
    FixedFree(frame);
    return kH263Ok;
}

int h263_encoder_get_params(const VideoFrame* frame, H263EncoderParams* params)
{
    // The caller must set size even for reading, since it proves that both sides mean the same
    // record.
    if (params->size != sizeof(H263EncoderParams))
        return kH263BadOption;
    const H263EncoderState* state = Encoder(frame);
    if (!state)
        return kH263NullContext;
    params->disposableRun = state->disposableRun;
    params->rateCap = state->mayDrop;
    // Returns the quality as it was set, not the quantiser derived from it.
    params->quality = state->capQuality;
    params->noMotionSearch = state->noMotionSearch;
    params->deblockingFlag = state->deblocking;
    params->useAdjustedQuant = state->useAdjustedQuantiser;
    return kH263Ok;
}

int h263_encoder_set_params(VideoFrame* frame, const H263EncoderParams* params)
{
    if (params->size != sizeof(H263EncoderParams))
        return kH263BadOption;
    H263EncoderState* state = Encoder(frame);
    if (!state)
        return kH263NullContext;
    state->disposableRun = params->disposableRun;
    // The integer flags are reduced to true or false, so a flag set as 5 reads back as 1.
    state->mayDrop = params->rateCap != 0;
    state->capQuality = params->quality;
    state->noMotionSearch = params->noMotionSearch != 0;
    state->deblocking = params->deblockingFlag != 0;
    state->useAdjustedQuantiser = params->useAdjustedQuant != 0;
    // With rateCap 0 the quality is stored but SetCap is not called, so an earlier cap stays in
    // the state.
    if (params->rateCap)
        state->SetCap(H263QuantiserOfQuality(params->quality));
    return kH263Ok;
}

int h263_encoder_encode(VideoFrame* frame, const PixelBufferDesc* source, int keyFrame, int bytesPerFrame, int quality,
    float frameRate, uint8_t* output, int32_t* size, int32_t* estimate, int32_t* frameType)
{
    if (!Encoder(frame))
        return kH263NullContext;
    // Nothing is scaled here: the source must have exactly the size given at creation. A wrong
    // size gives kH263WrongFormat too.
    const bool usable = (source->format == kPixelsBgr24 || source->format == kPixelsBgra32)
        && source->width == frame->width && source->height == frame->height;
    if (!usable)
        return kH263WrongFormat;
    // Converts to the aligned size, because the encoder works on whole macroblocks. This
    // overwrites the planes of the previous call.
    ConvertRgbToYuv(
        *source, H263Align(frame->width), H263Align(frame->height), frame->encoderY, frame->encoderU, frame->encoderV);
    // *size carries the room in output on the way in and the bytes written on the way out, so it
    // must be set anew before each call.
    return Encoder(frame)->Encode({ frame->encoderY, frame->encoderU, frame->encoderV },
        { keyFrame != 0, bytesPerFrame, quality, frameRate }, output, *size, estimate, *frameType);
}

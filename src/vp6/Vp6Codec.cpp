#include "vp6/Vp6Codec.h"
#include "codecs/yuv/YuvToRgbConverter.h"
#include "vp6/Vp6Decoder.h"

namespace {

struct Vp6State : FixedObject {
    Vp6Decoder decoder;
    bool hasFailed = false;
    int alphaWidth = 0; // that the alpha plane really has
    int alphaHeight = 0;
};

Vp6State& State(const VideoFrame* frame)
{
    return *static_cast<Vp6State*>(frame->codec);
}

void ClearPicture(VideoFrame* frame)
{
    frame->planes->y = frame->planes->u = frame->planes->v = nullptr;
    frame->width = frame->height = frame->yPitch = frame->chromaPitch = 0;
}

} // namespace

VideoFrame* vp6_decoder_create()
{
    auto* frame = static_cast<VideoFrame*>(FixedAlloc(sizeof(VideoFrame), kZeroFill));
    frame->planes = static_cast<VideoPlanes*>(FixedAlloc(sizeof(VideoPlanes), kZeroFill));
    frame->converter = YuvToRgbConverter::Create(kBt601, false);
    frame->codec = new Vp6State;
    return frame;
}

int vp6_decoder_destroy(VideoFrame* frame)
{
    if (!frame)
        return 0;
    YuvToRgbConverter::Destroy(frame->converter);
    delete &State(frame);
    FixedFree(frame->planes);
    FixedFree(frame);
    return 0;
}

int vp6_decoder_set_postprocessing(VideoFrame* frame, int32_t setting, bool fast)
{
    static constexpr int kLevels[6] = { 0, 0, 8, 4, 2, 10 }; // by setting
    if (setting == frame->postProcessingType)
        return 0;
    frame->postProcessingType = setting == -1 ? 0 : setting;
    Vp6Decoder& decoder = State(frame).decoder;
    if (setting >= 1 && setting <= 5)
        decoder.SetLevel(kLevels[setting]);
    else
        decoder.SetAutomaticLevel(fast ? 2 * Vp6Decoder::kUsualTarget : Vp6Decoder::kUsualTarget);
    return 0;
}

int vp6_decoder_peek_header(VideoFrame* frame, const uint8_t* data, size_t length, int32_t* width, int32_t* height)
{
    Vp6FrameHeader header = State(frame).decoder.GetFrames().GetHeader();
    Vp6Partitions partitions;
    if (Vp6ParseHeader(data, length, header, partitions) != kVp6Ok)
        return kVp6HeaderFailed;
    *width = header.Width();
    *height = header.Height();
    return 0;
}

int vp6_decoder_decode(VideoFrame* frame, const uint8_t* data, size_t length)
{
    Vp6State& state = State(frame);
    state.hasFailed = state.decoder.Decode(data, length) != kVp6Ok;
    return state.hasFailed ? kVp6DecodeFailed : 0;
}

int vp6_decoder_get_frame(VideoFrame* frame, PixelBufferDesc* output, int32_t width, int32_t height, void* consumer,
    Vp6PlanesCallback callback)
{
    ClearPicture(frame);
    Vp6State& state = State(frame);
    const Vp6FrameBuffer* picture = state.hasFailed ? nullptr : state.decoder.GetPicture();
    if (!picture || width < 0 || height < 0 || picture->planes[0].width < width || picture->planes[0].height < height)
        return kVp6DecodeFailed;

    VideoPlanes& planes = *frame->planes;
    planes.y = picture->planes[0].pixels;
    planes.u = picture->planes[1].pixels;
    planes.v = picture->planes[2].pixels;
    frame->yPitch = picture->planes[0].pitch;
    frame->chromaPitch = picture->planes[1].pitch;
    frame->width = width;
    frame->height = height;
    if (state.alphaWidth < width || state.alphaHeight < height)
        vp6_decoder_set_alpha_source(frame, nullptr);

    const uint64_t start = Vp6Microseconds();
    if (callback)
        callback(consumer, &planes, 0, height, frame->yPitch, frame->chromaPitch, frame->alphaPitch);
    const int status = output ? video_frame_to_rgb(frame, output) : 0;
    if (callback || output)
        state.decoder.AddShowingTime(start);
    return status ? kVp6ConversionFailed : 0;
}

int vp6_decoder_set_alpha_source(VideoFrame* frame, const VideoFrame* alphaFrame)
{
    Vp6State& state = State(frame);
    const Vp6FrameBuffer* picture = alphaFrame ? State(alphaFrame).decoder.GetFrames().GetPicture() : nullptr;
    const bool hasAlpha = picture && alphaFrame->planes->y;
    frame->planes->a = hasAlpha ? alphaFrame->planes->y : nullptr;
    frame->alphaPitch = hasAlpha ? alphaFrame->yPitch : 0;
    state.alphaWidth = hasAlpha ? picture->planes[0].width : 0;
    state.alphaHeight = hasAlpha ? picture->planes[0].height : 0;
    return 0;
}

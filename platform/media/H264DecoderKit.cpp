#include "H264DecoderKit.h"

#include <new>
#include <vector>
#include <wels/codec_api.h>

struct H264Decoder {
    ISVCDecoder* codec = nullptr;
    std::vector<uint8_t> unit;
    int32_t unitTime = 0;
    bool hasUnit = false;
    bool isDraining = false;
};

static bool ReadPicture(const SBufferInfo& info, unsigned char* const planes[3], H264Picture& out)
{
    const SSysMEMBuffer& buffer = info.UsrData.sSystemBuffer;
    if (info.iBufferStatus != 1 || !planes[0] || !planes[1] || !planes[2] || buffer.iWidth <= 0 || buffer.iHeight <= 0)
        return false;
    out = { int32_t(uint32_t(info.uiOutYuvTimeStamp)), buffer.iWidth, buffer.iHeight,
        { planes[0], planes[1], planes[2] }, buffer.iStride[0], buffer.iStride[1] };
    return true;
}

// One of the pictures that the decoder holds back to show them in order.
static bool TakeHeldPicture(H264Decoder* decoder, H264Picture& out)
{
    int held = 0;
    decoder->codec->GetOption(DECODER_OPTION_NUM_OF_FRAMES_REMAINING_IN_BUFFER, &held);
    while (held-- > 0) {
        unsigned char* planes[3] = {};
        SBufferInfo info = {};
        decoder->codec->FlushFrame(planes, &info);
        if (ReadPicture(info, planes, out))
            return true;
    }
    return false;
}

// A picture that refers to none before it. All its slices are alike, so the first one tells.
static bool HasIdrSlice(const std::vector<uint8_t>& unit)
{
    constexpr int kTypeMask = 0x1f;
    constexpr int kSlice = 1;
    constexpr int kIdrSlice = 5;
    for (size_t i = 0; i + 3 < unit.size(); i++) {
        const bool isStart = unit[i] == 0 && unit[i + 1] == 0 && unit[i + 2] == 1;
        const int type = isStart ? unit[i + 3] & kTypeMask : 0;
        if (type == kSlice || type == kIdrSlice)
            return type == kIdrSlice;
    }
    return false;
}

H264Decoder* H264CreateDecoder()
{
    H264Decoder* const decoder = new (std::nothrow) H264Decoder;
    if (!decoder || WelsCreateDecoder(&decoder->codec) != 0 || !decoder->codec) {
        delete decoder;
        return nullptr;
    }
    int quiet = WELS_LOG_QUIET;
    decoder->codec->SetOption(DECODER_OPTION_TRACE_LEVEL, &quiet);
    SDecodingParam parameters = {};
    parameters.sVideoProperty.eVideoBsType = VIDEO_BITSTREAM_AVC;
    // Without it nothing shows after a key frame that others before it are still referred to.
    parameters.eEcActiveIdc = ERROR_CON_SLICE_COPY;
    if (decoder->codec->Initialize(&parameters) != 0) {
        H264DestroyDecoder(decoder);
        return nullptr;
    }
    return decoder;
}

void H264DestroyDecoder(H264Decoder* decoder)
{
    if (!decoder)
        return;
    decoder->codec->Uninitialize();
    WelsDestroyDecoder(decoder->codec);
    delete decoder;
}

void H264BeginUnit(H264Decoder* decoder, int32_t timeMs)
{
    decoder->unit.clear();
    decoder->unitTime = timeMs;
    decoder->hasUnit = true;
    decoder->isDraining = false;
}

void H264PutBytes(H264Decoder* decoder, const void* bytes, size_t length)
{
    const uint8_t* const first = static_cast<const uint8_t*>(bytes);
    decoder->unit.insert(decoder->unit.end(), first, first + length);
}

bool H264NextPicture(H264Decoder* decoder, H264Picture& out)
{
    if (decoder->hasUnit) {
        // Behind an IDR picture those before it would come out with its content.
        if (HasIdrSlice(decoder->unit) && TakeHeldPicture(decoder, out))
            return true;
        decoder->hasUnit = false;
        unsigned char* planes[3] = {};
        SBufferInfo info = {};
        info.uiInBsTimeStamp = uint32_t(decoder->unitTime);
        // What it answers are faults of the stream; it shows what it can.
        if (!decoder->unit.empty())
            decoder->codec->DecodeFrameNoDelay(decoder->unit.data(), int(decoder->unit.size()), planes, &info);
        if (ReadPicture(info, planes, out))
            return true;
    }
    if (decoder->isDraining && TakeHeldPicture(decoder, out))
        return true;
    decoder->isDraining = false;
    return false;
}

void H264Drain(H264Decoder* decoder)
{
    decoder->isDraining = true;
}

void H264Flush(H264Decoder* decoder)
{
    H264Picture dropped;
    decoder->hasUnit = false;
    while (TakeHeldPicture(decoder, dropped)) { }
}

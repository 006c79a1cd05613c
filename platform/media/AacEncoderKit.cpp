#include "AacEncoderKit.h"

#include <algorithm>
#include <new>
#include <vector>
#include <vo-aacenc/cmnMemory.h>
#include <vo-aacenc/voAAC.h>

struct AacEncoder {
    VO_AUDIO_CODECAPI api = {};
    VO_MEM_OPERATOR memory = { cmnMemAlloc, cmnMemFree, cmnMemSet, cmnMemCopy, cmnMemCheck };
    VO_HANDLE codec = nullptr;
    size_t frameSamples = 0;
    std::vector<int16_t> waiting;
    std::vector<uint8_t> frame;
};

static bool StartCodec(AacEncoder& encoder, int rate, int channels, int bitRate)
{
    VO_CODEC_INIT_USERDATA user = { VO_IMF_USERMEMOPERATOR, &encoder.memory };
    if (voGetAACEncAPI(&encoder.api) != VO_ERR_NONE
        || encoder.api.Init(&encoder.codec, VO_AUDIO_CodingAAC, &user) != VO_ERR_NONE)
        return false;
    AACENC_PARAM parameters = { rate, bitRate, short(channels), 0 };
    return encoder.api.SetParam(encoder.codec, VO_PID_AAC_ENCPARAM, &parameters) == VO_ERR_NONE;
}

AacEncoder* AacCreateEncoder(int rate, int channels, int bitRate)
{
    constexpr int kRates[] = { 8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000, 64000, 88200, 96000 };
    // The library takes a rate of 0 bits, and its frames are then nearly empty.
    if (!std::ranges::binary_search(kRates, rate) || channels < 1 || channels > 2 || bitRate <= 0)
        return nullptr;
    AacEncoder* const encoder = new (std::nothrow) AacEncoder;
    if (!encoder)
        return nullptr;
    constexpr size_t kFrame = 1024;
    encoder->frameSamples = kFrame * size_t(channels);
    if (!StartCodec(*encoder, rate, channels, bitRate)) {
        AacDestroyEncoder(encoder);
        return nullptr;
    }
    return encoder;
}

void AacDestroyEncoder(AacEncoder* encoder)
{
    if (encoder && encoder->codec)
        encoder->api.Uninit(encoder->codec);
    delete encoder;
}

void AacPutSamples(AacEncoder* encoder, const int16_t* samples, size_t count)
{
    encoder->waiting.insert(encoder->waiting.end(), samples, samples + count);
}

bool AacNextFrame(AacEncoder* encoder, const uint8_t*& bytes, size_t& length)
{
    constexpr size_t kLargestFrame = 2 * 768; // 6144 bits a channel
    std::vector<int16_t>& waiting = encoder->waiting;
    while (waiting.size() >= encoder->frameSamples) {
        VO_CODECBUFFER in = { reinterpret_cast<VO_PBYTE>(waiting.data()), VO_U32(encoder->frameSamples * 2), 0 };
        encoder->frame.resize(2 * kLargestFrame);
        VO_CODECBUFFER out = { encoder->frame.data(), VO_U32(encoder->frame.size()), 0 };
        VO_AUDIO_OUTPUTINFO info = {};
        const bool isEncoded = encoder->api.SetInputData(encoder->codec, &in) == VO_ERR_NONE
            && encoder->api.GetOutputData(encoder->codec, &out, &info) == VO_ERR_NONE;
        waiting.erase(waiting.begin(), waiting.begin() + ptrdiff_t(encoder->frameSamples));
        if (isEncoded && out.Length > 0) {
            bytes = encoder->frame.data();
            length = out.Length;
            return true;
        }
    }
    return false;
}

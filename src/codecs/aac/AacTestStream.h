/*
 * Feeds 16-bit PCM through the vo-aacenc library, 1024 samples per channel at a time, and collects
 * each packet it returns as a unit of its own. A second helper weaves two mono signals into the
 * interleaved order that the encoder takes.
 */
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>
#include <vo-aacenc/cmnMemory.h>
#include <vo-aacenc/voAAC.h>

// AAC access units for tests, from an encoder that isn't ours. Samples are
// interleaved; each unit begins with an ADTS header when asked.
inline std::vector<std::vector<uint8_t>> MakeAacUnits(
    int rate, int channels, int bitsPerSecond, bool hasHeaders, std::vector<int16_t> samples)
{
    VO_AUDIO_CODECAPI api;
    voGetAACEncAPI(&api);
    VO_MEM_OPERATOR memory { cmnMemAlloc, cmnMemFree, cmnMemSet, cmnMemCopy, cmnMemCheck };
    VO_CODEC_INIT_USERDATA user { VO_IMF_USERMEMOPERATOR, &memory };
    VO_HANDLE encoder;
    api.Init(&encoder, VO_AUDIO_CodingAAC, &user);
    AACENC_PARAM parameters { rate, bitsPerSecond, short(channels), short(hasHeaders) };
    api.SetParam(encoder, VO_PID_AAC_ENCPARAM, &parameters);

    std::vector<std::vector<uint8_t>> units;
    const size_t frame = 1024 * size_t(channels);
    // Samples after the last whole frame are dropped: 2500 mono samples make two frames and 452
    // stay out.
    for (size_t at = 0; at + frame <= samples.size(); at += frame) {
        VO_CODECBUFFER in { reinterpret_cast<VO_PBYTE>(samples.data() + at), VO_U32(frame * 2), 0 };
        api.SetInputData(encoder, &in);
        std::vector<uint8_t> unit(8192);
        VO_CODECBUFFER out { unit.data(), VO_U32(unit.size()), 0 };
        VO_AUDIO_OUTPUTINFO info {};
        // A call that yields no packet adds no unit, so there can be fewer units than frames.
        if (api.GetOutputData(encoder, &out, &info) != VO_ERR_NONE)
            continue;
        unit.resize(out.Length);
        units.push_back(unit);
    }
    api.Uninit(encoder);
    return units;
}

inline std::vector<int16_t> Interleave(const std::vector<int16_t>& left, const std::vector<int16_t>& right)
{
    std::vector<int16_t> out;
    // The length of left sets the loop, so right must be at least as long.
    for (size_t i = 0; i < left.size(); i++) {
        out.push_back(left[i]);
        out.push_back(right[i]);
    }
    return out;
}

#pragma once

#include <cstdint>
#include <lame/lame.h>
#include <vector>

// MP3 streams for tests, from an encoder that isn't ours.
struct Mp3TestSettings {
    int rate;
    int channels;
    int kbits; // 0: variable
    bool joint = false;
    bool checksum = false;
};

inline std::vector<uint8_t> MakeMp3Stream(
    const Mp3TestSettings& settings, const std::vector<int16_t>& left, const std::vector<int16_t>& right)
{
    lame_t lame = lame_init();
    lame_set_in_samplerate(lame, settings.rate);
    lame_set_out_samplerate(lame, settings.rate);
    lame_set_num_channels(lame, settings.channels);
    lame_set_mode(lame, settings.channels == 1 ? MONO : settings.joint ? JOINT_STEREO : STEREO);
    lame_set_error_protection(lame, settings.checksum);
    lame_set_bWriteVbrTag(lame, 0);
    if (settings.kbits)
        lame_set_brate(lame, settings.kbits);
    else
        lame_set_VBR(lame, vbr_default);
    lame_init_params(lame);
    std::vector<uint8_t> out(left.size() * 4 + 20000);
    int size = lame_encode_buffer(lame, left.data(), right.data(), int(left.size()), out.data(), int(out.size()));
    size += lame_encode_flush(lame, out.data() + size, int(out.size()) - size);
    lame_close(lame);
    out.resize(size);
    return out;
}

#pragma once

#include <cstdint>

enum Mp3Version : int { kMpeg1, kMpeg2, kMpeg25 };

// What one MPEG audio frame header says.
struct Mp3FrameInfo {
    int frameBits;
    int samplesPerFrame; // of each channel
    int version;         // Mp3Version
    int sampleRateIndex; // 0 to 2
    int sampleRate;      // Hz
    int channels;        // 1 or 2
    float durationMs;
};

// Reads the 4 bytes of a header of any layer: 1 when it is one, else 0 and a zeroed
// record. Finds frames, counts samples and tells MP3 data apart. Free format is refused.
int mp3dec_parse_header(const uint8_t* header, Mp3FrameInfo* info);

inline uint32_t Mp3HeaderBits(const uint8_t* header)
{
    return uint32_t(header[0]) << 24 | header[1] << 16 | header[2] << 8 | header[3];
}

// What doesn't change within a stream: sync, version, layer and sample rate.
constexpr uint32_t kMp3StreamBits = 0xFFFE0C00;

enum class Mp3Mode { Stereo, JointStereo, DualChannel, SingleChannel };

// All fields of a valid header, for the decoder.
struct Mp3Header {
    Mp3Version version;
    int layer;
    bool hasChecksum;
    int bitrateIndex;
    int sampleRateIndex;
    bool hasPadding;
    Mp3Mode mode;
    bool midSide; // joint stereo only
    bool intensity;

    static bool Parse(uint32_t bits, Mp3Header& header);

    int Bitrate() const; // bits per second
    int SampleRate() const;
    int Channels() const { return mode == Mp3Mode::SingleChannel ? 1 : 2; }
    int SamplesPerFrame() const;
    int FrameBytes() const;
    int Granules() const { return version == kMpeg1 ? 2 : 1; } // of a Layer III frame
    int RateRow() const { return version * 3 + sampleRateIndex; }
};

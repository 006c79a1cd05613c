#pragma once

#include "codecs/mp3/Mp3Header.h"
#include "memory/FixedSizeHeap.h"

// Decodes MPEG audio Layer III to 16-bit sound. Bytes are fed into a buffer of 8192;
// each decode call gives at most one frame. One thread at a time uses a decoder.

class Mp3Decoder;

void mp3dec_open(Mp3Decoder** handle); // null afterwards: no memory
void mp3dec_close(Mp3Decoder** handle);
void mp3dec_reset(Mp3Decoder** handle); // for a new stream

// How many bytes were taken. -1: none fit, and the input counts as ended.
int mp3dec_feed(Mp3Decoder** handle, const uint8_t* bytes, int length);

enum Mp3Result {
    kMp3Decoded = 0,
    kMp3NeedsInput = 1,
    kMp3LostSync = 2, // another call goes on with the next good frame
    kMp3Failed = 3,   // the decoder is gone
    kMp3Ended = 4,    // until a reset
};
// A frame needs samples * channels * 2 bytes: up to 4608. produced counts bytes.
int mp3dec_decode(Mp3Decoder** handle, int16_t* output, int outputSize, int* produced, int* sampleRate, int* channels);

struct Mp3StreamInfo {
    int layer;
    int version; // 0: MPEG 1, 1: MPEG 2, 2: MPEG 2.5
    int bitrateIndex;
    int bitrate;
    int channels;
    int sampleRate;
    int bitsPerSample;
    int frameBytes;
    bool hadBadSideInfo; // the last frame
    bool lackedMainData;
};

// The same, one level lower, with the reasons.
class Mp3Decoder : public FixedObject {
public:
    enum Status : uint32_t {
        kOk = 0,
        kBadSideInfo = 0x41010001,   // sound came, from an empty frame
        kLacksMainData = 0x41010002, // silence came
        kSearching = 0x81010001,
        kSyncLost = 0x81010002,
        kFrameIncomplete = 0x81010003,
        kEndOfStream = 0x81010004,
        kInvalidArgument = 0xC0000001,
        kOutOfMemory = 0xC0000002,
        kInvalidHandle = 0xC0000003,
        kOutputTooSmall = 0xC1010003,
    };
    static bool Succeeded(Status status) { return status >> 31 == 0; }

    static Status Create(Mp3Decoder** decoder);
    static Status Destroy(Mp3Decoder* decoder);
    static Status Reset(Mp3Decoder* decoder);
    static Status DecodeFrame(Mp3Decoder* decoder, int16_t* output, int outputSize, int* produced);
    static Status GetInfo(const Mp3Decoder* decoder, Mp3StreamInfo* info);
    static Status PushInput(Mp3Decoder* decoder, const uint8_t* bytes, int length, int* taken);
    static Status GetFreeInput(const Mp3Decoder* decoder, int* bytes);
    static Status EndInput(Mp3Decoder* decoder);

private:
    struct Instance;
    static bool IsValid(const Mp3Decoder* decoder);

    uint32_t m_tag;
    Instance* m_instance;
};

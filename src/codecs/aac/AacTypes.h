#pragma once

#include <cstdint>

// What the AAC decoder and its callers hand each other.

enum AacResult : int32_t {
    kAacOk = 0,
    kAacNeedsData = 1,      // nothing to decode yet
    kAacInternalError = -1, // also a header whose checksum is wrong
    kAacNullArgument = -2,
    kAacOutOfMemory = -3,
    kAacUnsupported = -4,
    kAacBadStream = -5,
};

enum AacObjectType : int32_t {
    kAacMain = 1,
    kAacLowComplexity = 2,
    kAacSbr = 5,
    kAacScalable = 6,
    kAacErBsac = 22,
};

// How access units are found.
enum AacStreamCode : int32_t {
    kAacAdts = 0,
    kAacRaw = 2,
    kAacRawToo = 4,
    kAacRawOrAdts = 5, // becomes kAacRaw or kAacAdts with the first access unit
};

struct AacOutputFormat {
    int32_t formatCode; // 0 to 7; samples are 32-bit floats all the same
    int32_t channels;   // at most
    int32_t sbrOutput;
    int32_t errorConcealment;
};

struct AacStreamFormat {
    int32_t code; // AacStreamCode
    int32_t objectType;
    int32_t sampleRate;
    int32_t channels;
};

constexpr int32_t kAacParsed = 0xFF00;

struct AacDecoderSpecificInfo {
    int32_t tag; // kAacParsed, or the fields up to length still have to be found in data
    int32_t objectType;
    int32_t sampleRate; // of the core
    int32_t channelConfiguration;
    int32_t reserved;
    int32_t sbrPresent; // -1: not signalled
    int32_t extensionObjectType;
    int32_t extensionSampleRate;
    int32_t frameLengthFlag; // frames have 1024 samples all the same
    int32_t numOfSubFrame;
    int32_t layerLength;
    int32_t length; // bytes of data
    const uint8_t* data;
};

struct AacAccessUnit {
    const uint8_t* data;
    int32_t consumed; // bytes; decoding goes on from here
    int32_t length;
    int32_t searchLength; // a frame longer than this is not complete yet
};

struct AacAccessUnitInfo {
    int32_t bytesConsumed;
    int32_t mpegVersionBit; // of the ADTS header
    int32_t objectType;
    int32_t sampleRate;
    int32_t sbrPresent;
    int32_t channels;
};

struct AacPcmBuffer {
    uint8_t* base;
    int32_t reserved;
    int32_t fill; // bytes
    int32_t capacity;
};

struct AacFrameRecord {
    int32_t bytesWritten;
    int32_t sampleRate;
    int32_t channels;
    int32_t samplesPerChannel;
};

#pragma once

#include <cstdint>

// The transform codec of the "nellymoser" sounds: 256 mono samples to 64 bytes and
// back. The sample rate is the caller's business.
//
// A handle holds the overlap from frame to frame, so each stream has its own, and
// one thread at a time uses it.

struct NellyCodec;

// The coded bytes are a ring. Each call moves the position on its side.
struct NellyCodecIO {
    int16_t* samples; // 256
    int16_t sampleCount;
    uint8_t* buffer;
    uint16_t size; // bytes of the ring
    uint16_t readPosition;
    uint8_t readBit; // 0 to 7, the lowest bit first
    uint16_t writePosition;
    uint8_t writeBit;
};

constexpr int kNellyFrameSamples = 256;
constexpr int kNellyFrameBytes = 64;

enum NellyResult {
    kNellyOk = 0,
    kNellyOutOfMemory = 6000,
    kNellyBadHandle = 6100,
    kNellyNotAnEncoder = 6110, // also: destroying a decoder that is none
    kNellyNotADecoder = 6115,
    kNellyNoSamples = 6125,
    kNellyNoBuffer = 6130,
    kNellyBadReadBit = 6135,
    kNellyBadWriteBit = 6140,
    kNellyBadReadPosition = 6145,
    kNellyBadWritePosition = 6150,
    kNellyNullArgument = 6170,
};

int nellyenc_create(NellyCodec** handle);
int nellyenc_encode(NellyCodec* handle, NellyCodecIO* io);
int nellyenc_destroy(NellyCodec** handle);

int nellydec_create(NellyCodec** handle);
int nellydec_decode(NellyCodec* handle, NellyCodecIO* io);
int nellydec_destroy(NellyCodec** handle);

// Shares budget bits among count levels (1/1024 of a binary logarithm of energy),
// at most 6 each. Encoder and decoder must agree to the bit, hence integers only.
// The answer is how many bits stay over.
int nelly_allocate_bits(const float* levels, int count, int budget, uint8_t* bits);

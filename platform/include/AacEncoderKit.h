#pragma once

#include <cstddef>
#include <cstdint>

// The AAC encoder (Low Complexity) that the program buys in. One thread at a time uses an
// encoder.

struct AacEncoder;

// 1 or 2 channels at one of the 12 rates of AAC from 8000 to 96000 Hz; null otherwise.
AacEncoder* AacCreateEncoder(int rate, int channels, int bitRate);
void AacDestroyEncoder(AacEncoder* encoder); // may be null

// Any number of samples, interleaved. They are kept until 1024 a channel make a frame.
void AacPutSamples(AacEncoder* encoder, const int16_t* samples, size_t count);

// Frames without headers, oldest first, valid until the next call. False when there is none.
bool AacNextFrame(AacEncoder* encoder, const uint8_t*& bytes, size_t& length);

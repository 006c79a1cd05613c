#pragma once

#include "swf/SoundRecord.h"

#include <cstdint>

// What happens to a block of samples between a decoder and the device. All works in
// place, on interleaved frames; formats are the low four bits of SoundFormat words.

// Brings samples44 frames (as many as that is at the source's rate) to another rate, size
// and number of channels. The block has room for the larger of the two; previousFrame is
// the last frame before it, in the source's format.
void ConvertSoundFormat(int samples44, void* block, uint32_t source, uint32_t target, const uint8_t* previousFrame);

// The block begins at that position (44100 Hz samples since the sound began).
void ApplySoundEnvelope(int samples44, uint32_t format, void* block, int position, const SoundEnvelope& envelope);

// 16-bit samples only.
void ApplySoundTransform(int16_t* samples, int frames, uint32_t format, const SoundTransform& transform);
void ApplySoundTransformPlain(int16_t* samples, int frames, uint32_t format, const SoundTransform& transform);

// What first and then second do. Out may be one of them.
void CombineSoundTransforms(SoundTransform& out, const SoundTransform& first, const SoundTransform& second);

// Adds samples, taken from their silence, to a running sum, and makes samples of that.
void AddToSum(int32_t* sum, const void* samples, int count, bool is16Bit);
void StoreSum(void* samples, const int32_t* sum, int count, bool is16Bit);

void FillSilence(void* samples, int bytes, bool is16Bit);

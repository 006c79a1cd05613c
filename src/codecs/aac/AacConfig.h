#pragma once

#include "codecs/BitReader.h"
#include "codecs/aac/AacTypes.h"

// The configuration of an AAC stream.

const char* AacObjectTypeName(int type);

// The table that an arbitrary sampling frequency uses.
int NearestAacRateIndex(int sampleRate);

// Fills the info from its data: an AudioSpecificConfig or the begin of an ADTS
// stream. kAacNeedsData without any, kAacUnsupported when it can't be read.
int ParseAacDecoderSpecificInfo(AacDecoderSpecificInfo& info);

// Whether this decoder can play such a stream.
bool IsAacSupported(int objectType, int sampleRate, int channels);

// Moves past a program config element; the answer is how many channel elements it lists.
int ParseProgramConfigElement(BitReader& reader);

// Whether 32 bits begin an ADTS frame.
bool IsAdtsHeader(uint32_t bits);

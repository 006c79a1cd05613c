#pragma once

#include "codecs/BitReader.h"
#include "codecs/aac/AacChannel.h"
#include "codecs/aac/AacTypes.h"

// Reads the channel elements of a frame. Anything that the syntax forbids ends with
// an error at once.

struct AacSyntaxContext {
    int objectType;
    int rateIndex;
};

int ParseSingleChannelElement(BitReader& reader, const AacSyntaxContext& context, AacChannelItem& channel, bool isLfe);
int ParseChannelPairElement(
    BitReader& reader, const AacSyntaxContext& context, AacChannelItem& first, AacChannelItem& second);

// Scales the values that were read: fills the spectrum.
void InverseQuantize(AacChannelItem& channel);

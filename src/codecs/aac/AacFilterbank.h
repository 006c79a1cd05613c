#pragma once

#include "codecs/aac/AacChannel.h"

// Turns a channel's spectrum into samples and keeps the half that overlaps the next
// frame. Moves on to the next window shape.
void RunAacFilterbank(AacChannelItem& channel);
void RunAacFilterbankPlain(AacChannelItem& channel); // one value at a time

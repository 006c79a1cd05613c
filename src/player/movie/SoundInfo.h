#pragma once

#include "swf/SoundRecord.h"

class SParser;

// How a sound is started.
struct SoundInfo {
    static constexpr int kOfButton = 4; // the volume of buttons applies

    bool stop = false;    // end it instead
    int channelFlags = 0; // 1: not while it plays already; kOfButton
    int inPoint = 0;      // 44100 Hz samples
    int outPoint = 0x7fffffff;
    int loops = 0;
    SoundEnvelope envelope;
};

void ReadSoundInfo(SParser& reader, SoundInfo& out);

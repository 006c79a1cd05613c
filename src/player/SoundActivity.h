#pragma once

#include "memory/Locks.h"

class MixerChannel;

// Sounds and videos that play, and what content has asked of 3D hardware; only
// SoundServices.cpp uses it.
struct SoundActivity : FixedObject {
    ~SoundActivity() { FixedFree(finished); }

    MixerChannel** finished = nullptr; // whose events are due; under the player's lock
    int finishedCount = 0;
    int finishedCapacity = 0;
    double lastTime = 0;
    int audioCodecs = 0; // that are active
    int videoCodecs = 0;

    bool wantsStage3D = false;
    bool usesDomainMemory = false;
    bool depthAndStencilRecorded = false;
    bool depthAndStencil = false;
};

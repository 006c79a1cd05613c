#pragma once

#include "windef.h"

#include <cstdint>

// Plays and records at once, and takes what it plays out of what it records. It runs on a
// thread of its own as long as it lives. Any thread may call it.

struct VoiceEngine;
struct VoiceEngineOutput;

struct VoiceEngineOptions {
    enum Mode {
        kFullDuplex = 1,
        kHalfDuplex, // the user isn't recorded while others are heard
        kHalfDuplexInTime,
        kHeadset,     // there are no echoes
        kSpeakerMute, // nothing is played
        kOff,         // echoes stay
    };
    int mode = kFullDuplex;
    int echoPathMs = 128;    // how long echoes take at most
    bool isNonLinear = true; // loudspeakers distort: what is left of echoes is turned down
    bool suppressesNoise = true;

    bool operator==(const VoiceEngineOptions&) const = default;
};

VoiceEngine* VoiceEngineCreate();             // null when there is nothing to record with
void VoiceEngineDestroy(VoiceEngine* engine); // when nobody uses it any more

// A recording device of waveIn is open only from when it is selected until it is released. Answers the
// number of this selection, which ends with the next one; 0: it doesn't open. What is read was recorded
// afterwards.
int VoiceEngineSelectInput(VoiceEngine* engine, UINT device);
void VoiceEngineReleaseInput(VoiceEngine* engine, int turn);
bool VoiceEngineHasInput(VoiceEngine* engine, int turn); // false when that has ended, or the device has vanished

VoiceEngineOptions VoiceEngineGetOptions(VoiceEngine* engine);
void VoiceEngineSetOptions(VoiceEngine* engine, const VoiceEngineOptions& options);

// So many recorded samples, mono, at any rate that stays the same from call to call. False
// when they haven't come within some milliseconds.
bool VoiceEngineRead(VoiceEngine* engine, int rate, int16_t* samples, int count, bool& hasVoice);

// Plays what pull gives, always all frames: stereo, 44100 Hz. The engine's thread calls it.
VoiceEngineOutput* VoiceEngineAddOutput(
    VoiceEngine* engine, void (*pull)(void* user, int16_t* out, int frames), void* user);
void VoiceEngineRemoveOutput(VoiceEngine* engine, VoiceEngineOutput* output); // pull isn't running afterwards

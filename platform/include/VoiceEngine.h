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
        kHalfDuplex, // nobody is recorded while somebody is heard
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

// With a recording device of waveIn. Null when it doesn't open.
VoiceEngine* VoiceEngineCreate(UINT device);
void VoiceEngineDestroy(VoiceEngine* engine);                  // when nobody uses it any more
bool VoiceEngineSelectInput(VoiceEngine* engine, UINT device); // what is read was recorded afterwards
bool VoiceEngineHasInput(VoiceEngine* engine);                 // false when it has vanished: until it is selected again

VoiceEngineOptions VoiceEngineGetOptions(VoiceEngine* engine);
void VoiceEngineSetOptions(VoiceEngine* engine, const VoiceEngineOptions& options);

// So many recorded samples, mono, at any rate that stays the same from call to call. False
// when they haven't come within some milliseconds.
bool VoiceEngineRead(VoiceEngine* engine, int rate, int16_t* samples, int count, bool& hasVoice);

// Plays what pull gives, always all frames: stereo, 44100 Hz. The engine's thread calls it.
VoiceEngineOutput* VoiceEngineAddOutput(
    VoiceEngine* engine, void (*pull)(void* user, int16_t* out, int frames), void* user);
void VoiceEngineRemoveOutput(VoiceEngine* engine, VoiceEngineOutput* output); // pull isn't running afterwards

#pragma once

#include "windef.h"

// One event as it entered. It becomes a message only when its thread takes it: then it is known
// which windows have the capture and the focus, and where the windows lie.

constexpr BYTE kHeldShift = 1;
constexpr BYTE kHeldControl = 2;
constexpr BYTE kHeldAlt = 4;
constexpr BYTE kCapsLock = 8;
constexpr BYTE kNumLock = 16;
constexpr BYTE kScrollLock = 32;
constexpr BYTE kHeldLeft = 64; // mouse buttons
constexpr BYTE kHeldRight = 128;

// Units that one key can type: one that composes may give several.
constexpr int kMaxKeyText = 7;

enum class InputKind : BYTE {
    Move,
    Button,
    Wheel,
    Key,
    Character,   // what TranslateMessage() made of a key
    Composition, // what an input method makes of several
    Touch,
    Activation, // the user turned to a window, or away from the program
    Close,      // the cross of a window
};

struct InputEvent {
    InputKind kind;
    DWORD time;   // as GetTickCount()
    HWND window;  // the top-level window under the cursor, or that is touched, activated or closed
    POINT point;  // of the cursor, on the screen
    BYTE button;  // 0 left, 1 right, 2 middle
    BYTE key;     // virtual key
    bool isRight; // of Shift, Control and Alt
    BYTE scanCode;
    bool isDown;
    bool isRepeat;
    bool isExtended; // arrows and the like, beside the number pad
    BYTE modifiers;  // kHeld..., when the event came
    int wheel;       // 120 a notch
    BYTE textLength;
    WCHAR text[kMaxKeyText]; // what the key types; for Character the first is the only one
    WCHAR character;         // of Key: what it types where nothing was composed before; 0: nothing
    LPARAM keyData;          // of Character: that of its key
    bool isSystem;           // of Character: typed with Alt
    unsigned composition;    // of Composition: which
    unsigned activations;    // of Activation: Desktop::activations, as the display knew it
    DWORD touchId;
    DWORD touchFlags; // TOUCHEVENTF_...
    SIZE contact;     // hundredths of a pixel; 0 when unknown
};

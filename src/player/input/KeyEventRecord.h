#pragma once

#include <cstdint>

// One key as the player sees it.
struct KeyEventRecord {
    int32_t code = 0;           // of a special key one of SpecialKey, else the character
    int32_t scriptKeyCode = -1; // for SL3 scripts; -1: follows from the code
    bool special = false;       // no character
    bool shift = false;
    bool control = false; // without Alt, so that AltGr doesn't count
    bool reserved = false;
    bool noText = false; // never becomes text
    bool numpad = false;
    bool held = false; // at the moment of the message
    bool pressed = true;
    int32_t location = 0; // 0 standard, 1 left, 2 right, 3 the numeric keypad

    bool operator==(const KeyEventRecord&) const = default;
};

enum SpecialKey : int32_t {
    kKeyLeft = 1,
    kKeyRight = 2,
    kKeyHome = 3,
    kKeyEnd = 4,
    kKeyInsert = 5,
    kKeyDelete = 6,
    kKeyClear = 7, // edit commands come as keys too: this and the next
    kKeyBackspace = 8,
    kKeyCut = 9,
    kKeyCopy = 10,
    kKeyPaste = 11,
    kKeySelectAll = 12,
    kKeyEnter = 13,
    kKeyUp = 14,
    kKeyDown = 15,
    kKeyPageUp = 16,
    kKeyPageDown = 17,
    kKeyTab = 18,
    kKeyEscape = 19,
    kKeyUndo = 20,
    kKeyPause = 22,
    kKeyCapsLock = 23,
    kKeyNumLock = 24,
    kKeyScrollLock = 25,
    kKeySpace = 32,
    kKeyF1 = 41, // F15 is 55
    kKeyLeftWindows = 56,
    kKeyRightWindows = 57,
    kKeyApplications = 58,
    kKeyShift = 101,
    kKeyControl = 102,
};

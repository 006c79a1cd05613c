#pragma once

#include <cstdint>

enum SpecialKey : int32_t {
    kKeyLeft = 1,
    kKeyRight = 2,
    kKeyHome = 3,
    kKeyEnd = 4,
    kKeyInsert = 5,
    kKeyDelete = 6,
    kKeyClear = 7, // an edit command; these come as keys too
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

// One key as the player sees it.
struct KeyEventRecord {
    int32_t code = 0;           // of a special key one of SpecialKey, else the character
    int32_t scriptKeyCode = -1; // the virtual key; -1: an edit command of a menu
    bool special = false;       // no character
    bool shift = false;
    bool control = false; // without Alt, so that AltGr doesn't count
    bool reserved = false;
    bool held = false; // at the moment of the message
    bool pressed = true;
    int32_t location = 0; // 0 standard, 1 left, 2 right, 3 the numeric keypad

    bool operator==(const KeyEventRecord&) const = default;

    // What scripts call the character of the key; 0: none.
    int Character() const
    {
        if (!special)
            return code;
        switch (code) {
        case kKeyDelete:
            return 127;
        case kKeyBackspace:
        case kKeyEnter:
        case kKeySpace:
            return code;
        case kKeyTab:
            return 9;
        case kKeyEscape:
            return 27;
        default:
            return 0;
        }
    }
};

#pragma once

#include "windef.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter" // harmless bases name what they ignore

// What the add-in for meetings hears from the player's window. This base wants nothing.
class AddInHooks {
public:
    virtual ~AddInHooks() = default;

    // The hidden key sequence of the preferences; true with its last key.
    virtual bool MatchPreferencesKeySequence(int key) { return false; }
    virtual void ShowPreferences(HWND owner) { }
};

#pragma GCC diagnostic pop

#pragma once

#include "HarmlessBases.h"
#include "windef.h"

HARMLESS_BASES_BEGIN

// What the add-in for meetings hears from the player's window. This base wants nothing.
class AddInHooks {
public:
    virtual ~AddInHooks() = default;

    // The hidden key sequence of the preferences; true with its last key.
    virtual bool MatchPreferencesKeySequence(int key) { return false; }
    virtual void ShowPreferences(HWND owner) { }
};

HARMLESS_BASES_END

#pragma once

#include "player/script/ScriptValue.h"
#include "vm/Atom.h"

class MovieToplevel;

// Values that pass between the two script machines. Both directions may run script, and
// raise its errors.

// A sprite becomes its clip. Other objects stay what they are, inside of an object that the
// older machine only passes on.
ScriptValue ToOldValue(MovieToplevel* toplevel, Atom value);
// Arrays, dates and objects are copied. Functions stay behind.
Atom FromOldValue(MovieToplevel* toplevel, const ScriptValue& value);

// Native objects that work through an object of the older machine are passed on as that.
class OldPeerHolder {
public:
    virtual ~OldPeerHolder() = default;
    virtual ScriptObject* oldPeer() const = 0; // may be null
};

#pragma once

#include "vm/VMObject.h"

// The functions that stand in no package.
class PlayerScript {
public:
    static void trace(VMObject* global, const Atom* rest, int count); // a line of the player's log
    static bool watson(VMObject* global, int32_t id); // whether this is the player, for built-in scripts
};

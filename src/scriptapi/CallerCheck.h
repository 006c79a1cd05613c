#pragma once

#include "player/script/NativeCallers.h"

class MethodEnvironment;

// Thunks of natives that aren't for everybody ask this before they convert their arguments.
// False: the native does nothing. With a refusal its SecurityError is raised instead.
bool MayCall(MethodEnvironment* env, NativeCallers callers, int refusal);

// What others get when the mark names no error.
constexpr int NativeRefusal(NativeCallers callers)
{
    constexpr int kNotOwner = 2070, kNeedsUser = 2176;
    return callers == NativeCallers::owner ? kNotOwner : callers == NativeCallers::dialog ? kNeedsUser : 0;
}

#pragma once

#include "player/script/NativeCallers.h"
#include "vm/ScriptError.h"

class MethodEnvironment;

// Thunks of natives that aren't for everybody ask this before they convert their arguments.
// False: the native does nothing. With a refusal that SecurityError is raised instead.
bool MayCall(MethodEnvironment* env, NativeCallers callers, ScriptError refusal);

// What others get when the mark names no error.
constexpr ScriptError NativeRefusal(NativeCallers callers)
{
    return callers == NativeCallers::owner ? ScriptError::NotStageOwner
        : callers == NativeCallers::dialog ? ScriptError::AccessNeedsUserAction
                                           : ScriptError::None;
}

#pragma once

#include "swf/ActionCodes.h"

#include <string_view>

namespace scriptc {

constexpr int kWithCode = -2;

// What action::Name(...) writes, by the columns of ACTION_CODES.
struct NamedAction {
    std::string_view name;
    int code;
    int operands;
    bool pushes;
    std::string_view immediates;
};

constexpr NamedAction kNamedActions[] = {
#define V(code, name, operands, pushes, immediates) { #name, code, operands, pushes, immediates },
    ACTION_CODES(V)
#undef V
};

constexpr const NamedAction* FindNamedAction(std::string_view name)
{
    for (const NamedAction& action : kNamedActions) {
        if (action.name == name && action.operands != kWithCode)
            return &action;
    }
    return nullptr;
}

// The flags of GetURL2.
constexpr int kMethod = 3; // how the timeline's variables are sent; 0: not at all
constexpr int kIntoClip = 0x40;
constexpr int kVariables = 0x80;

// Functions that scripts call by their name alone and that are actions. All others are there at run time, as functions
// of _global or as methods of the timeline: play(), gotoAndStop(frame), getURL(url), and removeMovieClip() without the
// clip that it takes here.
struct GlobalFunction {
    std::string_view name;
    int code;
    const char* operands[8]; // as they are pushed; "%1" is the first argument, put behind the text before it
    int flags = 0;           // of GetURL2; with kMethod one more argument may name it
};

constexpr GlobalFunction kGlobalFunctions[] = {
    { "call", kActionCall, { "%1" } },
    { "chr", kActionAsciiToChar, { "%1" } },
    { "duplicateMovieClip", kActionCloneSprite, { "%1", "%2", "%3" } },
    { "eval", kActionGetVariable, { "%1" } },
    { "getProperty", kActionGetProperty, { "%1", "%2" } },
    { "getTimer", kActionGetTime, {} },
    { "getVersion", kActionGetVariable, { "/:$version" } },
    { "int", kActionToInteger, { "%1" } },
    { "length", kActionStringLength, { "%1" } },
    { "loadMovie", kActionGetURL2, { "%1", "%2" }, kIntoClip | kMethod },
    { "loadMovieNum", kActionGetURL2, { "%1", "_level%2" }, kMethod },
    { "loadVariables", kActionGetURL2, { "%1", "%2" }, kIntoClip | kVariables | kMethod },
    { "loadVariablesNum", kActionGetURL2, { "%1", "_level%2" }, kVariables | kMethod },
    { "mbchr", kActionMBAsciiToChar, { "%1" } },
    { "mblength", kActionMBStringLength, { "%1" } },
    { "mbord", kActionMBCharToAscii, { "%1" } },
    { "mbsubstring", kActionMBStringExtract, { "%1", "%2", "%3" } },
    { "ord", kActionCharToAscii, { "%1" } },
    { "print", kActionGetURL2, { "Print:#%2", "%1" } },
    { "printAsBitmap", kActionGetURL2, { "PrintAsBitmap:#%2", "%1" } },
    { "printAsBitmapNum", kActionGetURL2, { "PrintAsBitmap:#%2", "_level%1" } },
    { "printNum", kActionGetURL2, { "Print:#%2", "_level%1" } },
    { "random", kActionRandomNumber, { "%1" } },
    { "removeMovieClip", kActionRemoveSprite, { "%1" } },
    { "set", kActionSetVariable, { "%1", "%2" } },
    { "setProperty", kActionSetProperty, { "%1", "%2", "%3" } },
    { "startDrag", kActionStartDrag, { "0", "0", "%1" } },
    { "startDrag", kActionStartDrag, { "0", "%2", "%1" } },
    { "startDrag", kActionStartDrag, { "%3", "%4", "%5", "%6", "1", "%2", "%1" } },
    { "stopAllSounds", kActionStopSounds, {} },
    { "substring", kActionStringExtract, { "%1", "%2", "%3" } },
    { "targetPath", kActionTargetPath, { "%1" } },
    { "toggleHighQuality", kActionToggleQuality, {} },
    { "trace", kActionTrace, { "%1" } },
    { "unloadMovie", kActionGetURL2, { "", "%1" }, kIntoClip },
    { "unloadMovieNum", kActionGetURL2, { "", "_level%1" } },
    { "vxcommand", kActionGetURL2, { "VXCommand:%1", "" } },
    { "vxcommand", kActionGetURL2, { "VXCommand:%1", "%2" } },
};

} // namespace scriptc

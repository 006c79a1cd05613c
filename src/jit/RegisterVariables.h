#pragma once

#include "jit/IrForm.h"

#include <algorithm>

// Variables of the method that have a register of their own instead of their place in the frame.
// Functions that are called don't keep all of these registers, and an error leads to the handler
// with others in them, so around a call the variables that are read later are in their places.
//
// Each label tells which of them are read behind it (liveVariables).
struct RegisterVariables {
    static constexpr uint32_t kDoubles = 8; // come first
    static constexpr uint32_t kWords = 6;   // the most used one first
    static constexpr uint32_t kKept = 4;    // so many of the words stay where they are over calls
    static constexpr uint32_t kCount = kDoubles + kWords;
    static constexpr int32_t kNone = -1;

    RegisterVariables() { std::fill_n(places, kCount, kNone); }

    IrInstruction* area = nullptr;          // where all variables have their places
    const IrInstruction* handler = nullptr; // the label to which an error in any call may lead
    int32_t places[kCount];                 // in the area; kNone: such a register isn't needed
};

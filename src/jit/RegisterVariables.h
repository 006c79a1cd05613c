#pragma once

#include "jit/IrForm.h"

// Variables of the method that have a register of their own instead of their place in the frame:
// the assembler takes XMM15 and down to XMM8. Functions that are called don't keep these registers, and an
// error leads to the handler with others in them, so around a call the variables that are read
// later are in their places.
//
// Each label tells by its assembler bits, one for each variable, which of them are read behind it.
struct RegisterVariables {
    static constexpr uint32_t kMaxCount = 8;

    IrInstruction* area = nullptr;          // where all variables have their places
    const IrInstruction* handler = nullptr; // the label to which an error in any call may lead
    uint32_t count = 0;
    int32_t places[kMaxCount] = {}; // in the area
};

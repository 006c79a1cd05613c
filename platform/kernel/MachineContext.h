#pragma once

#include "dbghelp.h"

#include <ucontext.h>

// The registers that a signal found, in the form of dumps.
void FillContext(const ucontext_t& registers, CONTEXT& context);

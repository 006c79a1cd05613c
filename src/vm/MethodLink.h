#pragma once

#include "vm/CallStack.h"

// The link of a running script method, which also says where in the source it is.
struct MethodLink : CallStackLink {
    uint32_t line; // 0: the block doesn't say
};

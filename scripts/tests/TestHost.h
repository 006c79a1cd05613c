#pragma once

#include "vm/VMObject.h"

#include <string>

// The native side of what test programs find besides the built-in classes.
class TestHost {
public:
    static void trace(VMObject* global, const Atom* rest, int count);
    static void collect(VMObject* global);

    static std::string output; // of the running program, in UTF-8
    static void (*onTrace)();  // a line more; null: nobody waits for it
};

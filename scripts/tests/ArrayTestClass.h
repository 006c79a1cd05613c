#pragma once

#include "vm/ClassClosure.h"
#include "vmlib/ArrayObject.h"

// Arrays with nothing but their storage.
class ArrayTestClass final : public ClassClosure {
public:
    explicit ArrayTestClass(ScriptVTable* classVTable)
        : ClassClosure(classVTable)
    {
        createPrototype();
    }
};

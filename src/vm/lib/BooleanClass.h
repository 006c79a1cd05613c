#pragma once

#include "vm/ClassClosure.h"

// Its instances are plain values; new and a call both convert.
class BooleanClass final : public ClassClosure {
public:
    explicit BooleanClass(ScriptVTable* classVTable)
        : ClassClosure(classVTable)
    {
        createPrototype();
    }

    Atom call(int argc, Atom* argv) override { return construct(argc, argv); }
    Atom construct(int argc, Atom* argv) override { return Atom::OfBool(argc > 0 && argv[1].toBoolean()); }
};

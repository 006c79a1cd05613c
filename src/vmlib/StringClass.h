#pragma once

#include "vm/ClassClosure.h"
#include "vm/String.h"

// Its instances are plain values; new and a call both convert.
class StringClass final : public ClassClosure {
public:
    explicit StringClass(ScriptVTable* classVTable);
    Atom call(int argc, Atom* argv) override { return construct(argc, argv); }
    Atom construct(int argc, Atom* argv) override;

    String* fromCharCode(const Atom* codes, int count);
};

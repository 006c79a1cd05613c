#pragma once

#include "vm/ClassClosure.h"

class NamespaceClass final : public ClassClosure {
public:
    explicit NamespaceClass(ScriptVTable* classVTable);
    Atom call(int argc, Atom* argv) override; // gives back a single namespace
    // From nothing, from a value that names it, or from a prefix and an address; PrefixWithoutNamespace for
    // a prefix without address.
    Atom construct(int argc, Atom* argv) override;
};

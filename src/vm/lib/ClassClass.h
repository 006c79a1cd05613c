#pragma once

#include "vm/ClassClosure.h"
#include "vm/Toplevel.h"

// The class of classes, which only code can make.
class ClassClass final : public ClassClosure {
public:
    using ClassClosure::ClassClosure;

    Atom construct(int, Atom*) override { toplevel()->throwTypeError(ScriptError::PropertyIsNoConstructor); }
};

#pragma once

#include "vm/ClassClosure.h"

// The classes of numbers. Their instances are plain values; new and a call both convert.

class NumberClass final : public ClassClosure {
public:
    explicit NumberClass(ScriptVTable* classVTable);
    Atom call(int argc, Atom* argv) override { return construct(argc, argv); }
    Atom construct(int argc, Atom* argv) override;

    double _minValue();                                              // above 0
    String* _numberToString(double value, int32_t radix);            // WrongRadix
    String* _convert(double value, int32_t precision, int32_t mode); // of NumberFormat; WrongPrecision
};

class IntClass final : public ClassClosure {
public:
    explicit IntClass(ScriptVTable* classVTable);
    Atom call(int argc, Atom* argv) override { return construct(argc, argv); }
    Atom construct(int argc, Atom* argv) override;
};

class UIntClass final : public ClassClosure {
public:
    explicit UIntClass(ScriptVTable* classVTable);
    Atom call(int argc, Atom* argv) override { return construct(argc, argv); }
    Atom construct(int argc, Atom* argv) override;
};

#pragma once

#include "vm/ClassClosure.h"
#include "vm/String.h"

class ArrayObject;
class RegExpObject;

// Its instances are plain values; new and a call both convert.
class StringClass final : public ClassClosure {
public:
    explicit StringClass(ScriptVTable* classVTable);
    Atom call(int argc, Atom* argv) override { return construct(argc, argv); }
    Atom construct(int argc, Atom* argv) override;

    // --- Natives

    String* fromCharCode(const Atom* codes, int count);
    // Whatever is no expression becomes one.
    ArrayObject* _match(String* text, Atom pattern); // null without a match
    int32_t _search(String* text, Atom pattern);     // -1 without a match
    // Here it stays the text to look for.
    ArrayObject* _split(String* text, Atom delimiter, uint32_t limit);
    String* _replace(String* text, Atom pattern, Atom replacement); // only an expression can replace more than once

private:
    RegExpObject* asRegExp(Atom value); // null for any other value
    RegExpObject* toRegExp(Atom value);
};

#pragma once

#include "vm/ClassClosure.h"

class ArrayObject;
class FunctionObject;

// Reads and writes values as JSON text; what scripts choose beside that is done in script.
class JSONClass final : public ClassClosure {
public:
    explicit JSONClass(ScriptVTable* classVTable)
        : ClassClosure(classVTable)
    {
        createPrototype();
    }

    // Natives
    Atom parseCore(String* text); // JsonWrongText for anything else
    // names: the properties to write, null for all; replacer: may be null. Null when the
    // value can't be written; JsonCycle for one that contains itself.
    String* stringifySpecializedToString(Atom value, ArrayObject* names, FunctionObject* replacer, String* gap);
};

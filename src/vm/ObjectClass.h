#pragma once

#include "vm/ClassClosure.h"

// The class Object and its natives, which work on any value.
class ObjectClass final : public ClassClosure {
public:
    explicit ObjectClass(ScriptVTable* classVTable);

    // Both hand a given value back, unless it is null or undefined.
    Atom call(int argc, Atom* argv) override;
    Atom construct(int argc, Atom* argv) override;

    // Once the class Function exists: functions are the prototypes of classes.
    void linkPrototypes(ClassClosure* functionClass);

    bool _hasOwnProperty(Atom value, String* name);
    bool _propertyIsEnumerable(Atom value, String* name);
    void _setPropertyIsEnumerable(Atom value, String* name, bool enumerable);
    bool _isPrototypeOf(Atom prototype, Atom value);
    String* _toString(Atom value);
};

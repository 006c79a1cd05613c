#pragma once

#include "vm/ClassClosure.h"

class HeapHashtable;

// Takes objects as keys, by identity. All other keys are names, as in any object.
class DictionaryObject final : public VMObject {
public:
    using VMObject::VMObject;

    // Native. With weak keys an entry goes when nothing else keeps its key.
    void init(bool weakKeys);
    bool hasWeakKeys();

    Atom getPropertyByName(Atom name) override;
    void setPropertyByName(Atom name, Atom value) override;
    bool deletePropertyByName(Atom name) override;
    bool hasPropertyByName(Atom name) override;

    Atom nameAtIndex(int index) override;
    Atom valueAtIndex(int index) override;
    int nextIndex(int index) override;

private:
    uint32_t* tableWord();  // where the machine looks for the properties of dictionaries
    HeapHashtable* table(); // null for instances of sealed subclasses, which hold nothing
};

class DictionaryClass final : public ClassClosure {
public:
    explicit DictionaryClass(ScriptVTable* classVTable);
};

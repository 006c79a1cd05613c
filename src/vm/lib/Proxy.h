#pragma once

#include "vm/ClassClosure.h"

// What scripts do with such an object becomes calls of its methods in the namespace
// "sl3/proxy". Names are given to them as a QName, indexes as text.
class ProxyObject final : public VMObject {
public:
    using VMObject::VMObject;

    bool isAttribute(Atom name); // native

    Atom getDescendants(const Multiname& name) override;
    Atom callProperty(const Multiname& name, int argc, Atom* argv) override;

    Atom getPropertyByName(Atom name) override;
    void setPropertyByName(Atom name, Atom value) override;
    bool deletePropertyByName(Atom name) override;
    bool hasPropertyByName(Atom name) override;

    Atom getPropertyByMultiname(const Multiname& name) override;
    void setPropertyByMultiname(const Multiname& name, Atom value) override;
    bool deletePropertyByMultiname(const Multiname& name) override;
    bool hasPropertyByMultiname(const Multiname& name) override;

    Atom getPropertyByIndex(uint32_t index) override;
    void setPropertyByIndex(uint32_t index, Atom value) override;
    bool deletePropertyByIndex(uint32_t index) override;
    bool hasPropertyByIndex(uint32_t index) override;

    Atom nameAtIndex(int index) override;
    Atom valueAtIndex(int index) override;
    int nextIndex(int index) override;

private:
    Atom callMethod(const char* method, int argc, Atom* argv); // argv[0] is the receiver's place
    Atom callMethod(const char* method, Atom argument);
    Atom nameOf(const Multiname& name);
    Atom nameOf(uint32_t index);
};

class ProxyClass final : public ClassClosure {
public:
    explicit ProxyClass(ScriptVTable* classVTable)
        : ClassClosure(classVTable)
    {
        createPrototype();
    }
};

#pragma once

#include "vm/VMObject.h"

// Allocates and constructs an instance; the initialiser of the class runs later.
using InstanceCreationProc = VMObject* (*)(ClassClosure* cls);

// The object that scripts see as a class.
class ClassClosure : public VMObject {
public:
    explicit ClassClosure(ScriptVTable* classVTable);
    ClassClosure(ScriptVTable* classVTable, InstanceCreationProc creationProc);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    Atom call(int argc, Atom* argv) override;      // converts to the class's type
    Atom construct(int argc, Atom* argv) override; // new
    String* toObjectString() override;             // "[class Name]"
    ClassClosure* asClassClosure() override { return this; }

    ScriptVTable* instanceVTable() const;
    Traits* instanceTraits() const; // null for what isn't a class of instances

    VMObject* prototype() const { return m_prototype; }
    Atom get_prototype(); // undefined without one
    void set_prototype(VMObject* prototype);
    void createPrototype();           // a plain object
    void setupPrototypeConstructor(); // of a prototype that it makes where there is none
    void guardWithPrototype();

    VMObject* newObject(); // without arguments
    Atom constructInstance(InstanceCreationProc proc, int argc, Atom* argv);

    // Construct with boxed arguments, for native code.
    VMObject* constructInts(int32_t a, int32_t b);
    VMObject* constructWith2Numbers(double a, double b);
    VMObject* constructWith4Numbers(double a, double b, double c, double d);
    VMObject* constructWith6Numbers(double a, double b, double c, double d, double e, double f);
    VMObject* constructWith8Numbers(double a, double b, double c, double d, double e, double f, double g, double h);

    bool isInstance(Atom value) const;
    Atom coerce(Atom value) const;

    InstanceCreationProc creationProc() const { return m_creationProc; }

    // --- Creation procedures

    static VMObject* createPlainInstance(ClassClosure* cls);
    [[noreturn]] static VMObject* constructNotAllowed(ClassClosure* cls); // ClassNotConstructible
    static VMObject* firstInstanceTrampoline(ClassClosure* cls);          // until the first instance is made

    // --- Creation of class objects

    // Of classes without native code. The base class object is the one that the
    // new class extends, null for none.
    static ClassClosure* createClass(ScriptVTable* classVTable, ClassClosure* base);
    static InstanceCreationProc inheritedCreationProc(ScriptVTable* classVTable, ClassClosure* base);

private:
    static InstanceCreationProc chooseCreationProc(ScriptVTable* instanceVTable, InstanceCreationProc proposed);
    void installCreationProc(InstanceCreationProc proposed);
    template <class... Arguments> VMObject* constructWith(Arguments... arguments);

    CountedRef<VMObject> m_prototype;
    InstanceCreationProc m_creationProc = nullptr;
};

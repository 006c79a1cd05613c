#pragma once

#include "vm/ClassClosure.h"

class CallTarget;
class CapturedScope;
class MethodEnvironment;
class ScopeTypeChain;

// What the objects of a type share at run time under one toplevel: the methods bound
// to their scopes, and how instances are made. A class object's own table also names
// that of its instances.
class ScriptVTable final : public CollectedObject {
public:
    static constexpr uint32_t kInterfaceSlots = 7;

    // Room for the methods of the type, whose members are worked out when needed.
    static ScriptVTable* create(Traits* traits, ScriptVTable* base, Toplevel* toplevel);
    // Linked tables for vectors of a further element type; the class's own is answered.
    // pattern: that of the class Vector.<*>, which has the methods.
    static ScriptVTable* createVectorClass(ScriptVTable* pattern, Traits* element);

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    // Binds the methods to their scope, once. Methods that are inherited as they are
    // share the environment of the base.
    void link(CapturedScope* scope);
    bool isLinked() const { return m_linked; }

    [[noreturn]] static VMObject* noInstanceCreation(ClassClosure* cls); // CorruptBytecode

    TracedRef<Toplevel> toplevel;
    TracedRef<Traits> traits;
    TracedRef<ScriptVTable> base;
    TracedRef<ScriptVTable> instance;  // of a class
    TracedRef<MethodEnvironment> init; // runs the initialiser of the instance, class or script
    InstanceCreationProc creationProc; // how the class with these instances makes one

    // What answers the methods of interfaces in compiled code: by their id modulo 7.
    TracedRef<CallTarget> interfaceMethods[kInterfaceSlots];

    uint32_t methodCount() const { return m_methodCount; }
    MethodEnvironment* method(uint32_t dispatchId) const { return methods[dispatchId]; }

private:
    ScriptVTable(Traits* traits, ScriptVTable* base, Toplevel* toplevel, uint32_t methodCount);

    bool m_linked = false;
    uint32_t m_methodCount;

public:
    TracedRef<MethodEnvironment> methods[]; // by dispatch id
};

#pragma once

#include "vm/MethodEnvironment.h"
#include "vm/exec/CodeWriter.h"

enum class JitMode : uint32_t {
    Default, // what runs once is interpreted
    CompileAll,
    InterpretAll,
};

// Listens to the verifier and makes machine code of what it hears. The code that asked for it
// deletes it, also after abort.
class MethodCompiler : public CodeWriter {
public:
    virtual NativeEntry emitNativeCode() = 0; // empty when it can't
};

// The compiler, as the machine knows it. It stands beside the machine and uses all of it.
class CompilerHooks {
public:
    virtual ~CompilerHooks() = default;
    virtual MethodCompiler* newCompiler(MethodInfo* method, MethodSignatureRecord* signature, Toplevel* toplevel) = 0;
    // Code of the pool is made between the two, and none of it runs: its memory changes only once.
    virtual void beginBatch(AbcPool* /*pool*/) { }
    virtual void endBatch(AbcPool* /*pool*/) { }
    // Does what coerceEnter does, for this signature alone; null when there is nothing to gain.
    virtual InvokeEntry makeInvokeStub(MethodInfo* method) = 0;
};

// Set by the host from the player's settings.
struct ExecutionSettings {
    enum JitFlags : uint32_t {
        kCommonSubexpressions = 0x001,
        kSse2 = 0x002,
        kConditionalMoves = 0x004,
        kRandomTraps = 0x080, // hardening, with the next
        kRandomNops = 0x100,
    };

    CompilerHooks* compiler = nullptr; // null: everything is interpreted
    uint32_t jitFlags = kCommonSubexpressions | kSse2 | kConditionalMoves;
    JitMode mode = JitMode::Default;
    bool jitFailureIsFatal = false;
    bool inlining = true;
    bool interruptChecks = true;
};

class InterpreterCode;

// Decides at a method's first call how it runs, and installs its entries.
class ExecutionManager : public FixedObject {
public:
    explicit ExecutionManager(VMCore* core);

    // --- Told by methods, environments and tables as they come up

    void initMethodInfo(MethodInfo* method);
    void onEnvironmentCreated(MethodEnvironment* env); // takes over the method's entry
    void setupInterfaceTable(ScriptVTable* vtable);

    // --- Entries

    bool isJitEnabled() const;
    bool shouldCompile(const MethodInfo* method, const MethodSignatureRecord* signature) const;
    void prepare(MethodInfo* method, MethodEnvironment* env); // unless it is already
    void compileSoon(MethodEnvironment* env);                 // its method, which was interpreted so far
    void verifyAndCompile(
        MethodInfo* method, MethodSignatureRecord* signature, Toplevel* toplevel, AbcEnvironment* environment);
    void interpret(
        MethodInfo* method, MethodSignatureRecord* signature, Toplevel* toplevel, AbcEnvironment* environment);
    void verifyWithWriter(MethodInfo* method, MethodSignatureRecord* signature, Toplevel* toplevel,
        AbcEnvironment* environment, CodeWriter* writer);
    void setNative(MethodInfo* method);
    void setNativeCode(MethodInfo* method, NativeEntry code);
    void setInterpreted(MethodInfo* method, InterpreterCode* code);

    // --- Calls with spread arguments

    Atom apply(MethodEnvironment* env, Atom receiver, VMObject* source); // its elements by index
    Atom call(MethodEnvironment* env, Atom receiver, int argc, const Atom* arguments);

private:
    InvokeEntry invokeEntryFor(MethodInfo* method) const;

    VMCore* m_core;
};

// The number by which compiled code names a method of an interface: the address of its
// description there, which every class that implements it finds by the name.
uint32_t InterfaceMethodId(const MethodInfo* method);

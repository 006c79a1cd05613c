#pragma once

#include "vm/MethodEnvironment.h"

class CodeWriter;

enum class JitMode : uint32_t {
    Default, // what runs once is interpreted
    CompileAll,
    InterpretAll,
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

    uint32_t jitFlags = kCommonSubexpressions;
    JitMode mode = JitMode::Default;
    bool jitFailureIsFatal = false;
    bool prepareEagerly = false; // methods get no first-call trampolines
    bool inlining = true;
    bool interruptChecks = true;
};

// Decides at a method's first call how it runs, and installs its entries.
class ExecutionManager : public FixedObject {
public:
    explicit ExecutionManager(VMCore* core);
    ~ExecutionManager();

    // --- Told by methods, environments and tables as they come up

    void initMethodInfo(MethodInfo* method);
    void onSignatureResolved(MethodInfo* method, MethodSignatureRecord* signature);
    void onEnvironmentCreated(MethodEnvironment* env); // takes over the method's entry
    void onAbcEnvironmentCreated(AbcEnvironment* environment);
    void setupInterfaceTable(ScriptVTable* vtable);

    // --- Entries

    bool isJitEnabled() const;
    bool shouldCompile(const MethodInfo* method, const MethodSignatureRecord* signature) const;
    void prepare(MethodInfo* method, MethodEnvironment* env);
    void verifyAndCompile(
        MethodInfo* method, MethodSignatureRecord* signature, Toplevel* toplevel, AbcEnvironment* env);
    void verifyWithWriter(MethodInfo* method, MethodSignatureRecord* signature, Toplevel* toplevel, AbcEnvironment* env,
        CodeWriter* writer);
    void setNative(MethodInfo* method);
    void setNativeCode(MethodInfo* method, NativeEntry code);
    void setInterpreted(MethodInfo* method, MethodSignatureRecord* signature);

    // --- Calls with spread arguments

    Atom apply(MethodEnvironment* env, Atom receiver, VMObject* source); // its elements by index
    Atom call(MethodEnvironment* env, Atom receiver, int argc, const Atom* arguments);

private:
    VMCore* m_core;
};

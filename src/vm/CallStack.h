#pragma once

#include <cstdint>

class CodeContext;
class MethodEnvironment;
class Namespace;
class VMCore;

// A running method, or native code that speaks for a code context: a link of the
// chain that begins at VMCore::callStack. Lies in the frame of whoever runs; errors
// that jump out put the chain back by themselves.
struct CallStackLink {
    CallStackLink* outer;
    uintptr_t owner;         // a MethodEnvironment, or with kNative a CodeContext; and the flags
    Namespace* xmlNamespace; // the default of E4X, with kHasXmlNamespace

    static constexpr uintptr_t kNative = 1;
    static constexpr uintptr_t kHasXmlNamespace = 2;

    MethodEnvironment* method() const // null for native code
    {
        return owner & kNative ? nullptr : reinterpret_cast<MethodEnvironment*>(owner & ~uintptr_t(3));
    }
    CodeContext* nativeContext() const
    {
        return owner & kNative ? reinterpret_cast<CodeContext*>(owner & ~uintptr_t(3)) : nullptr;
    }
};

// Makes a code context the innermost one while native code calls script.
class NativeMethodFrame {
public:
    NativeMethodFrame() = default;
    ~NativeMethodFrame();
    NativeMethodFrame(const NativeMethodFrame&) = delete;
    NativeMethodFrame& operator=(const NativeMethodFrame&) = delete;

    void Enter(VMCore* core, CodeContext* context); // at most once

private:
    VMCore* m_core = nullptr; // null until entered
    CallStackLink m_link;
};

#pragma once

#include "memory/Address.h"

#include <cstdint>

class CodeContext;
class MethodEnvironment;
class Namespace;
class VMCore;

// A running method, or native code that speaks for a code context: a link of the chain that begins
// at VMCore::callStack. Lies in the frame of the running function; errors that jump out put the
// chain back by themselves.
struct CallStackLink {
    CallStackLink* outer;
    uint32_t owner;          // the word of a MethodEnvironment, or with kNative a CodeContext; and the flags
    uint32_t apiVersion;     // VMCore::currentApiVersion seen from here; 0: nobody has asked
    Namespace* xmlNamespace; // the default of E4X, with kHasXmlNamespace

    static constexpr uint32_t kNative = 1;
    static constexpr uint32_t kHasXmlNamespace = 2;

    MethodEnvironment* method() const // null for native code
    {
        return owner & kNative ? nullptr : FromWord<MethodEnvironment>(owner & ~3u);
    }
    CodeContext* nativeContext() const { return owner & kNative ? FromWord<CodeContext>(owner & ~3u) : nullptr; }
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

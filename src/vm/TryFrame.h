#pragma once

#include "memory/PlayerEntryGuard.h"
#include "vm/Ref.h"

struct CallStackLink;
class VMCore;

// A thrown value on its way to a handler.
class ScriptException : public CollectedObject {
public:
    explicit ScriptException(Atom value, bool uncatchable = false)
        : m_value(value)
        , m_uncatchable(uncatchable)
    {
    }
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    Atom value() const { return m_value; }
    // No handler in script may catch it, only owners of a TryFrame.
    bool isUncatchable() const { return m_uncatchable; }

private:
    AtomSlot m_value;
    bool m_uncatchable;
};

// A protected region of native code. Errors leave script and native code by a jump
// to the innermost frame: no destructor on the way runs. Locks (Locks.h) taken since are released.
//
//   TryFrame frame;
//   frame.beginTry(core);
//   if (vmSetJmp(frame.jumpBuffer) == 0) {
//       ... may throw
//   } else {
//       frame.beginCatch();
//       ... VMCore::throwException passes on what was thrown
//   }
//   frame.endTry();
class TryFrame {
public:
    alignas(8) uint32_t jumpBuffer[16];

    void beginTry(VMCore* core);
    void endTry();                 // does nothing for a frame that never began
    ScriptException* beginCatch(); // what was thrown; from here on errors go to the next outer frame
    [[noreturn]] void throwException(ScriptException* exception);

    TryFrame* outer() const { return m_outer; }

private:
    void restore();

    VMCore* m_core = nullptr;
    TryFrame* m_outer;
    void* m_scratchTop;
    size_t m_heldLocks;         // of the thread
    uintptr_t m_unwindWords[8]; // the call stack and the current try frame among them
};

// Runs the body and answers what it threw; null for nothing. Destructors of the caller's
// objects still run.
template <class Body> ScriptException* RunCatching(VMCore* core, const Body& body)
{
    TryFrame frame;
    frame.beginTry(core);
    if (vmSetJmp(frame.jumpBuffer) == 0) {
        body();
        frame.endTry();
        return nullptr;
    }
    ScriptException* const thrown = frame.beginCatch();
    frame.endTry();
    return thrown;
}

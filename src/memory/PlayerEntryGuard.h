#pragma once

#include <cstddef>
#include <cstdint>

class Collector;

// How every call into the player from outside its own call chain enters it:
//
//   LRESULT result = 0; // what a refused or unwound entry answers
//   PlayerEntryGuard::Run(player, [&] { result = player->HandleMessage(...); });
//
// When memory runs out inside the body, the innermost entry of the thread is
// unwound: no destructor on the way runs, locks (Locks.h) taken since are released,
// and Run answers false.

// --- Jumps

// Saves the calling context: rbx, rbp, r12 to r15, the stack position and the
// resume address. Answers 0, and once more the value of a vmLongJmp.
extern "C" [[gnu::returns_twice]] int vmSetJmp(uint32_t buffer[16], int unused = 0);

// Only to a buffer that this thread set in a frame that is still active. A local
// changed after vmSetJmp and read after its non-zero return is volatile, or lives
// in another function.
extern "C" [[noreturn]] void vmLongJmp(uint32_t buffer[16], int value);

// Spills the callee-saved registers onto the stack and calls the routine with the
// stack position, so that a scan from there sees what only lay in registers.
extern "C" void vmCallWithRegistersSaved(void (*routine)(void* stackMarker, Collector*), Collector* collector);

// --- Frames and scopes

// The thread's innermost target of an out-of-memory abort.
class HeapEntryFrame {
public:
    alignas(8) uint32_t jumpBuffer[16];

    HeapEntryFrame();
    ~HeapEntryFrame();
    HeapEntryFrame(const HeapEntryFrame&) = delete;
    HeapEntryFrame& operator=(const HeapEntryFrame&) = delete;

    static HeapEntryFrame* Current();

private:
    friend class PageHeap;

    HeapEntryFrame* m_outer;
    class CollectorEntryScope* m_scope; // the innermost one at construction
    size_t m_heldLocks;                 // of the thread, at construction
};

// Makes a collector, or none, the thread's current one. On the collector's own
// thread its scratch memory and unwind words get their old values back at the end.
class CollectorEntryScope {
public:
    explicit CollectorEntryScope(Collector* collector);
    ~CollectorEntryScope() { End(); }
    CollectorEntryScope(const CollectorEntryScope&) = delete;
    CollectorEntryScope& operator=(const CollectorEntryScope&) = delete;

private:
    friend class Collector;
    friend class PageHeap;

    static CollectorEntryScope* Innermost(); // of the thread
    void End();
    void Abandon(const HeapEntryFrame* target); // by an abort that unwinds to it

    CollectorEntryScope* m_outer;
    Collector* m_collector;
    bool m_isOnOwnThread; // of the collector; the rest is saved only then
    void* m_scratchTop;
    uintptr_t m_unwindWords[8];
};

// Puts the x87 unit and the SSE control word into the state that player code
// expects: exceptions masked, rounding to nearest, x87 precision 53 bits.
class FpuStateSaver {
public:
    explicit FpuStateSaver(const void* player = nullptr);
    ~FpuStateSaver();
    FpuStateSaver(const FpuStateSaver&) = delete;
    FpuStateSaver& operator=(const FpuStateSaver&) = delete;

private:
    alignas(4) uint8_t m_x87[108];
    uint32_t m_mxcsr;
};

// --- The guard

class GuardedPlayer {
public:
    virtual ~GuardedPlayer() = default;
    virtual bool ShouldAbort() = 0;
    virtual void AbortPlayer() = 0; // marks it; deletes it only when entryDepth is 0
    virtual Collector* GetCollector() = 0;

    int entryDepth = 0; // entries inside it, counted by the guard
};

class PlayerEntryGuard {
public:
    // Runs the body inside the player (null for what serves only the globals).
    // False when the entry was refused or the body was unwound.
    template <class Body> static bool Run(GuardedPlayer* player, Body body)
    {
        return RunBody(
            player, [](void* context) { (*static_cast<Body*>(context))(); }, &body);
    }

private:
    static bool RunBody(GuardedPlayer* player, void (*body)(void*), void* context);
};

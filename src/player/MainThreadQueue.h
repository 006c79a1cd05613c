#pragma once

#include "memory/FixedSizeHeap.h"
#include "memory/Locks.h"

// A job for the player's main thread; FrameLoop::PostToMainThread takes it from any thread.
class MainThreadMessage : public FixedObject {
public:
    virtual ~MainThreadMessage() = default;
    virtual void Run() = 0;

private:
    friend class MainThreadQueue;
    MainThreadMessage* m_next = nullptr;
};

// Those that wait, oldest first. Any thread.
class MainThreadQueue {
public:
    ~MainThreadQueue() { Clear(); }

    // True: the main thread has to be called, since no call is on its way. One is enough for all that wait: content may
    // cause thousands of messages, and the window's own would stand behind as many calls.
    bool Add(MainThreadMessage* message);
    bool NeedsCall(); // the same, for what is left
    void HearCall();

    MainThreadMessage* Take(); // null when there is none
    void Clear();              // without running them

private:
    CriticalSectionLock m_lock;
    MainThreadMessage* m_head = nullptr;
    MainThreadMessage* m_tail = nullptr;
    bool m_isCalled = false;
};

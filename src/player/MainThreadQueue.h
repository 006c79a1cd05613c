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

    bool Add(MainThreadMessage* message); // true for the first one
    MainThreadMessage* Take();            // null when there is none
    bool IsEmpty();
    void Clear(); // without running them

private:
    CriticalSectionLock m_lock;
    MainThreadMessage* m_head = nullptr;
    MainThreadMessage* m_tail = nullptr;
};

#pragma once

#include "platform/kernel/Handles.h"
#include "platform/kernel/Wait.h"

#include <condition_variable>
#include <csetjmp>
#include <deque>

// Objects that threads wait for, and what the kernel part knows of a thread.
// All of it is guarded by WaitLock().

class MutexObject;
class ThreadObject;
struct ThreadState;

// One wait of one thread, on its stack.
struct WaitRequest;
struct WaitLink {
    WaitRequest* request;
    WaitLink* previous;
    WaitLink* next;
};

class WaitableObject : public HandleObject {
public:
    using HandleObject::HandleObject;

    // Whether the thread could take the object now. What this holds for it is
    // either used by Take() or given back by Unreserve(), under the same lock.
    virtual bool Reserve(ThreadState& thread) = 0;
    virtual void Unreserve(ThreadState&) { }
    // True for a mutex whose owner ended without releasing it.
    virtual bool Take(ThreadState&) { return false; }
    // Other processes change it without telling: it has to be asked regularly.
    virtual bool MustBePolled() const { return false; }

    // Hands the object to the waiting threads, first come, first served.
    void WakeWaiters();

    void Link(WaitLink& link);
    void Unlink(WaitLink& link);

private:
    WaitLink* m_first = nullptr;
    WaitLink* m_last = nullptr;
};

struct WaitRequest {
    ThreadState* thread;
    DWORD count;
    bool all;
    WaitableObject* objects[MAXIMUM_WAIT_OBJECTS];
    bool done = false;
    DWORD result = 0;

    // Takes what the wait asks for, when it is there. Sets done and result.
    bool TrySatisfy();
};

struct ThreadState : ThreadRecord {
    struct Apc {
        PAPCFUNC routine;
        ULONG_PTR data;
    };

    std::condition_variable condition;
    std::deque<Apc> apcs;
    ObjectRef<ThreadObject> object;    // what handles of the thread lead to
    MutexObject* firstOwned = nullptr; // abandoned when the thread ends
    std::jmp_buf* exitJump = nullptr;  // where ExitThread() goes
    DWORD exitCode = 0;
    bool isEnding = false;
    void* signalStack = nullptr; // faults are handled there
};

class ThreadObject : public WaitableObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::Thread;

    explicit ThreadObject(ThreadState* thread)
        : WaitableObject(kKind)
        , state(thread)
    {
    }
    bool Reserve(ThreadState&) override { return !state; }

    ThreadState* state;   // null once the thread has ended
    DWORD exitCode = 259; // STILL_ACTIVE
};

class MutexObject : public WaitableObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::Mutex;

    MutexObject()
        : WaitableObject(kKind)
    {
    }
    ~MutexObject() override;

    bool Reserve(ThreadState& thread) override { return !m_owner || m_owner == &thread; }
    bool Take(ThreadState& thread) override;
    // False when the thread does not own it.
    bool Leave(ThreadState& thread);
    // Its owner has ended.
    void Abandon();

protected:
    // What a mutex shared with other processes adds to both ends of owning it.
    // Owned() answers whether the last owner ended without leaving.
    virtual bool Owned() { return std::exchange(m_abandoned, false); }
    virtual void Left(bool abandoned) { m_abandoned = abandoned; }

    ThreadState* m_owner = nullptr;

private:
    void Unlink();

    int m_holds = 0;
    bool m_abandoned = false;
    MutexObject* m_previousOwned = nullptr;
    MutexObject* m_nextOwned = nullptr;
};

ThreadState& CurrentThreadState();

// The waitable object behind a handle, pseudo handles included; null, with
// ERROR_INVALID_HANDLE, for others.
ObjectRef<WaitableObject> FindWaitable(HANDLE handle);

#include "platform/kernel/Waitable.h"

namespace {

class EventObject : public WaitableObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::Event;

    EventObject(bool manualReset, bool signaled)
        : WaitableObject(kKind)
        , m_manualReset(manualReset)
        , m_signaled(signaled)
    {
    }

    bool Reserve(ThreadState&) override { return m_signaled; }
    bool Take(ThreadState&) override
    {
        m_signaled = m_manualReset && m_signaled;
        return false;
    }

    void Set()
    {
        m_signaled = true;
        WakeWaiters();
    }
    void Reset() { m_signaled = false; }

private:
    const bool m_manualReset;
    bool m_signaled;
};

class SemaphoreObject : public WaitableObject {
public:
    static constexpr ObjectKind kKind = ObjectKind::Semaphore;

    SemaphoreObject(LONG count, LONG maximum)
        : WaitableObject(kKind)
        , m_count(count)
        , m_maximum(maximum)
    {
    }

    bool Reserve(ThreadState&) override { return m_count > 0; }
    bool Take(ThreadState&) override
    {
        m_count--;
        return false;
    }

    bool Add(LONG count, LPLONG previous)
    {
        if (count <= 0 || count > m_maximum - m_count)
            return false;
        if (previous)
            *previous = m_count;
        m_count += count;
        WakeWaiters();
        return true;
    }

private:
    LONG m_count;
    const LONG m_maximum;
};

} // namespace

// The last handle may go while the mutex is owned.
MutexObject::~MutexObject()
{
    std::lock_guard hold(WaitLock());
    if (m_owner)
        Unlink();
}

bool MutexObject::Take(ThreadState& thread)
{
    if (m_holds++ > 0)
        return false;
    m_owner = &thread;
    m_previousOwned = nullptr;
    m_nextOwned = thread.firstOwned;
    if (m_nextOwned)
        m_nextOwned->m_previousOwned = this;
    thread.firstOwned = this;
    return Owned();
}

bool MutexObject::Leave(ThreadState& thread)
{
    if (m_owner != &thread)
        return false;
    if (--m_holds == 0) {
        Unlink();
        Left(false);
        WakeWaiters();
    }
    return true;
}

void MutexObject::Abandon()
{
    m_holds = 0;
    Unlink();
    Left(true);
    WakeWaiters();
}

void MutexObject::Unlink()
{
    (m_previousOwned ? m_previousOwned->m_nextOwned : m_owner->firstOwned) = m_nextOwned;
    if (m_nextOwned)
        m_nextOwned->m_previousOwned = m_previousOwned;
    m_owner = nullptr;
}

HANDLE WINAPI CreateEventW(LPSECURITY_ATTRIBUTES, BOOL manualReset, BOOL signaled, LPCWSTR)
{
    return AddHandle(new EventObject(manualReset, signaled));
}

HANDLE WINAPI CreateEventA(LPSECURITY_ATTRIBUTES, BOOL manualReset, BOOL signaled, LPCSTR)
{
    return AddHandle(new EventObject(manualReset, signaled));
}

BOOL WINAPI SetEvent(HANDLE event)
{
    const ObjectRef<EventObject> object = FindObject<EventObject>(event);
    if (!object)
        return FALSE;
    std::lock_guard hold(WaitLock());
    object->Set();
    return TRUE;
}

BOOL WINAPI ResetEvent(HANDLE event)
{
    const ObjectRef<EventObject> object = FindObject<EventObject>(event);
    if (!object)
        return FALSE;
    std::lock_guard hold(WaitLock());
    object->Reset();
    return TRUE;
}

HANDLE WINAPI CreateSemaphoreW(LPSECURITY_ATTRIBUTES, LONG count, LONG maximum, LPCWSTR)
{
    if (count < 0 || maximum <= 0 || count > maximum) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    return AddHandle(new SemaphoreObject(count, maximum));
}

BOOL WINAPI ReleaseSemaphore(HANDLE semaphore, LONG count, LPLONG previous)
{
    const ObjectRef<SemaphoreObject> object = FindObject<SemaphoreObject>(semaphore);
    if (!object)
        return FALSE;
    std::lock_guard hold(WaitLock());
    if (object->Add(count, previous))
        return TRUE;
    SetLastError(ERROR_TOO_MANY_POSTS);
    return FALSE;
}

BOOL WINAPI ReleaseMutex(HANDLE mutex)
{
    const ObjectRef<MutexObject> object = FindObject<MutexObject>(mutex);
    if (!object)
        return FALSE;
    ThreadState& self = CurrentThreadState();
    std::lock_guard hold(WaitLock());
    if (object->Leave(self))
        return TRUE;
    SetLastError(ERROR_NOT_OWNER);
    return FALSE;
}

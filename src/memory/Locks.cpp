#include "memory/Locks.h"

#include "memory/Address.h"
#include "memory/HeldLocks.h"
#include "memory/MemoryHooks.h"

#include <algorithm>
#include <cstdlib>
#include <windows.h>

// --- The log of a thread

namespace {

struct LockLog {
    AbortableLock* firstEntries[16];
    AbortableLock** grown; // null while the first entries suffice
    size_t capacity;
    size_t count;

    AbortableLock** Entries() { return grown ? grown : firstEntries; }
};

constinit thread_local LockLog t_log = {};

// Made when a log first grows, to free it with its thread.
struct GrownLogOwner {
    ~GrownLogOwner()
    {
        free(t_log.grown);
        t_log = {};
    }
};

void GrowLog()
{
    static thread_local GrownLogOwner owner;
    const size_t capacity = std::max(t_log.capacity, std::size(t_log.firstEntries)) * 4;
    auto* grown = static_cast<AbortableLock**>(realloc(t_log.grown, capacity * sizeof(AbortableLock*)));
    if (!grown)
        HeapCheckFailed("No memory for held locks");
    if (!t_log.grown)
        std::copy_n(t_log.firstEntries, t_log.count, grown);
    t_log.grown = grown;
    t_log.capacity = capacity;
}

} // namespace

size_t HeldLocks::Count()
{
    return t_log.count;
}

void HeldLocks::ReleaseDownTo(size_t count)
{
    while (t_log.count > count)
        t_log.Entries()[--t_log.count]->Leave();
}

void HeldLocks::Add(AbortableLock* lock)
{
    if (t_log.count >= std::max(t_log.capacity, std::size(t_log.firstEntries)))
        GrowLog();
    t_log.Entries()[t_log.count++] = lock;
}

bool HeldLocks::RemoveNewest(const AbortableLock* lock)
{
    AbortableLock** const entries = t_log.Entries();
    for (size_t i = t_log.count; i-- > 0;) {
        if (entries[i] == lock) {
            std::copy(entries + i + 1, entries + t_log.count, entries + i);
            t_log.count--;
            return true;
        }
    }
    return false;
}

bool HeldLocks::Holds(const AbortableLock* lock)
{
    AbortableLock** const entries = t_log.Entries();
    return std::find(entries, entries + t_log.count, lock) != entries + t_log.count;
}

// --- Locks

void AbortableLock::Lock()
{
    Enter();
    HeldLocks::Add(this);
}

void AbortableLock::Unlock()
{
    if (MemoryAssert(HeldLocks::RemoveNewest(this)))
        Leave();
}

bool AbortableLock::IsHeldByCaller() const
{
    return HeldLocks::Holds(this);
}

CRITICAL_SECTION* CriticalSectionLock::Section()
{
    static_assert(sizeof(CRITICAL_SECTION) <= sizeof m_section && alignof(CRITICAL_SECTION) <= 8);
    return reinterpret_cast<CRITICAL_SECTION*>(m_section);
}

CriticalSectionLock::CriticalSectionLock()
{
    InitializeCriticalSection(Section());
}

void CriticalSectionLock::Destroy()
{
    if (m_isDestroyed)
        return;
    MemoryAssert(!IsHeldByCaller() && !IsBusy());
    while (HeldLocks::RemoveNewest(this))
        Leave();
    DeleteCriticalSection(Section());
    m_isDestroyed = true;
}

bool CriticalSectionLock::IsBusy()
{
    if (!TryEnterCriticalSection(Section()))
        return true;
    LeaveCriticalSection(Section());
    return false;
}

void CriticalSectionLock::Enter()
{
    EnterCriticalSection(Section());
}
void CriticalSectionLock::Leave()
{
    LeaveCriticalSection(Section());
}

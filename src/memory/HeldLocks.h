#pragma once

#include "memory/Locks.h"

// What each thread holds, in the order taken, so that an abort can release it. It
// lives outside the page heap, which may be destroyed while locks are held.
class HeldLocks {
public:
    static size_t Count();
    static void ReleaseDownTo(size_t count); // the newest first

private:
    friend class AbortableLock;
    friend class CriticalSectionLock;

    static void Add(AbortableLock* lock);
    static bool RemoveNewest(const AbortableLock* lock); // false when the thread doesn't hold it
    static bool Holds(const AbortableLock* lock);
};

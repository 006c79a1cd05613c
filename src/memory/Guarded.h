#pragma once

#include "memory/Locks.h"

// Data that several threads use, which nobody reaches without its lock:
//
//   Guarded<State> m_state;
//   m_state.Lock()->count++;           // for one step
//   const auto state = m_state.Lock(); // for several, until the end of the block
//
// The lock is recursive.
template <class T> class Guarded {
public:
    class Access {
    public:
        explicit Access(Guarded& guarded)
            : m_guard(guarded.m_lock)
            , m_data(guarded.m_data)
        {
        }
        T* operator->() const { return &m_data; }
        T& operator*() const& { return m_data; }
        T& operator*() const&& = delete; // the reference would outlive the lock: keep the access in a variable

    private:
        const LockGuard m_guard;
        T& m_data;
    };

    [[nodiscard]] Access Lock() { return Access(*this); }

private:
    CriticalSectionLock m_lock;
    T m_data;
};

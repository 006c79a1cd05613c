#pragma once

#include "memory/Locks.h"

#include <utility>

// Puts another value there for as long as this lives. Aborts and script errors, which run no destructor, put
// the old one back, too.
template <class T> class Instead : AbortableLock {
public:
    template <class Value>
    Instead(T& place, Value&& value)
        : m_place(place)
        , m_old(place)
    {
        place = std::forward<Value>(value);
        Lock();
    }
    ~Instead() override { Unlock(); }

private:
    void Enter() override { }
    void Leave() override { m_place = m_old; }

    T& m_place;
    const T m_old;
};

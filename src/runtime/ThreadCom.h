#pragma once

#include <cstdint>

// COM, counted for each thread: initialised with the first call, ended by the release
// that matches it.
bool AcquireThreadCom();
void ReleaseThreadCom();

class ThreadComScope {
public:
    ThreadComScope()
        : m_acquired(AcquireThreadCom())
    {
    }
    ~ThreadComScope()
    {
        if (m_acquired)
            ReleaseThreadCom();
    }
    ThreadComScope(const ThreadComScope&) = delete;
    ThreadComScope& operator=(const ThreadComScope&) = delete;
    explicit operator bool() const { return m_acquired; }

private:
    const bool m_acquired;
};

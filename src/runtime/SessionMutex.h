#pragma once

#include "memory/Locks.h"

#include <cstdint>

// Held by one of the user's programs at a time, while it reads a file and writes it anew. One that
// died with it left a whole file; one that stands still doesn't stop the others for longer than
// their patience.
class SessionMutex : AbortableLock {
public:
    SessionMutex(const char* name, uint32_t patienceMs);
    ~SessionMutex() override { Unlock(); }
    explicit operator bool() const { return m_isHeld; }

private:
    void Enter() override { }
    void Leave() override;

    void* const m_mutex;
    bool m_isHeld;
};

#pragma once

#include <cstdint>

// Held by one of the user's programs at a time, while it reads a file and writes it anew. One that
// died with it left a whole file; one that stands still doesn't stop the others for longer than
// their patience.
class SessionMutex {
public:
    SessionMutex(const char* name, uint32_t patienceMs);
    ~SessionMutex();
    SessionMutex(const SessionMutex&) = delete;
    SessionMutex& operator=(const SessionMutex&) = delete;
    explicit operator bool() const { return m_isHeld; }

private:
    void* const m_mutex;
    bool m_isHeld;
};

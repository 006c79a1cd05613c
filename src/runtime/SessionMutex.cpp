#include "runtime/SessionMutex.h"

#include "windows.h"

SessionMutex::SessionMutex(const char* name, uint32_t patienceMs)
    : m_mutex(CreateMutexA(nullptr, FALSE, name))
{
    const DWORD result = m_mutex ? WaitForSingleObject(m_mutex, patienceMs) : WAIT_FAILED;
    m_isHeld = result == WAIT_OBJECT_0 || result == WAIT_ABANDONED;
    Lock();
}

void SessionMutex::Leave()
{
    if (m_isHeld)
        ReleaseMutex(m_mutex);
    if (m_mutex)
        CloseHandle(m_mutex);
}

#include "media/file/RecordedFile.h"

#include "memory/Locks.h"

#include <set>
#include <utility>

static CriticalSectionLock s_lock;
static std::set<std::string> s_taken; // under the lock

bool RecordedFile::Take()
{
    const LockGuard guard(s_lock);
    if (!m_isTaken)
        m_isTaken = s_taken.insert(m_path).second;
    return m_isTaken;
}

void RecordedFile::LetGo()
{
    const LockGuard guard(s_lock);
    if (std::exchange(m_isTaken, false))
        s_taken.erase(m_path);
}

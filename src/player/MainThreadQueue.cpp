#include "player/MainThreadQueue.h"

bool MainThreadQueue::Add(MainThreadMessage* message)
{
    const LockGuard guard(m_lock);
    message->m_next = nullptr;
    const bool wasEmpty = !m_head;
    if (m_tail)
        m_tail->m_next = message;
    else
        m_head = message;
    m_tail = message;
    return wasEmpty;
}

MainThreadMessage* MainThreadQueue::Take()
{
    const LockGuard guard(m_lock);
    MainThreadMessage* message = m_head;
    if (message) {
        m_head = message->m_next;
        if (!m_head)
            m_tail = nullptr;
    }
    return message;
}

bool MainThreadQueue::IsEmpty()
{
    const LockGuard guard(m_lock);
    return !m_head;
}

void MainThreadQueue::Clear()
{
    while (MainThreadMessage* message = Take())
        delete message;
}

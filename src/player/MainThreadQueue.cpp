#include "player/MainThreadQueue.h"

#include <utility>

bool MainThreadQueue::Add(MainThreadMessage* message)
{
    const LockGuard guard(m_lock);
    message->m_next = nullptr;
    if (m_tail)
        m_tail->m_next = message;
    else
        m_head = message;
    m_tail = message;
    return !std::exchange(m_isCalled, true);
}

bool MainThreadQueue::NeedsCall()
{
    const LockGuard guard(m_lock);
    return m_head && !std::exchange(m_isCalled, true);
}

void MainThreadQueue::HearCall()
{
    const LockGuard guard(m_lock);
    m_isCalled = false;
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

void MainThreadQueue::Clear()
{
    while (MainThreadMessage* message = Take())
        delete message;
}

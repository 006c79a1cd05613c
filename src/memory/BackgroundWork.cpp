#include "memory/BackgroundWork.h"

#include "memory/MemoryHooks.h"
#include "memory/MemorySites.h"
#include "memory/PlayerEntryGuard.h"

#include "windows.h"

#include <utility>

// --- BackgroundWorkQueue

bool BackgroundWorkQueue::Append(BackgroundWorkItem* item)
{
    const bool wasEmpty = !m_head;
    item->next = nullptr;
    (wasEmpty ? m_head : m_tail->next) = item;
    m_tail = item;
    return wasEmpty;
}

BackgroundWorkItem* BackgroundWorkQueue::PopFront()
{
    BackgroundWorkItem* const item = m_head;
    if (item) {
        m_head = item->next;
        if (!m_head)
            m_tail = nullptr;
    }
    return item;
}

BackgroundWorkItem* BackgroundWorkQueue::DetachAll()
{
    m_tail = nullptr;
    return std::exchange(m_head, nullptr);
}

void BackgroundWorkQueue::Clear()
{
    while (BackgroundWorkItem* const item = PopFront())
        delete item;
}

// --- BackgroundWorkManager

BackgroundWorkManager::BackgroundWorkManager(void (*wakeMain)(void* context), void* context)
    : m_wakeMain(wakeMain)
    , m_context(context)
    , m_wakeEvent(CreateEventW(nullptr, FALSE, FALSE, nullptr))
{
    DWORD threadId;
    m_thread = CreateThread(nullptr, 0, ThreadEntry, this, 0, &threadId);
}

BackgroundWorkManager::~BackgroundWorkManager()
{
    {
        LockGuard guard(m_lock);
        m_stop = true;
    }
    SetEvent(m_wakeEvent);
    if (m_thread) {
        WaitForSingleObject(m_thread, INFINITE);
        CloseHandle(m_thread);
    }
    CloseHandle(m_wakeEvent);

    for (BackgroundWorkQueue* queue : { &m_completing, &m_finished, &m_waiting }) {
        while (BackgroundWorkItem* const item = queue->PopFront()) {
            item->Cancel();
            delete item;
        }
    }
}

void BackgroundWorkManager::Submit(BackgroundWorkItem* item, MemorySite site)
{
    item->site = site;
    if (!m_thread) { // there was none to be had
        PlayerEntryGuard::Run(nullptr, [=] { item->Run(); });
        {
            LockGuard guard(m_lock);
            m_finished.Append(item);
        }
        m_wakeMain(m_context);
        return;
    }
    {
        LockGuard guard(m_lock);
        m_waiting.Append(item);
    }
    SetEvent(m_wakeEvent);
}

uint32_t BackgroundWorkManager::ThreadEntry(void* manager)
{
    static_cast<BackgroundWorkManager*>(manager)->RunItems();
    return 0;
}

// The next item for the worker; null when it is to end.
BackgroundWorkItem* BackgroundWorkManager::WaitForItem()
{
    for (;;) {
        {
            LockGuard guard(m_lock);
            if (m_stop)
                return nullptr;
            if (BackgroundWorkItem* const item = m_waiting.PopFront())
                return item;
        }
        WaitForSingleObject(m_wakeEvent, INFINITE);
    }
}

void BackgroundWorkManager::RunItems()
{
    bool mainKnows = true; // of the items that wait to be completed
    while (BackgroundWorkItem* const item = WaitForItem()) {
        memoryHooks.trace("Invoking Background\n");
        const TakeMemoryFor site(item->site);
        PlayerEntryGuard::Run(nullptr, [=] { item->Run(); });
        {
            LockGuard guard(m_lock);
            if (m_finished.Append(item))
                mainKnows = false;
        }
        if (!mainKnows)
            mainKnows = PlayerEntryGuard::Run(nullptr, [this] { m_wakeMain(m_context); });
    }
}

void BackgroundWorkManager::CompleteFinished()
{
    BackgroundWorkItem* chain;
    {
        LockGuard guard(m_lock);
        chain = m_finished.DetachAll();
    }
    // Kept in a queue, since a Complete may come back here or be left by a jump.
    while (chain)
        m_completing.Append(std::exchange(chain, chain->next));
    while (BackgroundWorkItem* const item = m_completing.PopFront()) {
        item->Complete();
        delete item;
    }
}

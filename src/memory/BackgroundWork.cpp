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
{
    for (Lane& lane : m_lanes)
        lane.manager = this;
}

BackgroundWorkManager::~BackgroundWorkManager()
{
    {
        LockGuard guard(m_lock);
        m_stop = true;
    }
    for (const Lane& lane : m_lanes) {
        if (lane.thread)
            SetEvent(lane.wakeEvent);
    }
    for (const Lane& lane : m_lanes) {
        if (!lane.thread)
            continue;
        WaitForSingleObject(lane.thread, INFINITE);
        CloseHandle(lane.thread);
        CloseHandle(lane.wakeEvent);
    }

    for (Lane& lane : m_lanes) {
        while (!lane.waiting.IsEmpty())
            m_finished.Append(lane.waiting.TakeNext());
    }
    for (BackgroundWorkQueue* queue : { &m_completing, &m_finished }) {
        while (BackgroundWorkItem* const item = queue->PopFront()) {
            item->Cancel();
            delete item;
        }
    }
}

// False when there is no thread to be had.
bool BackgroundWorkManager::Lane::Start()
{
    if (thread)
        return true;
    wakeEvent = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    DWORD threadId;
    thread = CreateThread(nullptr, 0, ThreadEntry, this, 0, &threadId);
    if (!thread)
        CloseHandle(wakeEvent);
    return thread;
}

void BackgroundWorkManager::Submit(BackgroundWorkItem* item, const void* guest)
{
    item->guest = guest;
    Lane& lane = m_lanes[guest != nullptr];
    if (!lane.Start()) {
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
        lane.waiting.Add(guest, item);
    }
    SetEvent(lane.wakeEvent);
}

uint32_t BackgroundWorkManager::Lane::ThreadEntry(void* lane)
{
    Lane& self = *static_cast<Lane*>(lane);
    self.manager->RunItems(self);
    return 0;
}

// The next item for the worker; null when it is to end.
BackgroundWorkItem* BackgroundWorkManager::WaitForItem(Lane& lane)
{
    for (;;) {
        {
            LockGuard guard(m_lock);
            if (m_stop)
                return nullptr;
            if (!lane.waiting.IsEmpty())
                return lane.waiting.TakeNext();
        }
        WaitForSingleObject(lane.wakeEvent, INFINITE);
    }
}

void BackgroundWorkManager::RunItems(Lane& lane)
{
    bool mainKnows = true; // of the items that wait to be completed
    while (BackgroundWorkItem* const item = WaitForItem(lane)) {
        memoryHooks.trace("Invoking Background\n");
        const TakeMemoryFor site(item->guest);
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

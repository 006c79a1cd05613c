#include "raster/PurgeManager.h"

#include "memory/EntryMarks.h"
#include "runtime/PlayerTrace.h"

#include <windows.h>

void PurgeableItem::Register()
{
    if (m_manager)
        m_manager->Register(*this);
}

void PurgeableItem::Unregister()
{
    if (m_isRegistered)
        m_manager->Unregister(*this);
}

void PurgeableItem::Touch()
{
    if (m_isRegistered)
        m_manager->Touch(*this);
}

PurgeManager::PurgeManager(Collector* collector)
    : m_heldMemory(collector)
    , m_thread(GetCurrentThreadId())
{
    if (PageHeap* heap = PageHeap::Get())
        heap->AddStatusListener(this);
    AddEntryMarks(m_isWalking);
}

PurgeManager::~PurgeManager()
{
    RemoveEntryMarks(this, sizeof *this);
    if (PageHeap* heap = PageHeap::Get())
        heap->RemoveStatusListener(this);
    while (PurgeableItem* item = m_newest) {
        Unregister(*item);
        item->m_manager = nullptr;
    }
}

// ---- The list

void PurgeManager::LinkNewest(PurgeableItem& item)
{
    item.m_age = m_clock;
    item.m_newer = nullptr;
    item.m_older = m_newest;
    (m_newest ? m_newest->m_newer : m_oldest) = &item;
    m_newest = &item;
}

void PurgeManager::Unlink(PurgeableItem& item)
{
    if (m_next == &item)
        m_next = item.m_newer;
    (item.m_newer ? item.m_newer->m_older : m_newest) = item.m_older;
    (item.m_older ? item.m_older->m_newer : m_oldest) = item.m_newer;
}

void PurgeManager::Register(PurgeableItem& item)
{
    if (item.m_isRegistered)
        Unregister(item);
    item.m_bytes = item.GetByteSize();
    if (item.m_bytes == 0)
        TraceAssert();
    LinkNewest(item);
    item.m_isRegistered = true;
    m_bytes[0] += item.m_bytes;
    m_bytes[item.m_kind] += item.m_bytes;
    m_counts[item.m_kind]++;
    NoteHeldMemory();
}

void PurgeManager::Unregister(PurgeableItem& item)
{
    Unlink(item);
    item.m_isRegistered = false;
    m_bytes[0] -= item.m_bytes;
    m_bytes[item.m_kind] -= item.m_bytes;
    m_counts[item.m_kind]--;
    NoteHeldMemory();
}

// Surfaces are reported by their owners.
void PurgeManager::NoteHeldMemory()
{
    m_heldMemory.Set(m_bytes[PurgeableItem::kCharacterPixels] + m_bytes[PurgeableItem::kMipLevel]);
}

void PurgeManager::Touch(PurgeableItem& item)
{
    if (m_newest != &item) {
        Unlink(item);
        LinkNewest(item);
    }
    item.m_age = m_clock;
}

// ---- Purging

uint32_t PurgeManager::NextFrame()
{
    m_clock++;
    if (m_clock == 0) {
        PurgeOlderThan(kEverything);
        for (PurgeableItem* item = m_oldest; item; item = item->m_newer)
            item->m_age = 0; // ages count from here on
    } else if (m_isMemoryShort.exchange(false)) {
        PurgeOlderThan(kEverything);
    } else if (m_oldest && m_clock - m_oldest->m_age > kAgeLimit) {
        PurgeOlderThan(m_clock - kAgeLimit);
    }
    return m_clock;
}

size_t PurgeManager::PurgeOlderThan(uint32_t age)
{
    const LockGuard guard(m_lock);
    return Walk(age, SIZE_MAX);
}

size_t PurgeManager::PurgeBytes(size_t bytes)
{
    return Walk(kEverything, bytes);
}

// Purging one item may take others along.
size_t PurgeManager::Walk(uint32_t age, size_t bytes)
{
    if (m_isWalking) {
        TraceAssert();
        return 0;
    }
    m_isWalking = true;
    size_t freed = 0;
    for (PurgeableItem* item = m_oldest; item && item->m_age < age && freed < bytes; item = m_next) {
        m_next = item->m_newer;
        if (!item->CanPurge())
            continue;
        freed += item->m_bytes;
        item->Purge();
    }
    m_next = nullptr;
    m_isWalking = false;
    return freed;
}

// Any thread may run short of memory, but only the items' own may purge them.
void PurgeManager::OnMemoryStatus(int status)
{
    if (status == 0)
        return;
    if (GetCurrentThreadId() != m_thread)
        m_isMemoryShort = true;
    else if (!m_isWalking)
        PurgeOlderThan(kEverything);
}

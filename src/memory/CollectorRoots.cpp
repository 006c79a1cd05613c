#include "memory/Collector.h"

#include "memory/HeapPoison.h"
#include "memory/MemoryHooks.h"

#include <algorithm>

// --- Unwind words

// What is saved for a place that is still free. No address or count has this value.
static constexpr uintptr_t kNotThereYet = uintptr_t(1) << 63;

void Collector::AddUnwindWord(uintptr_t* word)
{
    UnwindWord* const place = std::find_if(
        m_unwindWords, std::end(m_unwindWords), [](const UnwindWord& unwindWord) { return !unwindWord.word; });
    if (MemoryAssert(place != std::end(m_unwindWords)))
        *place = { word, *word };
}

// Scopes that are open have saved the words by their places, so a place stays taken until
// the last of them ends.
static uintptr_t s_nobodysWord;

void Collector::RemoveUnwindWord(uintptr_t* word)
{
    for (UnwindWord& place : m_unwindWords) {
        if (place.word == word)
            place.word = &s_nobodysWord;
    }
    if (m_openScopes == 0)
        FreeUnwindPlaces();
}

void Collector::FreeUnwindPlaces()
{
    for (UnwindWord& place : m_unwindWords) {
        if (place.word == &s_nobodysWord)
            place = {};
    }
}

void Collector::SaveUnwindWords(uintptr_t out[8]) const
{
    for (const UnwindWord& place : m_unwindWords)
        *out++ = place.word ? *place.word : kNotThereYet;
}

void Collector::RestoreUnwindWords(const uintptr_t saved[8])
{
    for (const UnwindWord& place : m_unwindWords) {
        const uintptr_t value = *saved++;
        if (place.word && value != kNotThereYet)
            *place.word = value;
    }
}

// After an abort they would name frames that are gone.
void Collector::ResetUnwindWordsAddedSince(const uintptr_t saved[8])
{
    for (const UnwindWord& place : m_unwindWords) {
        if (*saved++ == kNotThereYet && place.word)
            *place.word = place.firstValue;
    }
}

// --- Roots and callbacks

// Padding and the rest of the block would go on naming what its former user pointed to.
READS_ANY_MEMORY static void ClearWords(void* start, const void* end)
{
    for (volatile uint32_t* word = static_cast<uint32_t*>(start); word < end; word++)
        *word = 0;
}

CollectorRoot::CollectorRoot(Collector* collector)
    : CollectorRoot(collector, nullptr, 0)
{
    const void* const block = FixedSizeHeap::FindBlockStart(this);
    if (!MemoryAssert(block))
        return;
    SetRange(block, FixedSizeHeap::UsableSize(block));
    // Nothing that lies behind a base or a member has been constructed yet.
    ClearWords(this + 1, static_cast<const char*>(block) + m_bytes);
}

CollectorRoot::CollectorRoot(Collector* collector, const void* start, size_t bytes)
    : m_collector(collector)
    , m_start(start)
    , m_bytes(bytes)
    , m_next(collector->m_roots)
    , m_previous(nullptr)
{
    if (m_next)
        m_next->m_previous = this;
    collector->m_roots = this;
}

CollectorRoot::~CollectorRoot()
{
    Unlink();
}

void CollectorRoot::Unlink()
{
    if (!m_collector)
        return;
    if (m_next)
        m_next->m_previous = m_previous;
    (m_previous ? m_previous->m_next : m_collector->m_roots) = m_next;
    m_collector = nullptr;
}

bool CollectorRoot::gcTrace(Collector*, uint32_t)
{
    return false;
}

void CollectorRoot::SetRange(const void* start, size_t bytes)
{
    m_start = start;
    m_bytes = bytes;
}

// An abort leaves the frames below that position without running destructors, so
// roots that lie there are gone.
void Collector::ForgetRootsBelow(const void* stackPosition)
{
    const char here = 0;
    for (CollectorRoot* root = m_roots; root;) {
        CollectorRoot* const next = root->m_next;
        if (static_cast<void*>(root) > &here && static_cast<void*>(root) < stackPosition)
            root->Unlink();
        root = next;
    }
}

CollectorCallback::CollectorCallback(Collector* collector)
    : m_collector(collector)
    , m_next(nullptr)
{
    CollectorCallback** last = &collector->m_callbacks;
    while (*last)
        last = &(*last)->m_next;
    *last = this;
}

CollectorCallback::~CollectorCallback()
{
    if (!m_collector)
        return;
    if (m_collector->m_nextCallback == this)
        m_collector->m_nextCallback = m_next;
    CollectorCallback** place = &m_collector->m_callbacks;
    while (*place != this)
        place = &(*place)->m_next;
    *place = m_next;
}

#include "memory/WeakHandles.h"

#include "memory/Collector.h"

// What an object that is dying gets in place of a handle. It isn't collected, so
// storing it keeps nothing alive.
static constinit WeakHandle s_nullHandle {};

WeakHandles::WeakHandles(Collector* collector)
    : m_collector(collector)
{
    m_handles.init(0);
}

static uint8_t& StateOf(const void* object)
{
    CollectedBlock* const block = CollectedBlock::Of(object);
    return block->states[block->IndexOf(object)];
}

template <class Visit> void WeakHandles::ForEach(Visit visit)
{
    for (uint32_t i = 0; i < m_handles.capacity; i++) {
        const PointerHashMap::Entry entry = m_handles.table[i];
        if (entry.key > 1)
            visit(FromWord<void>(entry.key), FromWord<WeakHandle>(entry.value));
    }
}

WeakHandle* WeakHandles::HandleOf(void* object, uint8_t& state)
{
    const bool isAboutToBeSwept = m_collector->m_birthState & kMarked && !(state & kMarked);
    if (isAboutToBeSwept || object == m_collector->m_dying)
        return &s_nullHandle;
    if (state & kHasHandle) {
        uint32_t handle = 0;
        m_handles.get(object, &handle);
        return FromWord<WeakHandle>(handle);
    }
    auto* const handle = static_cast<WeakHandle*>(m_collector->Alloc(sizeof(WeakHandle), 0));
    handle->m_target = ToWord(object);
    m_handles.put(object, ToWord(handle));
    state |= kHasHandle;
    return handle;
}

void WeakHandles::Clear(void* object, uint8_t& state)
{
    if (!(state & kHasHandle))
        return;
    state &= ~kHasHandle;
    uint32_t handle = 0;
    if (m_handles.get(object, &handle))
        FromWord<WeakHandle>(handle)->m_target = 0;
    m_handles.remove(object);
}

void WeakHandles::ClearDead()
{
    ForEach([this](void* object, WeakHandle*) {
        uint8_t& state = StateOf(object);
        if (!(state & kMarked))
            Clear(object, state);
    });
}

void WeakHandles::MarkLive(CollectorMarker& marker)
{
    ForEach([&](void* object, WeakHandle* handle) {
        if (StateOf(object) & kMarked)
            marker.Trace(handle);
    });
}

WeakHandle* Collector::GetWeakHandle(void* object)
{
    CollectedBlock* const block = CollectedBlock::Of(object);
    if (!block)
        return nullptr;
    return block->collector->m_handles->HandleOf(object, block->states[block->IndexOf(object)]);
}

void* WeakHandle::Get(const WeakHandle* handle)
{
    return handle ? FromWord<void>(handle->m_target) : nullptr;
}

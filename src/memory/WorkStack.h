#pragma once

#include "memory/PageHeapInternal.h"

// A stack for the collector's own work. It grows by segments and never aborts: a
// push fails instead when there is no memory.
template <class T> class WorkStack {
public:
    ~WorkStack() { Clear(); }

    bool IsEmpty() const { return m_top == m_begin && !m_segment; }

    bool Push(T item)
    {
        if (m_top == m_end && !Grow()) [[unlikely]]
            return false;
        *m_top++ = item;
        return true;
    }

    // Not when it is empty.
    T Pop()
    {
        const T item = *--m_top;
        if (m_top == m_begin && m_segment) [[unlikely]]
            Shrink();
        return item;
    }

    void Clear()
    {
        while (m_segment)
            Shrink();
        m_top = m_begin;
        m_isRefused = false;
    }

private:
    static constexpr uint32_t kSegmentPages = 16;
    struct Segment {
        Segment* previous; // null: the first items, which lie in the stack itself
        T* previousTop;
        T items[(kSegmentPages * 4096 - 2 * sizeof(void*)) / sizeof(T)];
    };

    bool Grow()
    {
        // Looking for memory that isn't there takes long, and a collection pushes millions.
        if (m_isRefused)
            return false;
        auto* const segment = static_cast<Segment*>(PageHeapInternal::Get()->TryPages(kSegmentPages));
        m_isRefused = !segment;
        if (!segment)
            return false;
        segment->previous = m_segment;
        segment->previousTop = m_top;
        Use(segment);
        m_top = m_begin;
        return true;
    }

    void Shrink()
    {
        Segment* const segment = m_segment;
        T* const top = segment->previousTop;
        Use(segment->previous);
        m_top = top;
        PageHeap::Get()->FreePages(segment, kSegmentPages);
        m_isRefused = false;
    }

    void Use(Segment* segment)
    {
        m_segment = segment;
        m_begin = segment ? segment->items : m_firstItems;
        m_end = segment ? std::end(segment->items) : std::end(m_firstItems);
    }

    T m_firstItems[256];
    bool m_isRefused = false; // there was no memory for another segment
    Segment* m_segment = nullptr;
    T* m_begin = m_firstItems;
    T* m_top = m_firstItems;
    T* m_end = std::end(m_firstItems);
};

struct PinnedStates : WorkStack<uint8_t*> { }; // of counted objects, during a reap

#pragma once

#include "memory/Collector.h"

#include <cstdint>
#include <type_traits>

// An object with a count dies soon after the last counted reference, whatever else names it.
template <class T> constexpr bool kNeedsCount = std::is_convertible_v<T*, const CountedGCObject*>;

// A field that points to a collected, uncounted object and tells the collector of every store.
// For fields of collected objects; in a root it does no harm.
template <class T> class TracedPointer {
public:
    TracedPointer() = default;
    TracedPointer(const TracedPointer&) = delete;
    TracedPointer& operator=(const TracedPointer& other) { return *this = other.m_pointer; }
    TracedPointer& operator=(T* pointer)
    {
        static_assert(!kNeedsCount<T>, "CountedPointer");
        WriteBarrierSlot(&m_pointer, pointer);
        return *this;
    }
    operator T*() const { return m_pointer; }
    T* operator->() const { return m_pointer; }

private:
    T* m_pointer = nullptr;
};

// The same for a reference-counted object: the field holds a reference.
template <class T> class CountedPointer {
public:
    CountedPointer() = default;
    CountedPointer(const CountedPointer&) = delete;
    ~CountedPointer() { ReleaseCountedAtom(&m_pointer); }
    CountedPointer& operator=(const CountedPointer& other) { return *this = other.m_pointer; }
    CountedPointer& operator=(T* pointer)
    {
        WriteBarrierCountedSlot(&m_pointer, pointer);
        return *this;
    }
    operator T*() const { return m_pointer; }
    T* operator->() const { return m_pointer; }

private:
    T* m_pointer = nullptr;
};

// A growing list of collected, uncounted objects. Its storage is collected memory,
// so the list lies in a collected object or in a root.
template <class T> class TracedList {
public:
    TracedList() = default;
    TracedList(const TracedList&) = delete;
    TracedList& operator=(const TracedList&) = delete;

    const void* Storage() const { return m_items; } // for an exact trace
    int Count() const { return m_count; }
    T* At(int index) const { return m_items[index]; }
    T* Last() const { return m_count > 0 ? m_items[m_count - 1] : nullptr; }

    void Add(Collector* collector, T* item)
    {
        static_assert(!kNeedsCount<T>, "the list would name objects that have gone");
        if (m_count == m_capacity)
            Grow(collector);
        Collector::WriteBarrier(collector, m_items, &m_items[m_count++], item);
    }
    void Set(int index, T* item) { WriteBarrierSlot(&m_items[index], item); }
    int Find(const T* item) const
    {
        for (int i = 0; i < m_count; i++) {
            if (m_items[i] == item)
                return i;
        }
        return -1;
    }
    void RemoveAt(int index)
    {
        // The items stay in one block, and what is marked there is marked already.
        for (int i = index + 1; i < m_count; i++)
            WriteBarrierSlot(&m_items[i - 1], m_items[i]);
        m_items[--m_count] = nullptr;
    }
    bool Remove(const T* item)
    {
        const int index = Find(item);
        if (index >= 0)
            RemoveAt(index);
        return index >= 0;
    }
    void Clear()
    {
        m_items = nullptr;
        m_count = 0;
        m_capacity = 0;
    }

private:
    void Grow(Collector* collector)
    {
        const int capacity = m_capacity ? m_capacity * 2 : 8;
        T** items = static_cast<T**>(collector->Alloc(size_t(capacity) * sizeof(T*), kGCZeroFill | kGCPointers));
        for (int i = 0; i < m_count; i++)
            Collector::WriteBarrier(collector, items, &items[i], m_items[i]);
        WriteBarrierSlot(&m_items, items);
        m_capacity = capacity;
    }

    T** m_items = nullptr;
    int32_t m_count = 0;
    int32_t m_capacity = 0;
};

#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstddef>
#include <cstdint>
#include <type_traits>

// Memory that lives for one paint, or for one row of it. It is rewound instead of
// freed, so that a steady picture is painted without a call to the heap.
//
// Everything here belongs to one thread at a time. What is asked for while bands are painted may
// fail, since no thread may leave then; code that gets nothing goes on with what it has.

// Blocks of any size, handed out in a row from large pages.
class RArena {
public:
    explicit RArena(size_t pageSize = 65536);
    ~RArena();
    RArena(const RArena&) = delete;
    RArena& operator=(const RArena&) = delete;

    void* Alloc(size_t size); // 16-byte aligned; null when memory fails
    template <class T> T* Alloc(size_t count = 1)
    {
        static_assert(std::is_trivially_destructible_v<T>);
        return static_cast<T*>(Alloc(count * sizeof(T)));
    }

    void Rewind(); // takes every block back; keeps the pages
    void Reset();  // the same, and keeps the first page only

private:
    struct Page {
        uint8_t* bytes;
        size_t size;
    };

    uint8_t* OpenPage(size_t size);

    size_t m_pageSize;
    size_t m_offset = 0;
    int m_current = -1; // -1 before the first page
    int m_pageCount = 0;
    int m_capacity = 0;
    Page* m_pages = nullptr;
};

// An array that only grows. Its elements are plain values.
template <class T> class RBuffer {
public:
    RBuffer() = default;
    ~RBuffer() { FixedFree(m_items); }
    RBuffer(const RBuffer&) = delete;
    RBuffer& operator=(const RBuffer&) = delete;

    T* Data() { return m_items; }
    const T* Data() const { return m_items; }
    T& operator[](size_t i) { return m_items[i]; }
    const T& operator[](size_t i) const { return m_items[i]; }
    size_t Capacity() const { return m_capacity; }

    // Keeps the first `used` elements; the others are zero only after the buffer grew.
    // False when memory fails, and the buffer is as before.
    bool Reserve(size_t count, size_t used = 0)
    {
        if (count <= m_capacity)
            return true;
        const size_t capacity = count + count / 2;
        T* items = static_cast<T*>(FixedAlloc(capacity * sizeof(T), kMayFail | kZeroFill));
        if (!items)
            return false;
        for (size_t i = 0; i < used && i < m_capacity; i++)
            items[i] = m_items[i];
        FixedFree(m_items);
        m_items = items;
        m_capacity = capacity;
        return true;
    }

private:
    static_assert(std::is_trivially_copyable_v<T>);

    T* m_items = nullptr;
    size_t m_capacity = 0;
};

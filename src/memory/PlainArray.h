/*
 * Keeps plain values in one block of the fixed-size heap and moves them as bytes, which is why T
 * must be trivially copyable. Adding goes through Insert, which opens a gap and calls Grow when
 * the block is too small; assignment takes the same path. Growing means a new block, so pointers
 * and references into the array hold only until then. Removing and clearing keep the block for
 * later use.
 */
#pragma once

#include "memory/FixedSizeHeap.h"

#include <algorithm>
#include <cstring>
#include <type_traits>
#include <utility>

// A growing array of plain values in the fixed-size heap. Indexes are the caller's to
// check.
template <class T> class PlainArray {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    PlainArray() = default;
    PlainArray(const PlainArray& other) { *this = other; }
    ~PlainArray() { FixedFree(m_items); }
    PlainArray& operator=(const PlainArray& other)
    {
        if (this != &other) {
            // With no items left, a growth on the way copies none of the old ones.
            m_count = 0;
            std::copy_n(other.m_items, other.m_count, Insert(0, other.m_count));
        }
        return *this;
    }
    bool operator==(const PlainArray& other) const { return std::equal(begin(), end(), other.begin(), other.end()); }

    int Count() const { return m_count; }
    T& operator[](int index) { return m_items[index]; }
    const T& operator[](int index) const { return m_items[index]; }
    T& Last() { return m_items[m_count - 1]; }
    T* begin() { return m_items; }
    T* end() { return m_items + m_count; }
    const T* begin() const { return m_items; }
    const T* end() const { return m_items + m_count; }

    // Makes room for the caller to fill.
    T* Insert(int at, int count)
    {
        // Written as a difference, since m_count + count could overflow an int.
        if (count > m_capacity - m_count)
            Grow(count);
        if (at < m_count)
            std::memmove(static_cast<void*>(m_items + at + count), m_items + at, size_t(m_count - at) * sizeof(T));
        m_count += count;
        return m_items + at;
    }
    void Add(const T& value)
    {
        const T copy = value; // it may lie in here
        *Insert(m_count, 1) = copy;
    }
    void Remove(int at, int count)
    {
        if (at + count < m_count)
            std::memmove(
                static_cast<void*>(m_items + at), m_items + at + count, size_t(m_count - at - count) * sizeof(T));
        m_count -= count;
    }
    void Clear() { m_count = 0; }

private:
    void Grow(int count)
    {
        const size_t needed = size_t(m_count) + size_t(count);
        // At least 8, else twice the old size: from 8 full items, one more gives 16.
        const size_t capacity = std::min<size_t>(std::max<size_t>({ needed, size_t(m_capacity) * 2, 8 }), INT32_MAX);
        // Without kMayFail a failed request doesn't return. The old block is still untouched then,
        // so the array stays valid.
        T* items = static_cast<T*>(FixedNewArray(std::max(needed, capacity), sizeof(T)));
        if (m_count)
            std::memcpy(static_cast<void*>(items), m_items, size_t(m_count) * sizeof(T));
        FixedFree(std::exchange(m_items, items));
        m_capacity = int(capacity);
    }

    T* m_items = nullptr;
    int m_count = 0;
    int m_capacity = 0;
};

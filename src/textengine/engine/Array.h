#pragma once

#include "textengine/engine/Status.h"

#include <algorithm>
#include <cstring>
#include <utility>

// A growing array of plain values in the host's memory. When that ends it records so and
// stays as it was; the caller tests the status after adding to it.
template <class T> class tle_array {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    tle_array() = default;
    tle_array(tle_allocator* allocator, tle_status* status) { Init(allocator, status); }
    ~tle_array() { Free(); }
    tle_array(const tle_array&) = delete;
    tle_array& operator=(const tle_array&) = delete;

    void Init(tle_allocator* allocator, tle_status* status)
    {
        m_allocator = allocator;
        m_status = status;
    }
    void Free()
    {
        if (m_data)
            m_allocator->free(m_allocator, m_data);
        m_data = nullptr;
        m_count = m_capacity = 0;
    }
    void Swap(tle_array& other)
    {
        std::swap(m_data, other.m_data);
        std::swap(m_count, other.m_count);
        std::swap(m_capacity, other.m_capacity);
    }

    tle_allocator* Allocator() const { return m_allocator; }
    int Count() const { return m_count; }
    T* Data() { return m_data; }
    const T* Data() const { return m_data; }
    T* begin() { return m_data; }
    T* end() { return m_data + m_count; }
    const T* begin() const { return m_data; }
    const T* end() const { return m_data + m_count; }
    T& operator[](int index) { return m_data[index]; }
    const T& operator[](int index) const { return m_data[index]; }
    T& Last() { return m_data[m_count - 1]; }

    bool Reserve(int capacity)
    {
        constexpr int kStep = 10;
        constexpr size_t kMostBytes = 0x7fffffff;

        if (capacity <= m_capacity)
            return true;
        const int wanted = std::max({ capacity, m_capacity + m_capacity / 2, kStep });
        const size_t bytes = size_t(wanted) * sizeof(T);
        void* data = nullptr;
        if (bytes <= kMostBytes)
            data = m_data ? m_allocator->reallocate(m_allocator, m_data, bytes)
                          : m_allocator->allocate(m_allocator, bytes);
        if (!data) {
            tle_fail(m_status, kTleNoMemory, kAreaArray, 0x56);
            return false;
        }
        m_data = static_cast<T*>(data);
        m_capacity = wanted;
        return true;
    }
    bool Resize(int count) // what is new holds anything
    {
        if (!Reserve(count))
            return false;
        m_count = count;
        return true;
    }
    void Clear() { m_count = 0; }
    bool Push(const T& value)
    {
        const T copy = value; // it may lie in here
        if (m_count == m_capacity && !Reserve(m_count + 1))
            return false;
        m_data[m_count++] = copy;
        return true;
    }
    // Room for the caller to fill; null without memory.
    T* Insert(int index, int count)
    {
        if (!Reserve(m_count + count))
            return nullptr;
        if (index < m_count)
            std::memmove(
                static_cast<void*>(m_data + index + count), m_data + index, size_t(m_count - index) * sizeof(T));
        m_count += count;
        return m_data + index;
    }
    void Remove(int index, int count)
    {
        std::memmove(
            static_cast<void*>(m_data + index), m_data + index + count, size_t(m_count - index - count) * sizeof(T));
        m_count -= count;
    }

private:
    T* m_data = nullptr;
    int m_count = 0;
    int m_capacity = 0;
    tle_allocator* m_allocator = nullptr;
    tle_status* m_status = nullptr;
};

#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstring>
#include <new>
#include <type_traits>

// Memory for what lives as long as the arena: nothing is freed by itself, and no destructor
// runs. Blocks are 8-byte aligned. Running out of memory leaves through PageHeap::Abort.
class JitArena {
public:
    JitArena() = default;
    ~JitArena() { releaseAll(); }
    JitArena(const JitArena&) = delete;
    JitArena& operator=(const JitArena&) = delete;

    void* alloc(size_t size)
    {
        const size_t rounded = (size + 7) & ~size_t(7);
        if (rounded < size)
            AbortTooLarge();
        if (rounded > size_t(m_end - m_position)) [[unlikely]]
            return grow(rounded);
        void* const result = m_position;
        m_position += rounded;
        return result;
    }
    template <class T> T* allocZeroed(size_t count)
    {
        static_assert(std::is_trivially_destructible_v<T>);
        if (count > UINT32_MAX / sizeof(T))
            AbortTooLarge();
        T* const items = static_cast<T*>(alloc(count * sizeof(T)));
        if (count) // an empty arena has no address to give
            memset(items, 0, count * sizeof(T));
        return items;
    }
    template <class T, class... Arguments> T* make(Arguments&&... arguments)
    {
        static_assert(alignof(T) <= 8);
        return new (alloc(sizeof(T))) T(static_cast<Arguments&&>(arguments)...);
    }

    void releaseAll();

private:
    struct Block {
        Block* next;
        size_t size; // of the data behind it
    };

    void* grow(size_t size);

    Block* m_blocks = nullptr;
    char* m_position = nullptr;
    char* m_end = nullptr;
};

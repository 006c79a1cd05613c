#pragma once

#include "memory/FixedSizeHeap.h"

#include <type_traits>

// A list of pointers that may change while it is walked: what is removed meanwhile is
// skipped, what is added is visited.
//
//   SafeList::Iterator it;
//   for (it.Begin(displays); auto* display = it.Next<DisplayContext>();)
//       ...
class SafeList {
public:
    SafeList() = default;
    ~SafeList() { FixedFree(m_items); }
    SafeList(const SafeList&) = delete;
    SafeList& operator=(const SafeList&) = delete;

    void Add(void* item);
    bool Remove(const void* item);
    int Count() const { return m_live; }

    class Iterator {
    public:
        Iterator() = default;
        ~Iterator() { Release(); }
        Iterator(const Iterator&) = delete;
        Iterator& operator=(const Iterator&) = delete;

        void Begin(SafeList& list);
        void* Next(); // null at the end
        template <class T> T* Next() { return static_cast<T*>(Next()); }
        void Release(); // the destructor does it too

    private:
        SafeList* m_list = nullptr;
        int m_index = 0;
    };

private:
    // An item that went leaves null behind until nobody walks the list.
    void Compact();

    void** m_items = nullptr;
    int m_count = 0; // with those that are null
    int m_capacity = 0;
    int m_live = 0;
    int m_iterators = 0;
};

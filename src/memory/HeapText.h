#pragma once

#include "memory/FixedSizeHeap.h"

// UTF-16 text in a buffer of its own, for plain records.
struct HeapText {
    int length = 0;            // units, without the terminator
    char16_t* units = nullptr; // null when empty

    HeapText() = default;
    HeapText(const HeapText& other) { Assign(other); }
    HeapText& operator=(const HeapText& other)
    {
        Assign(other);
        return *this;
    }
    ~HeapText() { Clear(); }

    void Set(const char16_t* text, int n);
    void Assign(const HeapText& other);
    void Clear();
};

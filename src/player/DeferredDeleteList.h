#pragma once

#include "memory/FixedSizeHeap.h"

// Things that running code may still use, destroyed once none runs.
class DeferredDeleteList {
public:
    ~DeferredDeleteList() { Flush(); }

    void Add(void* thing, void (*destroy)(void* thing));
    void AddText(char* text) { Add(text, FixedFree); }
    // What is added meanwhile is destroyed too.
    void Flush();
    bool IsEmpty() const { return m_count == 0; }

private:
    struct Entry {
        void* thing;
        void (*destroy)(void* thing);
    };

    Entry* m_entries = nullptr;
    int m_count = 0;
    int m_capacity = 0;
};

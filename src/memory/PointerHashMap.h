#pragma once

#include <cstdint>

// An open-addressing hash table from addresses to 32-bit values.
//
// Keys are addresses below 4 GB that are neither 0 nor 1. The record is plain: it
// may lie in memory of any kind, is made with init and ended with destroy. It is
// not scanned by the collector. One thread at a time, or under the owner's lock.
struct PointerHashMap {
    struct Entry {
        uint32_t value;
        uint32_t key; // 0 empty, 1 deleted
    };

    Entry* table;
    uint32_t capacity; // entries, a power of two
    uint32_t used;     // live and deleted entries
    uint32_t deleted;

    void init(uint32_t wantedCapacity); // rounded up to a power of two; 0 takes no memory yet
    void destroy();                     // afterwards as after init(0)

    bool get(const void* key, uint32_t* value) const;
    void put(const void* key, uint32_t value); // or replaces
    bool remove(const void* key);

    // Makes room or shrinks, by the number of live entries. With mayFail nothing
    // happens while the page heap aborts for lack of memory.
    void rebuild(bool mayFail);

    // The index of the key, or of the empty entry where the search ended.
    static uint32_t FindSlot(uint32_t key, const Entry* table, uint32_t capacity);

private:
    void Replace(uint32_t newCapacity, uint32_t flags);
};

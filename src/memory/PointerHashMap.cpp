#include "memory/PointerHashMap.h"

#include "memory/FixedSizeHeap.h"

#include <algorithm>
#include <bit>
#include <iterator>

static constexpr uint32_t kEmptyKey = 0;
static constexpr uint32_t kDeletedKey = 1;

// Empty maps share this table. They claim that it is full, so the first insertion
// makes one of their own.
static PointerHashMap::Entry emptyTable[4];

static uint32_t FirstSlot(uint32_t key, uint32_t capacity)
{
    return (key << 29 ^ key >> 3) & (capacity - 1);
}

void PointerHashMap::init(uint32_t wantedCapacity)
{
    table = emptyTable;
    capacity = std::size(emptyTable);
    used = capacity;
    deleted = 0;
    if (wantedCapacity > 0)
        Replace(std::bit_ceil(std::clamp(wantedCapacity, 4u, 1u << 28)), 0);
}

void PointerHashMap::destroy()
{
    if (table != emptyTable)
        FixedFree(table);
    init(0);
}

uint32_t PointerHashMap::FindSlot(uint32_t key, const Entry* table, uint32_t capacity)
{
    uint32_t slot = FirstSlot(key, capacity);
    for (uint32_t step = 1; table[slot].key != key && table[slot].key != kEmptyKey; step++)
        slot = (slot + step) & (capacity - 1);
    return slot;
}

bool PointerHashMap::get(const void* key, uint32_t* value) const
{
    const Entry& entry = table[FindSlot(ToWord(key), table, capacity)];
    if (entry.key == kEmptyKey)
        return false;
    *value = entry.value;
    return true;
}

void PointerHashMap::put(const void* key, uint32_t value)
{
    const uint32_t word = ToWord(key);
    uint32_t slot = FirstSlot(word, capacity);
    Entry* reusable = nullptr;
    for (uint32_t step = 1; table[slot].key != word && table[slot].key != kEmptyKey; step++) {
        if (!reusable && table[slot].key == kDeletedKey)
            reusable = &table[slot];
        slot = (slot + step) & (capacity - 1);
    }
    if (table[slot].key == word) {
        table[slot].value = value;
        return;
    }
    if (reusable) {
        *reusable = { value, word };
        deleted--;
        return;
    }
    if (uint64_t(used) * 4 >= uint64_t(capacity) * 3) {
        rebuild(false);
        slot = FindSlot(word, table, capacity);
    }
    table[slot] = { value, word };
    used++;
}

bool PointerHashMap::remove(const void* key)
{
    Entry& entry = table[FindSlot(ToWord(key), table, capacity)];
    if (entry.key == kEmptyKey)
        return false;
    entry = { 0, kDeletedKey };
    deleted++;
    return true;
}

void PointerHashMap::rebuild(bool mayFail)
{
    if (mayFail && PageHeap::Get()->Status() == kMemoryAbort)
        return;
    const uint32_t live = used - deleted;
    uint32_t newCapacity = capacity;
    if (capacity < uint64_t(live) * 2)
        newCapacity *= 2;
    else if (uint64_t(live) * 5 < capacity && capacity > 16)
        newCapacity /= 2;
    Replace(newCapacity, mayFail ? uint32_t(kMayFail) : 0);
}

void PointerHashMap::Replace(uint32_t newCapacity, uint32_t flags)
{
    Entry* const newTable = static_cast<Entry*>(FixedNewArray(newCapacity, sizeof(Entry), flags | kZeroFill));
    if (!newTable)
        return;
    uint32_t live = 0;
    for (const Entry* entry = table; entry != table + capacity; entry++) {
        if (entry->key > kDeletedKey) {
            newTable[FindSlot(entry->key, newTable, newCapacity)] = *entry;
            live++;
        }
    }
    if (table != emptyTable)
        FixedFree(table);
    table = newTable;
    capacity = newCapacity;
    used = live;
    deleted = 0;
}

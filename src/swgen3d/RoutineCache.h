#pragma once

#include "memory/FixedSizeHeap.h"
#include "swgen3d/GeneratedCode.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <utility>

// The part of a state that a routine was made for, packed into few words.
template <int maxWords> class RoutineKey {
public:
    void Add(uint32_t value, int bits)
    {
        m_rest |= uint64_t(value) << m_restBits;
        m_restBits += bits;
        if (m_restBits >= 32)
            Flush();
    }
    template <class Value> void Add(Value value, int bits) { Add(uint32_t(value), bits); }

    void Finish()
    {
        if (m_restBits)
            Flush();
        m_hash = 0;
        for (int i = 0; i < m_count; i++)
            m_hash = (std::rotl(m_hash, 5) ^ m_words[i]) * 0x9e3779b1u;
    }

    bool operator==(const RoutineKey& other) const
    {
        return m_hash == other.m_hash && m_count == other.m_count
            && memcmp(m_words, other.m_words, sizeof(uint32_t) * size_t(m_count)) == 0;
    }

private:
    void Flush()
    {
        if (m_count < maxWords)
            m_words[m_count++] = uint32_t(m_rest);
        m_rest >>= 32;
        m_restBits = std::max(m_restBits - 32, 0);
    }

    uint32_t m_words[maxWords] {};
    uint32_t m_hash = 0;
    int m_count = 0;
    uint64_t m_rest = 0;
    int m_restBits = 0;
};

struct Routine {
    void* code;
    uint32_t detail; // a vertex routine's outputs, the size of a setup routine's records
};

// The last routines that were made. One that is found often climbs towards the newest, where the
// search begins.
template <class Key> class RoutineCache {
public:
    static constexpr int kDefaultSize = 1024;

    explicit RoutineCache(int requested = kDefaultSize)
        : m_size(int(std::bit_ceil(unsigned(std::clamp(requested, 1, 65536)))))
        , m_entries(static_cast<Entry*>(FixedNewArray(size_t(m_size), sizeof(Entry), kZeroFill)))
    {
    }
    ~RoutineCache()
    {
        for (int i = 0; i < m_size; i++)
            Free(m_entries[i]);
        FixedFree(m_entries);
    }
    RoutineCache(const RoutineCache&) = delete;
    RoutineCache& operator=(const RoutineCache&) = delete;

    const Routine* Find(const Key& key)
    {
        for (int i = 0; i < m_filled; i++) {
            Entry& entry = m_entries[(m_newest - i) & (m_size - 1)];
            if (!(*entry.key == key))
                continue;
            if (i == 0)
                return &entry.routine;
            Entry& newer = m_entries[(m_newest - i + 1) & (m_size - 1)];
            std::swap(entry, newer);
            return &newer.routine;
        }
        return nullptr;
    }

    // Takes over the code. The oldest routine goes when there is no room.
    const Routine* Insert(const Key& key, const Routine& routine)
    {
        Key* const kept = new (FixedAlloc(sizeof(Key))) Key(key); // before anything changes: it may end the thread
        m_newest = (m_newest + 1) & (m_size - 1);
        m_filled = std::min(m_filled + 1, m_size);
        Entry& entry = m_entries[m_newest];
        Free(entry);
        entry = { kept, routine };
        return &entry.routine;
    }

private:
    struct Entry {
        Key* key;
        Routine routine;
    };

    static void Free(Entry& entry)
    {
        FixedFree(entry.key);
        FreeGeneratedCode(entry.routine.code);
        entry = {};
    }

    const int m_size;
    Entry* const m_entries;
    int m_newest = 0;
    int m_filled = 0;
};

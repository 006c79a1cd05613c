#include "jit/JitContainers.h"

#include <algorithm>

// ---- JitBitSet

JitBitSet::JitBitSet(JitArena* arena, uint32_t bits)
    : m_arena(arena)
    , m_count(bits / 64 + (bits % 64 != 0))
    , m_words(arena->allocZeroed<uint64_t>(m_count))
{
}

void JitBitSet::ensure(uint32_t words)
{
    if (words <= m_count)
        return;
    uint32_t count = std::max(m_count, 1u);
    while (count < words)
        count *= 2;
    uint64_t* const grown = m_arena->allocZeroed<uint64_t>(count);
    memcpy(grown, m_words, m_count * sizeof *grown);
    m_words = grown;
    m_count = count;
}

bool JitBitSet::unite(const JitBitSet& other)
{
    ensure(other.m_count);
    uint64_t added = 0;
    for (uint32_t i = 0; i < other.m_count; i++) {
        added |= other.m_words[i] & ~m_words[i];
        m_words[i] |= other.m_words[i];
    }
    return added != 0;
}

void JitBitSet::intersect(const JitBitSet& other)
{
    for (uint32_t i = 0; i < m_count; i++)
        m_words[i] &= i < other.m_count ? other.m_words[i] : 0;
}

// ---- JitHashMap

JitHashMap::JitHashMap(JitArena* arena, uint32_t bucketCount)
    : m_arena(arena)
    , m_bucketCount(bucketCount)
    , m_buckets(arena->allocZeroed<Entry*>(bucketCount))
{
}

JitHashMap::Entry** JitHashMap::linkTo(uint32_t key) const
{
    Entry** link = &m_buckets[(key << 29 ^ key >> 3) % m_bucketCount];
    while (*link && (*link)->key != key)
        link = &(*link)->next;
    return link;
}

uint32_t JitHashMap::find(uint32_t key) const
{
    const Entry* const entry = *linkTo(key);
    return entry ? entry->value : 0;
}

void JitHashMap::set(uint32_t key, uint32_t value)
{
    Entry** const link = linkTo(key);
    if (*link)
        (*link)->value = value;
    else
        *link = m_arena->make<Entry>(key, value, nullptr);
}

// ---- JitPairMap

static uint32_t HashPair(uint64_t key)
{
    constexpr uint32_t kMultiplier = 0x5bd1e995;
    uint32_t hash = 0;
    for (uint32_t word : { uint32_t(key), uint32_t(key >> 32) }) {
        word *= kMultiplier;
        word ^= word >> 24;
        hash = hash * kMultiplier ^ word * kMultiplier;
    }
    hash ^= hash >> 13;
    hash *= kMultiplier;
    return hash ^ hash >> 15;
}

JitPairMap::JitPairMap(JitArena* arena, uint32_t bucketCount)
    : m_arena(arena)
    , m_bucketCount(bucketCount)
    , m_buckets(arena->allocZeroed<Entry*>(bucketCount))
{
}

JitPairMap::Entry*& JitPairMap::bucketOf(uint64_t key) const
{
    return m_buckets[HashPair(key) % m_bucketCount];
}

const uint32_t* JitPairMap::find(uint64_t key) const
{
    const Entry* entry = bucketOf(key);
    while (entry && entry->key != key)
        entry = entry->next;
    return entry ? &entry->value : nullptr;
}

void JitPairMap::set(uint64_t key, uint32_t value)
{
    if (const uint32_t* const known = find(key)) {
        *const_cast<uint32_t*>(known) = value;
        return;
    }
    Entry*& bucket = bucketOf(key);
    bucket = m_arena->make<Entry>(key, value, bucket);
}

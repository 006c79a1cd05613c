#pragma once

#include <algorithm>
#include <cstdint>

// Short byte strings as keys of a ChainHashTable.
struct ByteKey {
    static constexpr uint32_t kMostBytes = 96;

    uint8_t bytes[kMostBytes];
    uint32_t length;
};

inline uint32_t ByteKeyHash(const ByteKey& key)
{
    uint32_t hash = 0;
    for (uint32_t i = 0; i < key.length; i++) {
        hash = (hash + key.bytes[i]) * 1025;
        hash ^= hash >> 6;
    }
    hash *= 9;
    hash ^= hash >> 11;
    return hash * 32769;
}

inline bool ByteKeyEquals(const ByteKey& a, const ByteKey& b)
{
    return a.length == b.length && std::equal(a.bytes, a.bytes + a.length, b.bytes);
}

/*
 * Keeps glyph images or outlines by key, within limits on bytes and entries. Every entry is in two
 * structures at once: a bucket's chain, through which the hash finds it, and a list ordered by
 * use, from whose old end entries are evicted. A failed AaCacheFind returns the slot where the key
 * belongs, and AaCacheInsert takes that slot, so the two are called as a pair. The cache releases
 * its values itself; images are counted, and one that is still in use elsewhere can't be evicted.
 */
#include "textengine/aa/AaGlyphCache.h"

#include "textengine/aa/AaNumbers.h"

#include <algorithm>

struct AaCacheEntry {
    AaCacheEntry* next;  // in the bucket
    // Either the bucket's head or the next field of the entry before, so an entry can leave its
    // chain without a walk from the head.
    AaCacheEntry** link; // what points here
    AaCacheEntry* older;
    AaCacheEntry* newer;
    void* value;
    uint32_t stamp;

    // The key's words follow the struct in the same allocation, which is why EntrySize adds them.
    uint32_t* Key() { return reinterpret_cast<uint32_t*>(this + 1); }
};

struct AaGlyphCache {
    AaCacheConfig config;
    // Values and entries together. An entry's share is computed again when it leaves, so the size
    // of a value must not change while it is cached.
    uint32_t bytes;
    uint32_t count;
    uint32_t hits;
    uint32_t misses;
    AaCacheEntry* newest;
    AaCacheEntry* oldest;

    AaCacheEntry** Buckets() { return reinterpret_cast<AaCacheEntry**>(this + 1); }
    uint32_t EntrySize() const { return uint32_t(sizeof(AaCacheEntry)) + 4 * config.keyWords; }
    uint32_t ValueSize(const void* value) const
    {
        return config.kind == AaCacheKind::kImages
            ? uint32_t(AaGlyphImageSize(*static_cast<const AaGlyphImage*>(value)))
            : static_cast<const AaNormalizedOutline*>(value)->size;
    }
};

// ---- The keys' hash: lookup2 of 32-bit words

namespace {

void Mix(uint32_t& a, uint32_t& b, uint32_t& c)
{
    a = (a - b - c) ^ (c >> 13);
    b = (b - c - a) ^ (a << 8);
    c = (c - a - b) ^ (b >> 13);
    a = (a - b - c) ^ (c >> 12);
    b = (b - c - a) ^ (a << 16);
    c = (c - a - b) ^ (b >> 5);
    a = (a - b - c) ^ (c >> 3);
    b = (b - c - a) ^ (a << 10);
    c = (c - a - b) ^ (b >> 15);
}

uint32_t HashWords(const uint32_t* words, uint32_t count)
{
    uint32_t a = 0x9e3779b9;
    uint32_t b = a;
    uint32_t c = 0x12311998;
    uint32_t left = count;
    for (; left >= 3; left -= 3, words += 3) {
        a += words[0];
        b += words[1];
        c += words[2];
        Mix(a, b, c);
    }
    // One or two words may be left over: of 5 words, three go through the loop and the last two
    // are added here, together with the count.
    c += count;
    b += left > 1 ? words[1] : 0;
    a += left > 0 ? words[0] : 0;
    Mix(a, b, c);
    return c;
}

// ---- The list of uses

void LinkNewest(AaGlyphCache& cache, AaCacheEntry& entry)
{
    entry.newer = nullptr;
    entry.older = cache.newest;
    (cache.newest ? cache.newest->newer : cache.oldest) = &entry;
    cache.newest = &entry;
}

// The entry's own pointers keep their old values; the callers link it again or free it.
void UnlinkUse(AaGlyphCache& cache, AaCacheEntry& entry)
{
    (entry.newer ? entry.newer->older : cache.newest) = entry.older;
    (entry.older ? entry.older->newer : cache.oldest) = entry.newer;
}

void ReleaseValue(const AaGlyphCache& cache, void* value)
{
    if (cache.config.kind == AaCacheKind::kImages)
        AaReleaseImage(static_cast<AaGlyphImage*>(value));
    else
        FixedFree(value);
}

} // namespace

void AaReleaseImage(AaGlyphImage* image)
{
    if (image && --image->refCount <= 0)
        FixedFree(image);
}

// ----

AaGlyphCache* AaCacheCreate(const AaContext*, const AaCacheConfig& config)
{
    constexpr uint32_t kMostBuckets = 20; // log2
    if ((config.kind != AaCacheKind::kOutlines && config.kind != AaCacheKind::kImages) || !config.maxBytes
        || !config.maxEntries || !config.keyWords || config.log2Buckets > kMostBuckets)
        return nullptr;
    const size_t buckets = size_t(1) << config.log2Buckets;
    auto* cache = static_cast<AaGlyphCache*>(
        FixedNewArray(1, sizeof(AaGlyphCache) + buckets * sizeof(AaCacheEntry*), kMayFail | kZeroFill));
    if (cache)
        cache->config = config;
    return cache;
}

// Follows the list of uses, which reaches every entry. Releasing gives up one reference, so an
// image held elsewhere outlives the cache.
void AaCacheDestroy(const AaContext*, AaGlyphCache* cache)
{
    for (AaCacheEntry* entry = cache ? cache->newest : nullptr; entry;) {
        AaCacheEntry* older = entry->older;
        ReleaseValue(*cache, entry->value);
        FixedFree(entry);
        entry = older;
    }
    FixedFree(cache);
}

// Returns one of two things, told apart by found: the value, or the address of the empty link at
// the chain's end for AaCacheInsert. That address may lie inside another entry, so it must be used
// before anything else is inserted or evicted. Without touch, a lookup changes neither counters,
// order nor stamp.
void* AaCacheFind(const AaContext*, AaGlyphCache* cache, const uint32_t* key, bool touch, bool& found, uint32_t stamp)
{
    found = false;
    if (!cache)
        return nullptr;
    const uint32_t mask = (1u << cache->config.log2Buckets) - 1;
    AaCacheEntry** slot = &cache->Buckets()[HashWords(key, cache->config.keyWords) & mask];
    for (; *slot; slot = &(*slot)->next) {
        AaCacheEntry& entry = **slot;
        if (!std::equal(key, key + cache->config.keyWords, entry.Key()))
            continue;
        found = true;
        if (touch) {
            cache->hits++;
            UnlinkUse(*cache, entry);
            LinkNewest(*cache, entry);
            entry.stamp = stamp;
        }
        return entry.value;
    }
    cache->misses += touch;
    return slot;
}

// On success the cache takes over the reference passed in and adds none of its own. On false the
// value is still the caller's.
bool AaCacheInsert(
    const AaContext* context, AaGlyphCache* cache, void* slot, const uint32_t* key, void* value, uint32_t stamp)
{
    if (!cache || !value || cache->ValueSize(value) > cache->config.maxBytes)
        return false;
    auto* entry = static_cast<AaCacheEntry*>(FixedNewArray(1, cache->EntrySize(), kMayFail));
    if (!entry)
        return false;
    entry->next = nullptr;
    entry->link = static_cast<AaCacheEntry**>(slot);
    entry->value = value;
    entry->stamp = stamp;
    std::copy_n(key, cache->config.keyWords, entry->Key());
    *entry->link = entry;
    LinkNewest(*cache, *entry);

    const bool isFull = cache->count >= cache->config.maxEntries;
    // Taken before the totals change, in 64 bits so that the sum can't wrap. Eviction goes from
    // the oldest on and stops at the first image still in use, so the cache may stay above its
    // limits for a while.
    const bool isOver = uint64_t(cache->bytes) + cache->ValueSize(value) > cache->config.maxBytes;
    cache->bytes += cache->ValueSize(value) + cache->EntrySize();
    cache->count++;
    if (isFull)
        AaCacheEvict(context, cache, cache->oldest);
    // The newest one stays: its user is about to draw it.
    while (isOver && cache->bytes > cache->config.maxBytes && cache->oldest != entry
        && AaCacheEvict(context, cache, cache->oldest)) { }
    return true;
}

bool AaCacheEvict(const AaContext*, AaGlyphCache* cache, AaCacheEntry* entry)
{
    if (cache->config.kind == AaCacheKind::kImages && static_cast<AaGlyphImage*>(entry->value)->refCount > 1)
        return false;
    *entry->link = entry->next;
    if (entry->next)
        entry->next->link = entry->link;
    UnlinkUse(*cache, *entry);
    // Subtracted before the release, as the size is read from the value.
    cache->bytes -= cache->ValueSize(entry->value) + cache->EntrySize();
    cache->count--;
    ReleaseValue(*cache, entry->value);
    FixedFree(entry);
    return true;
}

void AaCachePurgeOlder(const AaContext* context, AaGlyphCache* cache, uint32_t stamp)
{
    // The signed difference survives a wrap of the stamps: 2 - 0xFFFFFFFF is 3, so that entry
    // counts as older. An equal stamp is purged too. The walk ends at the first newer entry or
    // image in use.
    while (cache && cache->oldest && int32_t(stamp - cache->oldest->stamp) >= 0
        && AaCacheEvict(context, cache, cache->oldest)) { }
}

AaCacheUse AaCacheGetUse(const AaGlyphCache& cache)
{
    return { cache.bytes, cache.count, cache.hits, cache.misses };
}

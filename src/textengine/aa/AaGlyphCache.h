#pragma once

#include "textengine/aa/AaRasterizer.h"

// Keeps outlines or images by keys of some words; the least recently used ones go when the
// budget is spent. Not locked: its users take turns.

enum class AaCacheKind : uint32_t {
    kOutlines = 0, // AaNormalizedOutline, freed when they go
    kImages = 1,   // AaGlyphImage, counted; one that is still being drawn stays
};

struct AaCacheConfig {
    uint32_t maxBytes;
    uint32_t maxEntries;
    AaCacheKind kind;
    uint32_t log2Buckets;
    uint32_t keyWords;
};

struct AaCacheEntry;
struct AaGlyphCache;

AaGlyphCache* AaCacheCreate(const AaContext* context, const AaCacheConfig& config); // null for a useless one
void AaCacheDestroy(const AaContext* context, AaGlyphCache* cache);

// Answers the value, and on a miss the place for AaCacheInsert, good until the cache
// changes. touch: this is a use.
void* AaCacheFind(
    const AaContext* context, AaGlyphCache* cache, const uint32_t* key, bool touch, bool& found, uint32_t stamp);
// False: the value is still the caller's.
bool AaCacheInsert(
    const AaContext* context, AaGlyphCache* cache, void* slot, const uint32_t* key, void* value, uint32_t stamp);
bool AaCacheEvict(const AaContext* context, AaGlyphCache* cache, AaCacheEntry* entry);
void AaCachePurgeOlder(const AaContext* context, AaGlyphCache* cache, uint32_t stamp);

void AaReleaseImage(AaGlyphImage* image); // gives one reference back

struct AaCacheUse {
    uint32_t bytes;
    uint32_t count;
    uint32_t hits;
    uint32_t misses;
};

AaCacheUse AaCacheGetUse(const AaGlyphCache& cache);

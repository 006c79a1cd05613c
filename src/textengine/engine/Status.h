#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <type_traits>

// What all functions of the engine share: how they report failures and where their
// memory comes from.
//
// The engine is a library in C style. An operation that can fail takes a status word of
// its caller and answers null or 0; the word keeps the first failure, so several calls
// can share one check. Objects with a status of their own begin with it.

using tle_status = uint32_t; // 0, or kind | area << 8 | site << 16

enum tle_kind : uint32_t {
    kTleNoMemory = 1,
    kTleBounds = 2, // of what a font program may use
    kTleBadArgument = 3,
    kTleUnsupported = 4,
    kTlePlatformData = 5, // the platform gives no font data
    kTlePastEnd = 6,      // of the data
    kTleMalformed = 7,
    kTleNoBuffer = 14,
    kTleTooComplex = 15,
    kTlePlatformFont = 16, // the platform makes no font
    kTleTooLarge = 17,
    kTleNoItem = 18,
};

enum tle_area : uint32_t {
    kAreaMemoryReader = 2,
    kAreaPagedReader = 3,
    kAreaBaselines = 4,
    kAreaCmap = 5,
    kAreaFont = 6,
    kAreaSystemSource = 8,
    kAreaMemorySource = 10,
    kAreaGlyphBoxes = 15,
    kAreaHead = 16,
    kAreaHhea = 17,
    kAreaMetrics = 18,
    kAreaKern = 19,
    kAreaLayout = 20,
    kAreaVorg = 26,
    kAreaFontSet = 28,
    kAreaBuffer = 29,
    kAreaAnalysis = 31,
    kAreaLineProgram = 34,
    kAreaArray = 43,
    kAreaType2 = 44,
    kAreaCff = 45,
    kAreaOutline = 46,
    kAreaScanConverter = 47,
    kAreaRenderer = 49,
    kAreaCharstring = 50,
    kAreaOperands = 51,
    kAreaEngine = 54,
    kAreaSpaceJustifier = 55,
    kAreaEastAsianJustifier = 56,
    kAreaWidths = 66,
};

inline void tle_set_error(tle_status* slot, tle_status code)
{
    if (*slot == 0)
        *slot = code;
}

// site: different for each place of an area.
inline void tle_fail(tle_status* slot, tle_kind kind, tle_area area, uint32_t site)
{
    tle_set_error(slot, kind | area << 8 | site << 16);
}

inline tle_kind tle_kind_of(tle_status status)
{
    return tle_kind(status & 0xff);
}

// The host's; lives at least as long as all that is made with it.
struct tle_allocator {
    void* (*allocate)(tle_allocator* self, size_t size); // null: no memory
    // Null leaves the old block as it is.
    void* (*reallocate)(tle_allocator* self, void* block, size_t size);
    void (*free)(tle_allocator* self, void* block);  // null is ignored
    int (*query)(tle_allocator* self, int question); // may be absent
};

enum tle_question {
    kAskWidthRounding = 0,
    kAskEastAsianRules = 1,
    kAskSpacingAtRuns = 2,
};

inline bool tle_ask(tle_allocator* allocator, tle_question question)
{
    return allocator->query && allocator->query(allocator, question) == 1;
}

// A cleared object, or null with this failure.
template <class T> T* tle_new(tle_allocator* allocator, tle_status* status, tle_area area, uint32_t site)
{
    void* block = allocator->allocate(allocator, sizeof(T));
    if (!block) {
        tle_fail(status, kTleNoMemory, area, site);
        return nullptr;
    }
    return ::new (block) T();
}

template <class T> void tle_delete(tle_allocator* allocator, T* object)
{
    if (object) {
        object->~T();
        allocator->free(allocator, object);
    }
}

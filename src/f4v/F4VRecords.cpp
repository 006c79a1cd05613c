/*
 * Fills the records that callers hand to the writer, bringing durations into the record's own
 * timescale and refusing dates whose fields are out of range. It also routes the memory of F4VBase
 * objects and their lists: it comes from the caller's allocator, or from the global heap when that
 * is null, and has to go back to the same place.
 */
#include "f4v/F4VRecords.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <new>

using namespace orvx::f4v;

uint64_t ConvertF4VTime(uint64_t value, uint32_t from, uint32_t to)
{
    if (from == to)
        return value;
    using Wide = unsigned __int128;
    // The product is made in 128 bits, as it can exceed 64. Adding (from - 1) / 2 rounds to the
    // nearest: 3 units at 4 a second become (3 * 2 + 1) / 4 = 1 at 2 a second.
    return uint64_t((Wide(value) * to + (from - 1) / 2) / from);
}

static uint64_t ConvertDuration(OrvxF4VTime time, uint32_t timescale)
{
    if (time.value <= 0)
        return 0;
    // Without a timescale the value is taken to be in the target's units already.
    return time.timescale ? ConvertF4VTime(time.value, time.timescale, timescale) : time.value;
}

OrvxF4VDate::OrvxF4VDate(int year, int month, int day, int hour, int minute, int second)
    : day(day)
    , month(month)
    , year(year)
    , hour(hour)
    , minute(minute)
    , second(second)
{
    // These are the int parameters, not the narrowed members: a month of 257 would be stored as 1
    // but is refused here.
    const bool isDate = year >= 1904 && year <= UINT16_MAX && month >= 1 && month <= 12 && day >= 1 && day <= 31;
    const bool isTime = hour >= 0 && hour <= 23 && minute >= 0 && minute <= 59 && second >= 0 && second <= 59;
    if (!isDate || !isTime)
        throw Exception(kInvalidArgument);
}

OrvxF4VDate OrvxF4VDate::Now()
{
    const time_t now = time(nullptr);
    tm parts = {};
    gmtime_r(&now, &parts);
    // A leap second is the minute's last one.
    return { parts.tm_year + 1900, parts.tm_mon + 1, parts.tm_mday, parts.tm_hour, parts.tm_min,
        std::min(parts.tm_sec, 59) };
}

OrvxF4VMovieInfo::OrvxF4VMovieInfo(bool fragmented, int version, const OrvxF4VDate& creation,
    const OrvxF4VDate& modification, OrvxF4VTime duration, float rate, float volume, uint32_t timescale)
    : fragmented(fragmented)
    , version(version)
    , creation(creation)
    , modification(modification)
    , rate(rate)
    , volume(std::min(volume, 1.0f))
    , timescale(timescale)
    , duration(ConvertDuration(duration, timescale))
{
}

OrvxF4VTrackInfo::OrvxF4VTrackInfo(uint32_t handlerType, const char* language, uint32_t nameLength,
    OrvxF4VTime duration, float width, float height, float volume, uint32_t timescale, const OrvxF4VDate& creation,
    const OrvxF4VDate& modification, uint32_t flags, uint32_t options)
    : handlerType(handlerType)
    , flags(flags)
    , timescale(timescale)
    , creation(creation)
    , modification(modification)
    , duration(ConvertDuration(duration, timescale))
    , width(width)
    , height(height)
    , volume(std::min(volume, 1.0f))
    , nameLength(nameLength)
    , options(options)
{
    // Takes four bytes, so "eng" must come with its zero.
    memcpy(this->language, language, sizeof(this->language));
}

// Dependencies come already shifted: 0x2400 with kind 1 gives flags of 0x2401, and Dependencies()
// returns 0x24.
OrvxF4VSampleInfo::OrvxF4VSampleInfo(uint32_t handlerType, uint32_t dataSize, int64_t decodeTime, uint32_t timescale,
    int32_t compositionOffset, uint32_t kind, uint32_t dependencies)
    : dataSize(dataSize)
    , decodeTime(decodeTime)
    , timescale(timescale)
    , compositionOffset(compositionOffset)
    , handlerType(handlerType)
    , flags((kind & 0xFF) | (dependencies & 0x3F00))
{
}

void* F4VBase::operator new(size_t size, OrvxF4VAllocator* allocator)
{
    void* block = allocator ? allocator->Alloc(size) : ::operator new(size);
    if (!block)
        throw std::bad_alloc();
    return block;
}

void F4VBase::operator delete(void* block, OrvxF4VAllocator* allocator)
{
    if (allocator)
        allocator->Free(block);
    else
        ::operator delete(block);
}

void F4VBase::operator delete(F4VBase* object, std::destroying_delete_t)
{
    OrvxF4VAllocator* allocator = object->m_allocator;
    // Gives the start of the whole object, even where F4VBase lies further in. This needs the
    // dynamic type and so has to come before the destructor, as does reading the allocator.
    void* block = dynamic_cast<void*>(object);
    object->~F4VBase();
    F4VBase::operator delete(block, allocator);
}

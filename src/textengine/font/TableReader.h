#pragma once

#include "textengine/engine/Status.h"

struct tle_font_source;

// Reads one table of a font: numbers at offsets, high byte first.
//
// A read past the end fails and answers 0; reading may go on, so loops over a count from
// a font must end at the first failure. The bytes come from a block in memory, or from a
// source when they are needed first and again after a purge.
struct tle_table_reader {
    const uint8_t* data;  // what is at hand, from the start of the table; null: nothing
    uint32_t length;      // bytes at hand
    uint32_t tableLength; // of the whole table
    tle_allocator* allocator;

    tle_font_source* source; // null: the bytes aren't the reader's own
    void* sourceArgument;
    uint32_t tag;
    int spans; // handed out: the bytes must stay
};

// Over bytes that outlive it.
tle_table_reader* tle_create_memory_stream(
    tle_allocator* allocator, tle_status* status, const uint8_t* data, uint32_t length);
// Over a table of a source. Null without a failure when there is none.
tle_table_reader* tle_create_whole_table_reader(
    tle_allocator* allocator, tle_status* status, tle_font_source* source, void* argument, uint32_t tag);
void tle_free_reader(tle_table_reader* reader); // null is ignored
void tle_purge_reader(tle_table_reader* reader);

// Loads the table when it has to; false past its end, which it records.
bool tle_reader_load(tle_table_reader* reader, tle_status* status, uint32_t offset, uint32_t width);

inline const uint8_t* tle_read_bytes(tle_table_reader* reader, tle_status* status, uint32_t offset, uint32_t width)
{
    if (uint64_t(offset) + width <= reader->length || tle_reader_load(reader, status, offset, width)) [[likely]]
        return reader->data + offset;
    return nullptr;
}

inline uint32_t tle_read_u8(tle_table_reader* reader, tle_status* status, uint32_t offset)
{
    const uint8_t* p = tle_read_bytes(reader, status, offset, 1);
    return p ? *p : 0;
}
inline uint32_t tle_read_u16(tle_table_reader* reader, tle_status* status, uint32_t offset)
{
    const uint8_t* p = tle_read_bytes(reader, status, offset, 2);
    return p ? uint32_t(p[0] << 8 | p[1]) : 0;
}
inline int32_t tle_read_i16(tle_table_reader* reader, tle_status* status, uint32_t offset)
{
    return int16_t(tle_read_u16(reader, status, offset));
}
inline uint32_t tle_read_u24(tle_table_reader* reader, tle_status* status, uint32_t offset)
{
    const uint8_t* p = tle_read_bytes(reader, status, offset, 3);
    return p ? uint32_t(p[0] << 16 | p[1] << 8 | p[2]) : 0;
}
inline uint32_t tle_read_u32(tle_table_reader* reader, tle_status* status, uint32_t offset)
{
    const uint8_t* p = tle_read_bytes(reader, status, offset, 4);
    return p ? uint32_t(p[0]) << 24 | uint32_t(p[1]) << 16 | uint32_t(p[2]) << 8 | p[3] : 0;
}

// The offset that is stored there, from the base; 0: absent.
inline uint32_t tle_read_offset(tle_table_reader* reader, tle_status* status, uint32_t base, uint32_t field)
{
    const uint32_t offset = tle_read_u16(reader, status, base + field);
    return offset ? base + offset : 0;
}

// Bytes that stay until the span is released. Clipped to the table; an offset past its
// end fails.
struct tle_span {
    const uint8_t* data = nullptr;
    uint32_t length = 0;
    tle_table_reader* holder = nullptr;
};

constexpr uint32_t kWholeTable = UINT32_MAX;

void tle_get_span(tle_table_reader* reader, tle_status* status, uint32_t offset, uint32_t length, tle_span& span);
void tle_release_span(tle_span& span);

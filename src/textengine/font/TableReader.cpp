#include "textengine/font/TableReader.h"

#include "textengine/font/FontSource.h"

#include <algorithm>

tle_table_reader* tle_create_memory_stream(
    tle_allocator* allocator, tle_status* status, const uint8_t* data, uint32_t length)
{
    auto* reader = tle_new<tle_table_reader>(allocator, status, kAreaMemoryReader, 0x1c5);
    if (!reader)
        return nullptr;
    reader->allocator = allocator;
    reader->data = data;
    reader->length = reader->tableLength = length;
    return reader;
}

tle_table_reader* tle_create_whole_table_reader(
    tle_allocator* allocator, tle_status* status, tle_font_source* source, void* argument, uint32_t tag)
{
    const uint32_t length = tle_source_table_length(source, status, argument, tag);
    if (length == 0)
        return nullptr;
    auto* reader = tle_new<tle_table_reader>(allocator, status, kAreaPagedReader, 0x2ec);
    if (!reader)
        return nullptr;
    reader->allocator = allocator;
    reader->tableLength = length;
    reader->source = source;
    reader->sourceArgument = argument;
    reader->tag = tag;
    return reader;
}

void tle_free_reader(tle_table_reader* reader)
{
    if (!reader)
        return;
    reader->spans = 0;
    tle_purge_reader(reader);
    reader->allocator->free(reader->allocator, reader);
}

void tle_purge_reader(tle_table_reader* reader)
{
    if (!reader || !reader->source || !reader->data || reader->spans > 0)
        return;
    reader->allocator->free(reader->allocator, const_cast<uint8_t*>(reader->data));
    reader->data = nullptr;
    reader->length = 0;
}

bool tle_reader_load(tle_table_reader* reader, tle_status* status, uint32_t offset, uint32_t width)
{
    const tle_area area = reader->source ? kAreaPagedReader : kAreaMemoryReader;
    if (uint64_t(offset) + width > reader->tableLength) {
        tle_fail(status, kTlePastEnd, area, 0x90);
        return false;
    }
    if (reader->data)
        return true;
    auto* data = static_cast<uint8_t*>(reader->allocator->allocate(reader->allocator, reader->tableLength));
    if (!data) {
        tle_fail(status, kTleNoMemory, kAreaPagedReader, 0xbf);
        return false;
    }
    if (!tle_source_read_table(
            reader->source, status, reader->sourceArgument, reader->tag, data, reader->tableLength)) {
        reader->allocator->free(reader->allocator, data);
        tle_fail(status, kTlePastEnd, kAreaPagedReader, 0xe6);
        return false;
    }
    reader->data = data;
    reader->length = reader->tableLength;
    return true;
}

void tle_get_span(tle_table_reader* reader, tle_status* status, uint32_t offset, uint32_t length, tle_span& span)
{
    tle_release_span(span);
    span.length = 0;
    const uint32_t known = reader->tableLength;
    if (offset > known) {
        tle_fail(status, kTlePastEnd, kAreaMemoryReader, 0x13d);
        return;
    }
    const uint32_t wanted = std::min(length, known - offset);
    const uint8_t* data = wanted ? tle_read_bytes(reader, status, offset, wanted) : nullptr;
    if (!data)
        return;
    span.data = data;
    span.length = wanted;
    span.holder = reader;
    reader->spans++;
}

void tle_release_span(tle_span& span)
{
    if (span.holder)
        span.holder->spans--;
    span.holder = nullptr;
    span.data = nullptr;
}

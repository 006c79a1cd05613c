#pragma once

#include "memory/SerialStream.h"

#include <cstddef>
#include <cstdint>

class Mp4Movie;
struct Mp4Track;

// A part of the movie box, and where it lies in the file.
struct BoxSpan {
    const uint8_t* data;
    size_t size;
    int64_t position;

    BoxSpan From(size_t offset) const { return { data + offset, size - offset, position + int64_t(offset) }; }
};

// Calls the function with each box; false when it answers that, or when a box doesn't fit.
template <class Function> bool ForEachBox(BoxSpan content, Function function)
{
    constexpr size_t kHeader = 8;
    constexpr size_t kLongHeader = 16;
    while (content.size >= kHeader) {
        SerialStream in(content.data, content.size);
        uint64_t size = in.ReadU32();
        const uint32_t type = in.ReadU32();
        size_t header = kHeader;
        if (size == 1) {
            const uint64_t high = in.ReadU32();
            size = high << 32 | in.ReadU32();
            header = kLongHeader;
        } else if (size == 0) {
            size = content.size;
        }
        if (in.Failed() || size < header || size > content.size)
            return false;
        if (!function(
                type, BoxSpan { content.data + header, size_t(size) - header, content.position + int64_t(header) }))
            return false;
        content = content.From(size_t(size));
    }
    return true;
}

// ---- Boxes of the movie box

// The forms that a track's samples have. False when they are damaged.
bool ReadSampleEntries(const BoxSpan& content, Mp4Track& track, Mp4Movie& movie);

// What people want to know. Programs put all kinds of things there; what isn't understood is left out.
void ReadItems(const BoxSpan& content, Mp4Movie& movie);
void ReadAsset(uint32_t name, const BoxSpan& content, Mp4Movie& movie);
void ReadChapters(const BoxSpan& content, Mp4Movie& movie);

#pragma once

#include "media/file/Mp4Movie.h"

#include <cstdint>
#include <vector>

enum class Mp4Kind : uint8_t {
    none,
    amf0,
    amf3,
    vp6,
    vp6Alpha,
    avc,
    avcConfig,
    avcEnd,
    mp3,
    aacConfig,
    aac,
    text,
    image,
};
Mp4Kind Mp4KindOf(uint32_t format); // of a sample entry

// One sample of a file, or what a decoder must know before the next.
struct Mp4SampleRecord {
    int64_t position;
    uint32_t size;
    int32_t time;        // ms
    int32_t composition; // ms later it is seen
    Mp4Kind kind;
    uint8_t track;
    enum Sync : uint8_t { kNone, kKeyFrame, kOther } sync; // where one can begin
};

// The samples of all tracks that play, in the order of their times: so many as a film can have, and
// no more. The file's length ends what lies beyond it; -1: it isn't known.
std::vector<Mp4SampleRecord> ListSamples(const Mp4Movie& movie, int64_t fileLength);

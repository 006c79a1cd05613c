#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Reads a finished MP4 file by the published format alone and shares no code with the
// library, so that both can't be wrong in the same way.

struct CheckedTrack {
    struct Sample {
        uint64_t offset;
        uint32_t size;
        uint64_t mediaTime;
        uint32_t duration;
        int32_t compositionOffset;
        bool isSync;
        uint32_t description; // from 1 on
    };
    struct Edit {
        uint32_t duration;
        int32_t mediaTime;
        bool operator==(const Edit&) const = default;
    };

    std::string handler;
    std::string codec;
    uint32_t timescale = 0;
    uint32_t mediaDuration = 0;
    uint32_t trackDuration = 0;
    std::vector<Sample> samples;
    std::vector<Edit> edits;
};

struct Mp4File {
    std::string fault; // empty: none was found
    uint32_t duration = 0;
    std::vector<CheckedTrack> tracks;
};

// Only for files with version 0 headers.
Mp4File CheckMp4(const std::vector<uint8_t>& bytes);

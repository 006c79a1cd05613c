#pragma once

#include "media/file/SourceStore.h"

#include <cstdint>
#include <string>
#include <vector>

constexpr uint32_t FourCC(const char (&text)[5])
{
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 | uint32_t(uint8_t(text[2])) << 8
        | uint8_t(text[3]);
}

// What the description of a 3GPP text track says.
struct Mp4TextStyle {
    uint32_t displayFlags = 0;
    uint8_t horizontalJustification = 0, verticalJustification = 0;
    uint32_t backgroundColor = 0;
    uint16_t box[4] = {}; // top, left, bottom, right
    uint16_t startChar = 0, endChar = 0, fontId = 0;
    uint8_t faceFlags = 0, fontSize = 0;
    uint32_t textColor = 0;
    std::vector<std::pair<uint16_t, std::string>> fonts;
};

// One of the forms that a track's samples have.
struct Mp4SampleEntry {
    uint32_t format = 0;
    int channels = 0;
    double sampleRate = 0;
    int width = 0; // as the track is shown
    int height = 0;
    int64_t configPosition = 0; // of what its decoder must know first
    uint32_t configSize = 0;
    Mp4TextStyle text;
};

// One track of an MP4 file, with its tables as they are.
struct Mp4Track {
    struct Run {
        uint32_t firstChunk;
        uint32_t samples; // of each chunk
        uint32_t entry;   // from 1
    };
    struct Step {
        uint32_t count;
        int32_t value;
    };

    // A part of the media that is shown, in the track's units. The others are left out.
    struct Edit {
        int64_t begin;
        int64_t end;
        double pause;     // seconds that nothing is shown for before it
        double shift = 0; // seconds from the media's times to those of the film
    };

    bool IsEligible() const
    {
        return isPlayable && tablesSeen == 6 && sampleCount && !times.empty() && !runs.empty() && !entries.empty();
    }

    bool hasVideo = false, hasAudio = false, isText = false, isPlayable = false;
    int32_t matrix[9] = { 0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000 };
    int tablesSeen = 0;
    uint32_t timescale = 0;
    uint64_t duration = 0;
    uint16_t language = 0;
    std::vector<Mp4SampleEntry> entries;
    std::vector<Step> times;        // between samples
    std::vector<Step> compositions; // how much later than it is decoded a sample is seen
    std::vector<Run> runs;
    std::vector<int64_t> chunks;
    std::vector<uint32_t> syncSamples; // from 1; none: of H.264 the first one alone
    std::vector<Edit> edits;           // none: all is shown
    uint32_t sampleSize = 0;           // of all; 0: see sizes
    std::vector<uint32_t> sizes;
    uint32_t sampleCount = 0;
};

// What people want to know of a file: its title, its picture and so on.
struct Mp4Tag {
    uint32_t name = 0;
    uint32_t type = 0; // 0 and 21 numbers, 1 text, 13 and 14 a picture
    uint16_t language = 0;
    std::vector<uint32_t> numbers;
    std::string bytes; // text, or a picture
};

struct Mp4Chapter {
    uint64_t start;
    std::string title;
};

// The movie box of an MP4 file. All of it is in memory while it is read, so that only what
// is really in a file can take any.
class Mp4Movie {
public:
    enum class Result { done, needsBytes, invalid };

    static constexpr uint32_t kMostMessages = 0xFFFFFF;

    // Looks for the box from a place in the file on, and moves that as far as it needn't look again.
    Result Parse(SourceStore& store, int64_t& searched);

    std::vector<Mp4Track> tracks;
    std::vector<Mp4Tag> tags;
    std::vector<Mp4Chapter> chapters;
    std::vector<std::pair<uint32_t, uint32_t>> progressiveInfo; // rate, delay
    uint32_t timescale = 0;
    int64_t position = 0; // behind the box's header
    int64_t end = 0;
    int audioKind = 0; // 8 MP3, 10 AAC, 0 none
    bool hasAvc = false, hasData = false;
    int avcProfile = 0, avcLevel = 0, aacObjectType = 0;
    int width = 0, height = 0; // of the last picture track
};

// The packet of facts about the file that lies beside the movie box; empty: none. It looks as the movie does.
std::string FindXmpPacket(SourceStore& store, int64_t movieEnd, int64_t& searched);

#include "f4v/Mp4Checker.h"

#include <algorithm>
#include <stdexcept>

struct Span {
    size_t begin, end; // of a box's content
};

class Checker {
public:
    explicit Checker(const std::vector<uint8_t>& bytes)
        : m_bytes(bytes)
    {
    }

    void Run(Mp4File& file)
    {
        const Span all { 0, m_bytes.size() };
        Require(Name(4) == "ftyp", "the type comes first");
        const Span movie = Find(all, "moov");
        ForEach(all, [&](const std::string& name, Span box) {
            if (name == "mdat")
                m_media.push_back(box);
        });
        file.duration = U32(Find(movie, "mvhd").begin + 16);
        ForEach(movie, [&](const std::string& name, Span box) {
            if (name == "trak")
                file.tracks.push_back(ReadTrack(box));
        });
        uint32_t longest = 0;
        for (const CheckedTrack& track : file.tracks)
            longest = std::max(longest, track.trackDuration);
        Require(file.duration == longest, "the movie lasts as long as its longest track");
    }

private:
    static void Require(bool holds, const char* what)
    {
        if (!holds)
            throw std::runtime_error(what);
    }
    uint8_t U8(size_t at) const { return m_bytes.at(at); }
    uint32_t U32(size_t at) const { return uint32_t(U8(at)) << 24 | U8(at + 1) << 16 | U8(at + 2) << 8 | U8(at + 3); }
    uint64_t U64(size_t at) const { return uint64_t(U32(at)) << 32 | U32(at + 4); }
    std::string Name(size_t at) const { return { m_bytes.begin() + at, m_bytes.begin() + at + 4 }; }

    // The boxes fill their parent without a rest.
    template <class Visit> void ForEach(Span parent, Visit visit) const
    {
        size_t at = parent.begin;
        while (at < parent.end) {
            Require(parent.end - at >= 8, "a rest is left behind the last box");
            uint64_t size = U32(at);
            size_t header = 8;
            if (size == 0)
                size = m_bytes.size() - at;
            else if (size == 1)
                size = U64(at + 8), header = 16;
            Require(size >= header && size <= parent.end - at, "a box is larger than its parent");
            visit(Name(at + 4), Span { at + header, at + size_t(size) });
            at += size;
        }
    }

    Span Find(Span parent, const char* wanted) const
    {
        std::vector<Span> found;
        ForEach(parent, [&](const std::string& name, Span box) {
            if (name == wanted)
                found.push_back(box);
        });
        if (found.size() != 1)
            throw std::runtime_error(std::string("not exactly one box ") + wanted);
        return found[0];
    }

    uint32_t Count(Span table, size_t entrySize) const
    {
        const uint32_t count = U32(table.begin + 4);
        Require(table.begin + 8 + count * entrySize <= table.end, "a table is longer than its box");
        return count;
    }

    CheckedTrack ReadTrack(Span box) const
    {
        CheckedTrack track;
        const Span media = Find(box, "mdia");
        const Span mediaHeader = Find(media, "mdhd");
        const Span tables = Find(Find(media, "minf"), "stbl");
        track.trackDuration = U32(Find(box, "tkhd").begin + 20);
        track.timescale = U32(mediaHeader.begin + 12);
        track.mediaDuration = U32(mediaHeader.begin + 16);
        track.handler = Name(Find(media, "hdlr").begin + 8);
        const Span descriptions = Find(tables, "stsd");
        if (U32(descriptions.begin + 4) > 0)
            track.codec = Name(descriptions.begin + 12);

        ReadSizes(track, Find(tables, "stsz"));
        ReadTimes(track, Find(tables, "stts"));
        ReadOffsets(track, Find(tables, "ctts"));
        const Span sync = Find(tables, "stss");
        for (uint32_t i = 0, count = Count(sync, 4); i < count; i++)
            track.samples.at(U32(sync.begin + 8 + 4 * i) - 1).isSync = true;
        PlaceSamples(track, Find(tables, "stsc"), Find(tables, "co64"), U32(descriptions.begin + 4));
        ReadEdits(track, Find(Find(box, "edts"), "elst"));
        return track;
    }

    void ReadSizes(CheckedTrack& track, Span sizes) const
    {
        Require(U32(sizes.begin + 4) == 0, "each sample has its own size");
        const uint32_t count = U32(sizes.begin + 8);
        Require(sizes.begin + 12 + 4 * size_t(count) <= sizes.end, "a table is longer than its box");
        for (uint32_t i = 0; i < count; i++)
            track.samples.push_back({ 0, U32(sizes.begin + 12 + 4 * i), 0, 0, 0, false });
    }

    void ReadTimes(CheckedTrack& track, Span times) const
    {
        uint64_t time = 0;
        size_t sample = 0;
        for (uint32_t i = 0, count = Count(times, 8); i < count; i++) {
            for (uint32_t left = U32(times.begin + 8 + 8 * i); left > 0; left--) {
                const uint32_t duration = U32(times.begin + 12 + 8 * i);
                track.samples.at(sample).mediaTime = time;
                track.samples[sample++].duration = duration;
                time += duration;
            }
        }
        Require(sample == track.samples.size(), "every sample has a time");
        Require(time == track.mediaDuration, "the samples last as long as the media");
    }

    void ReadOffsets(CheckedTrack& track, Span offsets) const
    {
        size_t sample = 0;
        for (uint32_t i = 0, count = Count(offsets, 8); i < count; i++) {
            const int32_t offset = int32_t(U32(offsets.begin + 12 + 8 * i));
            Require(offset >= 0 || U8(offsets.begin) == 1, "only version 1 has negative offsets");
            for (uint32_t left = U32(offsets.begin + 8 + 8 * i); left > 0; left--)
                track.samples.at(sample++).compositionOffset = offset;
        }
        Require(sample == track.samples.size(), "every sample has an offset");
    }

    void PlaceSamples(CheckedTrack& track, Span runs, Span offsets, uint32_t descriptions) const
    {
        const uint32_t runCount = Count(runs, 12);
        const uint32_t chunks = Count(offsets, 8);
        size_t sample = 0;
        for (uint32_t i = 0; i < runCount; i++) {
            const size_t run = runs.begin + 8 + 12 * i;
            const uint32_t last = i + 1 < runCount ? U32(run + 12) : chunks + 1;
            const uint32_t description = U32(run + 8);
            Require(description >= 1 && description <= descriptions, "samples are described");
            for (uint32_t chunk = U32(run); chunk < last; chunk++) {
                uint64_t offset = U64(offsets.begin + 8 + 8 * (chunk - 1));
                for (uint32_t left = U32(run + 4); left > 0; left--) {
                    CheckedTrack::Sample& placed = track.samples.at(sample++);
                    placed.offset = offset;
                    placed.description = description;
                    offset += placed.size;
                    Require(std::ranges::any_of(m_media,
                                [&](Span media) { return placed.offset >= media.begin && offset <= media.end; }),
                        "samples lie in the media");
                }
            }
        }
        Require(sample == track.samples.size(), "every sample has a place");
    }

    void ReadEdits(CheckedTrack& track, Span edits) const
    {
        uint64_t total = 0;
        for (uint32_t i = 0, count = Count(edits, 12); i < count; i++) {
            const size_t edit = edits.begin + 8 + 12 * i;
            track.edits.push_back({ U32(edit), int32_t(U32(edit + 4)) });
            total += U32(edit);
        }
        Require(total == track.trackDuration, "the edits last as long as the track");
    }

    const std::vector<uint8_t>& m_bytes;
    std::vector<Span> m_media;
};

Mp4File CheckMp4(const std::vector<uint8_t>& bytes)
{
    Mp4File file;
    try {
        Checker(bytes).Run(file);
    } catch (const std::exception& fault) {
        file.fault = fault.what();
    }
    return file;
}

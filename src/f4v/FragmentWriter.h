#pragma once

#include "f4v/FragmentBoxes.h"

#include <deque>

// The samples of a file that is written in pieces: a fragment begins with the first sample
// behind a flush, and ends with the next.

namespace orvx::f4v::impl {

class FragmentWriter {
public:
    FragmentWriter(OrvxF4VStream& stream, MoovBox& movie, int version, OrvxF4VAllocator* allocator);

    void AddTrack(uint32_t id, bool isVideo);
    // False: the open fragment has samples of that track, so it must end first.
    bool SelectDescription(uint32_t trackId, uint32_t index);
    bool HasBegun() const { return m_hasBegun; }

    // The times are in the track's timescale: with the gaps, and without.
    void WriteSample(
        uint32_t trackId, const OrvxF4VSampleInfo& sample, int64_t time, int64_t mediaTime, const void* data);
    void SetLastDuration(uint32_t trackId, int64_t mediaEnd); // of the open fragment
    void EndFragment();
    void SetDuration(uint64_t duration) { m_header->duration = duration; } // the movie's
    void Finish();                                                         // the index

private:
    struct Track {
        uint32_t id;
        bool isVideo;
        uint32_t descriptionIndex = 1;
        std::unique_ptr<TrafBox> part; // of the open fragment
        uint32_t runSamples = 0;       // of its last run
        // How long the last sample of the fragment before lasts is only known with the next.
        uint64_t durationAt = 0; // in the file; 0: there is none
        int64_t lastTime = 0;
        std::vector<TfraBox::Entry> entries;
        size_t resolved = 0; // of them; the others lie in the open fragment
    };

    void Begin();
    Track& Find(uint32_t id) { return m_tracks[id - 1]; }

    OrvxF4VStream& m_stream;
    OrvxF4VAllocator* const m_allocator;
    MoovBox& m_movie;
    const int m_version;
    std::unique_ptr<MvexBox> m_extends; // until the first sample, when all tracks are known
    MehdBox* m_header;
    std::deque<Track> m_tracks;
    std::unique_ptr<MdatBox> m_media; // null: no fragment is open
    bool m_hasBegun = false;
    uint32_t m_sequence = 0;
    uint64_t m_end = 0; // of the file
};

} // namespace orvx::f4v::impl

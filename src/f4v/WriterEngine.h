#pragma once

#include "f4v/FragmentWriter.h"
#include "f4v/TrackBoxes.h"

#include <deque>

// Lays out a file and turns samples into its tables and edits.
//
// 'ftyp', then 'moov' with room for more samples, then one 'mdat' that grows. So a flush
// makes the file complete at any time. When the room is full, a larger 'moov' follows and
// another 'mdat' behind it, and the old one becomes a 'skip'.
// Or, where the movie asks for it, a small 'moov' and then fragments (FragmentWriter).

namespace orvx::f4v::impl {

struct TrackRecord {
    uint32_t id;
    TrakBox* box;
    StblBox* samples;
    uint32_t handlerType;
    uint32_t timescale;
    uint32_t ratio; // of the track's timescale to the movie's

    // Times in the track's timescale
    bool hasDescription = false;
    bool hasStarted = false;
    bool isInGap = false;
    bool appendsEdit = true; // the next edit is a new one; else it ends the last
    int64_t gapTotal = 0;    // what gaps took out of the media so far
    int64_t editStart = 0;
    int64_t lastTime = -1; // of the last sample or gap
    uint32_t lastDuration = 1;
};

class Writer : public F4VBase {
public:
    Writer(const OrvxF4VMovieInfo& movie, OrvxF4VIOHandler& io, OrvxF4VAllocator* allocator); // opens the file
    ~Writer() override;

    TrackRecord* AddTrack(const OrvxF4VTrackInfo& info, const OrvxF4VTrackParams& params, uint32_t maxSamples,
        const std::vector<uint8_t>& name);
    void AddSampleDescription(TrackRecord& track, const std::shared_ptr<SampleDescriptor>& description);
    void SelectSampleDescription(TrackRecord& track, uint32_t index);
    void WriteSample(TrackRecord& track, const OrvxF4VSampleInfo& sample, const void* data);
    void Flush();
    void Close(); // may come twice

    bool IsUsable() const { return m_state == State::open; }
    void MakeUnusable() { m_state = State::unusable; }

private:
    enum class State { unusable, open, closed };

    bool HasSamples() const { return m_mdat || (m_fragments && m_fragments->HasBegun()); }
    void OpenMedia();
    void EnlargeTables();
    uint64_t AppendMedia(const OrvxF4VSampleInfo& sample, const void* data); // where it lies
    void OpenGap(TrackRecord& track, int64_t time);
    void CloseGap(TrackRecord& track, int64_t time);
    void EndEdit(TrackRecord& track, int64_t duration);
    void BringUpToDate();
    uint64_t ToMovie(const TrackRecord& track, int64_t duration) const;

    OrvxF4VStream m_stream;
    const OrvxF4VMovieInfo m_movie;
    State m_state = State::open;
    std::unique_ptr<MoovBox> m_moov;
    MvhdBox* m_mvhd = nullptr;
    std::unique_ptr<MdatBox> m_mdat;             // the last one; null until the first sample
    std::unique_ptr<FragmentWriter> m_fragments; // null: one 'moov' tells of all samples
    std::deque<TrackRecord> m_tracks;
};

} // namespace orvx::f4v::impl

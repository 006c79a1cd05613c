#pragma once

#include "f4v/F4VRecords.h"
#include "f4v/F4VStream.h"

// Writes an MP4 file: tracks first, then a description for each, then the samples of all
// of them in the order of their times.
//
// Failures leave as orvx::f4v::Exception, or as what the caller's file throws. Some make
// the writer unusable; Close still saves what there is. One thread at a time.

namespace orvx::f4v {

namespace impl {
class Writer;
struct TrackRecord;
} // namespace impl

using TrackHandle = impl::TrackRecord*; // valid as long as the writer
using SampleDescriptionHandle = std::shared_ptr<SampleDescriptor>;

// Copies share the file. The last one closes it and keeps quiet about failures.
class Writer {
public:
    Writer() = default; // holds nothing; only Create makes a writer
    // The file and the allocator, which may be null, outlive the writer.
    static Writer Create(OrvxF4VIOHandler& io, const OrvxF4VMovieInfo& movie, OrvxF4VAllocator* allocator);

    // None can be added after the first sample, and none gets more samples than that.
    TrackHandle AddTrack(
        const OrvxF4VTrackInfo& info, const OrvxF4VTrackParams& params, uint32_t maxSamples, const char* name);
    // Holds for the samples that follow. The buffer's bytes are the codec's boxes.
    SampleDescriptionHandle AddSampleDescription(
        TrackHandle track, const SampleDescriptor& description, OrvxF4VBuffer data, uint32_t dataSize);
    void SelectSampleDescription(TrackHandle track, const SampleDescriptionHandle& description);
    void WriteSample(TrackHandle track, OrvxF4VBuffer data, const OrvxF4VSampleInfo& sample);
    void Flush(); // the file is complete afterwards, and goes on
    void Close();

private:
    template <class Body> void Classified(Body body);
    bool IsUsable() const;

    std::shared_ptr<impl::Writer> m_engine;
};

int32_t ExceptionToCode(); // of the exception in flight
bool IsRecoverableWriterError(int32_t code);

} // namespace orvx::f4v

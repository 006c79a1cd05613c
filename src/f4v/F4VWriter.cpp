/*
 * Checks the arguments of the public calls, takes charge of releasing buffers and passes the work
 * to an engine that copies of the writer share. Refusals made ahead of the engine leave the writer
 * as it was. When the engine fails on a description or a sample, the failure's code decides
 * whether the engine is marked unusable. After that AddTrack, AddSampleDescription and WriteSample
 * refuse, while Flush and Close still reach the engine.
 */
#include "f4v/F4VWriter.h"

#include "f4v/WriterEngine.h"

namespace orvx::f4v {

// Refers to the buffer parameter of the method that creates it, so it must not outlive that call.
// It is the first local there, so that the refusals below it release the buffer too.
class BufferRelease {
public:
    explicit BufferRelease(const OrvxF4VBuffer& buffer)
        : m_buffer(buffer)
    {
    }
    ~BufferRelease()
    {
        if (m_buffer.release)
            m_buffer.release(m_buffer.user, m_buffer.data);
    }
    BufferRelease(const BufferRelease&) = delete;
    BufferRelease& operator=(const BufferRelease&) = delete;

private:
    const OrvxF4VBuffer& m_buffer;
};

int32_t ExceptionToCode()
{
    // Needs an exception in flight, as a bare throw without one ends the program. Exception and
    // bad_alloc come before their base std::exception, which would otherwise catch them.
    try {
        throw;
    } catch (const Exception& failure) {
        return failure.Code();
    } catch (const std::bad_alloc&) {
        return kOutOfMemory;
    } catch (const std::exception&) {
        return kOtherFailure;
    } catch (...) {
        return kUnknownFailure;
    }
}

bool IsRecoverableWriterError(int32_t code)
{
    // Both ends of a range count. kTimeRunsBack, 1280, lies in 1280 to 1290 and lets the writer go
    // on; kSampleTableFull, 17, lies in no range and makes it unusable.
    static constexpr struct {
        int32_t first, last;
    } kForgiven[] = { { 0, 0 }, { 8, 8 }, { 10, 11 }, { 15, 15 }, { 20, 20 }, { 32, 33 }, { 1030, 1030 },
        { 1280, 1290 }, { 1536, 1542 }, { 2048, 2053 }, { 3072, 3072 } };
    for (const auto& range : kForgiven) {
        if (code >= range.first && code <= range.last)
            return true;
    }
    return false;
}

template <class Body> void Writer::Classified(Body body)
{
    try {
        body();
    } catch (...) {
        if (!IsRecoverableWriterError(ExceptionToCode()))
            m_engine->MakeUnusable();
        throw;
    }
}

bool Writer::IsUsable() const
{
    return m_engine && m_engine->IsUsable();
}

Writer Writer::Create(OrvxF4VIOHandler& io, const OrvxF4VMovieInfo& movie, OrvxF4VAllocator* allocator)
{
    if (movie.timescale == 0)
        throw Exception(kNoTimescale);
    Writer writer;
    writer.m_engine.reset(new (allocator) impl::Writer(movie, io, allocator));
    return writer;
}

TrackHandle Writer::AddTrack(
    const OrvxF4VTrackInfo& info, const OrvxF4VTrackParams& params, uint32_t maxSamples, const char* name)
{
    if (info.timescale == 0)
        throw Exception(kNoTimescale);
    if (!IsUsable())
        throw Exception(kUnusable);
    // The length includes the zero: "Name" with 5 is taken as it is, with 4 it gets a zero and
    // becomes 5. An empty name stays empty.
    std::vector<uint8_t> text(name, name + info.nameLength);
    if (!text.empty() && text.back() != 0)
        text.push_back(0);
    OrvxF4VTrackInfo track = info;
    track.nameLength = uint32_t(text.size());
    track.duration = 0;
    return m_engine->AddTrack(track, params, maxSamples, text);
}

// The handler type alone doesn't prove the class: a plain SampleDescriptor can say 'vide' but has
// no width or height.
static bool FitsTrack(const SampleDescriptor& description)
{
    switch (description.handlerType) {
    case FourCC("vide"):
        return dynamic_cast<const VideoSampleDescriptor*>(&description);
    case FourCC("soun"):
        return dynamic_cast<const AudioSampleDescriptor*>(&description);
    default:
        return true;
    }
}

SampleDescriptionHandle Writer::AddSampleDescription(
    TrackHandle track, const SampleDescriptor& description, OrvxF4VBuffer data, uint32_t dataSize)
{
    const BufferRelease release(data);
    if (!IsUsable())
        throw Exception(kUnusable);
    if (!track)
        throw Exception(kInvalidArgument);
    if (description.handlerType != track->handlerType)
        throw Exception(kWrongHandler);
    if (!FitsTrack(description) || (dataSize > 0 && !data.data))
        throw Exception(kInvalidArgument);

    SampleDescriptionHandle stored;
    Classified([&] {
        // The descriptor and its bytes are copied, so the caller's own may go once this returns
        // and the buffer is released.
        stored = description.Clone();
        const auto* bytes = static_cast<const uint8_t*>(data.data);
        stored->data.assign(bytes, bytes + dataSize);
        m_engine->AddSampleDescription(*track, stored);
    });
    return stored;
}

void Writer::SelectSampleDescription(TrackHandle track, const SampleDescriptionHandle& description)
{
    if (!track || !description)
        throw Exception(kInvalidArgument);
    m_engine->SelectSampleDescription(*track, description->index);
}

void Writer::WriteSample(TrackHandle track, OrvxF4VBuffer data, const OrvxF4VSampleInfo& sample)
{
    const BufferRelease release(data);
    if (!IsUsable() || !track)
        throw Exception(kInvalidArgument);
    if (sample.handlerType != track->handlerType)
        throw Exception(kWrongHandler);
    if (sample.dataSize == 0 && sample.Kind() != OrvxF4VSampleInfo::kGap)
        throw Exception(kEmptySample);
    Classified([&] { m_engine->WriteSample(*track, sample, data.data); });
}

void Writer::Flush()
{
    if (!m_engine)
        throw Exception(kUnusable);
    m_engine->Flush();
}

void Writer::Close()
{
    if (m_engine)
        m_engine->Close();
}

} // namespace orvx::f4v

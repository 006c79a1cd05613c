#include "f4v/FragmentWriter.h"

namespace orvx::f4v::impl {

FragmentWriter::FragmentWriter(OrvxF4VStream& stream, MoovBox& movie, int version, OrvxF4VAllocator* allocator)
    : m_stream(stream)
    , m_allocator(allocator)
    , m_movie(movie)
    , m_version(version)
    , m_extends(MakeBox<MvexBox>(allocator, stream, version))
    , m_header(static_cast<MehdBox*>(m_extends->FindChild(FourCC("mehd"))))
{
}

void FragmentWriter::AddTrack(uint32_t id, bool isVideo)
{
    m_extends->AddChild(MakeBox<TrexBox>(m_allocator, m_stream, id));
    m_tracks.push_back({ id, isVideo });
}

bool FragmentWriter::SelectDescription(uint32_t trackId, uint32_t index)
{
    Track& track = Find(trackId);
    if (index != track.descriptionIndex && track.part && track.part->LastRun())
        return false;
    track.descriptionIndex = index;
    if (track.part)
        track.part->Header()->defaults.descriptionIndex = index;
    return true;
}

void FragmentWriter::Begin()
{
    m_hasBegun = true;
    m_movie.AddChild(std::move(m_extends));
    m_movie.WriteTree();
    m_end = m_movie.End();
}

void FragmentWriter::WriteSample(
    uint32_t trackId, const OrvxF4VSampleInfo& sample, int64_t time, int64_t mediaTime, const void* data)
{
    if (!m_hasBegun)
        Begin();
    if (!m_media) {
        m_media = MakeBox<MdatBox>(m_allocator, m_stream);
        m_media->PlaceAt(m_end);
        m_media->WriteOpenHeader();
    }
    const uint64_t offset = m_media->AppendSampleData(data, sample.dataSize);
    Track& track = Find(trackId);
    if (!track.part) {
        track.part = MakeBox<TrafBox>(m_allocator, m_stream, trackId, offset, track.descriptionIndex);
        if (track.durationAt)
            FieldBytes().Put32(uint64_t(mediaTime - track.lastTime)).WriteTo(m_stream, track.durationAt);
        track.durationAt = 0;
    }
    const bool isSync = sample.Kind() == OrvxF4VSampleInfo::kSync;
    const uint32_t runs = track.part->runCount;
    track.part->AddSample({ mediaTime, 1, sample.dataSize, isSync ? TrunBox::kSync : TrunBox::kOrdinary,
        sample.compositionOffset, offset });
    track.runSamples = track.part->runCount == runs ? track.runSamples + 1 : 1;
    if (isSync)
        track.entries.push_back({ uint64_t(time), 0, 0, track.part->runCount, track.runSamples });
}

void FragmentWriter::SetLastDuration(uint32_t trackId, int64_t mediaEnd)
{
    const Track& track = Find(trackId);
    TrunBox* const run = track.part ? track.part->LastRun() : nullptr;
    if (run)
        run->samples.back().duration = uint32_t(mediaEnd - run->samples.back().time);
}

void FragmentWriter::EndFragment()
{
    if (!m_media)
        return;
    m_media->WriteTree();
    const uint64_t start = m_media->End();
    m_media.reset();
    auto fragment = MakeBox<MoofBox>(m_allocator, m_stream, ++m_sequence);
    fragment->PlaceAt(start);
    uint32_t number = 0;
    std::vector<std::pair<Track*, TrunBox*>> ends;
    for (Track& track : m_tracks) {
        if (!track.part)
            continue;
        number++;
        ends.push_back({ &track, track.part->LastRun() });
        fragment->AddChild(std::move(track.part));
        for (; track.resolved < track.entries.size(); track.resolved++) {
            track.entries[track.resolved].fragment = start;
            track.entries[track.resolved].track = number;
        }
    }
    fragment->WriteTree();
    m_end = fragment->End();
    for (const auto& [track, run] : ends) {
        track->durationAt = run->LastDurationAt();
        track->lastTime = run->samples.back().time;
    }
}

void FragmentWriter::Finish()
{
    constexpr uint32_t kEndSize = 16;
    if (!m_hasBegun)
        Begin();
    auto index = MakeBox<ContainerBox>(m_allocator, m_stream, FourCC("mfra"));
    index->PlaceAt(m_end);
    for (const Track& track : m_tracks) {
        if (track.isVideo)
            index->AddChild(MakeBox<TfraBox>(m_allocator, m_stream, m_version, track.id, track.entries));
    }
    index->AddChild(MakeBox<MfroBox>(m_allocator, m_stream, uint32_t(index->TotalSize() + kEndSize)));
    index->WriteTree();
}

} // namespace orvx::f4v::impl

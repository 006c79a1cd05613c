#include "f4v/WriterEngine.h"

#include <algorithm>

namespace orvx::f4v::impl {

Writer::Writer(const OrvxF4VMovieInfo& movie, OrvxF4VIOHandler& io, OrvxF4VAllocator* allocator)
    : F4VBase(allocator)
    , m_stream(io)
    , m_movie(movie)
{
    m_stream.Open();
    try {
        FtypBox type(m_stream, allocator);
        for (const uint32_t brand : { FourCC("isom"), FourCC("mp42"), FourCC("m4v ") })
            type.AddCompatibleBrand(brand);
        type.WriteTree();

        m_moov = MakeBox<MoovBox>(allocator, m_stream);
        m_moov->PlaceAt(type.End());
        auto header = MakeBox<MvhdBox>(allocator, m_stream, m_movie);
        m_mvhd = header.get();
        m_moov->AddChild(std::move(header));
        m_moov->WriteTree();
        if (movie.fragmented)
            m_fragments = std::make_unique<FragmentWriter>(m_stream, *m_moov, m_movie.version, allocator);
    } catch (...) {
        m_stream.Close();
        throw;
    }
}

Writer::~Writer()
{
    try {
        Close();
    } catch (const std::exception&) {
        // Callers that want to know of errors call Close.
    }
}

// ---- Tracks

TrackRecord* Writer::AddTrack(const OrvxF4VTrackInfo& info, const OrvxF4VTrackParams& params, uint32_t maxSamples,
    const std::vector<uint8_t>& name)
{
    if (HasSamples())
        throw Exception(kTracksAreClosed);
    if (m_fragments)
        maxSamples = 0;
    const uint32_t id = uint32_t(m_tracks.size()) + 1;
    const uint32_t ratio = info.timescale <= m_movie.timescale
        ? 1
        : uint32_t((uint64_t(info.timescale) + (m_movie.timescale - 1) / 2) / m_movie.timescale);
    const TrackPlan plan { info, params, name, maxSamples, id, m_movie.version, m_movie.timescale, ratio };

    auto box = MakeBox<TrakBox>(Allocator(), m_stream, plan);
    m_tracks.push_back({ id, box.get(), box->Samples(), info.handlerType, info.timescale, ratio });
    try {
        m_moov->AddChild(std::move(box));
    } catch (...) {
        m_tracks.pop_back();
        throw;
    }
    if (m_fragments)
        m_fragments->AddTrack(id, info.handlerType == FourCC("vide"));
    m_mvhd->nextTrackId = id + 1;
    m_moov->WriteTree();
    return &m_tracks.back();
}

void Writer::AddSampleDescription(TrackRecord& track, const std::shared_ptr<SampleDescriptor>& description)
{
    track.box->Descriptions()->AddSampleDescription(description);
    SelectSampleDescription(track, description->index);
    m_moov->WriteTree();
}

void Writer::SelectSampleDescription(TrackRecord& track, uint32_t index)
{
    if (!m_fragments) {
        track.samples->SelectDescription(index);
    } else if (!m_fragments->SelectDescription(track.id, index)) {
        Flush();
        m_fragments->SelectDescription(track.id, index);
    }
    track.hasDescription = true;
}

// ---- Samples

uint64_t Writer::ToMovie(const TrackRecord& track, int64_t duration) const
{
    return ConvertF4VTime(uint64_t(std::max<int64_t>(duration, 0)), track.timescale, m_movie.timescale);
}

void Writer::WriteSample(TrackRecord& track, const OrvxF4VSampleInfo& sample, const void* data)
{
    if (!track.hasDescription)
        throw Exception(kNoDescription);
    if (sample.timescale == 0)
        throw Exception(kNoTimescale);
    if (sample.decodeTime < 0)
        throw Exception(kTimeRunsBack);
    const int64_t time = int64_t(ConvertF4VTime(uint64_t(sample.decodeTime), sample.timescale, track.timescale));
    if (time < track.lastTime)
        throw Exception(kTimeRunsBack);
    const bool isGap = sample.Kind() == OrvxF4VSampleInfo::kGap;
    if (track.hasStarted && !isGap && time - track.lastTime > UINT32_MAX)
        throw Exception(kTimeStepTooLarge);

    if (isGap) {
        // A track that starts late has a gap before it in any case.
        if (track.hasStarted && !track.isInGap) {
            track.lastDuration = 0;
            track.lastTime = time;
            OpenGap(track, time);
        }
        return;
    }

    uint64_t offset = 0;
    if (track.samples->IsFull())
        EnlargeTables();
    if (!m_fragments)
        offset = AppendMedia(sample, data);
    if (!track.hasStarted && time > 0)
        OpenGap(track, 0);
    track.hasStarted = true;
    if (track.isInGap)
        CloseGap(track, time);
    track.lastDuration = track.ratio;
    track.lastTime = time;
    if (m_fragments)
        m_fragments->WriteSample(track.id, sample, time, time - track.gapTotal, data);
    else
        track.samples->AddSample(sample, uint64_t(time - track.gapTotal), offset);
}

void Writer::OpenMedia()
{
    auto media = MakeBox<MdatBox>(Allocator(), m_stream);
    media->PlaceAt(m_moov->End());
    media->WriteOpenHeader();
    m_mdat = std::move(media);
}

uint64_t Writer::AppendMedia(const OrvxF4VSampleInfo& sample, const void* data)
{
    if (!m_mdat)
        OpenMedia();
    return m_mdat->AppendSampleData(data, sample.dataSize);
}

// If the program is killed in between, the file has the old tables or the new ones, never both or
// none. The new ones lie within the open media until a single write lets the media begin
// where the old ones stand, and end before the new.
void Writer::EnlargeTables()
{
    BringUpToDate();
    m_state = State::unusable; // whatever fails from here on leaves the old tables
    const std::unique_ptr<MdatBox> media = std::move(m_mdat);
    const uint64_t old = m_moov->Header().start;
    const auto coverOld = [&](uint32_t type, uint64_t end) {
        FieldBytes().Put32(1).Put32(type).Put64(end - old).WriteTo(m_stream, old);
    };
    for (const TrackRecord& track : m_tracks)
        track.samples->Enlarge();
    m_moov->MoveTo(media->End());
    m_moov->WriteTree();
    OpenMedia();

    coverOld(FourCC("mdat"), media->End());
    media->WriteTree();
    coverOld(FourCC("skip"), media->Header().start);
    m_state = State::open;
}

// ---- Edits

void Writer::EndEdit(TrackRecord& track, int64_t duration)
{
    ElstBox& edits = *track.box->Edits();
    if (track.appendsEdit)
        edits.AddEdit(ToMovie(track, duration), track.editStart - track.gapTotal);
    else
        edits.SetLastEditDuration(ToMovie(track, duration));
}

void Writer::OpenGap(TrackRecord& track, int64_t time)
{
    EndEdit(track, time - track.editStart);
    track.appendsEdit = true;
    track.isInGap = true;
    track.editStart = time;
}

void Writer::CloseGap(TrackRecord& track, int64_t time)
{
    track.box->Edits()->AddEdit(ToMovie(track, time - track.editStart), ElstBox::kNothing);
    track.gapTotal += time - track.editStart;
    track.editStart = time;
    track.isInGap = false;
}

// ---- Bringing the file up to date

void Writer::Flush()
{
    if (m_state != State::open)
        throw Exception(kUnusable);
    BringUpToDate();
}

void Writer::BringUpToDate()
{
    if (!HasSamples())
        return;
    uint64_t movieDuration = 0;
    for (TrackRecord& track : m_tracks) {
        const int64_t end = track.lastTime + track.lastDuration;
        if (!track.isInGap) {
            EndEdit(track, end - track.editStart);
            track.appendsEdit = false;
        }
        if (m_fragments)
            m_fragments->SetLastDuration(track.id, end - track.gapTotal);
        track.samples->SetEnd(uint64_t(end - track.gapTotal));
        track.box->MediaHeader()->duration = uint64_t(end - track.gapTotal);
        track.box->Header()->duration = ToMovie(track, end);
        movieDuration = std::max(movieDuration, track.box->Header()->duration);
    }
    m_mvhd->duration = movieDuration;
    if (m_fragments) {
        m_fragments->SetDuration(movieDuration);
        m_fragments->EndFragment();
    }
    m_moov->WriteTree();
}

void Writer::Close()
{
    const State state = m_state;
    if (state == State::closed)
        return;
    m_state = State::closed;
    try {
        BringUpToDate();
        if (m_fragments && state == State::open)
            m_fragments->Finish();
        // After a failure a piece of a sample may lie at the end: the media still reaches there.
        if (m_mdat && state == State::open)
            m_mdat->WriteTree();
    } catch (...) {
        m_stream.Close();
        if (state == State::open)
            throw;
        return; // it was known to be broken; what could be saved is saved
    }
    m_stream.Close();
}

} // namespace orvx::f4v::impl

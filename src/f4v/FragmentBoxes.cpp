/*
 * Writes and reads the boxes of fragmented files. When writing, TrafBox::AddSample puts each
 * sample into the last run or opens a new one, and a sample's duration is settled when its
 * successor arrives. When reading, TrafBox::ReadChildren takes the track's header first, fills its
 * gaps from the movie's 'trex', and then hands header and a running time to the runs in order. The
 * sizes set in the constructors must match what the WriteFields methods put out.
 */
#include "f4v/FragmentBoxes.h"

#include "f4v/RootBox.h"

namespace orvx::f4v::impl {

// ---- What holds for all fragments

MvexBox::MvexBox(OrvxF4VStream& stream, int version, OrvxF4VAllocator* allocator)
    : ContainerBox(stream, FourCC("mvex"), allocator)
{
    // Done only for a new box; one made from a header in the file goes through the inherited
    // constructors and gets no 'mehd' here.
    AddChild(MakeBox<MehdBox>(allocator, stream, version));
}

MehdBox::MehdBox(OrvxF4VStream& stream, int version, OrvxF4VAllocator* allocator)
    : FullBox(stream, FourCC("mehd"), allocator, version)
{
    // 12 bytes of full header, then the duration in 8 or 4 bytes.
    m_ownSize = m_totalSize = version == 1 ? 20 : 16;
}

void MehdBox::WriteFields()
{
    FieldBytes().PutTime(duration, m_version).WriteTo(m_stream, m_header.start + 12);
}

void MehdBox::ReadFields()
{
    duration = ReadBytes(m_version == 1 ? 8 : 4).GetTime(m_version);
}

TrexBox::TrexBox(OrvxF4VStream& stream, uint32_t trackId, OrvxF4VAllocator* allocator)
    : FullBox(stream, FourCC("trex"), allocator)
    , trackId(trackId)
{
    // 12 bytes of full header and five words.
    m_ownSize = m_totalSize = 32;
}

void TrexBox::WriteFields()
{
    FieldBytes fields;
    fields.Put32(trackId).Put32(defaults.descriptionIndex).Put32(defaults.duration);
    fields.Put32(defaults.size).Put32(defaults.flags).WriteTo(m_stream, m_header.start + 12);
}

void TrexBox::ReadFields()
{
    FieldReader fields = ReadBytes(20);
    trackId = fields.Get32();
    defaults.descriptionIndex = fields.Get32();
    defaults.duration = fields.Get32();
    defaults.size = fields.Get32();
    defaults.flags = fields.Get32();
}

// ---- Headers of a fragment

MfhdBox::MfhdBox(OrvxF4VStream& stream, uint32_t sequenceNumber, OrvxF4VAllocator* allocator)
    : FullBox(stream, FourCC("mfhd"), allocator)
    , sequenceNumber(sequenceNumber)
{
    m_ownSize = m_totalSize = 16;
}

void MfhdBox::ReadFields()
{
    sequenceNumber = ReadBytes(4).Get32();
}

static constexpr uint32_t kHasBaseOffset = 1, kHasDescription = 2, kHasDuration = 8, kHasSize = 16, kHasFlags = 32;

TfhdBox::TfhdBox(OrvxF4VStream& stream, uint32_t trackId, uint64_t baseOffset, uint32_t descriptionIndex,
    OrvxF4VAllocator* allocator)
    : FullBox(stream, FourCC("tfhd"), allocator, 0, kHasBaseOffset | kHasDescription)
    , trackId(trackId)
    , baseOffset(baseOffset)
{
    defaults.descriptionIndex = descriptionIndex;
    // 12 of full header, 4 of track ID, 8 of base offset and 4 of description index. The two flags
    // set above announce the last two, so flags, size and WriteFields have to change together.
    m_ownSize = m_totalSize = 28;
}

void TfhdBox::WriteFields()
{
    FieldBytes fields;
    fields.Put32(trackId).Put64(baseOffset).Put32(defaults.descriptionIndex).WriteTo(m_stream, m_header.start + 12);
}

void TfhdBox::ReadFields()
{
    // The length depends on the flags, so all that is left of the box is taken at once.
    FieldReader fields = ReadBytes(Remaining());
    trackId = fields.Get32();
    if (m_flags & kHasBaseOffset)
        baseOffset = fields.Get64();
    // In the order in which the fields stand in the file, since absent ones take no room. With
    // flags 0x0A the track ID is followed by description index and duration. Fields without a flag
    // stay kMissing, which TrafBox::ReadChildren later fills.
    const struct {
        uint32_t flag;
        uint32_t SampleDefaults::*field;
    } more[] = { { kHasDescription, &SampleDefaults::descriptionIndex }, { kHasDuration, &SampleDefaults::duration },
        { kHasSize, &SampleDefaults::size }, { kHasFlags, &SampleDefaults::flags } };
    for (const auto& each : more) {
        if (m_flags & each.flag)
            defaults.*each.field = fields.Get32();
    }
}

// ---- TrunBox

static constexpr uint32_t kHasDataOffset = 1, kHasFirstFlags = 4;
static constexpr uint32_t kSampleDuration = 0x100, kSampleSize = 0x200, kSampleFlags = 0x400, kSampleOffset = 0x800;
// Four words: duration, size, flags and composition offset, as WriteFields puts them.
static constexpr uint32_t kRecord = 16; // of a sample, as they are written

TrunBox::TrunBox(OrvxF4VStream& stream, uint64_t offset, uint64_t baseOffset, OrvxF4VAllocator* allocator)
    : FullBox(stream, FourCC("trun"), allocator, 0,
        kHasDataOffset | kSampleDuration | kSampleSize | kSampleFlags | kSampleOffset)
    , samples(allocator)
    , m_dataOffset(int32_t(offset - baseOffset))
{
    // 12 of full header, the sample count and the data offset. Append adds kRecord for each
    // sample.
    m_ownSize = m_totalSize = 20;
}

TrunBox::TrunBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : FullBox(stream, header, allocator)
    , samples(allocator)
{
}

bool TrunBox::Append(const Sample& sample)
{
    // A run stores one offset for all its samples, so each must begin where the one before ends:
    // after 200 bytes at 1000, only 1200 fits. Nothing has changed yet when this returns false, so
    // the caller can go on with a new run.
    if (!samples.empty() && samples.back().offset + samples.back().size != sample.offset)
        return false;
    // A sample lasts until the next one begins. The newest keeps the duration it came with until
    // then.
    if (!samples.empty())
        samples.back().duration = uint32_t(sample.time - samples.back().time);
    samples.push_back(sample);
    m_ownSize += kRecord;
    m_totalSize += kRecord;
    return true;
}

void TrunBox::WriteFields()
{
    FieldBytes fields;
    fields.Put32(samples.size()).Put32(uint32_t(m_dataOffset));
    for (const Sample& sample : samples)
        fields.Put32(sample.duration).Put32(sample.size).Put32(sample.flags).Put32(uint32_t(sample.compositionOffset));
    fields.WriteTo(m_stream, m_header.start + 12);
}

uint64_t TrunBox::LastDurationAt() const
{
    // Duration is the first word of a record, and the records begin at 20. With three samples it
    // stands at 20 + 2 * 16 = 52 from the start of the box. There must be at least one sample, or
    // the count wraps.
    return m_header.start + 20 + (samples.size() - 1) * kRecord;
}

void TrunBox::ReadSamples(const TfhdBox& header, int64_t& time)
{
    // TrafBox::ReadChildren calls this instead of ReadBox, so the position is set here, behind the
    // header and the 4 bytes of version and flags.
    m_stream.Seek(m_header.start + m_header.Length() + 4);
    FieldReader fields = ReadBytes(Remaining());
    const uint32_t count = fields.Get32();
    uint64_t offset = header.baseOffset;
    // The offset is signed. Going through int32_t extends the sign, so 0xFFFFFFF8 moves 8 bytes
    // back from the base offset.
    if (m_flags & kHasDataOffset)
        offset += uint64_t(int64_t(int32_t(fields.Get32())));
    // Stands in for the default flags of the first sample only; flags in that sample's own record
    // still win.
    uint32_t firstFlags = header.defaults.flags;
    if (m_flags & kHasFirstFlags)
        firstFlags = fields.Get32();
    // Bytes per sample in this file, 4 for each field present: flags 0x300 give 8. It can differ
    // from kRecord, which is for writing.
    uint32_t record = 0;
    for (const uint32_t flag : { kSampleDuration, kSampleSize, kSampleFlags, kSampleOffset })
        record += m_flags & flag ? 4 : 0;
    if (count > kMaxTableEntries)
        throw Exception(kTooManySamples);
    // Multiplied in 64 bits, so that a large count can't wrap round and pass.
    if (uint64_t(count) * record > fields.Left())
        throw Exception(kBoxTooShort);
    // Samples without a record of their own cost the file nothing, but us memory.
    if (record == 0 && count > m_stream.Length())
        throw Exception(kTooManySamples);
    for (uint32_t i = 0; i < count; i++) {
        Sample sample = { time, header.defaults.duration, header.defaults.size,
            i == 0 ? firstFlags : header.defaults.flags, 0, offset };
        if (m_flags & kSampleDuration)
            sample.duration = fields.Get32();
        if (m_flags & kSampleSize)
            sample.size = fields.Get32();
        if (m_flags & kSampleFlags)
            sample.flags = fields.Get32();
        if (m_flags & kSampleOffset)
            sample.compositionOffset = int32_t(fields.Get32());
        samples.push_back(sample);
        // The caller's variable moves on too, so the next run of the track starts where this one
        // ends.
        time += sample.duration;
        offset += sample.size;
    }
}

// ---- TrafBox

TrafBox::TrafBox(OrvxF4VStream& stream, uint32_t trackId, uint64_t baseOffset, uint32_t descriptionIndex,
    OrvxF4VAllocator* allocator)
    : ContainerBox(stream, FourCC("traf"), allocator)
{
    AddChild(MakeBox<TfhdBox>(allocator, stream, trackId, baseOffset, descriptionIndex));
}

TrunBox* TrafBox::LastRun() const
{
    // Looks at the last child alone. In a new box that is the 'tfhd', for which the cast gives
    // null.
    return m_children.empty() ? nullptr : dynamic_cast<TrunBox*>(m_children.back().get());
}

void TrafBox::AddSample(const TrunBox::Sample& sample)
{
    TrunBox* const last = LastRun();
    // The run counts its own growth, but this box's total has to grow by the same amount. The
    // difference before and after Append gives it.
    const uint64_t before = last ? last->TotalSize() : 0;
    if (last && last->Append(sample)) {
        m_totalSize += last->TotalSize() - before;
        return;
    }
    // Append refused the sample before settling this duration, so it is done here across the
    // border between two runs. A run made here is never empty, as the first Append always
    // succeeds.
    if (last)
        last->samples.back().duration = uint32_t(sample.time - last->samples.back().time);
    auto run = MakeBox<TrunBox>(Allocator(), m_stream, sample.offset, Header()->baseOffset);
    run->Append(sample);
    AddChild(std::move(run));
    runCount++;
}

// The decode times go on from the track's earlier fragments.
void TrafBox::ReadChildren(RootBox* root, bool validate)
{
    // Read ahead of the other children wherever it stands among them, because the runs need its
    // offset and defaults.
    TfhdBox* const header = Header();
    if (!header)
        throw Exception(kNoFragmentHeader);
    header->ReadBox(root, validate);
    int64_t time = 0;
    if (root) {
        // The root has read the movie ahead of its fragments. It must not read on from in here.
        const MoovBox* const movie = root->FindMovieBox();
        const Box* const extends = movie ? movie->FindChild(FourCC("mvex")) : nullptr;
        if (!extends)
            throw Exception(kMissingChildren);
        // If several match, the last one counts.
        const TrexBox* found = nullptr;
        for (const auto& child : extends->Children()) {
            const auto* const each = dynamic_cast<const TrexBox*>(child.get());
            if (each && each->trackId == header->trackId)
                found = each;
        }
        if (!found)
            throw Exception(kNoTrackDefaults);
        for (uint32_t SampleDefaults::*field : { &SampleDefaults::descriptionIndex, &SampleDefaults::duration,
                 &SampleDefaults::size, &SampleDefaults::flags }) {
            // What the fragment says itself goes before the movie's defaults. If it gives a
            // duration but no size, only the size is copied from 'trex'.
            if (header->defaults.*field == SampleDefaults::kMissing)
                header->defaults.*field = found->defaults.*field;
        }
        // Without a root the times start at 0 and the gaps stay kMissing.
        time = root->EndOfFragments(header->trackId);
    }
    // In file order, since each run moves the time on for the next.
    for (const auto& child : m_children) {
        if (child.get() == header)
            continue;
        if (auto* const run = dynamic_cast<TrunBox*>(child.get()))
            run->ReadSamples(*header, time);
        else
            child->ReadBox(root, validate);
    }
}

// ---- MoofBox

MoofBox::MoofBox(OrvxF4VStream& stream, uint32_t sequenceNumber, OrvxF4VAllocator* allocator)
    : ContainerBox(stream, FourCC("moof"), allocator)
{
    AddChild(MakeBox<MfhdBox>(allocator, stream, sequenceNumber));
}

TrafBox* MoofBox::FindTrack(uint32_t trackId) const
{
    // Counts down from the end so that the latest match is found. The test comes before the
    // decrement takes effect, which lets an unsigned index stop at 0 and copes with an empty list.
    for (size_t i = m_children.size(); i-- > 0;) {
        auto* const track = dynamic_cast<TrafBox*>(m_children[i].get());
        if (track && track->Header() && track->Header()->trackId == trackId)
            return track;
    }
    return nullptr;
}

// ---- The index at the end

TfraBox::TfraBox(OrvxF4VStream& stream, int version, uint32_t trackId, const std::vector<Entry>& entries,
    OrvxF4VAllocator* allocator)
    : FullBox(stream, FourCC("tfra"), allocator, version)
    , m_trackId(trackId)
    , m_entries(entries)
{
    // 12 of full header and three words make 24. An entry has two numbers of 4 or 8 bytes and
    // three words, so 20 or 28. Two entries in version 1 come to 24 + 56 = 80.
    m_ownSize = m_totalSize = 24 + entries.size() * (version == 1 ? 28 : 20);
}

void TfraBox::WriteFields()
{
    // Three pairs of bits, each giving a length in bytes less one. All are 3, which matches the
    // Put32 for track, run and sample below.
    constexpr uint32_t kLongNumbers = 0x3f;
    FieldBytes fields;
    fields.Put32(m_trackId).Put32(kLongNumbers).Put32(m_entries.size());
    for (const Entry& entry : m_entries) {
        // Version 0 has 4 bytes each for time and position, so larger values need version 1.
        fields.PutTime(entry.time, m_version).PutTime(entry.fragment, m_version);
        fields.Put32(entry.track).Put32(entry.run).Put32(entry.sample);
    }
    fields.WriteTo(m_stream, m_header.start + 12);
}

MfroBox::MfroBox(OrvxF4VStream& stream, uint32_t size, OrvxF4VAllocator* allocator)
    : FullBox(stream, FourCC("mfro"), allocator)
    , m_size(size)
{
    // 12 of full header and the one word with the size of the box around it.
    m_ownSize = m_totalSize = 16;
}

} // namespace orvx::f4v::impl

/*
 * Builds a track's sample tables one sample at a time, and reads them back into lists for lookups.
 * StblBox::AddSample hands each sample to the tables and gathers back-to-back samples into an open
 * chunk, which reaches 'stsc' and 'co64' when CloseChunk is called. Tables derived from TableBox
 * keep finished entries as bytes; runs that are still open are written behind them without being
 * added. Samples must come in decoding order, and a full StblBox needs Enlarge before the next
 * one.
 */
#include "f4v/SampleTableBoxes.h"

#include <algorithm>

namespace orvx::f4v::impl {

// ---- TableBox

TableBox::TableBox(
    OrvxF4VStream& stream, uint32_t type, uint32_t fixedSize, uint32_t entrySize, OrvxF4VAllocator* allocator)
    : FullBox(stream, type, allocator)
    , m_fixedSize(fixedSize)
    , m_entrySize(entrySize)
    , m_entries(allocator)
{
    m_ownSize = m_totalSize = fixedSize;
}

void TableBox::Append(std::initializer_list<uint32_t> words)
{
    constexpr size_t kMaxPendingBytes = 65536; // for callers that never flush
    if (m_entries.size() - m_written >= kMaxPendingBytes)
        WritePending();
    for (const uint32_t word : words) {
        for (int shift = 24; shift >= 0; shift -= 8)
            m_entries.push_back(uint8_t(word >> shift));
    }
    // One call makes one entry, however many words it has, so callers must pass an entry whole.
    m_ownSize += 4 * words.size();
    m_entryCount++;
}

void TableBox::WritePending()
{
    if (m_entries.size() > m_written)
        m_stream.WriteAt(m_header.start + m_fixedSize + m_written, &m_entries[m_written], m_entries.size() - m_written);
    m_written = m_entries.size();
}

void TableBox::WriteFields()
{
    // A table that has moved needs all its entries at the new place, not just the pending ones.
    m_written = 0;
    RewriteFields();
}

void TableBox::RewriteFields()
{
    // Entries go first: the new count must not cover bytes that aren't there yet.
    WritePending();
    WriteCount(m_entryCount);
}

FieldReader TableBox::ReadEntries(uint32_t entrySize, ErrorCode tooMany)
{
    m_entryCount = ReadBytes(4).Get32();
    if (m_entryCount > kMaxTableEntries)
        throw Exception(tooMany);
    return ReadBytes(uint64_t(m_entryCount) * entrySize);
}

// ---- SttsBox

SttsBox::SttsBox(OrvxF4VStream& stream, uint32_t lastDuration, OrvxF4VAllocator* allocator)
    : TableBox(stream, FourCC("stts"), 16, 8, allocator)
    , runs(allocator)
    , m_lastDuration(lastDuration)
{
}

SttsBox::SttsBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : TableBox(stream, header, allocator)
    , runs(allocator)
{
}

// A sample lasts until the next one.
void SttsBox::AddDecodeTime(uint64_t time)
{
    // A duration is known when the next sample comes, so the first one just sets m_lastTime. Times
    // 0, 10, 20 and 35 close the run { 2, 10 } and leave { 1, 15 } open; the last sample still
    // waits.
    if (m_sampleCount++ > 0) {
        const uint32_t delta = uint32_t(time - m_lastTime);
        if (m_runLength > 0 && delta != m_runDelta) {
            Append({ m_runLength, m_runDelta });
            m_runLength = 0;
        }
        m_runDelta = delta;
        m_runLength++;
    }
    m_lastTime = time;
}

void SttsBox::SetEnd(uint64_t time)
{
    // The last sample has no successor to measure by. Its duration is limited to the 32 bits of
    // the table.
    if (m_sampleCount > 0)
        m_lastDuration = uint32_t(std::min<uint64_t>(time - m_lastTime, UINT32_MAX));
}

// The open run and the last sample are written behind the table, where the next whole
// run overwrites them.
void SttsBox::RewriteFields()
{
    WritePending();
    const uint64_t end = m_header.start + m_ownSize;
    if (m_sampleCount == 0) {
        WriteCount(0);
    } else if (m_runLength == 0) {
        // There is no open run only while there is a single sample, so no entry is closed either
        // and the count is 1.
        PutWords(end, { 1, m_lastDuration });
        WriteCount(1);
    } else {
        // Both entries can still change, so m_entryCount and m_ownSize leave them out. With the
        // times 0, 10, 20, 35 and a last duration of 5, they are { 1, 15 } and { 1, 5 } behind {
        // 2, 10 }: the count is 1 + 2 = 3.
        PutWords(end, { m_runLength, m_runDelta, 1, m_lastDuration });
        WriteCount(m_entryCount + 2);
    }
}

void SttsBox::ReadFields()
{
    FieldReader entries = ReadEntries(8, kTooManyEntries);
    runs.clear();
    runs.reserve(m_entryCount);
    uint64_t time = 0;
    uint32_t sample = 1;
    // Start times and first samples are sums over the runs before: after { 2, 10 }, the next run
    // starts at time 20 with sample 3.
    for (uint32_t i = 0; i < m_entryCount; i++) {
        const uint32_t count = entries.Get32();
        const uint32_t delta = entries.Get32();
        runs.push_back({ time, sample, count, delta });
        time += uint64_t(count) * delta;
        sample += count;
    }
}

// ---- CttsBox

CttsBox::CttsBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator)
    : TableBox(stream, FourCC("ctts"), 16, 8, allocator)
    , runs(allocator)
{
}

CttsBox::CttsBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : TableBox(stream, header, allocator)
    , runs(allocator)
{
}

void CttsBox::AddCompositionOffset(int32_t offset)
{
    // Offsets added so far are 0 or more and read the same in both versions, so their entries can
    // stay.
    if (offset < 0 && m_version == 0) { // only version 1 has a sign
        m_version = 1;
        PutWords(m_header.start + 8, { 1u << 24 });
    }
    if (m_runLength > 0 && offset != m_runOffset) {
        Append({ m_runLength, uint32_t(m_runOffset) });
        m_runLength = 0;
    }
    m_runOffset = offset;
    m_runLength++;
}

void CttsBox::RewriteFields()
{
    WritePending();
    // The open run isn't part of m_ownSize, so the next write puts its longer or closed form in
    // the same place.
    if (m_runLength > 0)
        PutWords(m_header.start + m_ownSize, { m_runLength, uint32_t(m_runOffset) });
    WriteCount(m_entryCount + (m_runLength > 0));
}

void CttsBox::ReadFields()
{
    FieldReader entries = ReadEntries(8, kTooManyEntries);
    runs.clear();
    runs.reserve(m_entryCount);
    uint32_t sample = 1;
    for (uint32_t i = 0; i < m_entryCount; i++) {
        const uint32_t count = entries.Get32();
        const int32_t offset = int32_t(entries.Get32());
        runs.push_back({ count, offset, sample });
        if (sample + count < sample)
            throw Exception(kNumbersOverflow);
        sample += count;
    }
}

// ---- StszBox

StszBox::StszBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator)
    : TableBox(stream, FourCC("stsz"), 20, 4, allocator)
    , m_sizes(allocator)
{
}

StszBox::StszBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : TableBox(stream, header, allocator)
    , m_sizes(allocator)
{
}

void StszBox::RewriteFields()
{
    WritePending();
    // The count stands 4 bytes later than in the other tables, behind the common size, which is 0
    // because the sizes are listed.
    PutWords(m_header.start + 12, { 0, m_entryCount });
}

uint32_t StszBox::SampleSize(uint32_t number) const
{
    if (number == 0 || number > m_entryCount)
        return 0;
    return m_commonSize ? m_commonSize : m_sizes[number - 1];
}

void StszBox::ReadFields()
{
    CheckRemaining(8);
    m_commonSize = ReadBytes(4).Get32();
    m_sizes.clear();
    // With a common size there is no list: entries of 0 bytes are asked for, so just the count is
    // read and m_sizes stays empty.
    FieldReader sizes = ReadEntries(m_commonSize ? 0 : 4, kTooManySamples);
    while (sizes.Left() > 0)
        m_sizes.push_back(sizes.Get32());
}

// ---- StssBox

StssBox::StssBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator)
    : TableBox(stream, FourCC("stss"), 16, 4, allocator)
    , m_numbers(allocator)
{
}

StssBox::StssBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : TableBox(stream, header, allocator)
    , m_numbers(allocator)
{
}

uint32_t StssBox::SyncSampleFrom(uint32_t number) const
{
    // Files from elsewhere may have them in any order.
    const auto found = std::find_if(m_numbers.begin(), m_numbers.end(), [&](uint32_t n) { return n >= number; });
    return found == m_numbers.end() ? 0 : *found;
}

void StssBox::ReadFields()
{
    FieldReader numbers = ReadEntries(4, kTooManySamples);
    m_numbers.clear();
    while (numbers.Left() > 0)
        m_numbers.push_back(numbers.Get32());
}

// ---- StscBox

StscBox::StscBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator)
    : TableBox(stream, FourCC("stsc"), 16, 12, allocator)
    , m_runs(allocator)
{
}

StscBox::StscBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : TableBox(stream, header, allocator)
    , m_runs(allocator)
{
}

void StscBox::AddChunkEntry(uint32_t firstChunk, uint32_t samples, uint32_t descriptionIndex)
{
    Append({ firstChunk, samples, descriptionIndex });
}

void StscBox::ReadFields()
{
    FieldReader entries = ReadEntries(12, kTooManySamples);
    m_runs.clear();
    for (uint32_t i = 0; i < m_entryCount; i++) {
        const uint32_t firstChunk = entries.Get32();
        const uint32_t samples = entries.Get32();
        const uint32_t description = entries.Get32();
        uint64_t firstSample = 1;
        if (m_runs.empty()) {
            if (firstChunk != 1)
                throw Exception(kBadChunkRuns);
        } else {
            Run& previous = m_runs.back();
            if (firstChunk < previous.firstChunk)
                throw Exception(kBadChunkRuns);
            // The length of a run shows in the next entry. From 3 samples per chunk at chunk 1 and
            // 2 per chunk at chunk 3, the first run gets 2 chunks with samples 1 to 6, and the
            // second starts with sample 7.
            previous.chunkCount = firstChunk - previous.firstChunk;
            firstSample = previous.firstSample + uint64_t(previous.chunkCount) * previous.samplesPerChunk;
        }
        m_runs.push_back({ firstChunk, UINT32_MAX, samples, description, firstSample });
    }
}

StscBox::Chunk StscBox::FindChunk(uint32_t sample) const
{
    // Finds the last run that starts at or before the sample. With 3 samples per chunk from chunk
    // 1 and 2 from chunk 3, sample 5 is in the first run: index (5 - 1) / 3 = 1, so chunk 2, which
    // starts with sample 4.
    const auto next = std::upper_bound(m_runs.begin(), m_runs.end(), uint64_t(sample),
        [](uint64_t wanted, const Run& run) { return wanted < run.firstSample; });
    // Sample 0 and an empty table have no run, and a run of empty chunks would divide by 0 below.
    if (next == m_runs.begin() || next[-1].samplesPerChunk == 0)
        return {};
    const Run& run = next[-1];
    const uint32_t index = uint32_t((sample - run.firstSample) / run.samplesPerChunk);
    return { run.samplesPerChunk, run.chunkCount - index, run.firstSample + uint64_t(index) * run.samplesPerChunk,
        uint64_t(run.firstChunk) + index, run.descriptionIndex };
}

// ---- ChunkOffsetBox

ChunkOffsetBox::ChunkOffsetBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator)
    : TableBox(stream, FourCC("co64"), 16, 8, allocator)
    , m_offsets(allocator)
{
}

ChunkOffsetBox::ChunkOffsetBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : TableBox(stream, header, allocator)
    , m_offsets(allocator)
{
}

uint64_t ChunkOffsetBox::ChunkOffset(uint64_t number) const
{
    return number > 0 && number <= m_offsets.size() ? m_offsets[number - 1] : 0;
}

void ChunkOffsetBox::ReadFields()
{
    const bool isWide = Type() == FourCC("co64");
    FieldReader offsets = ReadEntries(isWide ? 8 : 4, kTooManySamples);
    m_offsets.clear();
    while (offsets.Left() > 0)
        m_offsets.push_back(isWide ? offsets.Get64() : offsets.Get32());
}

// ---- SdtpBox

SdtpBox::SdtpBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator)
    : FullBox(stream, FourCC("sdtp"), allocator)
    , dependencies(allocator)
{
}

SdtpBox::SdtpBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : FullBox(stream, header, allocator)
    , dependencies(allocator)
{
}

void SdtpBox::AddDependencies(uint8_t value)
{
    // Written at once, unlike the entries of a TableBox. The list's size is the place of the new
    // byte, so the write comes before push_back.
    m_stream.WriteAt(m_header.start + m_ownSize + dependencies.size(), &value, 1);
    dependencies.push_back(value);
}

void SdtpBox::WriteFields()
{
    if (!dependencies.empty())
        m_stream.WriteAt(m_header.start + m_ownSize, dependencies.data(), dependencies.size());
}

void SdtpBox::ReadSamples(uint32_t count)
{
    m_stream.Seek(m_header.start + m_header.Length() + 4);
    const std::vector<uint8_t> bytes = ReadBytes(count).Rest();
    dependencies.assign(bytes.begin(), bytes.end());
}

// ---- StblBox

template <class T, class... Arguments> T* StblBox::Add(Arguments&&... arguments)
{
    auto box = MakeBox<T>(Allocator(), m_stream, std::forward<Arguments>(arguments)...);
    T* added = box.get();
    AddChild(std::move(box));
    return added;
}

StblBox::StblBox(OrvxF4VStream& stream, const OrvxF4VTrackInfo& track, const OrvxF4VTrackParams& params,
    uint32_t maxSamples, uint32_t lastDuration, OrvxF4VAllocator* allocator)
    : ContainerBox(stream, FourCC("stbl"), allocator)
    , m_maxSamples(maxSamples)
{
    constexpr uint32_t kFirstRoom = 1024;
    if (maxSamples > kMaxTableEntries)
        throw Exception(kTooManyEntries);
    Add<StsdBox>(params, track.handlerType);
    m_stts = Add<SttsBox>(lastDuration);
    m_stsc = Add<StscBox>();
    m_stsz = Add<StszBox>();
    m_co64 = Add<ChunkOffsetBox>();
    m_ctts = Add<CttsBox>();
    m_stss = Add<StssBox>();
    if (track.options & OrvxF4VTrackInfo::kWithDependencies)
        m_sdtp = Add<SdtpBox>();
    SetCapacity(std::min(maxSamples, kFirstRoom));
    MoveTo(0); // adds up what the tables take now
}

void StblBox::SetCapacity(uint32_t samples)
{
    m_capacity = samples;
    // One entry per sample is enough: a chunk has at least one sample, and the durations make at
    // most one run fewer than there are samples, plus the last sample's entry.
    for (TableBox* const table : std::initializer_list<TableBox*> { m_stts, m_stsc, m_stsz, m_co64, m_ctts, m_stss })
        table->SetCapacity(samples);
    if (m_sdtp)
        m_sdtp->SetCapacity(samples);
}

// The other tracks' tables move with it, and get room for as many samples as they have.
void StblBox::Enlarge()
{
    // A full track doubles up to its limit: with at most 5000 samples, 1024 become 2048, then
    // 4096, then 5000. A track with few samples keeps its room.
    SetCapacity(std::min(m_maxSamples, std::max(m_capacity, 2 * m_sampleCount)));
}

void StblBox::AddSample(const OrvxF4VSampleInfo& sample, uint64_t mediaTime, uint64_t fileOffset)
{
    // Checked before a table is touched, so that a refused sample leaves them all in step.
    if (m_sampleCount >= m_capacity)
        throw Exception(kSampleTableFull);
    m_sampleCount++;
    m_stts->AddDecodeTime(mediaTime);
    m_ctts->AddCompositionOffset(sample.compositionOffset);
    m_stsz->AddSampleSize(sample.dataSize);

    // A chunk has one description and no gaps. Samples of 100 bytes at 1000, 1100 and 1500 make a
    // chunk of two from 1000 and another from 1500.
    if (m_chunk.descriptionIndex != m_descriptionIndex || m_chunk.end != fileOffset)
        CloseChunk();
    // Writing the tree closes the chunk, too, so the next sample opens a new one even if it lies
    // right behind.
    if (m_chunk.sampleCount == 0)
        m_chunk = { 0, m_descriptionIndex, fileOffset, fileOffset };
    m_chunk.sampleCount++;
    m_chunk.end += sample.dataSize;

    if (sample.Kind() == OrvxF4VSampleInfo::kSync)
        m_stss->AddSyncSample(m_sampleCount);
    if (m_sdtp)
        m_sdtp->AddDependencies(sample.Dependencies());
}

void StblBox::CloseChunk()
{
    if (m_chunk.sampleCount == 0)
        return;
    // Must come before AddChunkOffset, which raises EntryCount: with 4 offsets in the table, this
    // is chunk 5.
    m_stsc->AddChunkEntry(m_co64->EntryCount() + 1, m_chunk.sampleCount, m_chunk.descriptionIndex);
    m_co64->AddChunkOffset(m_chunk.start);
    m_chunk.sampleCount = 0;
}

void StblBox::ReadChildren(RootBox* root, bool validate)
{
    ContainerBox::ReadChildren(root, validate);
    const auto* sizes = Find<StszBox>(FourCC("stsz"));
    auto* dependencies = Find<SdtpBox>(FourCC("sdtp"));
    // 'sdtp' may stand before 'stsz', which has the number it needs, so it waits until the
    // children are read. Without 'stsz' it isn't filled.
    if (sizes && dependencies)
        dependencies->ReadSamples(sizes->EntryCount());
}

std::span<const ChildRule> StblBox::MandatoryChildren() const
{
    static constexpr ChildRule kRules[] = {
        { ChildRule::kOne, { FourCC("stsd") } },
        { ChildRule::kOne, { FourCC("stts") } },
        { ChildRule::kOne, { FourCC("stsc") } },
        { ChildRule::kOne, { FourCC("stco"), FourCC("co64") } },
        { ChildRule::kOne, { FourCC("stsz") } },
    };
    return kRules;
}

} // namespace orvx::f4v::impl

#pragma once

#include "f4v/SampleEntries.h"

// Where a track's samples lie, how long they last and how they are shown.

namespace orvx::f4v::impl {

// A table with room for more entries. New ones wait until the tree is written, so that
// a program that is killed in between leaves the tables as they were, whole. All of them stay in
// memory, some 4 MB for an hour of a meeting: the table may have to move.
class TableBox : public FullBox {
public:
    TableBox(OrvxF4VStream& stream, uint32_t type, uint32_t fixedSize, uint32_t entrySize, OrvxF4VAllocator* allocator);
    TableBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : FullBox(stream, header, allocator)
        , m_entries(allocator)
    {
    }
    uint32_t EntryCount() const { return m_entryCount; }
    void SetCapacity(uint32_t entries) { m_totalSize = m_fixedSize + uint64_t(entries) * m_entrySize; }

protected:
    void WriteFields() override;
    void RewriteFields() override;
    void WritePending();
    void WriteCount(uint32_t count) { PutWords(m_header.start + 12, { count }); }
    void Append(std::initializer_list<uint32_t> words);
    // The entries, behind their count.
    FieldReader ReadEntries(uint32_t entrySize, ErrorCode tooMany);

    uint32_t m_entryCount = 0;

private:
    uint32_t m_fixedSize = 0;
    uint32_t m_entrySize = 0;
    F4VList<uint8_t> m_entries; // as they stand in the file
    size_t m_written = 0;       // bytes of them that are there
};

class SttsBox : public TableBox {
public:
    struct Run {
        uint64_t startTime;
        uint32_t firstSample; // from 1
        uint32_t sampleCount;
        uint32_t delta;
    };

    SttsBox(OrvxF4VStream& stream, uint32_t lastDuration, OrvxF4VAllocator* allocator);
    SttsBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    void AddDecodeTime(uint64_t time);
    // The track's media ends there: how long the last sample lasts.
    void SetEnd(uint64_t time);
    void ReadFields() override;

    F4VList<Run> runs; // as read

protected:
    void RewriteFields() override;

private:
    uint64_t m_sampleCount = 0;
    uint64_t m_lastTime = 0;
    uint32_t m_lastDuration = 1;
    uint32_t m_runLength = 0; // of the run that is still open
    uint32_t m_runDelta = 0;
};

class CttsBox : public TableBox {
public:
    struct Run {
        uint32_t sampleCount;
        int32_t offset;
        uint32_t firstSample;
    };

    CttsBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator);
    CttsBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    void AddCompositionOffset(int32_t offset);
    void ReadFields() override;

    F4VList<Run> runs; // as read

protected:
    void RewriteFields() override;

private:
    uint32_t m_runLength = 0;
    int32_t m_runOffset = 0;
};

class StszBox : public TableBox {
public:
    StszBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator);
    StszBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    void AddSampleSize(uint32_t size) { Append({ size }); }
    uint32_t SampleSize(uint32_t number) const; // as read, from 1; 0: there is none
    void ReadFields() override;

protected:
    void RewriteFields() override;

private:
    uint32_t m_commonSize = 0; // 0: each has its own
    F4VList<uint32_t> m_sizes;
};

class StssBox : public TableBox {
public:
    StssBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator);
    StssBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    void AddSyncSample(uint32_t number) { Append({ number }); }
    uint32_t SyncSampleFrom(uint32_t number) const; // the next one, or this; 0: none
    void ReadFields() override;

private:
    F4VList<uint32_t> m_numbers;
};

class StscBox : public TableBox {
public:
    struct Run {
        uint32_t firstChunk;
        uint32_t chunkCount; // UINT32_MAX: all that follow
        uint32_t samplesPerChunk;
        uint32_t descriptionIndex;
        uint64_t firstSample;
    };
    struct Chunk {
        uint32_t sampleCount;
        uint32_t chunksLeft; // in its run, with this one
        uint64_t firstSample;
        uint64_t number; // from 1; 0: none
        uint32_t descriptionIndex;
    };

    StscBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator);
    StscBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    void AddChunkEntry(uint32_t firstChunk, uint32_t samples, uint32_t descriptionIndex);
    Chunk FindChunk(uint32_t sample) const;
    void ReadFields() override;

private:
    F4VList<Run> m_runs;
};

// 'co64', and 'stco', which is only read.
class ChunkOffsetBox : public TableBox {
public:
    ChunkOffsetBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator);
    ChunkOffsetBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    void AddChunkOffset(uint64_t offset) { Append({ uint32_t(offset >> 32), uint32_t(offset) }); }
    uint64_t ChunkOffset(uint64_t number) const; // as read, from 1; 0: there is none
    void ReadFields() override;

private:
    F4VList<uint64_t> m_offsets;
};

// What other samples a sample needs: a byte for each.
class SdtpBox : public FullBox {
public:
    SdtpBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator);
    SdtpBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    void SetCapacity(uint32_t samples) { m_totalSize = m_ownSize + samples; }
    void AddDependencies(uint8_t value);
    void ReadSamples(uint32_t count); // their number stands in 'stsz'

    F4VList<uint8_t> dependencies;

protected:
    void WriteFields() override;
};

class StblBox : public ContainerBox {
public:
    StblBox(OrvxF4VStream& stream, const OrvxF4VTrackInfo& track, const OrvxF4VTrackParams& params, uint32_t maxSamples,
        uint32_t lastDuration, OrvxF4VAllocator* allocator);
    using ContainerBox::ContainerBox;

    // The track may have more samples than there is room for now: the next one needs Enlarge,
    // and the file another place for the tables.
    bool IsFull() const { return m_sampleCount == m_capacity && m_capacity < m_maxSamples; }
    void Enlarge();
    // The media time is in the track's timescale and without its gaps.
    void AddSample(const OrvxF4VSampleInfo& sample, uint64_t mediaTime, uint64_t fileOffset);
    void SelectDescription(uint32_t index) { m_descriptionIndex = index; }
    void SetEnd(uint64_t mediaTime) { m_stts->SetEnd(mediaTime); }
    void ReadChildren(RootBox* root, bool validate) override;

    template <class T> T* Find(uint32_t type) const { return dynamic_cast<T*>(FindChild(type)); }

protected:
    void RewriteFields() override { CloseChunk(); }
    std::span<const ChildRule> MandatoryChildren() const override;

private:
    // Samples of one description that lie back to back.
    struct OpenChunk {
        uint32_t sampleCount = 0; // 0: none is open
        uint32_t descriptionIndex = 0;
        uint64_t start = 0;
        uint64_t end = 0;
    };

    template <class T, class... Arguments> T* Add(Arguments&&... arguments);
    void CloseChunk();
    void SetCapacity(uint32_t samples);

    // Of a table that is written
    SttsBox* m_stts = nullptr;
    CttsBox* m_ctts = nullptr;
    StszBox* m_stsz = nullptr;
    StscBox* m_stsc = nullptr;
    ChunkOffsetBox* m_co64 = nullptr;
    StssBox* m_stss = nullptr;
    SdtpBox* m_sdtp = nullptr; // null: nobody asked for it
    uint32_t m_descriptionIndex = 0;
    uint32_t m_maxSamples = 0;
    uint32_t m_capacity = 0; // samples that the tables have room for
    uint32_t m_sampleCount = 0;
    OpenChunk m_chunk;
};

} // namespace orvx::f4v::impl

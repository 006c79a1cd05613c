#pragma once

#include "f4v/FileBoxes.h"

// Files in pieces. 'moov' says only what the tracks are; the samples come in fragments, each
// an 'mdat' with the 'moof' that describes it.

namespace orvx::f4v::impl {

// Together with 'mehd' and 'trex': that there are fragments, and what holds for all of them.
class MvexBox : public ContainerBox {
public:
    MvexBox(OrvxF4VStream& stream, int version, OrvxF4VAllocator* allocator);
    using ContainerBox::ContainerBox;
};

class MehdBox : public FullBox {
public:
    MehdBox(OrvxF4VStream& stream, int version, OrvxF4VAllocator* allocator);
    MehdBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : FullBox(stream, header, allocator)
    {
    }
    void ReadFields() override;

    uint64_t duration = 0; // in the movie's timescale

protected:
    void WriteFields() override;
    void RewriteFields() override { WriteFields(); }
};

// What a fragment's samples are, where it doesn't say so itself.
struct SampleDefaults {
    static constexpr uint32_t kMissing = UINT32_MAX;

    uint32_t descriptionIndex = kMissing;
    uint32_t duration = kMissing;
    uint32_t size = kMissing;
    uint32_t flags = kMissing;
};

class TrexBox : public FullBox {
public:
    TrexBox(OrvxF4VStream& stream, uint32_t trackId, OrvxF4VAllocator* allocator);
    TrexBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : FullBox(stream, header, allocator)
    {
    }
    void ReadFields() override;

    uint32_t trackId = 0;
    SampleDefaults defaults { 1, 1, 1, 1 };

protected:
    void WriteFields() override;
};

class MfhdBox : public FullBox {
public:
    MfhdBox(OrvxF4VStream& stream, uint32_t sequenceNumber, OrvxF4VAllocator* allocator);
    MfhdBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : FullBox(stream, header, allocator)
    {
    }
    void ReadFields() override;

    uint32_t sequenceNumber = 0;

protected:
    void WriteFields() override { PutWords(m_header.start + 12, { sequenceNumber }); }
};

class TfhdBox : public FullBox {
public:
    TfhdBox(OrvxF4VStream& stream, uint32_t trackId, uint64_t baseOffset, uint32_t descriptionIndex,
        OrvxF4VAllocator* allocator);
    TfhdBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : FullBox(stream, header, allocator)
    {
    }
    void ReadFields() override;

    uint32_t trackId = 0;
    uint64_t baseOffset = 0; // in the file
    SampleDefaults defaults;

protected:
    void WriteFields() override;
};

// Samples that lie back to back.
class TrunBox : public FullBox {
public:
    static constexpr uint32_t kSync = 0x02000000;
    static constexpr uint32_t kOrdinary = 0x01010000;

    struct Sample {
        int64_t time; // in the track's timescale
        uint32_t duration;
        uint32_t size;
        uint32_t flags;
        int32_t compositionOffset;
        uint64_t offset; // in the file
    };

    TrunBox(OrvxF4VStream& stream, uint64_t offset, uint64_t baseOffset, OrvxF4VAllocator* allocator);
    TrunBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    bool Append(const Sample& sample); // false: it lies elsewhere
    // As read. The time is that of the first sample, and then that behind the last one.
    void ReadSamples(const TfhdBox& header, int64_t& time);
    uint64_t LastDurationAt() const; // where in the file it stands

    F4VList<Sample> samples;

protected:
    void WriteFields() override;

private:
    int32_t m_dataOffset = 0;
};

// One track's part of a fragment.
class TrafBox : public ContainerBox {
public:
    TrafBox(OrvxF4VStream& stream, uint32_t trackId, uint64_t baseOffset, uint32_t descriptionIndex,
        OrvxF4VAllocator* allocator);
    using ContainerBox::ContainerBox;

    void AddSample(const TrunBox::Sample& sample);
    void ReadChildren(RootBox* root, bool validate) override;

    TfhdBox* Header() const { return dynamic_cast<TfhdBox*>(FindChild(FourCC("tfhd"))); }
    TrunBox* LastRun() const; // null: no samples
    uint32_t runCount = 0;
};

class MoofBox : public ContainerBox {
public:
    MoofBox(OrvxF4VStream& stream, uint32_t sequenceNumber, OrvxF4VAllocator* allocator);
    using ContainerBox::ContainerBox;

    TrafBox* FindTrack(uint32_t trackId) const; // the last one; null: none
};

// Where one track can be entered.
class TfraBox : public FullBox {
public:
    struct Entry {
        uint64_t time;
        uint64_t fragment; // where its 'moof' begins
        uint32_t track;    // which of its tracks, of its runs and of its samples; from 1
        uint32_t run;
        uint32_t sample;
    };

    TfraBox(OrvxF4VStream& stream, int version, uint32_t trackId, const std::vector<Entry>& entries,
        OrvxF4VAllocator* allocator);

protected:
    void WriteFields() override;

private:
    const uint32_t m_trackId;
    const std::vector<Entry> m_entries;
};

// Ends the file, so that the box around it is found from there.
class MfroBox : public FullBox {
public:
    MfroBox(OrvxF4VStream& stream, uint32_t size, OrvxF4VAllocator* allocator); // of that box

protected:
    void WriteFields() override { PutWords(m_header.start + 12, { m_size }); }

private:
    const uint32_t m_size;
};

} // namespace orvx::f4v::impl

#pragma once

#include "f4v/SampleTableBoxes.h"

// A track: 'trak' and all below it down to the sample table.

namespace orvx::f4v::impl {

// What a new track is made of.
struct TrackPlan {
    OrvxF4VTrackInfo info;
    OrvxF4VTrackParams params;
    std::vector<uint8_t> name; // with the zero at its end
    uint32_t maxSamples;
    uint32_t id;
    int version; // 1: times have 64 bits
    uint32_t movieTimescale;
    uint32_t lastDuration;
};

class TkhdBox : public FullBox {
public:
    TkhdBox(OrvxF4VStream& stream, const TrackPlan& plan, OrvxF4VAllocator* allocator);
    TkhdBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : FullBox(stream, header, allocator)
    {
    }
    void ReadFields() override;

    OrvxF4VDate creation;
    OrvxF4VDate modification;
    uint32_t trackId = 0;
    uint64_t duration = 0; // in the movie's timescale
    uint16_t layer = 0;
    uint16_t alternateGroup = 0;
    float volume = 0;
    float width = 0;
    float height = 0;

protected:
    void WriteFields() override;
    void RewriteFields() override;
};

// The tracks that a 'hint' track refers to.
class HintBox : public Box {
public:
    HintBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : Box(stream, header, allocator)
    {
    }
    HintBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator)
        : Box(stream, FourCC("hint"), allocator)
    {
    }
    void ReadFields() override;

    std::vector<uint32_t> trackIds;
};

// Which part of the media is shown when.
class ElstBox : public FullBox {
public:
    static constexpr int64_t kNothing = -1;

    struct Edit {
        uint64_t duration; // in the movie's timescale
        int64_t mediaTime; // kNothing: a pause
        uint16_t rate = 1;
        uint16_t rateFraction = 0;
        uint64_t start = 0; // filled when reading
    };

    ElstBox(OrvxF4VStream& stream, int version, uint32_t maxEditEntries, OrvxF4VAllocator* allocator);
    ElstBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    void AddEdit(uint64_t duration, int64_t mediaTime);
    void SetLastEditDuration(uint64_t duration);
    void ReadFields() override;

    F4VList<Edit> edits;

protected:
    void WriteFields() override;
    void RewriteFields() override;

private:
    uint32_t EntrySize() const { return m_version == 1 ? 20 : 12; }

    uint64_t m_capacity = 0;
};

class MdhdBox : public FullBox {
public:
    MdhdBox(OrvxF4VStream& stream, const TrackPlan& plan, OrvxF4VAllocator* allocator);
    MdhdBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);
    void ReadFields() override;

    OrvxF4VDate creation;
    OrvxF4VDate modification;
    uint32_t timescale = 0;
    uint64_t duration = 0;
    uint16_t language = 0; // three letters of 5 bits

protected:
    void WriteFields() override;
    void RewriteFields() override;
};

class HdlrBox : public FullBox {
public:
    HdlrBox(OrvxF4VStream& stream, const TrackPlan& plan, OrvxF4VAllocator* allocator);
    HdlrBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : FullBox(stream, header, allocator)
    {
    }
    void ReadFields() override;

    uint32_t handlerType = 0;
    std::vector<uint8_t> name; // with the zero at its end

protected:
    void WriteFields() override;
};

// 'vmhd', 'smhd', 'hmhd' and 'nmhd': all that the writer says there is 0.
class MediaHeaderBox : public FullBox {
public:
    MediaHeaderBox(OrvxF4VStream& stream, uint32_t handlerType, OrvxF4VAllocator* allocator);
    MediaHeaderBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : FullBox(stream, header, allocator)
    {
    }

protected:
    void WriteFields() override;
};

class DrefBox : public FullBox {
public:
    DrefBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator);
    DrefBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

protected:
    void WriteFields() override { PutWords(m_header.start + 12, { 1 }); }
};

class DinfBox : public ContainerBox {
public:
    DinfBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator);
    using ContainerBox::ContainerBox;

protected:
    std::span<const ChildRule> MandatoryChildren() const override;
};

class MinfBox : public ContainerBox {
public:
    MinfBox(OrvxF4VStream& stream, const TrackPlan& plan, OrvxF4VAllocator* allocator);
    using ContainerBox::ContainerBox;

protected:
    std::span<const ChildRule> MandatoryChildren() const override;
};

class MdiaBox : public ContainerBox {
public:
    MdiaBox(OrvxF4VStream& stream, const TrackPlan& plan, OrvxF4VAllocator* allocator);
    using ContainerBox::ContainerBox;
    void ReadChildren(RootBox* root, bool validate) override;

protected:
    std::span<const ChildRule> MandatoryChildren() const override;
};

class TrakBox : public ContainerBox {
public:
    TrakBox(OrvxF4VStream& stream, const TrackPlan& plan, OrvxF4VAllocator* allocator);
    using ContainerBox::ContainerBox;

    // Null when a file lacks them. A track that is written has all.
    TkhdBox* Header() const { return Find<TkhdBox>({ "tkhd" }); }
    MdhdBox* MediaHeader() const { return Find<MdhdBox>({ "mdia", "mdhd" }); }
    HdlrBox* Handler() const { return Find<HdlrBox>({ "mdia", "hdlr" }); }
    ElstBox* Edits() const { return Find<ElstBox>({ "edts", "elst" }); }
    StblBox* Samples() const { return Find<StblBox>({ "mdia", "minf", "stbl" }); }
    StsdBox* Descriptions() const { return Find<StsdBox>({ "mdia", "minf", "stbl", "stsd" }); }

protected:
    void WriteFields() override { RewriteFields(); }
    void RewriteFields() override;
    std::span<const ChildRule> MandatoryChildren() const override;

private:
    Box* FindByPath(std::initializer_list<const char*> path) const;
    template <class T> T* Find(std::initializer_list<const char*> path) const
    {
        return dynamic_cast<T*>(FindByPath(path));
    }
};

} // namespace orvx::f4v::impl

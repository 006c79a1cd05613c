#include "f4v/RootBox.h"

#include <algorithm>

namespace orvx::f4v::impl {

// ---- CreateBox

using MakeAsRead = std::unique_ptr<Box> (*)(OrvxF4VStream&, const BoxHeader&, OrvxF4VAllocator*);

template <class T>
static std::unique_ptr<Box> Make(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
{
    return MakeBox<T>(allocator, stream, header);
}

struct BoxKind {
    uint32_t type;
    MakeAsRead make;
};

// Sorted by type: CreateBox searches it by halves.
static constexpr BoxKind kBoxKinds[] = {
    { FourCC("afra"), Make<FullBox> },
    { FourCC("co64"), Make<ChunkOffsetBox> },
    { FourCC("ctts"), Make<CttsBox> },
    { FourCC("dinf"), Make<DinfBox> },
    { FourCC("dref"), Make<DrefBox> },
    { FourCC("edts"), Make<ContainerBox> },
    { FourCC("elst"), Make<ElstBox> },
    { FourCC("ftyp"), Make<FtypBox> },
    { FourCC("hdlr"), Make<HdlrBox> },
    { FourCC("hint"), Make<HintBox> },
    { FourCC("mdat"), Make<MdatBox> },
    { FourCC("mdhd"), Make<MdhdBox> },
    { FourCC("mdia"), Make<MdiaBox> },
    { FourCC("mehd"), Make<MehdBox> },
    { FourCC("mfhd"), Make<MfhdBox> },
    { FourCC("minf"), Make<MinfBox> },
    { FourCC("moof"), Make<MoofBox> },
    { FourCC("moov"), Make<MoovBox> },
    { FourCC("mvex"), Make<MvexBox> },
    { FourCC("mvhd"), Make<MvhdBox> },
    { FourCC("nmhd"), Make<MediaHeaderBox> },
    { FourCC("sdtp"), Make<SdtpBox> },
    { FourCC("skip"), Make<SkipBox> },
    { FourCC("smhd"), Make<MediaHeaderBox> },
    { FourCC("stbl"), Make<StblBox> },
    { FourCC("stco"), Make<ChunkOffsetBox> },
    { FourCC("stsc"), Make<StscBox> },
    { FourCC("stsd"), Make<StsdBox> },
    { FourCC("stss"), Make<StssBox> },
    { FourCC("stsz"), Make<StszBox> },
    { FourCC("stts"), Make<SttsBox> },
    { FourCC("tfhd"), Make<TfhdBox> },
    { FourCC("tkhd"), Make<TkhdBox> },
    { FourCC("traf"), Make<TrafBox> },
    { FourCC("trak"), Make<TrakBox> },
    { FourCC("tref"), Make<ContainerBox> },
    { FourCC("trex"), Make<TrexBox> },
    { FourCC("trun"), Make<TrunBox> },
    { FourCC("url "), Make<FullBox> },
    { FourCC("uuid"), Make<UuidBox> },
    { FourCC("vmhd"), Make<MediaHeaderBox> },
};
static_assert(std::ranges::is_sorted(kBoxKinds, {}, &BoxKind::type));

std::unique_ptr<Box> CreateBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
{
    if (header.type == FourCC("uuid") && header.extendedType == kXmpType)
        return Make<XMPDataBox>(stream, header, allocator);
    const BoxKind* kind = std::ranges::lower_bound(kBoxKinds, header.type, {}, &BoxKind::type);
    const bool isKnown = kind != std::end(kBoxKinds) && kind->type == header.type;
    return isKnown ? kind->make(stream, header, allocator) : Make<Box>(stream, header, allocator);
}

// ---- RootBox

RootBox::RootBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator)
    : Box(stream, FourCC("root"), allocator)
{
    m_ownSize = m_totalSize = 0; // it has no header
}

Box* RootBox::GetChild(size_t index)
{
    while (index >= m_children.size()) {
        if (!ReadNextTopLevelBox())
            return nullptr;
    }
    return m_children[index].get();
}

MoovBox* RootBox::FindMovieBox() const
{
    return static_cast<MoovBox*>(m_movieAhead ? m_movieAhead.get() : FindChild(FourCC("moov")));
}

MoovBox* RootBox::GetMovieBox()
{
    while (!FindMovieBox() && ReadNextTopLevelBox()) { }
    return FindMovieBox();
}

int64_t RootBox::EndOfFragments(uint32_t trackId) const
{
    for (size_t i = m_children.size(); i-- > 0;) {
        const auto* const fragment = dynamic_cast<const MoofBox*>(m_children[i].get());
        const TrafBox* const track = fragment ? fragment->FindTrack(trackId) : nullptr;
        const TrunBox* const run = track ? track->LastRun() : nullptr;
        if (run && !run->samples.empty())
            return run->samples.back().time + run->samples.back().duration;
    }
    return 0;
}

std::vector<TrakBox*> RootBox::Tracks()
{
    std::vector<TrakBox*> tracks;
    if (const MoovBox* movie = GetMovieBox()) {
        for (const auto& child : movie->Children()) {
            if (auto* track = dynamic_cast<TrakBox*>(child.get()))
                tracks.push_back(track);
        }
    }
    return tracks;
}

Box* RootBox::ReadNextTopLevelBox()
{
    if (End() >= m_stream.Length())
        return nullptr;
    m_stream.Seek(End());
    const std::optional<BoxHeader> header = ReadBoxHeader(m_stream, nullptr);
    if (!header)
        return nullptr;
    const bool isMovie = header->type == FourCC("moov");
    if (isMovie && m_movieAhead && m_movieAhead->Header().start == header->start) {
        AddChild(std::move(m_movieAhead));
        return m_children.back().get();
    }
    const bool hasMovie = FindMovieBox();
    if (isMovie && hasMovie)
        throw Exception(kSecondMovieBox);
    if (header->type == FourCC("moof") && !hasMovie)
        ReadMovieAhead(header->end);
    AddChild(ReadWhole(*header));
    return m_children.back().get();
}

std::unique_ptr<Box> RootBox::ReadWhole(const BoxHeader& header)
{
    std::unique_ptr<Box> box = CreateBox(m_stream, header, Allocator());
    ReadChildBoxes(*box, 0);
    box->ReadBox(this, true);
    return box;
}

void RootBox::ReadMovieAhead(uint64_t position)
{
    std::optional<BoxHeader> header;
    do {
        m_stream.Seek(position);
        header = ReadBoxHeader(m_stream, nullptr);
        if (!header)
            throw Exception(kNoMovieBox);
        position = header->end;
    } while (header->type != FourCC("moov"));
    m_movieAhead = ReadWhole(*header);
}

void RootBox::ReadChildBoxes(Box& box, int depth)
{
    constexpr int kMaxDepth = 32;
    if (depth > kMaxDepth)
        throw Exception(kBoxTooShort);
    const uint64_t end = box.Header().end;
    uint64_t next = box.Header().start + box.OwnSize();
    while (next < end && end - next >= 8) {
        m_stream.Seek(next);
        const std::optional<BoxHeader> header = ReadBoxHeader(m_stream, &box);
        if (!header)
            return;
        std::unique_ptr<Box> child = CreateBox(m_stream, *header, Allocator());
        ReadChildBoxes(*child, depth + 1);
        box.AddChild(std::move(child));
        next = header->end;
    }
}

} // namespace orvx::f4v::impl

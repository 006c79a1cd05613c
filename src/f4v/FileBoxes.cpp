/*
 * Turns the fields of the file's top-level boxes into bytes and back. New boxes set their sizes in
 * the constructor, and later additions must raise m_ownSize and m_totalSize in step with what
 * WriteFields puts out. Offsets are counted from m_header.start: fields begin at 8 in a plain box
 * and at 12 in a full box, behind version and flags. Sample data takes another path, going
 * straight to the stream as it is appended.
 */
#include "f4v/FileBoxes.h"

namespace orvx::f4v::impl {

// ---- FtypBox

FtypBox::FtypBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator)
    : Box(stream, FourCC("ftyp"), allocator)
    , compatibleBrands(allocator)
{
    // 8 bytes of header, then major brand and minor version at 4 each. Two compatible brands make
    // it 24.
    m_ownSize = m_totalSize = 16;
}

FtypBox::FtypBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : Box(stream, header, allocator)
    , compatibleBrands(allocator)
{
}

void FtypBox::AddCompatibleBrand(uint32_t brand)
{
    compatibleBrands.push_back(brand);
    m_ownSize += 4;
    m_totalSize += 4;
}

void FtypBox::WriteFields()
{
    FieldBytes fields;
    fields.Put32(majorBrand).Put32(minorVersion);
    for (const uint32_t brand : compatibleBrands)
        fields.Put32(brand);
    fields.WriteTo(m_stream, m_header.start + 8);
}

void FtypBox::ReadFields()
{
    FieldReader fields = ReadBytes(8);
    majorBrand = fields.Get32();
    minorVersion = fields.Get32();

    constexpr uint64_t kMaxBrandBytes = 400000000;
    const uint64_t left = Remaining();
    // Checked before the bytes are fetched, so that a huge size in the file doesn't become a huge
    // read.
    if (left > kMaxBrandBytes)
        throw Exception(kBoxTooShort);
    // Brands are 4 bytes each. With an odd remainder the list stays as it was, but the major brand
    // and minor version read above are kept.
    if (left % 4 != 0) {
        m_stream.Warn(kIrregularData);
        return;
    }
    FieldReader brands = ReadBytes(left);
    compatibleBrands.clear();
    while (brands.Left() > 0)
        compatibleBrands.push_back(brands.Get32());
}

// ---- MoovBox

std::span<const ChildRule> MoovBox::MandatoryChildren() const
{
    static constexpr ChildRule kRules[] = {
        { ChildRule::kOne, { FourCC("mvhd") } },
        { ChildRule::kAtLeastOne, { FourCC("trak") } },
    };
    return kRules;
}

// ---- MvhdBox

MvhdBox::MvhdBox(OrvxF4VStream& stream, const OrvxF4VMovieInfo& movie, OrvxF4VAllocator* allocator)
    : FullBox(stream, FourCC("mvhd"), allocator, movie.version)
    , creation(movie.creation)
    , modification(movie.modification)
    , timescale(movie.timescale)
    , rate(movie.rate)
    , volume(movie.volume)
{
    // Version 1 stores creation, modification and duration in 8 bytes instead of 4, hence 3 * 4 =
    // 12 more.
    m_ownSize = m_totalSize = m_version == 1 ? 120 : 108;
}

void MvhdBox::WriteFields()
{
    FieldBytes fields;
    fields.PutTime(DateToSeconds(creation), m_version).PutTime(DateToSeconds(modification), m_version);
    fields.Put32(timescale).PutTime(duration, m_version);
    fields.PutFixed(rate).PutFixed8(volume).PutZeros(10);
    PutIdentityMatrix(fields);
    fields.PutZeros(24).Put32(nextTrackId);
    fields.WriteTo(m_stream, m_header.start + 12);
}

void MvhdBox::RewriteFields()
{
    // Duration stands behind the 12 bytes of full header, two dates and the timescale: 12 + 4 + 4
    // + 4 = 24, or 12 + 8 + 8 + 4 = 32 in version 1. This must follow any change to the order in
    // WriteFields.
    FieldBytes().PutTime(duration, m_version).WriteTo(m_stream, m_header.start + (m_version == 1 ? 32 : 24));
    // The last 4 bytes of the box: 108 - 4 or 120 - 4.
    PutWords(m_header.start + (m_version == 1 ? 116 : 104), { nextTrackId });
}

void MvhdBox::ReadFields()
{
    FieldReader fields = ReadBytes(m_version == 1 ? 108 : 96);
    creation = SecondsToDate(fields.GetTime(m_version));
    modification = SecondsToDate(fields.GetTime(m_version));
    timescale = fields.Get32();
    duration = fields.GetTime(m_version);
    rate = fields.GetFixed();
    // Fixed point with 8 bits of fraction: 0x0100 is 1.0, 0x0080 is 0.5.
    volume = fields.Get16() / 256.0f;
    // The gap of 10, the matrix of nine words, and the 24 zeros that WriteFields puts before the
    // next track's ID.
    fields.Skip(10 + 36 + 24);
    nextTrackId = fields.Get32();
}

// ---- SkipBox

SkipBox::SkipBox(OrvxF4VStream& stream, uint64_t size, OrvxF4VAllocator* allocator)
    : Box(stream, FourCC("skip"), allocator)
{
    Shrink(size);
}

void SkipBox::WriteFields()
{
    // The size includes the 8 bytes of header, so it must be at least 8, or the unsigned
    // subtraction wraps.
    FieldBytes().PutZeros(m_ownSize - 8).WriteTo(m_stream, m_header.start + 8);
}

// ---- UuidBox

void UuidBox::WriteFields()
{
    FieldBytes().PutBytes(payload).WriteTo(m_stream, m_header.start + m_header.Length());
}

void UuidBox::ReadFields()
{
    payload = ReadBytes(m_header.size - m_header.Length()).Rest();
}

// ---- MdatBox

void MdatBox::WriteOpenHeader()
{
    // A size of 0 means "to the end of the file". The two words behind the type hold the place
    // where the format puts a 64-bit size.
    PutWords(m_header.start, { 0, Type(), 0, 0 });
}

uint64_t MdatBox::AppendSampleData(const void* data, uint32_t size)
{
    // m_ownSize covers the header and all data so far, so this is the first byte behind them. It
    // must be taken before the sizes grow.
    const uint64_t offset = m_header.start + m_ownSize;
    m_stream.WriteAt(offset, data, size);
    m_ownSize += size;
    m_totalSize += size;
    return offset;
}

} // namespace orvx::f4v::impl

/*
 * Writes and reads trees of size-and-type boxes. A built tree is laid out in memory first:
 * AddChild puts each new box at its parent's current end, and the first WriteTree writes headers
 * and fields, while later passes renew fields and sizes in place until MoveTo asks for everything
 * again. In reading, ReadBoxHeader bounds a box by its parent and the stream, and ReadBox fetches
 * the fields once the children are attached. Both directions share the header's start and the own
 * and total sizes. The date functions at the end convert calendar dates to and from seconds.
 */
#include "f4v/Box.h"

#include <algorithm>
#include <cassert>
#include <cstring>

namespace orvx::f4v::impl {

// ---- Fields

FieldBytes& FieldBytes::Put(uint64_t value, int bytes)
{
    // The highest byte goes first, and bits above the requested width are dropped: 0x1234 in two
    // bytes becomes 0x12, 0x34.
    for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8)
        m_bytes.push_back(uint8_t(value >> shift));
    return *this;
}

FieldBytes& FieldBytes::PutBytes(std::span<const uint8_t> bytes)
{
    m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end());
    return *this;
}

FieldBytes& FieldBytes::PutZeros(size_t count)
{
    m_bytes.resize(m_bytes.size() + count);
    return *this;
}

void FieldBytes::WriteTo(OrvxF4VStream& stream, uint64_t offset) const
{
    stream.WriteAt(offset, m_bytes.data(), m_bytes.size());
}

uint64_t FieldReader::Get(int bytes)
{
    uint64_t value = 0;
    // A missing byte counts as 0 and leaves the position at the end, so Left() cannot wrap. With
    // only 0x12 left, two bytes read as 0x1200.
    for (int i = 0; i < bytes; i++)
        value = value << 8 | (m_position < m_bytes.size() ? m_bytes[m_position++] : 0);
    return value;
}

void PutIdentityMatrix(FieldBytes& fields)
{
    // 0x10000 is 1.0 with 16 fraction bits; the last element has 30 of them, so its 1.0 is
    // 0x40000000.
    for (const uint32_t value : { 0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000 })
        fields.Put32(value);
}

// ---- Headers

static uint32_t Load32(const uint8_t* bytes)
{
    return uint32_t(bytes[0]) << 24 | uint32_t(bytes[1]) << 16 | uint32_t(bytes[2]) << 8 | bytes[3];
}

static uint32_t ReadWord(OrvxF4VStream& stream)
{
    uint8_t bytes[4];
    stream.ReadExact(bytes, sizeof(bytes));
    return Load32(bytes);
}

static uint64_t BytesLeft(OrvxF4VStream& stream)
{
    const uint64_t position = stream.Tell();
    // The cached length is enough once it shows room for 8 bytes. The result may then be less than
    // what is really left, but the caller only compares it with 8.
    if (position < stream.CachedLength() && stream.CachedLength() - position >= 8)
        return stream.CachedLength() - position;
    const uint64_t length = stream.Length();
    return position < length ? length - position : 0;
}

// Types of the base format that are wrapped into an extended one end like this.
static constexpr uint8_t kWrappedType[12] = { 0, 0x11, 0, 0x10, 0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71 };

std::optional<BoxHeader> ReadBoxHeader(OrvxF4VStream& stream, const Box* parent)
{
    const uint64_t left = BytesLeft(stream);
    if (left < 8) {
        if (left > 0)
            stream.Warn(kIrregularData);
        return std::nullopt;
    }

    BoxHeader header;
    header.start = stream.Tell();
    header.size = ReadWord(stream);
    header.type = ReadWord(stream);
    if (header.size == 1) {
        header.isLarge = true;
        header.size = uint64_t(ReadWord(stream)) << 32;
        header.size |= ReadWord(stream);
    } else if (header.size == 0) { // up to the end of the file
        header.size = stream.Length() - header.start;
    }
    if (header.type == FourCC("uuid")) {
        ExtendedType type;
        stream.ReadExact(type.data(), type.size());
        // The last 12 bytes mark a wrapped type, whose real four bytes come first. The extended
        // type is kept even so, because Length() must count its 16 bytes: 24 for a small box.
        if (memcmp(type.data() + 4, kWrappedType, sizeof(kWrappedType)) == 0)
            header.type = Load32(type.data());
        header.extendedType = type;
    }

    header.end = header.start + header.size;
    // A 64-bit size can make the sum wrap around.
    if (header.end < header.start)
        return std::nullopt;
    // The child is cut to fit: starting at 80 with size 40 in a parent that ends at 100, it gets
    // size 20. The check below then also catches a child cut inside its own header.
    if (parent && header.end > parent->Header().end) {
        stream.Warn(kChildRunsPastParent);
        header.end = parent->Header().end;
        header.size = header.end - header.start;
    }
    if (header.size < header.Length())
        throw Exception(kBoxTooShort);
    // Only media data may run past the end of the stream. It keeps the end that it announced.
    if (header.end > stream.CachedLength() && header.end > stream.Length()) {
        if (header.type != FourCC("mdat"))
            throw Exception(kBoxTooShort);
        stream.Warn(kMediaRunsPastEnd);
    }
    return header;
}

// ---- Box

Box::Box(OrvxF4VStream& stream, uint32_t type, OrvxF4VAllocator* allocator, bool isLarge)
    : F4VBase(allocator)
    , m_stream(stream)
    , m_ownSize(isLarge ? 16 : 8)
    , m_totalSize(m_ownSize)
    , m_children(allocator)
{
    // The header's end stays 0, by which AddChild tells a built box from one that was read.
    m_header.type = type;
    m_header.isLarge = isLarge;
}

Box::Box(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : F4VBase(allocator)
    , m_stream(stream)
    , m_header(header)
    , m_ownSize(header.size)
    , m_totalSize(header.size)
    , m_children(allocator)
{
}

Box* Box::FindChild(uint32_t type) const
{
    for (const auto& child : m_children) {
        if (child->Type() == type)
            return child.get();
    }
    return nullptr;
}

void Box::PlaceAt(uint64_t start)
{
    m_header.start = start;
    // Children lie one after another behind the own part: from start 100 with 8 own bytes,
    // children of 20 and 30 bytes begin at 108 and 128.
    uint64_t next = start + m_ownSize;
    for (const auto& child : m_children) {
        child->PlaceAt(next);
        next += child->m_totalSize;
    }
}

void Box::LayOutAnew()
{
    m_isWritten = false;
    // A box without children keeps its total, since that may include reserved room that no sum
    // here would find.
    if (m_children.empty())
        return;
    m_totalSize = m_ownSize;
    for (const auto& child : m_children) {
        child->LayOutAnew();
        m_totalSize += child->m_totalSize;
    }
}

void Box::MoveTo(uint64_t start)
{
    // The sizes have to be summed from the leaves up before any start can be derived from them.
    LayOutAnew();
    PlaceAt(start);
}

void Box::AddChild(std::unique_ptr<Box> child)
{
    if (!child)
        return;
    const BoxHeader& asRead = child->m_header;
    // This must happen before the total grows, as End() is where the new child begins.
    if (asRead.end == 0)
        child->PlaceAt(End());
    // A child that was read counts with its extent in the file, because the total of a
    // ContainerBox starts as just its header. The size is taken before the move leaves the pointer
    // null.
    const uint64_t size = asRead.end ? asRead.end - asRead.start : child->m_totalSize;
    m_children.push_back(std::move(child));
    m_totalSize += size;
}

void Box::WriteHeader()
{
    FieldBytes header;
    // A large box has 1 in the short size field and its real size behind the type.
    header.Put32(m_header.isLarge ? 1 : m_totalSize).Put32(m_header.type);
    if (m_header.isLarge)
        header.Put64(m_totalSize);
    if (m_header.extendedType)
        header.PutBytes(*m_header.extendedType);
    header.WriteTo(m_stream, m_header.start);
}

uint64_t Box::WriteTree()
{
    if (m_isWritten) {
        RewriteFields();
    } else {
        WriteHeader();
        WriteFields();
        m_isWritten = true;
    }
    for (const auto& child : m_children)
        child->WriteTree();
    // Sizes are renewed after the children. A large box gets its 64-bit size each time, even
    // without children; a small one without them keeps what its header says.
    if (m_header.isLarge)
        PutWords(m_header.start + 8, { uint32_t(m_totalSize >> 32), uint32_t(m_totalSize) });
    else if (!m_children.empty())
        PutWords(m_header.start, { uint32_t(m_totalSize) });
    return m_totalSize;
}

void Box::PutWords(uint64_t offset, std::initializer_list<uint32_t> words)
{
    uint8_t bytes[16];
    assert(words.size() * 4 <= sizeof(bytes));
    uint8_t* out = bytes;
    for (const uint32_t word : words) {
        for (int shift = 24; shift >= 0; shift -= 8)
            *out++ = uint8_t(word >> shift);
    }
    m_stream.WriteAt(offset, bytes, out - bytes);
}

bool Box::ValidateChildren() const
{
    for (const ChildRule& rule : MandatoryChildren()) {
        const auto isMeant = [&](const auto& child) {
            const uint32_t type = child->Type();
            // A rule with a single type has 0 in its second place, which must not match a box of
            // type 0. Two types are counted together, so under kOne having one of each fails.
            return type && std::find(rule.types.begin(), rule.types.end(), type) != rule.types.end();
        };
        const auto count = std::count_if(m_children.begin(), m_children.end(), isMeant);
        if (count == 0 || (count > 1 && rule.count == ChildRule::kOne))
            return false;
    }
    return true;
}

void Box::ReadBox(RootBox* root, bool validate)
{
    if (validate && !ValidateChildren())
        throw Exception(kMissingChildren);
    // Reading the children's headers has moved the stream, so it goes back to the fields first.
    m_stream.Seek(m_header.start + m_header.Length());
    ReadVersionAndFlags();
    ReadFields();
    ReadChildren(root, validate);
    m_stream.Seek(m_header.end);
}

void Box::ReadChildren(RootBox* root, bool validate)
{
    for (const auto& child : m_children)
        child->ReadBox(root, validate);
}

uint64_t Box::Remaining()
{
    const uint64_t position = m_stream.Tell();
    return position < m_header.end ? m_header.end - position : 0;
}

void Box::CheckRemaining(uint64_t count)
{
    if (Remaining() < count)
        throw Exception(kBoxTooShort);
}

FieldReader Box::ReadBytes(uint64_t count)
{
    // Checked before the buffer is allocated, so a count beyond the box throws instead of claiming
    // memory.
    CheckRemaining(count);
    std::vector<uint8_t> bytes(count);
    m_stream.ReadExact(bytes.data(), bytes.size());
    return FieldReader(std::move(bytes));
}

// ---- FullBox

FullBox::FullBox(OrvxF4VStream& stream, uint32_t type, OrvxF4VAllocator* allocator, int version, uint32_t flags)
    : Box(stream, type, allocator)
    , m_version(version)
    , m_flags(flags)
{
    // Size and type take 8 bytes, version and flags 4 more.
    m_ownSize = m_totalSize = 12;
}

FullBox::FullBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : Box(stream, header, allocator)
{
    // The stream must still stand right behind the header, where ReadBoxHeader leaves it. ReadBox
    // seeks there and reads the word again.
    FullBox::ReadVersionAndFlags();
}

void FullBox::WriteHeader()
{
    Box::WriteHeader();
    // Version 1 with flags 7 gives 0x01000007.
    PutWords(m_header.start + 8, { uint32_t(m_version) << 24 | m_flags });
}

void FullBox::ReadVersionAndFlags()
{
    if (Remaining() < 4)
        throw Exception(kNoVersion);
    const uint32_t word = ReadWord(m_stream);
    m_version = uint8_t(word >> 24);
    m_flags = word & 0xFFFFFF;
}

ContainerBox::ContainerBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
    : Box(stream, header, allocator)
{
    // Starts from the header alone, as AddChild adds the rest: 8 bytes and children of 20 and 30
    // make 58.
    m_ownSize = m_totalSize = header.Length();
}

// ---- Times

static constexpr int64_t kSecondsPerDay = 86400;
// 695055 days come before March 1903, and 306 more lead to January 1904.
static constexpr int64_t kDaysTo1904 = 695361; // since the first of March of the year 0

// Years that begin in March have their leap day at the end.
static int64_t DaysBeforeYear(int64_t year)
{
    return 365 * year + year / 4 - year / 100 + year / 400;
}
static int DaysBeforeMonth(int monthFromMarch)
{
    // Gives 0, 31, 61, 92 and so on. February comes last, so its varying length never enters the
    // sum.
    return (153 * monthFromMarch + 2) / 5;
}

uint64_t DateToSeconds(const OrvxF4VDate& date)
{
    // January and February belong to the year before: 29 February 1904 is month 11 of 1903, and
    // 695055 + 337 + 28 - 695361 makes 59 days.
    const int64_t year = date.month > 2 ? date.year : date.year - 1;
    const int month = date.month > 2 ? date.month - 3 : date.month + 9;
    const int64_t days = DaysBeforeYear(year) + DaysBeforeMonth(month) + date.day - 1 - kDaysTo1904;
    return days * kSecondsPerDay + date.hour * 3600 + date.minute * 60 + date.second;
}

OrvxF4VDate SecondsToDate(uint64_t seconds)
{
    static const uint64_t kLast = DateToSeconds(OrvxF4VDate(UINT16_MAX, 12, 31, 23, 59, 59));
    seconds = std::min(seconds, kLast);

    int64_t days = int64_t(seconds / kSecondsPerDay) + kDaysTo1904;
    // No year is longer than 366 days, so this guess is never too late and the loop only has to
    // move forward.
    int64_t year = days / 366;
    while (DaysBeforeYear(year + 1) <= days)
        year++;
    days -= DaysBeforeYear(year);
    int month = 0;
    while (month < 11 && DaysBeforeMonth(month + 1) <= days)
        month++;
    days -= DaysBeforeMonth(month);

    const int second = int(seconds % kSecondsPerDay);
    // Months 10 and 11 are January and February of the next calendar year.
    const bool isNextYear = month >= 10;
    return { int(year) + isNextYear, isNextYear ? month - 9 : month + 3, int(days) + 1, second / 3600, second / 60 % 60,
        second % 60 };
}

} // namespace orvx::f4v::impl

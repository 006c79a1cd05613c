#pragma once

#include "f4v/F4VRecords.h"
#include "f4v/F4VStream.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <optional>
#include <span>

// The boxes that an MP4 file consists of.
//
// One tree of boxes serves both directions. The writer builds it, writes it whole, and
// writes it again whenever the file has to be complete: later passes only renew what
// changes. Tables reserve room for the entries to come; when it is full, the whole tree is
// written again with more of it at another place.
//
// A box that is read gets its children first, then their fields. All failures leave as
// orvx::f4v::Exception.

namespace orvx::f4v::impl {

class RootBox;

using ExtendedType = std::array<uint8_t, 16>;

// A box as a file announces it.
struct BoxHeader {
    uint32_t Length() const { return 8 + (isLarge ? 8 : 0) + (extendedType ? 16 : 0); }

    uint32_t type = 0;
    uint64_t size = 0;
    uint64_t start = 0;
    uint64_t end = 0;
    bool isLarge = false; // the size has 64 bits
    std::optional<ExtendedType> extendedType;
};

// At the stream's position; none when no whole header is left there.
class Box;
std::optional<BoxHeader> ReadBoxHeader(OrvxF4VStream& stream, const Box* parent);

// The bytes of a box's fields, big-endian.
class FieldBytes {
public:
    FieldBytes& Put8(uint8_t value) { return Put(value, 1); }
    FieldBytes& Put16(uint32_t value) { return Put(value, 2); }
    FieldBytes& Put32(uint64_t value) { return Put(value, 4); } // the low half of a wider one
    FieldBytes& Put64(uint64_t value) { return Put(value, 8); }
    FieldBytes& PutTime(uint64_t value, int version) { return Put(value, version == 1 ? 8 : 4); }
    FieldBytes& PutFixed(float value) { return Put32(int64_t(value * 65536.0f)); }
    FieldBytes& PutFixed8(float value) { return Put16(uint16_t(int64_t(value * 256.0f))); }
    FieldBytes& PutBytes(std::span<const uint8_t> bytes);
    FieldBytes& PutZeros(size_t count);

    const std::vector<uint8_t>& Bytes() const { return m_bytes; }
    void WriteTo(OrvxF4VStream& stream, uint64_t offset) const;

private:
    FieldBytes& Put(uint64_t value, int bytes);

    std::vector<uint8_t> m_bytes;
};

// Fields as read. Past the end everything is 0.
class FieldReader {
public:
    explicit FieldReader(std::vector<uint8_t> bytes)
        : m_bytes(std::move(bytes))
    {
    }
    uint16_t Get16() { return uint16_t(Get(2)); }
    uint32_t Get32() { return uint32_t(Get(4)); }
    uint64_t Get64() { return Get(8); }
    uint64_t GetTime(int version) { return Get(version == 1 ? 8 : 4); }
    float GetFixed() { return Get32() / 65536.0f; }
    void Skip(size_t count) { m_position += std::min(count, Left()); }
    size_t Left() const { return m_bytes.size() - m_position; }
    std::vector<uint8_t> Rest() const { return { m_bytes.begin() + m_position, m_bytes.end() }; }

private:
    uint64_t Get(int bytes);

    std::vector<uint8_t> m_bytes;
    size_t m_position = 0;
};

// What a container must hold.
struct ChildRule {
    enum Count { kOne, kAtLeastOne } count;
    std::array<uint32_t, 2> types; // the children of all of them together; 0: none
};

class Box : public F4VBase {
public:
    Box(OrvxF4VStream& stream, uint32_t type, OrvxF4VAllocator* allocator, bool isLarge = false);
    Box(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    uint32_t Type() const { return m_header.type; }
    const BoxHeader& Header() const { return m_header; } // start, and the rest as read
    uint64_t End() const { return m_header.start + m_totalSize; }
    uint64_t OwnSize() const { return m_ownSize; }     // up to the first child
    uint64_t TotalSize() const { return m_totalSize; } // with reserved room
    const F4VList<std::unique_ptr<Box>>& Children() const { return m_children; }
    Box* FindChild(uint32_t type) const; // the first one; null: none

    void PlaceAt(uint64_t start);
    void MoveTo(uint64_t start); // the next WriteTree writes all of it there, with its new sizes
    virtual void AddChild(std::unique_ptr<Box> child);
    uint64_t WriteTree();
    bool ValidateChildren() const;

    // The steps of reading. The root is null for boxes that are read by themselves.
    void ReadBox(RootBox* root, bool validate);
    virtual void ReadVersionAndFlags() { }
    virtual void ReadFields() { }
    virtual void ReadChildren(RootBox* root, bool validate);

protected:
    virtual void WriteHeader();
    virtual void WriteFields() { }
    virtual void RewriteFields() { }
    virtual std::span<const ChildRule> MandatoryChildren() const { return {}; }

    // The next bytes of the box; throws kBoxTooShort when it has fewer.
    void CheckRemaining(uint64_t count);
    FieldReader ReadBytes(uint64_t count);
    uint64_t Remaining();
    // Writes an entry of a table, of at most 4 words.
    void PutWords(uint64_t offset, std::initializer_list<uint32_t> words);

    OrvxF4VStream& m_stream;
    BoxHeader m_header;
    uint64_t m_ownSize;
    uint64_t m_totalSize;
    F4VList<std::unique_ptr<Box>> m_children;

private:
    void LayOutAnew();

    bool m_isWritten = false;
};

// With a version and 24 flags behind the header.
class FullBox : public Box {
public:
    FullBox(OrvxF4VStream& stream, uint32_t type, OrvxF4VAllocator* allocator, int version = 0, uint32_t flags = 0);
    FullBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    int Version() const { return m_version; }
    uint32_t Flags() const { return m_flags; }
    void ReadVersionAndFlags() override;

protected:
    void WriteHeader() override;

    uint8_t m_version = 0;
    uint32_t m_flags = 0;
};

// A box that only holds others.
class ContainerBox : public Box {
public:
    using Box::Box;
    ContainerBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);
};

template <class T, class... Arguments>
std::unique_ptr<T> MakeBox(OrvxF4VAllocator* allocator, OrvxF4VStream& stream, Arguments&&... arguments)
{
    return std::unique_ptr<T>(new (allocator) T(stream, std::forward<Arguments>(arguments)..., allocator));
}

// Seconds since 1904. Dates after the year 65535 become its last one.
uint64_t DateToSeconds(const OrvxF4VDate& date);
OrvxF4VDate SecondsToDate(uint64_t seconds);

void PutIdentityMatrix(FieldBytes& fields);

} // namespace orvx::f4v::impl

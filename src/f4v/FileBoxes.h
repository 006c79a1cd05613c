#pragma once

#include "f4v/Box.h"

// The boxes at the top of a file and directly below 'moov'.

namespace orvx::f4v::impl {

class FtypBox : public Box {
public:
    FtypBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator);
    FtypBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator);

    void AddCompatibleBrand(uint32_t brand);
    void ReadFields() override;

    uint32_t majorBrand = FourCC("f4v ");
    uint32_t minorVersion = 1;
    F4VList<uint32_t> compatibleBrands;

protected:
    void WriteFields() override;
};

class MoovBox : public ContainerBox {
public:
    MoovBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator)
        : ContainerBox(stream, FourCC("moov"), allocator)
    {
    }
    using ContainerBox::ContainerBox;

protected:
    std::span<const ChildRule> MandatoryChildren() const override;
};

class MvhdBox : public FullBox {
public:
    MvhdBox(OrvxF4VStream& stream, const OrvxF4VMovieInfo& movie, OrvxF4VAllocator* allocator);
    MvhdBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : FullBox(stream, header, allocator)
    {
    }
    void ReadFields() override;

    OrvxF4VDate creation;
    OrvxF4VDate modification;
    uint32_t timescale = 0;
    uint64_t duration = 0;
    float rate = 1;
    float volume = 1;
    uint32_t nextTrackId = 1;

protected:
    void WriteFields() override;
    void RewriteFields() override;
};

// Room that is kept free.
class SkipBox : public Box {
public:
    SkipBox(OrvxF4VStream& stream, uint64_t size, OrvxF4VAllocator* allocator);
    SkipBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : Box(stream, header, allocator)
    {
    }
    void Shrink(uint64_t size) { m_ownSize = m_totalSize = size; }

protected:
    void WriteFields() override;
    void RewriteFields() override { WriteHeader(); } // it may have moved
};

// A box of a kind that some program has defined for itself, named by a UUID.
class UuidBox : public Box {
public:
    UuidBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : Box(stream, header, allocator)
    {
    }
    void ReadFields() override;

    std::vector<uint8_t> payload;

protected:
    void WriteFields() override;
};

constexpr ExtendedType kXmpType
    = { 0xBE, 0x7A, 0xCF, 0xCB, 0x97, 0xA9, 0x42, 0xE8, 0x9C, 0x71, 0x99, 0x94, 0x91, 0xE3, 0xAF, 0xAC };

class XMPDataBox : public UuidBox {
public:
    using UuidBox::UuidBox;
};

// The samples themselves. It grows at its end.
class MdatBox : public Box {
public:
    MdatBox(OrvxF4VStream& stream, OrvxF4VAllocator* allocator)
        : Box(stream, FourCC("mdat"), allocator, true)
    {
    }
    MdatBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : Box(stream, header, allocator)
    {
    }
    // Until the box is written it reaches to the end of the file, wherever that is when
    // the program ends.
    void WriteOpenHeader();
    uint64_t AppendSampleData(const void* data, uint32_t size); // where in the file it lies
};

} // namespace orvx::f4v::impl

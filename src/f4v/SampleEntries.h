#pragma once

#include "f4v/FileBoxes.h"

// How a track's samples are coded: 'stsd' and its entries.

namespace orvx::f4v::impl {

class F4VSampleEntry : public Box {
public:
    F4VSampleEntry(OrvxF4VStream& stream, std::shared_ptr<SampleDescriptor> description, OrvxF4VAllocator* allocator);
    F4VSampleEntry(OrvxF4VStream& stream, const BoxHeader& header, uint32_t handlerType, OrvxF4VAllocator* allocator);

    const std::shared_ptr<SampleDescriptor>& Description() const { return m_description; }
    void ReadFields() override;

protected:
    void WriteFields() override;

private:
    std::shared_ptr<SampleDescriptor> m_description;
};

class StsdBox : public FullBox {
public:
    StsdBox(OrvxF4VStream& stream, const OrvxF4VTrackParams& params, uint32_t handlerType, OrvxF4VAllocator* allocator);
    StsdBox(OrvxF4VStream& stream, const BoxHeader& header, OrvxF4VAllocator* allocator)
        : FullBox(stream, header, allocator)
    {
    }

    // Gives the description its index. Throws when there is no room left for it.
    void AddSampleDescription(const std::shared_ptr<SampleDescriptor>& description);
    // Entries are read once it is known what kind of track they belong to.
    void SetHandlerType(uint32_t handlerType) { m_handlerType = handlerType; }
    uint32_t EntryCount() const { return m_entryCount; }
    const SampleDescriptor* Description(uint32_t index) const; // from 1; null: none
    void ReadFields() override;

protected:
    void WriteFields() override;
    void RewriteFields() override;

private:
    void AddSampleEntry(std::unique_ptr<F4VSampleEntry> entry);
    void ReadEntries(uint32_t count);

    uint32_t m_entryCount = 0;
    uint32_t m_handlerType = 0;       // 0: not known yet
    SkipBox* m_placeholder = nullptr; // the last child; null: no room is left
    uint64_t m_reserved = 0;
};

} // namespace orvx::f4v::impl

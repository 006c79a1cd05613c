/*
 * Reads the TIFF-like container of JPEG XR files and answers questions about the images in it.
 * Parse follows the chain of directories, one per image; ReadDirectory checks the entries, and
 * ReadValues copies the start of their values, so that lookups no longer need the caller's data.
 * The jxr_container functions then look up tags by image through Find, Number and BandPresence.
 * They share the error field: once it is set, lookups find nothing until the next parse clears it,
 * and callers have to ask for it, because a result such as 0 may be genuine.
 */
#include "codecs/jxr/JxrContainer.h"
#include "codecs/jxr/JxrPixelFormats.h"
#include "memory/FixedSizeHeap.h"

#include <algorithm>
#include <cstring>

namespace {

// The limit also ends a chain that leads back to an earlier directory, which would otherwise be
// followed for ever.
constexpr int kMaxDirectories = 64; // one less is read

enum Tag : uint16_t {
    kPixelFormat = 0xBC01,
    kImageWidth = 0xBC80,
    kImageHeight = 0xBC81,
    kImageOffset = 0xBCC0,
    kImageByteCount = 0xBCC1,
    kAlphaOffset = 0xBCC2,
    kAlphaByteCount = 0xBCC3,
    kImageBands = 0xBCC4,
    kAlphaBands = 0xBCC5,
};

enum Type : uint16_t {
    kByte = 1,
    kAscii = 2,
    kShort = 3,
    kLong = 4,
    kRational = 5,
    kSignedByte = 6,
    kUndefined = 7,
    kSignedShort = 8,
    kSignedLong = 9,
    kSignedRational = 10,
    kFloat = 11,
    kDouble = 12,
};

uint32_t SizeOfType(int type)
{
    switch (type) {
    case kShort:
    case kSignedShort:
        return 2;
    case kLong:
    case kSignedLong:
    case kFloat:
        return 4;
    case kRational:
    case kSignedRational:
    case kDouble:
        return 8;
    case kSignedByte:
    default:
        return 1;
    }
}

struct Entry {
    uint16_t tag;
    uint16_t type;
    uint32_t count;
    uint8_t values[16]; // the first ones; nobody asks for more
};

struct Directory {
    Entry* entries;
    int count;
};

uint16_t U16(const uint8_t* data)
{
    return uint16_t(data[0] | data[1] << 8);
}

// The upper half is widened before the shift, since as an int a value from 0x8000 on would run
// into the sign bit.
uint32_t U32(const uint8_t* data)
{
    return U16(data) | uint32_t(U16(data + 2)) << 16;
}

} // namespace

struct JxrContainer : FixedObject {
    ~JxrContainer();

    int Parse();
    int ReadDirectory(Directory& directory, uint32_t& offset);
    int ReadValues(Entry& entry);
    const Entry* Find(int image, uint16_t tag);
    uint32_t Number(int image, uint16_t tag, bool isRequired);
    uint8_t BandPresence(int image, uint16_t tag);

    // Null when so many bytes don't follow.
    const uint8_t* Take(uint32_t bytes)
    {
        // Comparing with what is left avoids a sum that could wrap. It relies on position never
        // exceeding length, which Parse ensures by checking each offset first.
        if (bytes > length - position)
            return nullptr;
        position += bytes;
        return data + position - bytes;
    }

    const uint8_t* data = nullptr; // while parsing
    uint32_t length = 0;
    uint32_t position = 0;
    uint64_t outsideBytes = 0; // of values that lie elsewhere
    int error = 0;
    int count = 0;
    Directory directories[kMaxDirectories] = {};
};

JxrContainer::~JxrContainer()
{
    // A directory whose reading failed is covered too, as ReadDirectory stores the array before it
    // checks the entries.
    for (const Directory& directory : directories)
        FixedFree(directory.entries);
}

int JxrContainer::Parse()
{
    position = 0;
    const uint8_t* signature = Take(4);
    if (!signature)
        return error = kJxrNoSignature;
    if (memcmp(signature, "II\xBC\x01", 4) != 0)
        return kJxrNoSignature;
    const uint8_t* first = Take(4);
    if (!first)
        return error = kJxrDataEnded;
    uint32_t offset = U32(first);
    while (offset) {
        if (offset >= length || count + 1 >= kMaxDirectories)
            return error = kJxrMalformed;
        if (offset & 1)
            return kJxrMalformed;
        position = offset;
        if (const int result = ReadDirectory(directories[count++], offset))
            return error = result;
    }
    return kJxrOk;
}

int JxrContainer::ReadDirectory(Directory& directory, uint32_t& offset)
{
    const uint8_t* header = Take(2);
    if (!header)
        return kJxrDataEnded;
    const int entryCount = U16(header);
    // The records are taken before anything is allocated, so entryCount can't ask for more entries
    // than the data holds. Even 65535 * 12 fits 32 bits.
    const uint8_t* records = Take(uint32_t(entryCount) * 12);
    const uint8_t* next = records ? Take(4) : nullptr;
    if (!next)
        return kJxrDataEnded;
    if (entryCount) {
        directory.entries = static_cast<Entry*>(FixedNewArray(size_t(entryCount), sizeof(Entry), kZeroFill | kMayFail));
        if (!directory.entries)
            return kJxrNoMemory;
    }
    directory.count = entryCount;
    int alphaTags = 0;
    for (int i = 0; i < entryCount; i++, records += 12) {
        Entry& entry = directory.entries[i];
        entry.tag = U16(records);
        entry.type = U16(records + 2);
        entry.count = U32(records + 4);
        memcpy(entry.values, records + 8, 4);
        // Strictly ascending tags rule out duplicates, so Find can stop at the first match.
        if (i > 0 && entry.tag <= directory.entries[i - 1].tag)
            return kJxrMalformed;
        if (entry.type == kUndefined && entry.tag != 0x8773 && entry.tag != 0xEA1C)
            return kJxrMalformed;
        alphaTags |= entry.tag == kAlphaOffset ? 1
            : entry.tag == kAlphaByteCount     ? 2
            : entry.tag == kAlphaBands         ? 4
                                               : 0;
    }
    // Allowed are no alpha tags, offset with byte count, or all three. Offset and bands without a
    // byte count make 5 and are refused.
    if (alphaTags != 0 && alphaTags != 3 && alphaTags != 7)
        return kJxrMalformed;
    offset = U32(next);
    for (int i = 0; i < entryCount; i++) {
        if (const int result = ReadValues(directory.entries[i]))
            return result;
    }
    return kJxrOk;
}

int JxrContainer::ReadValues(Entry& entry)
{
    // Unknown types keep their four raw bytes unchecked, since their size isn't known.
    if (entry.type < kByte || entry.type > kDouble)
        return kJxrOk;
    // In 64 bits, as a count near the 32-bit maximum times 8 would wrap.
    const uint64_t bytes = uint64_t(entry.count) * SizeOfType(entry.type);
    const uint8_t* values = entry.values;
    // Up to four bytes sit in the entry itself, otherwise it holds an offset: two kShort are
    // inline, three take 6 bytes elsewhere. Eight-byte types go by offset even with a count of 0.
    if (bytes > 4 || SizeOfType(entry.type) == 8) {
        const uint32_t offset = U32(entry.values);
        if (offset & 1)
            return kJxrMalformed;
        if (offset >= length || bytes > length - offset)
            return kJxrDataEnded;
        // Entries may share values, but not without end.
        outsideBytes += bytes;
        // The sum runs over all directories: a file of 1000 bytes may refer to 16000 in total.
        if (outsideBytes > uint64_t(length) * 16)
            return kJxrMalformed;
        values = data + offset;
    }
    if (entry.type == kAscii) {
        for (uint64_t i = 1; i < bytes; i++) {
            if (!values[i] && !values[i - 1])
                return kJxrMalformed;
        }
    }
    // Inline values are in place already, and memcpy must not get overlapping ranges.
    if (values != entry.values)
        memcpy(entry.values, values, size_t(std::min<uint64_t>(bytes, sizeof(entry.values))));
    return kJxrOk;
}

// Null without an error means that the image lacks the tag. An image out of range sets error, so
// the lookups that follow fail as well.
const Entry* JxrContainer::Find(int image, uint16_t tag)
{
    if (error)
        return nullptr;
    if (image < 0 || image >= count) {
        error = kJxrOutOfRange;
        return nullptr;
    }
    const Directory& directory = directories[image];
    const Entry* begin = directory.entries;
    const Entry* end = begin + directory.count;
    const Entry* found = std::find_if(begin, end, [&](const Entry& entry) { return entry.tag == tag; });
    return found == end ? nullptr : found;
}

// 0 stands for a failure, for a missing optional tag and for a real 0; only error tells the first
// apart. The value may have any of the three unsigned types, but has to be a single one.
uint32_t JxrContainer::Number(int image, uint16_t tag, bool isRequired)
{
    const Entry* entry = Find(image, tag);
    if (!entry) {
        if (!error && isRequired)
            error = kJxrMalformed;
        return 0;
    }
    if (entry->count == 1 && entry->type == kByte)
        return entry->values[0];
    if (entry->count == 1 && entry->type == kShort)
        return U16(entry->values);
    if (entry->count == 1 && entry->type == kLong)
        return U32(entry->values);
    error = kJxrMalformed;
    return 0;
}

// A missing tag isn't an error but gives 255.
uint8_t JxrContainer::BandPresence(int image, uint16_t tag)
{
    const Entry* entry = Find(image, tag);
    if (entry && (entry->count != 1 || entry->type != kByte))
        error = kJxrMalformed;
    if (error)
        return uint8_t(error);
    return entry ? entry->values[0] : 255;
}

JxrContainer* jxr_container_create()
{
    return new (kMayFail) JxrContainer;
}

JxrContainer* jxr_container_destroy(JxrContainer* container)
{
    delete container;
    return container;
}

int jxr_container_parse(JxrContainer* container, const uint8_t* data, int32_t length)
{
    container->error = 0;
    container->data = data;
    // A negative length counts as 0 and ends in kJxrNoSignature; cast directly, it would become a
    // huge one.
    container->length = uint32_t(std::max(length, 0));
    return container->Parse();
}

int jxr_container_get_error(const JxrContainer* container)
{
    return container->error;
}

int jxr_container_image_count(JxrContainer* container)
{
    return container->error ? container->error : container->count;
}

// The name has 16 bytes: the first 15 must match kName, and the last picks the format by its id.
// The result is the index in kJxrPixelFormats, not the id.
int jxr_container_pixel_format(JxrContainer* container, int image)
{
    static constexpr uint8_t kName[]
        = { 0x24, 0xC3, 0xDD, 0x6F, 0x03, 0x4E, 0xFE, 0x4B, 0xB1, 0x85, 0x3D, 0x77, 0x76, 0x8D, 0xC9 };
    static constexpr int kNoFormat = 80;
    const Entry* entry = container->Find(image, kPixelFormat);
    if (container->error)
        return kNoFormat;
    if (entry && entry->count == 16 && SizeOfType(entry->type) == 1
        && memcmp(entry->values, kName, sizeof(kName)) == 0) {
        for (int i = 0; i < kJxrPixelFormatCount; i++) {
            if (kJxrPixelFormats[i].id == entry->values[15])
                return i;
        }
    }
    container->error = kJxrMalformed;
    return kNoFormat;
}

uint32_t jxr_container_width(JxrContainer* container, int image)
{
    return container->Number(image, kImageWidth, true);
}

uint32_t jxr_container_height(JxrContainer* container, int image)
{
    return container->Number(image, kImageHeight, true);
}

uint32_t jxr_container_image_offset(JxrContainer* container, int image)
{
    return container->Number(image, kImageOffset, true);
}

uint32_t jxr_container_image_byte_count(JxrContainer* container, int image)
{
    return container->Number(image, kImageByteCount, true);
}

// An image without alpha gives 0 and no error, for the tag is optional. ReadDirectory has made
// sure that the byte count is there whenever the offset is.
uint32_t jxr_container_alpha_offset(JxrContainer* container, int image)
{
    return container->Number(image, kAlphaOffset, false);
}

uint32_t jxr_container_alpha_byte_count(JxrContainer* container, int image)
{
    return container->Number(image, kAlphaByteCount, false);
}

uint8_t jxr_container_image_band_presence(JxrContainer* container, int image)
{
    return container->BandPresence(image, kImageBands);
}

uint8_t jxr_container_alpha_band_presence(JxrContainer* container, int image)
{
    return container->BandPresence(image, kAlphaBands);
}

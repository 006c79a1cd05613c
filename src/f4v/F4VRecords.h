#pragma once

#include <cstddef>
#include <cstdint>
#include <exception>
#include <memory>
#include <vector>

// What a caller of the MP4 library fills in, and what it throws.
//
// Four-character codes are numbers whose highest byte is the first character. Records
// that begin with a size carry their own; nothing checks it.

constexpr uint32_t FourCC(const char (&text)[5])
{
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 | uint32_t(uint8_t(text[2])) << 8
        | uint8_t(text[3]);
}

struct OrvxF4VTime {
    int64_t value = 0;
    uint32_t timescale = 0; // units a second
};

// Rounds halves down. The source's timescale is not 0.
uint64_t ConvertF4VTime(uint64_t value, uint32_t from, uint32_t to);

// In UTC.
struct OrvxF4VDate {
    OrvxF4VDate() = default;
    OrvxF4VDate(int year, int month, int day, int hour, int minute, int second); // throws kInvalidArgument
    static OrvxF4VDate Now();
    bool operator==(const OrvxF4VDate&) const = default;

    uint8_t kind = 8;
    uint8_t day = 1;
    uint8_t month = 1;
    uint16_t year = 1904;
    uint8_t hour = 0;
    uint8_t minute = 0;
    uint8_t second = 0;
};

struct OrvxF4VMovieInfo {
    OrvxF4VMovieInfo(bool fragmented, int version, const OrvxF4VDate& creation, const OrvxF4VDate& modification,
        OrvxF4VTime duration, float rate, float volume, uint32_t timescale);

    uint32_t size = 56;
    uint32_t fragmented;
    uint8_t version; // 1: times have 64 bits in the file
    OrvxF4VDate creation;
    OrvxF4VDate modification;
    float rate;
    float volume; // at most 1
    uint32_t timescale;
    uint64_t duration; // the writer works it out by itself
};
static_assert(sizeof(OrvxF4VMovieInfo) == 56);

struct OrvxF4VTrackInfo {
    static constexpr uint32_t kEnabled = 1, kInMovie = 2, kInPreview = 4; // flags
    static constexpr uint32_t kWithDependencies = 1;                      // options

    OrvxF4VTrackInfo(uint32_t handlerType, const char* language, uint32_t nameLength, OrvxF4VTime duration, float width,
        float height, float volume, uint32_t timescale, const OrvxF4VDate& creation, const OrvxF4VDate& modification,
        uint32_t flags, uint32_t options);

    uint32_t size = 72;
    uint32_t handlerType; // 'vide', 'soun', 'hint' or 'meta'
    uint32_t flags;
    uint32_t timescale;
    OrvxF4VDate creation;
    OrvxF4VDate modification;
    uint64_t duration;
    float width; // pixels; 0 without a picture
    float height;
    float volume;
    char language[4];    // ISO 639-2
    uint32_t nameLength; // with the zero at its end
    uint32_t options;
};
static_assert(sizeof(OrvxF4VTrackInfo) == 72);

// The room that is reserved for a track.
struct OrvxF4VTrackParams {
    uint32_t size = 16;
    uint32_t maxSampleDescriptions = 0;
    uint32_t maxEditEntries = 0;
    uint32_t maxDescriptionDataSize = 0; // bytes of codec data for each description
};

struct OrvxF4VSampleInfo {
    static constexpr uint32_t kOrdinary = 0, kSync = 1;
    static constexpr uint32_t kGap = 2; // no data; the track's media stops here until its next sample

    OrvxF4VSampleInfo(uint32_t handlerType, uint32_t dataSize, int64_t decodeTime, uint32_t timescale,
        int32_t compositionOffset, uint32_t kind, uint32_t dependencies = 0);
    uint32_t Kind() const { return flags & 0xFF; }
    uint8_t Dependencies() const { return uint8_t(flags >> 8); }

    uint32_t size = 32;
    uint32_t dataSize;
    int64_t decodeTime;
    uint32_t timescale;
    int32_t compositionOffset; // in the track's timescale
    uint32_t handlerType;
    uint32_t flags; // the kind, above it three dependency fields of 2 bits
};
static_assert(sizeof(OrvxF4VSampleInfo) == 32);

// The function that is given a buffer releases it exactly once, also when it fails.
struct OrvxF4VBuffer {
    const void* data = nullptr;
    uintptr_t user = 0;
    void (*release)(uintptr_t user, const void* data) = nullptr;
};

// The caller's memory. Null from Alloc becomes std::bad_alloc.
class OrvxF4VAllocator {
public:
    virtual ~OrvxF4VAllocator() = default;
    virtual void* Alloc(size_t size) = 0;
    virtual void Free(void* block) = 0;
};

namespace orvx::f4v {

enum ErrorCode : int32_t {
    kUnknownFailure = 1,
    kShortRead = 5,
    kNoMovieBox = 6,
    kWrongHandler = 8,
    kTooManyEntries = 9,
    kNoTimescale = 10,
    kEmptySample = 11,
    kMissingChildren = 14,
    kNoRoomForDescription = 15,
    kEditListFull = 16,
    kSampleTableFull = 17,
    kOutOfMemory = 18,
    kOtherFailure = 19,
    kInvalidArgument = 20,
    kBadChunkRuns = 23,
    kNoFragmentHeader = 24,
    kNoTrackDefaults = 25,
    kBoxTooShort = 27,
    kNoVersion = 28,
    kNumbersOverflow = 30,
    kTooManySamples = 31,
    kSecondMovieBox = 36,
    kUnusable = 48,
    kStoppedByWarning = 1028,
    kUnknownVersion = 1029,
    kTimeRunsBack = 1280,
    kTracksAreClosed = 1281,
    kTimeStepTooLarge = 1288,
    kNoDescription = 1289,
    kSecondRtmpDescription = 1542,
};

class Exception : public std::exception {
public:
    explicit Exception(int32_t code)
        : m_code(code)
    {
    }
    int32_t Code() const { return m_code; }

private:
    int32_t m_code;
};

constexpr uint32_t kMaxTableEntries = 100000000;

// How samples of a track are coded. Tracks with pictures and with sound need the classes
// of their own below.
struct SampleDescriptor {
    SampleDescriptor(uint32_t format, uint32_t handlerType)
        : format(format)
        , handlerType(handlerType)
    {
    }
    virtual ~SampleDescriptor() = default;
    virtual std::shared_ptr<SampleDescriptor> Clone() const { return std::make_shared<SampleDescriptor>(*this); }

    uint32_t format; // the coding's name, such as 'H264' or 'mp4a'
    uint32_t handlerType;
    uint32_t index = 0;        // within its track, from 1; 0 until it is added
    std::vector<uint8_t> data; // the boxes behind the fixed fields, such as 'avcC'
};

struct VideoSampleDescriptor : SampleDescriptor {
    using SampleDescriptor::SampleDescriptor;
    std::shared_ptr<SampleDescriptor> Clone() const override { return std::make_shared<VideoSampleDescriptor>(*this); }

    uint32_t width = 0;
    uint32_t height = 0;
    float horizontalDpi = 72;
    float verticalDpi = 72;
    uint32_t frameCount = 1;
    uint32_t depth = 24;
};

struct AudioSampleDescriptor : SampleDescriptor {
    using SampleDescriptor::SampleDescriptor;
    std::shared_ptr<SampleDescriptor> Clone() const override { return std::make_shared<AudioSampleDescriptor>(*this); }

    float sampleRate = 0;
    uint16_t channels = 0;
    uint16_t sampleBits = 16;
};

struct RtmpSampleDescriptor : SampleDescriptor {
    using SampleDescriptor::SampleDescriptor;
    std::shared_ptr<SampleDescriptor> Clone() const override { return std::make_shared<RtmpSampleDescriptor>(*this); }

    uint16_t version = 0;
    uint16_t compatibleVersion = 0;
    uint32_t maxPacketSize = 0;
};

// What lies in the caller's memory; deleting such an object gives it back there.
class F4VBase {
public:
    explicit F4VBase(OrvxF4VAllocator* allocator)
        : m_allocator(allocator)
    {
    }
    virtual ~F4VBase() = default;
    F4VBase(const F4VBase&) = delete;
    F4VBase& operator=(const F4VBase&) = delete;

    static void* operator new(size_t size, OrvxF4VAllocator* allocator);
    static void operator delete(void* block, OrvxF4VAllocator* allocator); // when a constructor throws
    static void operator delete(F4VBase* object, std::destroying_delete_t);

    OrvxF4VAllocator* Allocator() const { return m_allocator; }

private:
    OrvxF4VAllocator* const m_allocator; // null: the global heap
};

// The same memory for the lists of such objects.
template <class T> struct ListAllocator {
    using value_type = T;

    ListAllocator(OrvxF4VAllocator* allocator)
        : allocator(allocator)
    {
    }
    template <class U>
    ListAllocator(const ListAllocator<U>& other)
        : allocator(other.allocator)
    {
    }
    T* allocate(size_t count)
    {
        if (count > SIZE_MAX / sizeof(T))
            throw std::bad_alloc();
        return static_cast<T*>(F4VBase::operator new(count * sizeof(T), allocator));
    }
    void deallocate(T* block, size_t) { F4VBase::operator delete(block, allocator); }
    template <class U> bool operator==(const ListAllocator<U>& other) const { return allocator == other.allocator; }

    OrvxF4VAllocator* allocator;
};
template <class T> using F4VList = std::vector<T, ListAllocator<T>>;

} // namespace orvx::f4v

#include "media/file/Mp4Movie.h"

#include "memory/SerialStream.h"

#include <algorithm>
#include <cstring>

namespace {

// A part of the movie box, and where it lies in the file.
struct Span {
    const uint8_t* data;
    size_t size;
    int64_t position;

    Span From(size_t offset) const { return { data + offset, size - offset, position + int64_t(offset) }; }
};

// Reads the boxes into a movie. The first thing that can't be ends it.
class MovieParser {
public:
    explicit MovieParser(Mp4Movie& movie)
        : m_movie(movie)
    {
    }

    bool Read(const Span& content) { return ReadBoxes(content, 0) && !m_failed; }

private:
    static constexpr size_t kMostTracks = 64;
    static constexpr uint32_t kMostEntries = 1398101;
    static constexpr uint32_t kMostSizes = 4194304;
    static constexpr uint32_t kMostSampleSize = 16777215;
    static constexpr size_t kMostTags = 256;

    bool Fail()
    {
        m_failed = true;
        return false;
    }

    bool ReadBoxes(const Span& content, int depth);
    bool ReadNotes(const Span& content, int depth);
    bool ReadBox(uint32_t type, const Span& content, int depth);
    bool ReadTrack(const Span& content, int depth);
    bool ReadTrackHeader(const Span& content);
    bool ReadMediaHeader(const Span& content);
    void ReadEdits(const Span& content);
    bool ReadDescriptions(const Span& content);
    void ReadPictureEntry(Mp4SampleEntry& entry, const Span& content);
    void ReadSoundEntry(Mp4SampleEntry& entry, const Span& content);
    void ReadTextEntry(Mp4SampleEntry& entry, const Span& content);
    void ReadAvcConfig(Mp4SampleEntry& entry, const Span& content);
    void ReadAacConfig(Mp4SampleEntry& entry, const Span& content);
    bool ReadTable(uint32_t type, const Span& content);
    bool ReadSizes(const Span& content);
    void ReadItems(const Span& content);
    void ReadItem(uint32_t name, const Span& content);
    void ReadAsset(uint32_t name, const Span& content);
    void ReadChapters(const Span& content);
    bool ReadProgressiveInfo(const Span& content);

    Mp4Movie& m_movie;
    Mp4Track* m_track = nullptr; // the one being read
    bool m_failed = false;
};

// Calls the function with each box; false when it answers that, or when a box doesn't fit.
template <class Function> bool ForEachBox(Span content, Function function)
{
    constexpr size_t kHeader = 8;
    constexpr size_t kLongHeader = 16;
    while (content.size >= kHeader) {
        SerialStream in(content.data, content.size);
        uint64_t size = in.ReadU32();
        const uint32_t type = in.ReadU32();
        size_t header = kHeader;
        if (size == 1) {
            const uint64_t high = in.ReadU32();
            size = high << 32 | in.ReadU32();
            header = kLongHeader;
        } else if (size == 0) {
            size = content.size;
        }
        if (in.Failed() || size < header || size > content.size)
            return false;
        if (!function(type, Span { content.data + header, size_t(size) - header, content.position + int64_t(header) }))
            return false;
        content = content.From(size_t(size));
    }
    return true;
}

// Finds a box somewhere in the rest of a sample entry, whose form differs between writers.
bool FindBox(const Span& content, uint32_t type, Span& out)
{
    const uint8_t name[] = { uint8_t(type >> 24), uint8_t(type >> 16), uint8_t(type >> 8), uint8_t(type) };
    for (size_t i = 4; i + 4 <= content.size; i++) {
        if (memcmp(content.data + i, name, sizeof name) != 0)
            continue;
        const uint32_t size = SerialStream(content.data + i - 4, 4).ReadU32();
        const size_t left = content.size - (i + 4);
        out = content.From(i + 4);
        out.size = size >= 8 ? std::min<size_t>(size - 8, left) : left;
        return true;
    }
    return false;
}

} // namespace

bool MovieParser::ReadBoxes(const Span& content, int depth)
{
    constexpr int kDeepest = 16;
    if (depth > kDeepest)
        return Fail();
    return ForEachBox(content, [&](uint32_t type, const Span& box) { return ReadBox(type, box, depth + 1); }) || Fail();
}

// Programs put all kinds of things there; what isn't understood does no harm.
bool MovieParser::ReadNotes(const Span& content, int depth)
{
    constexpr int kDeepest = 8;
    if (depth < kDeepest)
        ForEachBox(content, [&](uint32_t type, const Span& box) { return ReadBox(type, box, depth + 1); });
    return !m_failed;
}

bool MovieParser::ReadBox(uint32_t type, const Span& content, int depth)
{
    constexpr size_t kFullHeader = 4;
    switch (type) {
    case FourCC("trak"):
        return ReadTrack(content, depth);
    case FourCC("edts"):
    case FourCC("mdia"):
    case FourCC("minf"):
    case FourCC("stbl"):
        return ReadBoxes(content, depth);
    case FourCC("udta"):
        return ReadNotes(content, depth);
    case FourCC("meta"):
        return content.size < kFullHeader || ReadNotes(content.From(kFullHeader), depth);
    case FourCC("mvhd"): {
        SerialStream in(content.data, content.size);
        if (m_movie.timescale)
            return Fail();
        in.ReadBytes(content.size && content.data[0] == 1 ? 20 : 12);
        m_movie.timescale = in.ReadU32();
        return !in.Failed() || Fail();
    }
    case FourCC("tkhd"):
        return m_track ? ReadTrackHeader(content) : Fail();
    case FourCC("mdhd"):
        return m_track ? ReadMediaHeader(content) : Fail();
    case FourCC("stsd"):
        return m_track ? ReadDescriptions(content) : Fail();
    case FourCC("stts"):
    case FourCC("ctts"):
    case FourCC("stsc"):
    case FourCC("stss"):
    case FourCC("stco"):
    case FourCC("co64"):
        return m_track ? ReadTable(type, content) : Fail();
    case FourCC("stsz"):
        return m_track ? ReadSizes(content) : Fail();
    case FourCC("elst"):
        if (m_track)
            ReadEdits(content);
        return true;
    case FourCC("ilst"):
        ReadItems(content);
        return true;
    case FourCC("titl"):
    case FourCC("auth"):
    case FourCC("cprt"):
    case FourCC("dscp"):
        ReadAsset(type, content);
        return true;
    case FourCC("chpl"):
        ReadChapters(content);
        return true;
    case FourCC("pdin"):
        return ReadProgressiveInfo(content);
    default:
        return true;
    }
}

// --- Tracks

bool MovieParser::ReadTrack(const Span& content, int depth)
{
    if (m_movie.tracks.size() == kMostTracks)
        return Fail();
    Mp4Track& track = m_movie.tracks.emplace_back();
    track.timescale = m_movie.timescale;
    m_track = &track;
    const bool isRead = ReadBoxes(content, depth);
    m_track = nullptr;
    return isRead;
}

bool MovieParser::ReadTrackHeader(const Span& content)
{
    SerialStream in(content.data, content.size);
    const uint8_t version = in.ReadByte();
    if (version > 1)
        return true;
    in.ReadBytes(3 + (version == 1 ? 32 : 20) + 16);
    int32_t matrix[9];
    for (int32_t& value : matrix)
        value = int32_t(in.ReadU32());
    if (!in.Failed())
        std::copy(std::begin(matrix), std::end(matrix), m_track->matrix);
    return true;
}

bool MovieParser::ReadMediaHeader(const Span& content)
{
    if (m_track->duration)
        return Fail();
    SerialStream in(content.data, content.size);
    const uint8_t version = in.ReadByte();
    if (version > 1)
        return true;
    in.ReadBytes(version == 1 ? 19 : 11);
    const uint32_t timescale = in.ReadU32();
    const uint64_t high = version == 1 ? in.ReadU32() : 0;
    const uint64_t duration = high << 32 | in.ReadU32();
    const uint16_t language = in.ReadU16();
    if (in.Failed() || high >> 31)
        return Fail();
    if (!timescale || !duration)
        return true;
    m_track->timescale = timescale;
    m_track->duration = duration;
    m_track->language = language;
    m_track->tablesSeen++;
    return true;
}

// Pauses between parts of the media. Which parts are shown at all, and how fast, is for programs
// that edit films.
void MovieParser::ReadEdits(const Span& content)
{
    constexpr double kLongest = 2e6; // seconds
    SerialStream in(content.data, content.size);
    const bool isLong = in.ReadByte() == 1;
    in.ReadBytes(3);
    const uint32_t count = in.ReadU32();
    const size_t entryBytes = isLong ? 20 : 12;
    double delay = 0;
    for (uint32_t i = 0; i < count && in.Remaining() >= entryBytes; i++) {
        const uint64_t high = isLong ? in.ReadU32() : 0;
        const uint64_t duration = high << 32 | in.ReadU32();
        const uint64_t timeHigh = isLong ? in.ReadU32() : 0;
        const uint32_t timeLow = in.ReadU32();
        const int64_t mediaTime = isLong ? int64_t(timeHigh << 32 | timeLow) : int32_t(timeLow);
        in.ReadU32();
        if (mediaTime < 0)
            delay += double(duration) / std::max(m_movie.timescale, 1u);
        else if (delay > 0 && delay < kLongest)
            m_track->delays.push_back({ mediaTime, delay });
    }
}

// --- Sample descriptions

bool MovieParser::ReadDescriptions(const Span& content)
{
    constexpr uint32_t kMostDescriptions = 149796;
    constexpr size_t kEntryHeader = 16;
    if (!m_track->entries.empty())
        return Fail();
    SerialStream in(content.data, content.size);
    if (in.ReadByte() != 0)
        return true;
    in.ReadBytes(3);
    const uint32_t count = in.ReadU32();
    if (count > kMostDescriptions || in.Failed())
        return Fail();
    Span left = content.From(8);
    for (uint32_t i = 0; i < count && left.size >= kEntryHeader; i++) {
        SerialStream header(left.data, left.size);
        const uint32_t size = header.ReadU32();
        if (size < kEntryHeader || size > left.size)
            return Fail();
        Mp4SampleEntry& entry = m_track->entries.emplace_back();
        entry.format = header.ReadU32();
        Span body = left.From(kEntryHeader);
        body.size = size - kEntryHeader;
        switch (entry.format) {
        case FourCC("avc1"):
        case FourCC("H264"):
        case FourCC("h264"):
        case FourCC("VP6F"):
        case FourCC("VP6A"):
        case FourCC("VP60"):
        case FourCC("VP61"):
        case FourCC("VP62"):
            ReadPictureEntry(entry, body);
            break;
        case FourCC("mp4a"):
        case FourCC(".mp3"):
            ReadSoundEntry(entry, body);
            break;
        case FourCC("amf0"):
        case FourCC("amf3"):
            m_track->isPlayable |= !m_movie.hasData;
            m_movie.hasData = true;
            break;
        case FourCC("tx3g"):
            ReadTextEntry(entry, body);
            [[fallthrough]];
        case FourCC("text"):
            m_track->isText = m_track->isPlayable = true;
            break;
        case FourCC("gif "):
        case FourCC("jpeg"):
        case FourCC("png "):
            m_track->isPlayable = true;
            break;
        default:
            break;
        }
        left = left.From(size);
    }
    m_track->tablesSeen++;
    return true;
}

void MovieParser::ReadPictureEntry(Mp4SampleEntry& entry, const Span& content)
{
    constexpr size_t kFields = 70;
    constexpr int64_t kOne = 0x10000;
    SerialStream in(content.data, content.size);
    in.ReadBytes(16);
    const int64_t width = in.ReadU16();
    const int64_t height = in.ReadU16();
    if (in.Failed())
        return;
    const int32_t* const m = m_track->matrix; // a b u, c d v
    m_track->hasVideo = true;
    entry.width = m_movie.width = int((width * m[0] + height * m[3] + kOne / 2) / kOne);
    entry.height = m_movie.height = int((height * m[4] + width * m[1] + kOne / 2) / kOne);
    in.ReadBytes(8);
    const bool isPlain = in.ReadU32() == 0 && in.ReadU16() == 1;
    in.ReadBytes(34);
    if (!isPlain || in.ReadU16() != 0xFFFF || in.Failed())
        return;
    if (entry.format != FourCC("avc1")) {
        m_track->isPlayable = true;
        return;
    }
    Span config;
    if (FindBox(content.From(kFields), FourCC("avcC"), config))
        ReadAvcConfig(entry, config);
}

void MovieParser::ReadAvcConfig(Mp4SampleEntry& entry, const Span& content)
{
    if (content.size < 4 || content.data[0] != 1) {
        Fail();
        return;
    }
    entry.configPosition = content.position;
    entry.configSize = uint32_t(content.size);
    m_movie.avcProfile = content.data[1];
    m_movie.avcLevel = content.data[3];
    m_track->isPlayable |= !m_movie.hasAvc;
    m_movie.hasAvc = true;
}

void MovieParser::ReadSoundEntry(Mp4SampleEntry& entry, const Span& content)
{
    constexpr int kMp3 = 8;
    SerialStream in(content.data, content.size);
    in.ReadU16();
    in.ReadBytes(6);
    const int channels = in.ReadU16();
    in.ReadBytes(6);
    const double rate = in.ReadU32() / 65536.0;
    if (in.Failed())
        return;
    m_track->hasAudio = true;
    entry.channels = channels;
    entry.sampleRate = rate;
    if (entry.format == FourCC(".mp3")) {
        m_track->isPlayable |= !m_movie.audioKind;
        if (!m_movie.audioKind)
            m_movie.audioKind = kMp3;
        return;
    }
    Span config;
    if (FindBox(content.From(size_t(in.Position())), FourCC("esds"), config))
        ReadAacConfig(entry, config);
}

// The length of a descriptor: seven bits a byte.
static uint32_t ReadDescriptorLength(SerialStream& in)
{
    uint32_t length = 0;
    for (int i = 0; i < 4; i++) {
        const uint8_t byte = in.ReadByte();
        length = length << 7 | (byte & 0x7f);
        if (!(byte & 0x80))
            break;
    }
    return length;
}

void MovieParser::ReadAacConfig(Mp4SampleEntry& entry, const Span& content)
{
    enum : uint8_t { kStream = 3, kDecoder = 4, kSpecific = 5 };
    static constexpr int kRates[]
        = { 96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000 };
    constexpr uint32_t kMostBytes = 1048576;
    constexpr int kAac = 10;
    constexpr int kOwnRate = 15;
    SerialStream in(content.data, content.size);
    if (in.ReadByte() != 0)
        return;
    in.ReadBytes(3);
    if (in.ReadByte() == kStream) {
        ReadDescriptorLength(in);
        in.ReadBytes(3);
    } else {
        in.ReadBytes(2);
    }
    if (in.ReadByte() != kDecoder)
        return;
    ReadDescriptorLength(in);
    in.ReadBytes(13);
    if (in.ReadByte() != kSpecific)
        return;
    const uint32_t length = ReadDescriptorLength(in);
    const size_t at = size_t(in.Position());
    if (in.Failed() || length < 2 || length >= kMostBytes || length > content.size - at)
        return;
    const uint8_t* const config = content.data + at;
    const int type = config[0] >> 3;
    if (type != 1 && type != 2 && type != 5)
        return;
    entry.configPosition = content.position + int64_t(at);
    entry.configSize = length;
    m_movie.aacObjectType = type;
    const size_t rateIndex = size_t((config[0] & 7) << 1 | config[1] >> 7);
    if (rateIndex == kOwnRate && length >= 5) {
        entry.sampleRate = (config[1] & 0x7f) << 17 | config[2] << 9 | config[3] << 1 | config[4] >> 7;
        entry.channels = config[4] >> 3 & 15;
    } else {
        entry.sampleRate = rateIndex < std::size(kRates) ? kRates[rateIndex] : 0;
        entry.channels = config[1] >> 3 & 15;
    }
    m_track->isPlayable |= !m_movie.audioKind;
    if (!m_movie.audioKind)
        m_movie.audioKind = kAac;
}

void MovieParser::ReadTextEntry(Mp4SampleEntry& entry, const Span& content)
{
    constexpr uint64_t kBoxHeader = 8;
    SerialStream in(content.data, content.size);
    Mp4TextStyle& style = entry.text;
    style.displayFlags = in.ReadU32();
    style.horizontalJustification = in.ReadByte();
    style.verticalJustification = in.ReadByte();
    style.backgroundColor = in.ReadU32();
    for (uint16_t& side : style.box)
        side = in.ReadU16();
    style.startChar = in.ReadU16();
    style.endChar = in.ReadU16();
    style.fontId = in.ReadU16();
    style.faceFlags = in.ReadByte();
    style.fontSize = in.ReadByte();
    style.textColor = in.ReadU32();
    in.ReadBytes(kBoxHeader);
    for (int left = in.ReadU16(); left > 0 && !in.Failed(); left--) {
        const uint16_t id = in.ReadU16();
        const uint8_t length = in.ReadByte();
        if (const uint8_t* const name = in.ReadBytes(length))
            style.fonts.emplace_back(id, std::string(reinterpret_cast<const char*>(name), length));
    }
}

// --- Tables

bool MovieParser::ReadTable(uint32_t type, const Span& content)
{
    SerialStream in(content.data, content.size);
    if (in.ReadByte() != 0)
        return true;
    in.ReadBytes(3);
    const uint32_t count = in.ReadU32();
    const uint64_t entryBytes = type == FourCC("stsc") ? 12 : type == FourCC("stco") || type == FourCC("stss") ? 4 : 8;
    if (in.Failed() || count > kMostEntries || count * entryBytes > in.Remaining())
        return Fail();
    Mp4Track& track = *m_track;
    const auto readSteps = [&](std::vector<Mp4Track::Step>& steps, bool isTime) {
        if (!steps.empty())
            return Fail();
        steps.resize(count);
        for (Mp4Track::Step& step : steps) {
            step.count = in.ReadU32();
            step.value = int32_t(in.ReadU32());
            if (isTime)
                step.value = std::max(step.value, 0);
        }
        return true;
    };
    switch (type) {
    case FourCC("stts"):
        track.tablesSeen++;
        return readSteps(track.times, true);
    case FourCC("ctts"):
        return readSteps(track.compositions, false);
    case FourCC("stss"):
        if (!track.syncSamples.empty())
            return Fail();
        track.syncSamples.resize(count);
        for (uint32_t& sample : track.syncSamples)
            sample = in.ReadU32();
        return true;
    case FourCC("stsc"):
        if (!track.runs.empty())
            return Fail();
        track.runs.resize(count);
        for (Mp4Track::Run& run : track.runs) {
            run.firstChunk = in.ReadU32() - 1;
            run.samples = in.ReadU32();
            run.entry = in.ReadU32();
        }
        track.tablesSeen++;
        return true;
    default:
        if (!track.chunks.empty())
            return Fail();
        track.chunks.resize(count);
        for (int64_t& chunk : track.chunks) {
            const int64_t high = type == FourCC("co64") ? in.ReadU32() : 0;
            if (high >> 31)
                return Fail();
            chunk = high << 32 | in.ReadU32();
        }
        track.tablesSeen++;
        return true;
    }
}

bool MovieParser::ReadSizes(const Span& content)
{
    SerialStream in(content.data, content.size);
    if (in.ReadByte() != 0)
        return true;
    in.ReadBytes(3);
    const uint32_t size = in.ReadU32();
    uint32_t count = in.ReadU32();
    Mp4Track& track = *m_track;
    if (in.Failed() || track.sampleCount || size > kMostSampleSize)
        return Fail();
    if (size == 0)
        count = uint32_t(std::min<uint64_t>(count, in.Remaining() / 4));
    if (count > kMostSizes)
        return Fail();
    track.sampleSize = size;
    track.sampleCount = count;
    if (size == 0) {
        track.sizes.resize(count);
        for (uint32_t& each : track.sizes)
            each = in.ReadU32();
    }
    track.tablesSeen++;
    return true;
}

// --- What people want to know

void MovieParser::ReadItems(const Span& content)
{
    ForEachBox(content, [&](uint32_t name, const Span& item) {
        ReadItem(name, item);
        return m_movie.tags.size() < kMostTags;
    });
}

void MovieParser::ReadItem(uint32_t name, const Span& content)
{
    enum : uint32_t { kImplicit = 0, kText = 1, kJpeg = 13, kPng = 14, kInteger = 21 };
    constexpr size_t kMostText = 65535;
    constexpr size_t kMostPicture = 4194304;
    constexpr size_t kMostNumbers = 64;
    ForEachBox(content, [&](uint32_t type, const Span& atom) {
        SerialStream in(atom.data, atom.size);
        Mp4Tag tag;
        tag.name = name;
        tag.type = in.ReadU32();
        in.ReadU32();
        if (type != FourCC("data") || in.Failed() || m_movie.tags.size() == kMostTags)
            return true;
        if (name == FourCC("purl") || name == FourCC("egid"))
            tag.type = kText;
        const size_t left = size_t(in.Remaining());
        const bool isPair = name == FourCC("trkn") || name == FourCC("disk");
        switch (tag.type) {
        case kImplicit:
            if (isPair && left > 5) {
                in.ReadU16();
                tag.numbers = { in.ReadU16(), in.ReadU16() };
                break;
            }
            [[fallthrough]];
        case kInteger:
            while (in.Remaining() && tag.numbers.size() < kMostNumbers) {
                uint32_t number = 0;
                for (int i = 0; i < 4 && in.Remaining(); i++)
                    number = number << 8 | in.ReadByte();
                tag.numbers.push_back(number);
            }
            break;
        case kText:
        case kJpeg:
        case kPng: {
            const size_t size = std::min(left, tag.type == kText ? kMostText : kMostPicture);
            tag.bytes.assign(reinterpret_cast<const char*>(atom.data + 8), size);
            break;
        }
        default:
            return true;
        }
        m_movie.tags.push_back(std::move(tag));
        return true;
    });
}

void MovieParser::ReadAsset(uint32_t name, const Span& content)
{
    constexpr size_t kHeader = 6;
    constexpr size_t kMostText = 65535;
    if (content.size < kHeader || content.data[0] != 0 || m_movie.tags.size() == kMostTags)
        return;
    Mp4Tag tag;
    tag.name = name;
    tag.type = 1;
    tag.language = SerialStream(content.data + 4, 2).ReadU16();
    tag.bytes.assign(
        reinterpret_cast<const char*>(content.data + kHeader), std::min(content.size - kHeader, kMostText));
    m_movie.tags.push_back(std::move(tag));
}

void MovieParser::ReadChapters(const Span& content)
{
    SerialStream in(content.data, content.size);
    if (in.ReadByte() != 0 || !m_movie.chapters.empty())
        return;
    in.ReadBytes(3);
    for (int left = in.ReadByte(); left > 0; left--) {
        const uint64_t high = in.ReadU32();
        const uint64_t start = high << 32 | in.ReadU32();
        const uint8_t length = in.ReadByte();
        const uint8_t* const title = in.ReadBytes(length);
        if (in.Failed())
            return;
        m_movie.chapters.push_back({ start, std::string(reinterpret_cast<const char*>(title), length) });
    }
}

bool MovieParser::ReadProgressiveInfo(const Span& content)
{
    SerialStream in(content.data, content.size);
    if (!m_movie.progressiveInfo.empty())
        return Fail();
    if (in.ReadByte() != 0)
        return true;
    in.ReadBytes(3);
    if (in.Remaining() % 8)
        return true;
    while (in.Remaining()) {
        const uint32_t rate = in.ReadU32();
        m_movie.progressiveInfo.emplace_back(rate, in.ReadU32());
    }
    return true;
}

// --- The file

namespace {

struct FileBox {
    uint32_t type;
    int64_t begin; // of the content
    int64_t end;
};

bool ReadFileBox(SourceStore& store, int64_t position, FileBox& out)
{
    uint8_t header[16] = {};
    if (!store.Read(position, header, 8))
        return false;
    SerialStream in(header, sizeof header);
    int64_t size = in.ReadU32();
    out.type = in.ReadU32();
    out.begin = position + 8;
    if (size == 1) {
        if (!store.Read(position, header, sizeof header))
            return false;
        const uint64_t high = in.ReadU32();
        size = int64_t(high << 32 | in.ReadU32());
        out.begin = position + 16;
    } else if (size == 0) {
        size = std::max(store.expectedLength.load(), store.Available()) - position;
    }
    out.end = size > INT64_MAX - position ? INT64_MAX : position + size;
    return true;
}

} // namespace

Mp4Movie::Result Mp4Movie::Parse(SourceStore& store)
{
    constexpr int64_t kMostBytes = 256 << 20;
    *this = Mp4Movie();
    int64_t at = 0;
    FileBox box;
    for (;;) {
        if (!ReadFileBox(store, at, box))
            return store.IsComplete() ? Result::invalid : Result::needsBytes;
        if (box.end < box.begin)
            return Result::invalid;
        if (box.type == FourCC("moov"))
            break;
        at = box.end;
    }
    if (box.end > store.Available()) {
        const bool mayCome = !store.IsComplete() && (store.expectedLength < 0 || box.end <= store.expectedLength);
        return mayCome ? Result::needsBytes : Result::invalid;
    }
    if (box.end - box.begin > kMostBytes)
        return Result::invalid;
    std::vector<uint8_t> bytes(size_t(box.end - box.begin));
    if (!store.Read(box.begin, bytes.data(), uint32_t(bytes.size())))
        return Result::invalid;
    position = box.begin;
    end = box.end;
    return MovieParser(*this).Read({ bytes.data(), bytes.size(), box.begin }) ? Result::done : Result::invalid;
}

std::string FindXmpPacket(SourceStore& store, int64_t movieEnd)
{
    static constexpr uint8_t kId[]
        = { 0xBE, 0x7A, 0xCF, 0xCB, 0x97, 0xA9, 0x42, 0xE8, 0x9C, 0x71, 0x99, 0x94, 0x91, 0xE3, 0xAF, 0xAC };
    constexpr int64_t kMostBytes = 64 << 20;
    FileBox box;
    for (int64_t at = 0; ReadFileBox(store, at, box) && box.end > at; at = box.end) {
        if (at >= movieEnd && box.type != FourCC("uuid"))
            break;
        uint8_t id[sizeof kId];
        const int64_t size = box.end - box.begin - int64_t(sizeof kId);
        if (box.type != FourCC("uuid") || size < 0 || size > kMostBytes || !store.Read(box.begin, id, sizeof id)
            || memcmp(id, kId, sizeof id) != 0)
            continue;
        if (box.end > store.Available())
            break; // it is still coming
        std::string packet(size_t(size), '\0');
        if (store.Read(box.begin + int64_t(sizeof kId), packet.data(), uint32_t(size)))
            return packet;
    }
    return {};
}

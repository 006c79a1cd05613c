// What the samples of a track are, and what their decoders must know first.

#include "media/file/Mp4Boxes.h"
#include "media/file/Mp4Samples.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {

class SampleEntryReader {
public:
    SampleEntryReader(Mp4Track& track, Mp4Movie& movie)
        : m_track(track)
        , m_movie(movie)
    {
    }

    bool Read(const BoxSpan& content);

private:
    bool Fail()
    {
        m_failed = true;
        return false;
    }

    void ReadPictureEntry(Mp4SampleEntry& entry, const BoxSpan& content);
    void ReadSoundEntry(Mp4SampleEntry& entry, const BoxSpan& content);
    void ReadTextEntry(Mp4SampleEntry& entry, const BoxSpan& content);
    void ReadAvcConfig(Mp4SampleEntry& entry, const BoxSpan& content);
    void ReadAacConfig(Mp4SampleEntry& entry, const BoxSpan& content);

    Mp4Track& m_track;
    Mp4Movie& m_movie;
    bool m_failed = false;
};

// Finds a box somewhere in the rest of a sample entry, whose form differs between writers.
bool FindBox(const BoxSpan& content, uint32_t type, BoxSpan& out)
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

bool ReadSampleEntries(const BoxSpan& content, Mp4Track& track, Mp4Movie& movie)
{
    return SampleEntryReader(track, movie).Read(content);
}

bool SampleEntryReader::Read(const BoxSpan& content)
{
    constexpr uint32_t kMostDescriptions = 149796;
    constexpr size_t kEntryHeader = 16;
    if (!m_track.entries.empty())
        return Fail();
    SerialStream in(content.data, content.size);
    if (in.ReadByte() != 0)
        return true;
    in.ReadBytes(3);
    const uint32_t count = in.ReadU32();
    if (count > kMostDescriptions || in.Failed())
        return Fail();
    BoxSpan left = content.From(8);
    for (uint32_t i = 0; i < count && left.size >= kEntryHeader; i++) {
        SerialStream header(left.data, left.size);
        const uint32_t size = header.ReadU32();
        if (size < kEntryHeader || size > left.size)
            return Fail();
        Mp4SampleEntry& entry = m_track.entries.emplace_back();
        entry.format = header.ReadU32();
        BoxSpan body = left.From(kEntryHeader);
        body.size = size - kEntryHeader;
        switch (Mp4KindOf(entry.format)) {
        case Mp4Kind::avc:
        case Mp4Kind::vp6:
        case Mp4Kind::vp6Alpha:
            ReadPictureEntry(entry, body);
            break;
        case Mp4Kind::aac:
        case Mp4Kind::mp3:
            ReadSoundEntry(entry, body);
            break;
        case Mp4Kind::amf0:
        case Mp4Kind::amf3:
            m_track.isPlayable |= !m_movie.hasData;
            m_movie.hasData = true;
            break;
        case Mp4Kind::text:
            if (entry.format == FourCC("tx3g"))
                ReadTextEntry(entry, body);
            m_track.isText = m_track.isPlayable = true;
            break;
        case Mp4Kind::image:
            m_track.isPlayable = true;
            break;
        case Mp4Kind::none:
        case Mp4Kind::avcConfig:
        case Mp4Kind::avcEnd:
        case Mp4Kind::aacConfig:
            break;
        }
        left = left.From(size);
    }
    m_track.tablesSeen++;
    return !m_failed;
}

void SampleEntryReader::ReadPictureEntry(Mp4SampleEntry& entry, const BoxSpan& content)
{
    constexpr size_t kFields = 70;
    constexpr int64_t kOne = 0x10000;
    SerialStream in(content.data, content.size);
    in.ReadBytes(16);
    const int64_t width = in.ReadU16();
    const int64_t height = in.ReadU16();
    if (in.Failed())
        return;
    const int32_t* const m = m_track.matrix; // a b u, c d v
    m_track.hasVideo = true;
    const auto round = [](int64_t length) { return int((std::abs(length) + kOne / 2) / kOne); }; // turned or mirrored
    entry.width = m_movie.width = round(width * m[0] + height * m[3]);
    entry.height = m_movie.height = round(height * m[4] + width * m[1]);
    in.ReadBytes(8);
    const bool isPlain = in.ReadU32() == 0 && in.ReadU16() == 1;
    in.ReadBytes(34);
    if (!isPlain || in.ReadU16() != 0xFFFF || in.Failed())
        return;
    if (entry.format != FourCC("avc1")) {
        m_track.isPlayable = true;
        return;
    }
    BoxSpan config;
    if (FindBox(content.From(kFields), FourCC("avcC"), config))
        ReadAvcConfig(entry, config);
}

void SampleEntryReader::ReadAvcConfig(Mp4SampleEntry& entry, const BoxSpan& content)
{
    if (content.size < 4 || content.data[0] != 1) {
        Fail();
        return;
    }
    entry.configPosition = content.position;
    entry.configSize = uint32_t(content.size);
    m_movie.avcProfile = content.data[1];
    m_movie.avcLevel = content.data[3];
    m_track.isPlayable |= !m_movie.hasAvc;
    m_movie.hasAvc = true;
}

void SampleEntryReader::ReadSoundEntry(Mp4SampleEntry& entry, const BoxSpan& content)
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
    m_track.hasAudio = true;
    entry.channels = channels;
    entry.sampleRate = rate;
    if (entry.format == FourCC(".mp3")) {
        m_track.isPlayable |= !m_movie.audioKind;
        if (!m_movie.audioKind)
            m_movie.audioKind = kMp3;
        return;
    }
    BoxSpan config;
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

void SampleEntryReader::ReadAacConfig(Mp4SampleEntry& entry, const BoxSpan& content)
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
    m_track.isPlayable |= !m_movie.audioKind;
    if (!m_movie.audioKind)
        m_movie.audioKind = kAac;
}

void SampleEntryReader::ReadTextEntry(Mp4SampleEntry& entry, const BoxSpan& content)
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

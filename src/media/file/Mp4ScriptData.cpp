#include "media/file/Mp4ScriptData.h"

#include "media/file/Mp4Samples.h"
#include "memory/AmfMarkers.h"
#include "memory/SerialStream.h"
#include "memory/Unicode.h"

#include <algorithm>
#include <string_view>

namespace {

// Writes an event with one object of named values, as AMF0.
class EventWriter {
public:
    EventWriter(const char* name, bool amf3)
        : m_amf3(amf3)
    {
        if (amf3)
            m_out.WriteByte(0);
        PutText(name);
        BeginMap(0);
    }

    void Number(const char* key, double value)
    {
        Key(key);
        PutNumber(value);
    }
    void Text(const char* key, std::string_view text)
    {
        Key(key);
        PutText(text);
    }
    void Key(std::string_view key)
    {
        m_out.WriteU16(uint16_t(std::min<size_t>(key.size(), UINT16_MAX)));
        m_out.WriteBytes(key.data(), std::min<size_t>(key.size(), UINT16_MAX));
    }
    void PutNumber(double value)
    {
        m_out.WriteByte(AmfMarker::kNumber);
        m_out.WriteDouble(value);
    }
    void PutText(std::string_view text);
    void PutBytes(const void* data, uint32_t size);
    void BeginObject() { m_out.WriteByte(AmfMarker::kObject); }
    void BeginMap(size_t count)
    {
        m_out.WriteByte(AmfMarker::kEcmaArray);
        m_out.WriteU32(uint32_t(count));
    }
    void BeginList(size_t count)
    {
        m_out.WriteByte(AmfMarker::kStrictArray);
        m_out.WriteU32(uint32_t(count));
    }
    void End() // of an object or a map
    {
        m_out.WriteU16(0);
        m_out.WriteByte(AmfMarker::kObjectEnd);
    }
    // Nobody will hear of it.
    bool IsTooLong() const { return m_out.Size() > TCMessage::kMaxLength; }
    template <class List, class Function> void Objects(const char* key, const List& list, Function function)
    {
        Key(key);
        BeginList(list.size());
        for (const auto& item : list) {
            if (IsTooLong())
                return;
            BeginObject();
            function(item);
            End();
        }
    }

    std::unique_ptr<TCMessage> Finish()
    {
        End();
        std::unique_ptr<TCMessage> message(
            m_out.Size() <= TCMessage::kMaxLength ? TCMessage::Create(uint32_t(m_out.Size())) : nullptr);
        if (!message || !message->Append(m_out.Data(), uint32_t(m_out.Size())))
            return nullptr;
        message->header.type = m_amf3 ? kData3Message : kDataMessage;
        return message;
    }

private:
    const bool m_amf3;
    SerialStream m_out;
};

// True when the next unit belongs to the same character.
bool AppendUtf8(std::string& out, char16_t unit, char16_t next)
{
    char bytes[4];
    const int length = EncodeUTF8Char(unit, next, bytes);
    out.append(bytes, size_t(length));
    return length == 4;
}

// Some texts of these files are UTF-16 behind a mark; all others end at a zero byte.
std::string ToUtf8(std::string_view text)
{
    if (text.starts_with("\xff\xff"))
        return {};
    if (!text.starts_with("\xfe\xff"))
        return std::string(text.substr(0, text.find('\0')));
    const auto unitAt = [&](size_t i) {
        return i + 1 < text.size() ? char16_t(uint8_t(text[i]) << 8 | uint8_t(text[i + 1])) : u'\0';
    };
    std::string out;
    for (size_t i = 2; unitAt(i); i += 2)
        i += AppendUtf8(out, unitAt(i), unitAt(i + 2)) ? 2 : 0;
    return out;
}

std::string NameOf(uint32_t code)
{
    std::string name;
    for (int shift = 24; shift >= 0; shift -= 8)
        AppendUtf8(name, char16_t(code >> shift & 0xff), 0);
    return name;
}

std::string LanguageOf(uint16_t packed)
{
    std::string name;
    for (int shift = 10; shift >= 0; shift -= 5) {
        const char letter = char((packed >> shift & 31) + 0x60);
        name += letter == 0x60 ? ' ' : letter;
    }
    return name;
}

} // namespace

void EventWriter::PutText(std::string_view given)
{
    const std::string text = ToUtf8(given);
    const bool isLong = text.size() > UINT16_MAX;
    m_out.WriteByte(isLong ? AmfMarker::kLongString : AmfMarker::kString);
    if (isLong)
        m_out.WriteU32(uint32_t(text.size()));
    else
        m_out.WriteU16(uint16_t(text.size()));
    m_out.WriteBytes(text.data(), text.size());
}

// An AMF3 value within AMF0, whose length is a number of 7 bits a byte.
void EventWriter::PutBytes(const void* data, uint32_t size)
{
    m_out.WriteByte(AmfMarker::kAmf3);
    m_out.WriteByte(uint8_t(Amf3Marker::ByteArray));
    const uint32_t length = size << 1 | 1;
    if (length >= 1u << 21) {
        m_out.WriteByte(uint8_t(0x80 | length >> 22));
        m_out.WriteByte(uint8_t(0x80 | length >> 15));
        m_out.WriteByte(uint8_t(0x80 | length >> 8));
        m_out.WriteByte(uint8_t(length));
    } else {
        if (length >= 1u << 14)
            m_out.WriteByte(uint8_t(0x80 | length >> 14));
        if (length >= 1u << 7)
            m_out.WriteByte(uint8_t(0x80 | length >> 7));
        m_out.WriteByte(length & 0x7f);
    }
    m_out.WriteBytes(data, size);
}

// --- The file

static void WriteTag(EventWriter& out, const std::vector<Mp4Tag>& tags, size_t index, bool amf3)
{
    enum : uint32_t { kText = 1, kJpeg = 13, kPng = 14 };
    const Mp4Tag& tag = tags[index];
    out.Key(tag.language ? NameOf(tag.name) + "-" + LanguageOf(tag.language) : NameOf(tag.name));
    if (tag.type == kText) {
        out.PutText(tag.bytes);
    } else if ((tag.type == kJpeg || tag.type == kPng) && amf3) {
        // All pictures of one name in a row belong together.
        size_t end = index + 1;
        while (end < tags.size() && tags[end].name == tag.name && tags[end].type == tag.type)
            end++;
        out.BeginList(end - index);
        for (size_t i = index; i < end; i++)
            out.PutBytes(tags[i].bytes.data(), uint32_t(tags[i].bytes.size()));
    } else if (tag.numbers.size() > 1) {
        out.BeginList(tag.numbers.size());
        for (const uint32_t number : tag.numbers)
            out.PutNumber(number);
    } else {
        out.PutNumber(tag.numbers.empty() ? 0 : tag.numbers[0]);
    }
}

static void WriteTextStyle(EventWriter& out, const Mp4TextStyle& style)
{
    out.Number("displayflags", style.displayFlags);
    out.Number("horizontaljustification", style.horizontalJustification);
    out.Number("verticaljustification", style.verticalJustification);
    out.Number("backgroundcolor", style.backgroundColor);
    out.Key("defaulttextbox");
    out.BeginObject();
    static constexpr const char* kSides[] = { "top", "left", "bottom", "right" };
    for (int i = 0; i < 4; i++)
        out.Number(kSides[i], style.box[i]);
    out.End();
    out.Key("defaultstyle");
    out.BeginObject();
    out.Number("startchar", style.startChar);
    out.Number("endchar", style.endChar);
    out.Number("fontid", style.fontId);
    out.Number("facestyleflags", style.faceFlags);
    out.Number("fontsize", style.fontSize);
    out.Number("textcolor", style.textColor);
    out.End();
    if (style.fonts.empty())
        return;
    out.Objects("fonttable", style.fonts, [&](const auto& font) {
        out.Number("fontid", font.first);
        out.Text("fontname", font.second);
    });
}

// Where one can begin in each track that says so.
static std::vector<std::vector<const Mp4SampleRecord*>> ListSeekPoints(
    const Mp4Movie& movie, const std::vector<Mp4SampleRecord>& samples)
{
    constexpr size_t kMost = 1 << 17; // more than an hour of nothing but key frames has
    std::vector<std::vector<const Mp4SampleRecord*>> points(movie.tracks.size());
    size_t count = 0;
    for (size_t i = 0; i < samples.size() && count < kMost; i++) {
        const Mp4SampleRecord& sample = samples[i];
        const bool isConfig = sample.kind == Mp4Kind::avcConfig || sample.kind == Mp4Kind::aacConfig;
        if (sample.sync == Mp4SampleRecord::kNone || isConfig || movie.tracks[sample.track].syncSamples.empty())
            continue;
        points[sample.track].push_back(&sample);
        count++;
    }
    return points;
}

std::unique_ptr<TCMessage> Mp4ScriptData::MetaData() const
{
    constexpr int kAac = 10;
    const auto seekPoints = ListSeekPoints(movie, samples);
    EventWriter out("onMetaData", amf3);
    std::vector<const Mp4Track*> playing;
    double duration = 0;
    for (const Mp4Track& track : movie.tracks) {
        if (!track.IsEligible())
            continue;
        playing.push_back(&track);
        duration = std::max(duration, double(track.duration) / std::max(track.timescale, 1u));
    }
    out.Number("duration", duration);
    out.Number("moovposition", double(movie.position));
    for (const Mp4Track* const track : playing) {
        const Mp4SampleEntry& entry = track->entries.front();
        if (!entry.width || !entry.height)
            continue;
        out.Number("width", entry.width);
        out.Number("height", entry.height);
        out.Text("videocodecid", NameOf(entry.format));
    }
    for (const Mp4Track* const track : playing) {
        const Mp4SampleEntry& entry = track->entries.front();
        if (!entry.width && entry.sampleRate > 0)
            out.Text("audiocodecid", NameOf(entry.format));
    }
    if (movie.hasAvc) {
        out.Number("avcprofile", movie.avcProfile);
        out.Number("avclevel", movie.avcLevel);
    }
    if (movie.audioKind == kAac)
        out.Number("aacaot", movie.aacObjectType);
    for (const Mp4Track* const track : playing) {
        if (!track->hasVideo)
            continue;
        out.Number("videoframerate", double(track->timescale) / std::max(track->times.front().value, 1));
        const auto& points = seekPoints[size_t(track - movie.tracks.data())];
        if (points.empty())
            continue;
        out.Objects("seekpoints", points, [&](const Mp4SampleRecord* point) {
            out.Number("time", point->time / 1000.0);
            out.Number("offset", double(point->position));
        });
    }
    for (const Mp4Track* const track : playing) {
        if (track->hasVideo || !track->hasAudio)
            continue;
        out.Number("audiosamplerate", track->entries.front().sampleRate);
        out.Number("audiochannels", track->entries.front().channels);
    }
    if (!movie.tags.empty()) {
        out.Key("tags");
        out.BeginMap(movie.tags.size());
        for (size_t i = 0; i < movie.tags.size() && !out.IsTooLong(); i++)
            WriteTag(out, movie.tags, i, amf3);
        out.End();
    }
    if (!movie.chapters.empty()) {
        out.Objects("chapters", movie.chapters, [&](const Mp4Chapter& chapter) {
            out.Number("time", movie.timescale ? double(chapter.start) / movie.timescale : 0);
            out.Text("title", chapter.title);
        });
    }
    if (!movie.progressiveInfo.empty()) {
        out.Objects("progressivedownloadinfo", movie.progressiveInfo, [&](const auto& info) {
            out.Number("rate", info.first);
            out.Number("initialdelay", info.second);
        });
    }
    out.Objects("trackinfo", movie.tracks, [&](const Mp4Track& track) {
        out.Number("length", double(track.duration));
        out.Number("timescale", track.timescale);
        if (track.language)
            out.Text("language", LanguageOf(track.language));
        out.Objects("sampledescription", track.entries, [&](const Mp4SampleEntry& entry) {
            out.Text("sampletype", NameOf(entry.format));
            if (track.isText && track.IsEligible())
                WriteTextStyle(out, entry.text);
        });
    });
    return out.Finish();
}

std::unique_ptr<TCMessage> Mp4ScriptData::XmpData(const std::string& packet) const
{
    EventWriter out("onXMPData", amf3);
    out.Text("data", packet);
    return out.Finish();
}

std::unique_ptr<TCMessage> Mp4ScriptData::Image(int track, const uint8_t* sample, uint32_t size) const
{
    EventWriter out("onImageData", amf3);
    out.Number("trackid", track);
    if (amf3) {
        out.Key("data");
        out.PutBytes(sample, size);
    }
    return out.Finish();
}

// --- Subtitles (3GPP TS 26.245)

namespace {

// Writes what one modifier box says.
void WriteModifier(EventWriter& out, uint32_t type, SerialStream& in, double timescale)
{
    const auto range = [&] {
        out.Number("startchar", in.ReadU16());
        out.Number("endchar", in.ReadU16());
    };
    // Never more than there are.
    const auto countOf
        = [&](uint64_t bytesEach) { return size_t(std::min<uint64_t>(in.ReadU16(), in.Remaining() / bytesEach)); };
    switch (type) {
    case FourCC("styl"): {
        const size_t count = countOf(12);
        out.Key("style");
        out.BeginList(count);
        for (size_t i = 0; i < count; i++) {
            out.BeginObject();
            range();
            out.Number("fontid", in.ReadU16());
            out.Number("facestyleflags", in.ReadByte());
            out.Number("fontsize", in.ReadByte());
            out.Number("textcolor", in.ReadU32());
            out.End();
        }
        break;
    }
    case FourCC("hlit"):
    case FourCC("blnk"):
        out.Key(type == FourCC("hlit") ? "highlight" : "blink");
        out.BeginObject();
        range();
        out.End();
        break;
    case FourCC("hclr"):
        out.Number("highlightcolor", in.ReadU32());
        break;
    case FourCC("krok"): {
        out.Key("karaoke");
        out.BeginObject();
        out.Number("starttime", in.ReadU32() / timescale);
        const size_t count = countOf(8);
        out.Key("highlight");
        out.BeginList(count);
        for (size_t i = 0; i < count; i++) {
            out.BeginObject();
            out.Number("endtime", in.ReadU32() / timescale);
            range();
            out.End();
        }
        out.End();
        break;
    }
    case FourCC("dlay"):
        out.Number("scrolldelay", in.ReadU32() / timescale);
        break;
    case FourCC("href"):
        out.Key("hypertext");
        out.BeginObject();
        range();
        for (const char* const key : { "url", "alt" }) {
            const uint64_t length = std::min<uint64_t>(in.ReadByte(), in.Remaining());
            const uint8_t* const text = in.ReadBytes(length);
            out.Text(key, { reinterpret_cast<const char*>(text), text ? size_t(length) : 0 });
        }
        out.End();
        break;
    case FourCC("tbox"):
        out.Key("textbox");
        out.BeginObject();
        for (const char* const key : { "top", "left", "bottom", "right" })
            out.Number(key, in.ReadU16());
        out.End();
        break;
    case FourCC("twrp"):
        out.Number("wrapflag", in.ReadByte());
        break;
    case FourCC("drpo"):
        out.Number("dropshadowoffsetx", int16_t(in.ReadU16()));
        out.Number("dropshadowoffsety", int16_t(in.ReadU16()));
        break;
    case FourCC("drpt"):
        out.Number("dropshadowalpha", in.ReadU16());
        break;
    default:
        break;
    }
}

} // namespace

std::unique_ptr<TCMessage> Mp4ScriptData::Text(int track, const uint8_t* sample, uint32_t size) const
{
    constexpr uint64_t kBoxHeader = 8;
    EventWriter out("onTextData", amf3);
    out.Number("trackid", track);
    SerialStream in(sample, size);
    const uint64_t length = std::min<uint64_t>(in.ReadU16(), in.Remaining());
    const uint8_t* const text = in.ReadBytes(length);
    out.Text("text", { reinterpret_cast<const char*>(text), text ? size_t(length) : 0 });
    while (in.Remaining() >= kBoxHeader) {
        const uint64_t begin = in.Position();
        const uint32_t boxSize = in.ReadU32();
        const uint32_t type = in.ReadU32();
        if (boxSize < kBoxHeader)
            break;
        const uint64_t left = std::min<uint64_t>(boxSize - kBoxHeader, in.Remaining());
        SerialStream box(sample + in.Position(), size_t(left));
        WriteModifier(out, type, box, std::max(movie.tracks[size_t(track)].timescale, 1u));
        in.SetPosition(begin + kBoxHeader + left);
    }
    return out.Finish();
}

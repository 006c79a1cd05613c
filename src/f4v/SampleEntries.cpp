/*
 * Turns the descriptions of how samples are coded into entries of 'stsd', and back. For writing,
 * StsdBox reserves room with a placeholder, and AddSampleDescription cuts an entry off its
 * beginning for each description. For reading, ReadEntries makes entries with bare descriptions,
 * which their ReadFields replaces by ones of the track's kind; the handler type must be set before
 * that. The Put and Get functions of a kind must keep to the same layout, and FixedEntrySize to
 * its length.
 */
#include "f4v/SampleEntries.h"

namespace orvx::f4v::impl {

// ---- The fields of each kind, between the common ones and the codec's data

static uint32_t EntryType(const SampleDescriptor& description)
{
    // AVC video has one type in the file, whatever code the description uses: 'H264' becomes
    // 'avc1'. Other formats and handler types stay as they are.
    const uint32_t format = description.format;
    const bool isAvc = format == FourCC("H264") || format == FourCC("h264") || format == FourCC("avc1");
    return description.handlerType == FourCC("vide") && isAvc ? FourCC("avc1") : format;
}

static const char* CompressorName(const SampleDescriptor& description)
{
    if (EntryType(description) == FourCC("avc1"))
        return "AVC Coding";
    if (description.format == FourCC("VP6F") || description.format == FourCC("VP6A"))
        return "VP6 Coding";
    return "";
}

static void PutVideoFields(FieldBytes& fields, const VideoSampleDescriptor& video)
{
    // The name fills 32 bytes, its length first: 10 for "AVC Coding", then the text and 21 zeros.
    // More than 31 characters don't fit.
    uint8_t name[32] = {};
    const std::string_view text = CompressorName(video);
    name[0] = uint8_t(text.size());
    std::copy(text.begin(), text.end(), name + 1);

    // These fields take 70 bytes, which with 8 of box header and 8 common ones make the 86 of
    // FixedEntrySize. A change here must be made there and in GetVideoFields, too.
    fields.PutZeros(16).Put16(video.width).Put16(video.height);
    fields.PutFixed(video.horizontalDpi).PutFixed(video.verticalDpi).PutZeros(4);
    fields.Put16(video.frameCount).PutBytes(name).Put16(video.depth).Put16(0xFFFF);
}

static void GetVideoFields(FieldReader& fields, VideoSampleDescriptor& video)
{
    fields.Skip(16);
    video.width = fields.Get16();
    video.height = fields.Get16();
    video.horizontalDpi = fields.GetFixed();
    video.verticalDpi = fields.GetFixed();
    fields.Skip(4);
    video.frameCount = fields.Get16();
    fields.Skip(32);
    video.depth = fields.Get16();
    fields.Skip(2);
}

static void PutAudioFields(FieldBytes& fields, const AudioSampleDescriptor& audio)
{
    fields.PutZeros(8).Put16(audio.channels).Put16(audio.sampleBits).PutZeros(4);
    // Rates above 65535 Hz don't fit; players take them from the codec's data.
    fields.PutFixed(audio.sampleRate < 65536 ? audio.sampleRate : 0);
}

static void GetAudioFields(FieldReader& fields, AudioSampleDescriptor& audio)
{
    fields.Skip(8);
    audio.channels = fields.Get16();
    audio.sampleBits = fields.Get16();
    fields.Skip(4);
    audio.sampleRate = fields.GetFixed();
}

static void PutRtmpFields(FieldBytes& fields, const RtmpSampleDescriptor& rtmp)
{
    fields.Put16(rtmp.version).Put16(rtmp.compatibleVersion).Put16(rtmp.maxPacketSize);
}

static void GetRtmpFields(FieldReader& fields, RtmpSampleDescriptor& rtmp)
{
    rtmp.version = fields.Get16();
    rtmp.compatibleVersion = fields.Get16();
    rtmp.maxPacketSize = fields.Get16();
}

static void PutKindFields(FieldBytes& fields, const SampleDescriptor& description)
{
    // The class decides, as in FixedEntrySize, so that the size of the box and the bytes written
    // agree. A plain SampleDescriptor adds nothing here.
    if (const auto* video = dynamic_cast<const VideoSampleDescriptor*>(&description))
        PutVideoFields(fields, *video);
    else if (const auto* audio = dynamic_cast<const AudioSampleDescriptor*>(&description))
        PutAudioFields(fields, *audio);
    else if (const auto* rtmp = dynamic_cast<const RtmpSampleDescriptor*>(&description))
        PutRtmpFields(fields, *rtmp);
}

template <class Descriptor>
static std::shared_ptr<SampleDescriptor> Describe(
    uint32_t type, uint32_t handlerType, FieldReader& fields, void (*get)(FieldReader&, Descriptor&))
{
    auto description = std::make_shared<Descriptor>(type, handlerType);
    get(fields, *description);
    return description;
}

static std::shared_ptr<SampleDescriptor> GetDescription(uint32_t type, uint32_t handlerType, FieldReader& fields)
{
    switch (handlerType) {
    case FourCC("vide"):
        return Describe(type, handlerType, fields, GetVideoFields);
    case FourCC("soun"):
        return Describe(type, handlerType, fields, GetAudioFields);
    case FourCC("hint"):
        return Describe(type, handlerType, fields, GetRtmpFields);
    default:
        return std::make_shared<SampleDescriptor>(type, handlerType);
    }
}

// ---- F4VSampleEntry

static uint32_t FixedEntrySize(const SampleDescriptor& description)
{
    if (dynamic_cast<const VideoSampleDescriptor*>(&description))
        return 86;
    if (dynamic_cast<const AudioSampleDescriptor*>(&description))
        return 36;
    return dynamic_cast<const RtmpSampleDescriptor*>(&description) ? 22 : 16;
}

F4VSampleEntry::F4VSampleEntry(
    OrvxF4VStream& stream, std::shared_ptr<SampleDescriptor> description, OrvxF4VAllocator* allocator)
    : Box(stream, description ? EntryType(*description) : 0, allocator)
    , m_description(std::move(description))
{
    // The base class is built before this check, so the initializer has to test for null itself.
    // It also reads the type before the pointer is moved away.
    if (!m_description)
        throw Exception(kInvalidArgument);
    m_ownSize = m_totalSize = FixedEntrySize(*m_description) + m_description->data.size();
}

F4VSampleEntry::F4VSampleEntry(
    OrvxF4VStream& stream, const BoxHeader& header, uint32_t handlerType, OrvxF4VAllocator* allocator)
    : Box(stream, header, allocator)
    , m_description(std::make_shared<SampleDescriptor>(header.type, handlerType))
{
}

void F4VSampleEntry::WriteFields()
{
    FieldBytes fields;
    fields.PutZeros(6).Put16(1); // the first data reference: this file
    PutKindFields(fields, *m_description);
    fields.PutBytes(m_description->data);
    fields.WriteTo(m_stream, m_header.start + 8);
}

void F4VSampleEntry::ReadFields()
{
    CheckRemaining(8);
    FieldReader fields = ReadBytes(Remaining());
    fields.Skip(8);
    // The index comes from StsdBox::ReadEntries and doesn't stand in the file, so it has to be
    // carried over to the new description.
    const uint32_t index = m_description->index;
    m_description = GetDescription(Type(), m_description->handlerType, fields);
    m_description->index = index;
    m_description->data = fields.Rest();
}

// ---- StsdBox

static uint32_t ReservedEntrySize(uint32_t handlerType)
{
    return handlerType == FourCC("vide") ? 86 : handlerType == FourCC("soun") ? 36 : 16;
}

StsdBox::StsdBox(
    OrvxF4VStream& stream, const OrvxF4VTrackParams& params, uint32_t handlerType, OrvxF4VAllocator* allocator)
    : FullBox(stream, FourCC("stsd"), allocator)
    , m_handlerType(handlerType)
{
    m_ownSize = m_totalSize = 16;
    // Room for descriptions of the largest size: 2 in a video track with up to 100 bytes of data
    // take 2 * (100 + 86) = 372 bytes. The factors are widened first, so the product isn't cut to
    // 32 bits.
    m_reserved = uint64_t(params.maxSampleDescriptions)
        * (uint64_t(params.maxDescriptionDataSize) + ReservedEntrySize(handlerType));
    // Without a placeholder, AddSampleDescription has no room and throws.
    if (m_reserved == 0)
        return;
    auto placeholder = MakeBox<SkipBox>(allocator, stream, m_reserved);
    m_placeholder = placeholder.get();
    AddChild(std::move(placeholder));
}

const SampleDescriptor* StsdBox::Description(uint32_t index) const
{
    for (const auto& child : m_children) {
        const auto* entry = dynamic_cast<const F4VSampleEntry*>(child.get());
        if (entry && entry->Description()->index == index)
            return entry->Description().get();
    }
    return nullptr;
}

void StsdBox::AddSampleDescription(const std::shared_ptr<SampleDescriptor>& description)
{
    if (description->format == FourCC("rtmp") && m_entryCount > 0)
        throw Exception(kSecondRtmpDescription);
    auto entry = MakeBox<F4VSampleEntry>(Allocator(), m_stream, description);
    if (!m_placeholder || m_placeholder->TotalSize() < entry->TotalSize())
        throw Exception(kNoRoomForDescription);
    // AddSampleEntry removes one child and adds up to two, so the list grows before anything
    // changes. The index is given after the checks: a refused description uses up no number.
    m_children.reserve(m_children.size() + 1);
    description->index = ++m_entryCount;
    AddSampleEntry(std::move(entry));
}

// The entry takes the beginning of the placeholder, which shrinks behind it. Too little
// for a box stays as zeros.
void StsdBox::AddSampleEntry(std::unique_ptr<F4VSampleEntry> entry)
{
    std::unique_ptr<Box> placeholder = std::move(m_children.back());
    m_children.pop_back();
    const uint64_t left = placeholder->TotalSize() - entry->TotalSize();
    entry->PlaceAt(placeholder->Header().start);
    const uint64_t end = entry->End();
    m_children.push_back(std::move(entry));
    // A box header takes at least 8 bytes. When two entries of 186 bytes fill a placeholder of
    // 372, nothing is left after the second; the placeholder is destroyed on return, so the
    // pointer must go.
    if (left < 8) {
        m_placeholder = nullptr;
        return;
    }
    m_placeholder->Shrink(left);
    m_placeholder->PlaceAt(end);
    m_children.push_back(std::move(placeholder));
}

void StsdBox::WriteFields()
{
    RewriteFields();
}

void StsdBox::RewriteFields()
{
    PutWords(m_header.start + 12, { m_entryCount });
}

void StsdBox::ReadFields()
{
    m_entryCount = ReadBytes(4).Get32();
    if (m_entryCount > kMaxTableEntries)
        throw Exception(kTooManySamples);
    // While the handler type is 0, the count alone is read, since it isn't known which fields the
    // entries have.
    if (m_handlerType)
        ReadEntries(m_entryCount);
}

void StsdBox::ReadEntries(uint32_t count)
{
    m_children.clear();
    uint32_t found = 0;
    for (uint32_t i = 0; i < count && Remaining() > 0; i++) {
        const std::optional<BoxHeader> header = ReadBoxHeader(m_stream, this);
        if (!header)
            break;
        if (header->type != FourCC("skip") && header->type != FourCC("free")) {
            auto entry = MakeBox<F4VSampleEntry>(Allocator(), m_stream, *header, m_handlerType);
            // Padding gets no index, so indexes run from 1 without gaps over the real entries.
            entry->Description()->index = ++found;
            m_children.push_back(std::move(entry));
        }
        // Just the header has been read here; the entry's fields are left to its own ReadFields.
        m_stream.Seek(header->end);
    }
    // The count is lowered to what was found, so that EntryCount matches the entries in
    // m_children.
    if (found != count) {
        m_stream.Warn(kWrongEntryCount);
        m_entryCount = found;
    }
}

} // namespace orvx::f4v::impl

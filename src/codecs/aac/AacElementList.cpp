/*
 * Walks the elements of one AAC raw data block by their three-bit codes until the end code, and
 * fills a channel item for each audio channel it meets. ParseRawDataBlock resets the counters and
 * loops, ParseElement picks the parser, and TakeChannel hands out items that are kept from frame
 * to frame. m_previousElement and m_count let ParseFillElement attach high-band data to the
 * channels read just before it.
 */
#include "codecs/aac/AacElementList.h"

#include "codecs/aac/AacConfig.h"

enum { kSingle, kPair, kCoupling, kLfe, kDataStream, kProgramConfig, kFill, kEnd };

AacElementList::~AacElementList()
{
    for (AacChannelItem* channel : m_channels)
        delete channel;
}

AacChannelItem* AacElementList::TakeChannel()
{
    if (m_count == kMaxChannels)
        return nullptr;
    AacChannelItem*& channel = m_channels[m_count];
    if (!channel)
        channel = new AacChannelItem;
    m_count++;
    // An item used again still holds the payload of an earlier frame, which must not pass for this
    // one's.
    channel->sbr = {};
    return channel;
}

int AacElementList::ParseRawDataBlock(BitReader& reader, const AacSyntaxContext& context, int32_t& streamCode)
{
    m_count = 0;
    m_hasSbr = false;
    m_previousElement = kEnd;
    for (;;) {
        const int element = int(reader.Read(3));
        int result = kAacOk;
        if (element != kEnd)
            result = ParseElement(reader, context, element);
        else if (m_count == 0)
            result = kAacBadStream;
        // This test comes before the result, since bits read past the end can also look like an
        // error.
        if (reader.Overrun())
            return kAacNeedsData;
        // An open kind of stream is tried as raw first. An error settles it as ADTS, a complete
        // block as raw.
        if (result < 0 && streamCode == kAacRawOrAdts) {
            streamCode = kAacAdts;
            return kAacNeedsData;
        }
        if (result)
            return result;
        if (element == kEnd) {
            if (streamCode == kAacRawOrAdts)
                streamCode = kAacRaw;
            return kAacOk;
        }
        m_previousElement = element;
    }
}

int AacElementList::ParseElement(BitReader& reader, const AacSyntaxContext& context, int element)
{
    switch (element) {
    case kSingle:
    case kLfe: {
        AacChannelItem* const channel = TakeChannel();
        return channel ? ParseSingleChannelElement(reader, context, *channel, element == kLfe) : kAacNeedsData;
    }
    case kPair: {
        AacChannelItem* const first = TakeChannel();
        AacChannelItem* const second = TakeChannel();
        // If the first is null the list was already full, so the second is null too and one test
        // is enough.
        return second ? ParseChannelPairElement(reader, context, *first, *second) : kAacNeedsData;
    }
    case kDataStream: {
        reader.Skip(4);
        const bool isAligned = reader.ReadFlag();
        int count = int(reader.Read(8));
        // 255 announces a second byte: 255 and then 10 make 265 bytes.
        if (count == 255)
            count += int(reader.Read(8));
        if (isAligned)
            reader.AlignToByte();
        reader.Skip(size_t(count) * 8);
        return kAacOk;
    }
    case kProgramConfig:
        ParseProgramConfigElement(reader);
        return kAacOk;
    case kFill:
        return ParseFillElement(reader);
    case kCoupling:
    default:
        return kAacUnsupported;
    }
}

// What fills a frame up may hold the high band of the element before it.
int AacElementList::ParseFillElement(BitReader& reader)
{
    constexpr int kSbrData = 13;
    constexpr int kSbrDataWithChecksum = 14;
    int count = int(reader.Read(4));
    // 15 announces a longer count: 15 and then 10 make 24 bytes.
    if (count == 15)
        count = 14 + int(reader.Read(8));
    if (count == 0)
        return kAacOk;
    const int extension = int(reader.Read(4));
    const bool followsChannels = m_previousElement == kSingle || m_previousElement == kPair;
    AacSbrPayload payload;
    if (!followsChannels || (extension != kSbrData && extension != kSbrDataWithChecksum)
        || count >= int(sizeof(payload.bytes))) {
        // The extension code was the first four bits of the count, so they are taken off.
        reader.Skip(size_t(count) * 8 - 4);
        return kAacOk;
    }
    payload.element = m_previousElement;
    payload.extension = extension;
    payload.count = count;
    payload.bytes[0] = uint8_t(reader.Read(4));
    for (int i = 1; i < count; i++)
        payload.bytes[i] = uint8_t(reader.Read(8));
    // A pair keeps its payload at its first channel, two places back from the count.
    m_channels[m_count - (m_previousElement == kPair ? 2 : 1)]->sbr = payload;
    m_hasSbr = true;
    return kAacOk;
}

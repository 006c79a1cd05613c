/*
 * Turns the configuration bytes of an AAC stream into numbers that a decoder can use, and answers
 * small questions about types and rates. ParseAacDecoderSpecificInfo tells an ADTS header from an
 * AudioSpecificConfig, fills a fresh copy and hands it over only on success. Its helpers read from
 * one shared BitReader strictly in bit order, so a field that is left out or moved shifts those
 * behind it. They don't test for the end at each field; one overrun test after them decides
 * whether the values count.
 */
#include "codecs/aac/AacConfig.h"

#include "codecs/aac/AacTables.h"

const char* AacObjectTypeName(int type)
{
    static constexpr const char* kNames[32] = { "Null", "AAC Main", "AAC LC", "AAC SSR", "AAC LTP", "SBR",
        "AAC Scalable", "TwinVQ", "CELP", "HVXC", "Reserved 10", "Reserved 11", "TTSI", "Main synthetic",
        "Wavetable synthesis", "General MIDI", "Algorithmic synthesis and audio FX", "ER AAC LC", "Reserved 18",
        "ER AAC LTP", "ER AAC scalable", "ER TwinVQ", "ER BSAC", "ER LD", "ER CELP", "ER HVXC", "ER HILN",
        "ER parametric", "SinuSoidal Coding", "Reserved 29", "Reserved 30", "Reserved 31" };
    // The cast turns a negative type into a huge one, so it gets the last name just as 32 and
    // above do.
    return kNames[uint32_t(type) < 32 ? type : 31];
}

// Each entry is the lowest rate that still belongs to its index. 44000 is below 46009 but not
// below 37566, so it gives 4, the index of 44100. Rates under 9391, zero and negative ones
// included, end at 11.
int NearestAacRateIndex(int sampleRate)
{
    static constexpr int kAtLeast[11] = { 92017, 75132, 55426, 46009, 37566, 27713, 23004, 18783, 13856, 11502, 9391 };
    int index = 0;
    while (index < 11 && sampleRate < kAtLeast[index])
        index++;
    return index;
}

// The first bit of the stream is the highest one here. 0xFFF15080 has the 12 sync bits, version 0,
// layer 0, profile 1 and rate index 4, so it passes.
bool IsAdtsHeader(uint32_t bits)
{
    const uint32_t version = bits >> 19 & 1;
    const uint32_t layer = bits >> 17 & 3;
    const uint32_t profile = bits >> 14 & 3;
    const uint32_t rateIndex = bits >> 10 & 15;
    return bits >> 20 == 0xFFF && layer == 0 && !(version == 1 && profile == 3) && rateIndex <= 11;
}

bool IsAacSupported(int objectType, int sampleRate, int channels)
{
    return (objectType == kAacMain || objectType == kAacLowComplexity || objectType == kAacSbr) && sampleRate >= 0
        && channels >= 0 && channels <= 64;
}

int ParseProgramConfigElement(BitReader& reader)
{
    reader.Skip(4 + 2 + 4); // tag, object type, frequency
    int counts[3];          // front, side, back
    for (int& count : counts)
        count = int(reader.Read(4));
    const int lfe = int(reader.Read(2));
    const int data = int(reader.Read(3));
    const int coupling = int(reader.Read(4));
    for (int bits : { 4, 4, 3 }) { // mono, stereo and matrix mixdown
        if (reader.ReadFlag())
            reader.Skip(bits);
    }
    const int channels = counts[0] + counts[1] + counts[2];
    // Front, side, back and coupling entries take 5 bits, a flag and a tag; LFE and data entries
    // are a tag of 4.
    reader.Skip(5 * (channels + coupling) + 4 * (lfe + data));
    reader.AlignToByte();
    reader.Skip(8 * reader.Read(8)); // comment
    return channels + lfe;
}

static int ReadSampleRate(BitReader& reader)
{
    const uint32_t index = reader.Read(4);
    // Index 15 means that the rate itself follows in 24 bits.
    return index == 15 ? int(reader.Read(24)) : kAacSampleRates[index];
}

static bool ParseGASpecificConfig(BitReader& reader, AacDecoderSpecificInfo& info)
{
    const int type = info.objectType;
    info.frameLengthFlag = int(reader.Read(1));
    if (reader.ReadFlag())
        reader.Skip(14); // coreCoderDelay
    const bool isExtended = reader.ReadFlag();
    if (info.channelConfiguration == 0)
        info.channelConfiguration = ParseProgramConfigElement(reader);
    if (type == kAacScalable || type == 20)
        reader.Skip(3);
    if (!isExtended)
        return true;
    if (type == kAacErBsac) {
        info.numOfSubFrame = int(reader.Read(5));
        info.layerLength = int(reader.Read(11));
    }
    if (type == 17 || type == 19 || type == 20 || type == 23)
        reader.Skip(3);
    return reader.BitsLeft() > 0 && !reader.ReadFlag();
}

// A stream may tell of its high band behind the configuration, where old decoders
// don't look.
static void ParseSyncExtension(BitReader& reader, AacDecoderSpecificInfo& info)
{
    // The marker and the type behind it need 11 + 5 bits. A configuration that began with SBR has
    // already told its rate, so it isn't asked again.
    if (info.extensionObjectType == kAacSbr || reader.BitsLeft() < 16 || reader.Read(11) != 0x2B7)
        return;
    info.extensionObjectType = int(reader.Read(5));
    if (info.extensionObjectType != kAacSbr)
        return;
    info.sbrPresent = int(reader.Read(1));
    if (info.sbrPresent)
        info.extensionSampleRate = ReadSampleRate(reader);
}

static bool ParseAudioSpecificConfig(BitReader& reader, AacDecoderSpecificInfo& info)
{
    info.objectType = int(reader.Read(5));
    info.sampleRate = info.extensionSampleRate = ReadSampleRate(reader);
    info.channelConfiguration = int(reader.Read(4));
    // With SBR in front, the first rate is the core's and the second that of the output; the real
    // core type comes last. The types 5 and 2 with the rates 22050 and 44100 end as a core of type
    // 2 at 22050.
    if (info.objectType == kAacSbr) {
        info.extensionObjectType = kAacSbr;
        info.sbrPresent = 1;
        info.extensionSampleRate = ReadSampleRate(reader);
        info.objectType = int(reader.Read(5));
    }

    const int type = info.objectType;
    const bool isGeneral = (type >= 1 && type <= 4) || type == 6 || type == 7;
    const bool isResilient = type == 17 || (type >= 19 && type <= 23);
    if (type == 8 || type == 9 || (type >= 12 && type <= 16) || (type >= 24 && type <= 28))
        return false;
    if ((isGeneral || isResilient) && !ParseGASpecificConfig(reader, info))
        return false;
    if (isResilient && reader.Read(2) >= 2)
        return false; // error protection that changes the syntax
    ParseSyncExtension(reader, info);
    return true;
}

static void ParseAdtsConfig(BitReader& reader, AacDecoderSpecificInfo& info)
{
    reader.Skip(16);
    info.objectType = info.extensionObjectType = int(reader.Read(2)) + 1;
    info.sampleRate = info.extensionSampleRate = kAacSampleRates[reader.Read(4)];
    reader.Skip(1);
    info.channelConfiguration = int(reader.Read(3));
}

int ParseAacDecoderSpecificInfo(AacDecoderSpecificInfo& info)
{
    // Clearing the tag first makes sure that a failure leaves the info marked as not parsed; its
    // other fields stay as they were.
    info.tag = 0;
    if (!info.data || info.length <= 0)
        return kAacNeedsData;
    AacDecoderSpecificInfo parsed {};
    // -1 says that the stream tells nothing of SBR, while 0 and 1 are answers that it gave.
    parsed.sbrPresent = -1;
    parsed.length = info.length;
    parsed.data = info.data;
    BitReader reader(info.data, size_t(info.length), BitReader::kOnes);
    if (IsAdtsHeader(reader.Peek32()) && reader.BitsLeft() >= 28)
        ParseAdtsConfig(reader, parsed);
    else if (!ParseAudioSpecificConfig(reader, parsed))
        return kAacUnsupported;
    if (reader.Overrun())
        return kAacUnsupported;
    info = parsed;
    info.tag = kAacParsed;
    return kAacOk;
}

/*
 * Turns the bits of a single or paired AAC channel element into quantised lines and then, in a
 * separate call to InverseQuantize, into scaled floats. Bits are read strictly in stream order, as
 * each part decides how later ones are read: window info sets the bands, sections give the bands
 * their codebooks, and scale factors and spectrum follow those. Results land in an AacChannelItem
 * that is used again for every frame, so InverseQuantize needs a parse that returned kAacOk before
 * it.
 */
#include "codecs/aac/AacChannelStream.h"

#include "codecs/PrefixCode.h"

#include <algorithm>
#include <cmath>

static constexpr int kMaxQuantised = 8191;
static constexpr int kEscape = 16; // in codebook 11

namespace {
// A symbol's number is its tuple written in base range, the last value in the lowest digit. With
// range 3, lowest -1 and four values, symbol 0 is -1 -1 -1 -1 and symbol 40 is 0 0 0 0. A lowest
// of 0 means that the values are magnitudes and their signs follow in the stream.
struct Codebook {
    PrefixCode code;
    int tuple;
    bool hasSigns;
    bool hasEscapes;
    int8_t values[289][4]; // by symbol

    explicit Codebook(int index)
        : code(kAacCodebooks[index].codes, Symbols(kAacCodebooks[index]))
        , tuple(kAacCodebooks[index].tuple)
        , hasSigns(kAacCodebooks[index].lowest == 0)
        , hasEscapes(index == 10)
    {
        const AacCodebookTable& table = kAacCodebooks[index];
        for (int symbol = 0; symbol < Symbols(table); symbol++) {
            int rest = symbol;
            for (int i = tuple - 1; i >= 0; i--) {
                values[symbol][i] = int8_t(rest % table.range + table.lowest);
                rest /= table.range;
            }
        }
    }

    static int Symbols(const AacCodebookTable& table)
    {
        const int pairs = table.range * table.range;
        return table.tuple == 4 ? pairs * pairs : pairs;
    }
};

// Made ready when the first frame comes; stays until the process ends.
struct Tables {
    PrefixCode scaleFactors { kAacScaleFactorCodes, 121 };
    // Indexed by the book number in the stream, one above the index in kAacCodebooks. Entry 0
    // stays null, which ParseSpectrum relies on to skip silent bands.
    Codebook* codebooks[12] = {};
    float power[kMaxQuantised + 1]; // x^(4/3)
    float gain[256];                // 2^((s - 100) / 4)

    Tables()
    {
        for (int i = 0; i < 11; i++)
            codebooks[i + 1] = new Codebook(i);
        for (int i = 0; i <= kMaxQuantised; i++)
            power[i] = float(std::pow(double(i), 4.0 / 3.0));
        for (int i = 0; i < 256; i++)
            gain[i] = float(std::exp2((i - 100) / 4.0));
    }

    static const Tables& Get()
    {
        static const Tables& tables = *new Tables;
        return tables;
    }
};
} // namespace

// --- ics_info

static int ParsePrediction(BitReader& reader, const AacSyntaxContext& context, AacWindowInfo& info)
{
    info.hasPrediction = true;
    if (reader.ReadFlag()) {
        info.resetGroup = int(reader.Read(5));
        if (info.resetGroup == 0 || info.resetGroup == 31)
            return kAacBadStream;
    }
    const int bands = std::min<int>(info.maxBand, kAacPredictedBands[context.rateIndex]);
    for (int band = 0; band < bands; band++)
        info.usesPrediction[band] = reader.ReadFlag();
    return kAacOk;
}

// Long-term prediction isn't played; streams that could use it are refused before.
static void SkipLongTermPrediction(BitReader& reader, int maxBand)
{
    reader.Skip(11 + 3 + std::min(maxBand, 40));
}

static int ParseWindowInfo(BitReader& reader, const AacSyntaxContext& context, bool isShared, AacWindowInfo& info)
{
    // The record still holds the last frame's values, and the paths below set only some fields.
    info = {};
    if (reader.ReadFlag())
        return kAacBadStream;
    info.sequence = int(reader.Read(2));
    info.shape = int(reader.Read(1));
    info.groups = 1;
    info.groupWindows[0] = 1;
    if (info.IsShort()) {
        info.bands = &kAacShortBands[context.rateIndex];
        info.maxBand = int(reader.Read(4));
        // A set flag puts the window into the group of the one before. The flags 1 1 0 1 1 1 0
        // give groups of 3, 4 and 1 windows.
        for (int window = 1; window < 8; window++) {
            if (!reader.ReadFlag())
                info.groups++;
            info.groupWindows[info.groups - 1]++;
        }
        return info.maxBand > info.bands->count ? kAacBadStream : kAacOk;
    }

    info.bands = &kAacLongBands[context.rateIndex];
    info.maxBand = int(reader.Read(6));
    // Later code reads edges[band + 1] for the bands below maxBand, so it may not go past the
    // table.
    if (info.maxBand > info.bands->count)
        return kAacBadStream;
    if (!reader.ReadFlag())
        return kAacOk;
    if (context.objectType == kAacMain)
        return ParsePrediction(reader, context, info);
    SkipLongTermPrediction(reader, info.maxBand);
    if (isShared && reader.ReadFlag())
        SkipLongTermPrediction(reader, info.maxBand);
    return kAacOk;
}

// --- Sections and scale factors

static int ParseSections(BitReader& reader, AacChannelItem& channel)
{
    const AacWindowInfo& info = channel.info;
    const int lengthBits = info.IsShort() ? 3 : 5;
    // A piece with all bits set means that another follows: 40 long bands are 31 and 9, and
    // exactly 31 are 31 and 0.
    const int more = (1 << lengthBits) - 1;
    for (int group = 0; group < info.groups; group++) {
        for (int band = 0; band < info.maxBand;) {
            const int book = int(reader.Read(4));
            // The intensity books 14 and 15 are allowed only in the second channel of a pair, so
            // element must be set before parsing.
            if (book == kReservedBook || (book > kNoiseBook && channel.element != AacElement::SecondOfPair))
                return kAacBadStream;
            int end = band;
            int piece;
            do {
                piece = int(reader.Read(lengthBits));
                end += piece;
                if (end > info.maxBand)
                    return kAacBadStream;
            } while (piece == more);
            std::fill(channel.codebooks[group] + band, channel.codebooks[group] + end, uint8_t(book));
            band = end;
        }
    }
    return kAacOk;
}

static int ParseScaleFactors(BitReader& reader, int globalGain, AacChannelItem& channel)
{
    const PrefixCode& code = Tables::Get().scaleFactors;
    // Three values run on separately through all groups, for scale, intensity and noise, and a
    // coded band stores its sum so far. Symbol 60 means no change: after a scale of 140, symbol 63
    // gives 143.
    int scale = globalGain;
    int position = 0;
    int noise = globalGain - 90 - 256;
    bool isFirstNoise = true;
    for (int group = 0; group < channel.info.groups; group++) {
        for (int band = 0; band < channel.info.maxBand; band++) {
            const int book = channel.codebooks[group][band];
            int16_t& factor = channel.factors[group][band];
            factor = 0;
            if (book == kZeroBook)
                continue;
            if (book == kNoiseBook && isFirstNoise) {
                isFirstNoise = false;
                // The first noise band has 9 plain bits instead of a code. With a global gain of
                // 150 and 256 read, it gets 150 - 90 - 256 + 256 = 60.
                noise += int(reader.Read(9));
                factor = int16_t(noise);
                continue;
            }
            const int symbol = code.Read(reader);
            if (symbol < 0)
                return kAacBadStream;
            int& running = book == kNoiseBook ? noise : book > kNoiseBook ? position : scale;
            running += symbol - 60;
            factor = int16_t(running);
            // InverseQuantize uses the scale as an index into the 256 gains without checking it
            // again.
            if (book < kNoiseBook && (scale < 0 || scale > 255))
                return kAacBadStream;
        }
    }
    return kAacOk;
}

// --- Pulses and noise shaping

namespace {
struct Pulses {
    int count = 0;
    int startBand;
    int offsets[4];
    int amplitudes[4];
};
} // namespace

static int ParsePulses(BitReader& reader, const AacWindowInfo& info, Pulses& pulses)
{
    if (info.IsShort())
        return kAacBadStream;
    pulses.count = int(reader.Read(2)) + 1;
    pulses.startBand = int(reader.Read(6));
    for (int i = 0; i < pulses.count; i++) {
        pulses.offsets[i] = int(reader.Read(5));
        pulses.amplitudes[i] = int(reader.Read(4));
    }
    return pulses.startBand > info.bands->count ? kAacBadStream : kAacOk;
}

static int ApplyPulses(const Pulses& pulses, AacChannelItem& channel)
{
    // The offsets add up: from an edge at 40, offsets of 3 and 5 put pulses at 43 and 48.
    int position = pulses.count ? channel.info.bands->edges[pulses.startBand] : 0;
    for (int i = 0; i < pulses.count; i++) {
        position += pulses.offsets[i];
        if (position >= kAacFrameSamples)
            return kAacBadStream;
        int16_t& value = channel.quantised[position];
        // A pulse moves a value away from zero, and zero itself goes down: with an amplitude of 3,
        // 5 becomes 8, -5 becomes -8 and 0 becomes -3.
        value = int16_t(value > 0 ? value + pulses.amplitudes[i] : value - pulses.amplitudes[i]);
        if (std::abs(value) > kMaxQuantised)
            return kAacBadStream;
    }
    return kAacOk;
}

static void ParseNoiseShaping(BitReader& reader, const AacSyntaxContext& context, AacChannelItem& channel)
{
    const bool isShort = channel.info.IsShort();
    const int maxOrder = isShort ? 7 : context.objectType == kAacMain ? 20 : 12;
    for (int w = 0; w < channel.info.Windows(); w++) {
        AacNoiseShaping::Window& window = channel.shaping.windows[w];
        window.filters = int(reader.Read(isShort ? 1 : 2));
        if (!window.filters)
            continue;
        window.coefficientBits = 3 + int(reader.Read(1));
        for (int f = 0; f < window.filters; f++) {
            AacNoiseShaper& filter = window.filter[f];
            filter.length = int(reader.Read(isShort ? 4 : 6));
            const int order = int(reader.Read(isShort ? 3 : 5));
            // Coefficients past the limit are still read below, as the next field lies behind
            // them, but not stored.
            filter.order = std::min(order, maxOrder);
            if (!order)
                continue;
            filter.isDownward = reader.ReadFlag();
            const int bits = window.coefficientBits - int(reader.Read(1));
            for (int i = 0; i < order; i++) {
                const int sign = 1 << (bits - 1);
                // Turns two's complement of 2 to 4 bits into an int: with 3 bits, 6 becomes 6 ^ 4
                // = 2 and then 2 - 4 = -2.
                const int value = (int(reader.Read(bits)) ^ sign) - sign;
                if (i < maxOrder)
                    filter.coefficients[i] = int8_t(value);
            }
        }
    }
}

// --- Spectrum

// 0 stands for an escape that is too long.
static int ReadEscape(BitReader& reader)
{
    // Each leading 1 adds a bit to the number: 0 gives 16 to 31, 110 gives 64 to 127, and at 12
    // bits the top is 8191, kMaxQuantised. A valid result is at least 16, which leaves 0 free as
    // the mark of failure.
    int bits = 4;
    while (reader.ReadFlag()) {
        if (++bits > 12)
            return 0;
    }
    return (1 << bits) + int(reader.Read(bits));
}

static bool ReadBand(BitReader& reader, const Codebook& book, int16_t* out, int width)
{
    // Writes whole tuples, so width must be a multiple of tuple.
    for (int i = 0; i < width; i += book.tuple) {
        const int symbol = book.code.Read(reader);
        if (symbol < 0)
            return false;
        const int8_t* const values = book.values[symbol];
        if (!book.hasSigns) {
            for (int k = 0; k < book.tuple; k++)
                out[i + k] = values[k];
            continue;
        }
        // All signs of a tuple come before its escapes, and zeros have none. The pair 16 0 with
        // sign 1 and the escape bits 0 0101 becomes -21 0.
        for (int k = 0; k < book.tuple; k++)
            out[i + k] = values[k] && reader.ReadFlag() ? int16_t(-values[k]) : int16_t(values[k]);
        if (!book.hasEscapes)
            continue;
        for (int k = 0; k < book.tuple; k++) {
            if (values[k] != kEscape)
                continue;
            const int value = ReadEscape(reader);
            if (!value)
                return false;
            out[i + k] = int16_t(out[i + k] < 0 ? -value : value);
        }
    }
    return true;
}

static int ParseSpectrum(BitReader& reader, AacChannelItem& channel)
{
    const AacWindowInfo& info = channel.info;
    std::fill(std::begin(channel.quantised), std::end(channel.quantised), int16_t(0));
    int16_t* first = channel.quantised; // of the group
    for (int group = 0; group < info.groups; group++) {
        for (int band = 0; band < info.maxBand; band++) {
            const Codebook* const book = channel.codebooks[group][band] < kReservedBook
                ? Tables::Get().codebooks[channel.codebooks[group][band]]
                : nullptr;
            if (!book)
                continue;
            // The stream goes band by band through the windows of a group, while quantised is kept
            // window by window, so the same band of the next window lands 128 further on. After a
            // first group of 3 windows, the next starts at 384.
            for (int window = 0; window < info.groupWindows[group]; window++) {
                int16_t* const out = first + window * kAacShortSamples + info.bands->edges[band];
                if (!ReadBand(reader, *book, out, info.BandWidth(band)))
                    return kAacBadStream;
            }
        }
        first += info.groupWindows[group] * kAacShortSamples;
    }
    return kAacOk;
}

// --- Elements

static int ParseIndividualChannelStream(
    BitReader& reader, const AacSyntaxContext& context, AacChannelItem& channel, bool hasCommonWindow)
{
    // The steps run in stream order, each only if those before gave kAacOk, which the tests below
    // take to be 0.
    const int globalGain = int(reader.Read(8));
    int result = kAacOk;
    if (!hasCommonWindow)
        result = ParseWindowInfo(reader, context, false, channel.info);
    if (!result)
        result = ParseSections(reader, channel);
    if (!result)
        result = ParseScaleFactors(reader, globalGain, channel);
    Pulses pulses;
    if (!result && reader.ReadFlag())
        result = ParsePulses(reader, channel.info, pulses);
    if (result)
        return result;
    channel.shaping.isPresent = reader.ReadFlag();
    if (channel.shaping.isPresent)
        ParseNoiseShaping(reader, context, channel);
    if (reader.ReadFlag())
        return kAacUnsupported; // gain control
    result = ParseSpectrum(reader, channel);
    // Pulses are read before the spectrum but can be added only once it is there.
    return result ? result : ApplyPulses(pulses, channel);
}

int ParseSingleChannelElement(BitReader& reader, const AacSyntaxContext& context, AacChannelItem& channel, bool isLfe)
{
    reader.Skip(4); // tag
    channel.element = isLfe ? AacElement::Lfe : AacElement::Single;
    return ParseIndividualChannelStream(reader, context, channel, false);
}

int ParseChannelPairElement(
    BitReader& reader, const AacSyntaxContext& context, AacChannelItem& first, AacChannelItem& second)
{
    reader.Skip(4);
    first.element = AacElement::FirstOfPair;
    second.element = AacElement::SecondOfPair;
    AacJointStereo& joint = first.joint;
    // Without a common window no mask is read, and the last frame's must not stay.
    joint = {};
    const bool hasCommonWindow = reader.ReadFlag();
    if (hasCommonWindow) {
        if (const int result = ParseWindowInfo(reader, context, true, first.info))
            return result;
        second.info = first.info;
        joint.mask = int(reader.Read(2));
        if (joint.mask == 3)
            return kAacBadStream;
        for (int group = 0; joint.mask == 1 && group < first.info.groups; group++) {
            for (int band = 0; band < first.info.maxBand; band++)
                joint.used[group][band] = reader.ReadFlag();
        }
    }
    const int result = ParseIndividualChannelStream(reader, context, first, hasCommonWindow);
    return result ? result : ParseIndividualChannelStream(reader, context, second, hasCommonWindow);
}

// --- Scaling

void InverseQuantize(AacChannelItem& channel)
{
    // A line becomes the 4/3 power of its magnitude times the gain of its band, with the sign put
    // back: -8 at factor 104 gives -(16 * 2) = -32. Lines lie as ParseSpectrum wrote them, 128 to
    // a short window.
    const Tables& tables = Tables::Get();
    const AacWindowInfo& info = channel.info;
    std::fill(std::begin(channel.spectrum), std::end(channel.spectrum), 0.0f);
    int first = 0;
    for (int group = 0; group < info.groups; group++) {
        for (int window = 0; window < info.groupWindows[group]; window++, first += kAacShortSamples) {
            for (int band = 0; band < info.maxBand; band++) {
                const int book = channel.codebooks[group][band];
                // Noise and intensity bands carry no lines, and their factors may lie outside the
                // gain table; they stay 0 here.
                if (book == kZeroBook || book > kReservedBook)
                    continue;
                const float gain = tables.gain[channel.factors[group][band]];
                const int end = first + info.bands->edges[band + 1];
                for (int i = first + info.bands->edges[band]; i < end; i++) {
                    const int value = channel.quantised[i];
                    const float scaled = tables.power[std::abs(value)] * gain;
                    channel.spectrum[i] = value < 0 ? -scaled : scaled;
                }
            }
        }
    }
}

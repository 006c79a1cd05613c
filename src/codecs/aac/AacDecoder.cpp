/*
 * Decodes AAC access units to sound in two steps that share the state of one AacDecoderInstance.
 * DecodeAccessUnit finds a frame, settles type and rate in m_context and parses the elements into
 * m_elements; RenderFrame then scales the values, runs the stereo and spectral tools and the
 * filterbank, and writes core or doubled output. Overlap and high band history carry over between
 * frames, so frames must come in order. The AacDecoder handle at the end checks arguments and
 * passes calls on.
 */
#include "codecs/aac/AacDecoder.h"

#include "codecs/aac/AacConfig.h"
#include "codecs/aac/AacElementList.h"
#include "codecs/aac/AacFilterbank.h"
#include "codecs/aac/AacFrameReader.h"
#include "codecs/aac/AacPcmOutput.h"
#include "codecs/aac/AacSpectralTools.h"
#include "codecs/sbr/SbrBank.h"

#include <algorithm>
#include <memory>
#include <optional>

// Sizes the pointer arrays on the stack below, so SetOutputFormat and IsAacSupported refuse more
// than this.
static constexpr int kMaxChannels = 64;

class AacDecoderInstance : public FixedObject {
public:
    void SetOutputFormat(const AacOutputFormat& format);
    void SetDecoderSpecificInfo(const AacDecoderSpecificInfo& info) { m_info = info; }
    void SetStreamFormat(const AacStreamFormat& format) { m_stream = format; }
    int32_t DecodeAccessUnit(AacAccessUnit& unit, AacAccessUnitInfo& info);
    int32_t RenderFrame(AacPcmBuffer& buffer, AacFrameRecord& record);

private:
    void ChooseParameters(const AdtsHeader& header);
    void RenderElement(AacChannelItem& first, AacChannelItem* second);
    int32_t WriteSilence(int samples, AacFrameRecord& record);
    int32_t WriteFrame(AacFrameRecord& record);
    int32_t WriteDoubledFrame(AacFrameRecord& record);

    AacOutputFormat m_format {};
    AacDecoderSpecificInfo m_info {};
    AacStreamFormat m_stream {};
    AacSyntaxContext m_context {};
    AacElementList m_elements;
    AacNoise m_noise;
    std::optional<AacPcmOutput> m_output;
    std::unique_ptr<SbrBank> m_sbr; // from the first frame with a high band
    bool m_hasFrame = false;
    bool m_isConcealed = false;  // the frame couldn't be parsed
    bool m_isFirstFrame = true;  // since the output format was set
    int m_skippedSamples = 0;    // of the doubled output, still to be left out
    int m_previousChannels = -1; // that came out
};

// Starts the sound afresh: the history of the channels is cleared, and the next good frame counts
// as the first again. The configuration and the stream format stay.
void AacDecoderInstance::SetOutputFormat(const AacOutputFormat& format)
{
    m_format = format;
    m_format.channels = std::max(format.channels, 0);
    m_isFirstFrame = true;
    m_skippedSamples = 0;
    m_output.emplace(m_format.channels);
    for (int i = 0; i < m_elements.Count(); i++) {
        AacChannelItem& channel = m_elements.Channel(i);
        std::fill(std::begin(channel.samples), std::end(channel.samples), 0.0f);
        std::fill(std::begin(channel.spectrum), std::end(channel.spectrum), 0.0f);
        std::fill(std::begin(channel.overlap), std::end(channel.overlap), 0.0f);
    }
}

// A header's own rate index wins over the configuration. Without a header, a parsed configuration
// goes before the stream format, and its rate is matched to a table: 44000 uses that of 44100.
void AacDecoderInstance::ChooseParameters(const AdtsHeader& header)
{
    const bool hasInfo = m_info.tag == kAacParsed;
    if (header.isPresent) {
        // The context still holds the type of the unit before. Profiles are one less than object
        // types, so profile 1 becomes type 2.
        m_context.objectType = hasInfo && m_context.objectType > 4 ? m_info.objectType : header.profile + 1;
        m_context.rateIndex = header.rateIndex;
    } else {
        m_context.objectType = hasInfo ? m_info.objectType : m_stream.objectType;
        m_context.rateIndex = NearestAacRateIndex(hasInfo ? m_info.sampleRate : m_stream.sampleRate);
    }
}

int32_t AacDecoderInstance::DecodeAccessUnit(AacAccessUnit& unit, AacAccessUnitInfo& info)
{
    // Cleared first, so that after a failure RenderFrame refuses instead of playing stale values.
    m_hasFrame = m_isConcealed = false;
    AacFrameReader frame(unit);
    AdtsHeader header;
    if (const int result = frame.FindFrame(m_stream.code, header))
        return result;
    ChooseParameters(header);
    info = {};
    info.mpegVersionBit = header.isPresent ? header.versionBit : 0;
    info.sampleRate = kAacSampleRates[m_context.rateIndex];

    const int result = m_elements.ParseRawDataBlock(frame.Reader(), m_context, m_stream.code);
    // The unit hasn't moved on yet, so the caller can come again with the same start and more
    // data.
    if (result > 0)
        return kAacNeedsData;
    // This comes before the test for errors so that a concealed frame is also left behind as a
    // whole, by the length in its header.
    if (header.isPresent)
        frame.SkipFrame(header);
    if (result < 0) {
        if (!m_format.errorConcealment)
            return result;
        m_isConcealed = true;
    }

    info.objectType = m_context.objectType;
    info.channels = m_elements.Count();
    info.sbrPresent = m_elements.HasSbr();
    info.bytesConsumed = frame.BytesUsed();
    unit.consumed += info.bytesConsumed;
    m_hasFrame = true;
    return kAacOk;
}

int32_t AacDecoderInstance::WriteSilence(int samples, AacFrameRecord& record)
{
    static constexpr float kSilence[SbrDecoder::kOutputSamples] = {};
    // Silence keeps the channel count of the last good frame, so that the layout doesn't jump;
    // before any such frame the stream format gives it.
    const int count = std::clamp(m_previousChannels >= 0 ? m_previousChannels : m_stream.channels, 0, kMaxChannels);
    const float* channels[kMaxChannels];
    // All channels may share one block of zeros, which is long enough for a doubled frame too.
    std::fill_n(channels, count, kSilence);
    return m_output->Write(channels, samples, count, &record, true);
}

// The order matters. Intensity derives the second channel from the first, so it must come after
// the steps that still change the first one's spectrum as a pair or by prediction. Noise shaping
// and the filterbank then treat each channel alone.
void AacDecoderInstance::RenderElement(AacChannelItem& first, AacChannelItem* second)
{
    if (second) {
        DecodeMidSide(first, *second);
        SubstituteNoise(m_noise, first, *second);
    } else {
        SubstituteNoise(m_noise, first);
    }
    if (m_context.objectType == kAacMain) {
        PredictSpectrum(first, m_context.rateIndex);
        if (second)
            PredictSpectrum(*second, m_context.rateIndex);
    }
    if (second)
        DecodeIntensity(first, *second);
    for (AacChannelItem* channel : { &first, second }) {
        if (!channel)
            continue;
        ShapeNoise(*channel);
        RunAacFilterbank(*channel);
    }
}

int32_t AacDecoderInstance::WriteFrame(AacFrameRecord& record)
{
    const int count = m_elements.Count();
    // The filterbank has run by now, so the overlap is filled for the next frame, but half of this
    // sound would be missing.
    if (m_isFirstFrame) {
        record.channels = count;
        return kAacOk;
    }
    const float* samples[kMaxChannels];
    for (int i = 0; i < count; i++)
        samples[i] = m_elements.Channel(i).samples;
    return m_output->Write(samples, kAacFrameSamples, count, &record, false);
}

// With the high band. Its filters are late, and more so with parametric stereo; the
// sound begins where the core's would.
int32_t AacDecoderInstance::WriteDoubledFrame(AacFrameRecord& record)
{
    constexpr int kDelay = 1069;
    constexpr int kStereoDelay = 853;
    const int coreRate = kAacSampleRates[m_context.rateIndex];
    const int count = m_elements.Count();
    // The bank is bound to a core rate and a channel count; a change of either needs a new one.
    if (!m_sbr || !m_sbr->Matches(coreRate, count))
        m_sbr.reset(new SbrBank(coreRate, count));
    m_sbr->Reset();
    for (int i = 0; i < count; i++) {
        const AacChannelItem& first = m_elements.Channel(i);
        m_sbr->Process(first, first.element == AacElement::FirstOfPair ? &m_elements.Channel(++i) : nullptr);
    }

    record.sampleRate = coreRate * 2;
    const int outputs = std::min(m_sbr->OutputChannels(), kMaxChannels);
    if (m_isFirstFrame) {
        m_skippedSamples = kDelay;
        return kAacOk;
    }
    int skipped = 0;
    // A frame gives 2048 samples per channel. Without parametric stereo 1069 are left out and 979
    // remain; with it 1069 + 853 = 1922 go and 126 remain. Both sums are below 2048, so the count
    // drops to 0 within one frame and the stereo delay is added just once.
    if (m_skippedSamples > 0) {
        if (outputs > count)
            m_skippedSamples += kStereoDelay;
        skipped = std::min(m_skippedSamples, SbrDecoder::kOutputSamples);
        m_skippedSamples = m_skippedSamples < SbrDecoder::kOutputSamples ? 0 : m_skippedSamples - skipped;
    }
    if (skipped == SbrDecoder::kOutputSamples)
        return kAacOk;
    const float* samples[kMaxChannels];
    for (int i = 0; i < outputs; i++)
        samples[i] = m_sbr->Output(i) + skipped;
    return m_output->Write(samples, SbrDecoder::kOutputSamples - skipped, outputs, &record, false);
}

int32_t AacDecoderInstance::RenderFrame(AacPcmBuffer& buffer, AacFrameRecord& record)
{
    if (!m_output || !m_hasFrame)
        return kAacInternalError;
    record = {};
    record.sampleRate = kAacSampleRates[m_context.rateIndex];
    m_output->Attach(&buffer);
    // The buffer may already hold sound, so the bytes of this frame are the growth of its fill.
    const int32_t fill = buffer.fill;
    const bool isDoubled = m_format.sbrOutput && m_elements.HasSbr();
    int32_t result;
    if (m_isConcealed) {
        result = WriteSilence(isDoubled ? SbrDecoder::kOutputSamples : kAacFrameSamples, record);
        if (isDoubled)
            record.sampleRate *= 2;
    } else {
        const int count = m_elements.Count();
        // Both channels of a pair need their spectrum before the stereo tools mix them, so scaling
        // is a pass of its own.
        for (int i = 0; i < count; i++)
            InverseQuantize(m_elements.Channel(i));
        for (int i = 0; i < count; i++) {
            AacChannelItem& first = m_elements.Channel(i);
            RenderElement(first, first.element == AacElement::FirstOfPair ? &m_elements.Channel(++i) : nullptr);
        }
        result = isDoubled ? WriteDoubledFrame(record) : WriteFrame(record);
        // Set after the writers, which read it. A concealed frame doesn't come here, so the first
        // good frame behind it still counts as the first.
        m_isFirstFrame = false;
        m_previousChannels = isDoubled ? m_sbr->OutputChannels() : count;
    }
    record.bytesWritten = buffer.fill - fill;
    if (record.bytesWritten == 0)
        record.samplesPerChannel = 0; // or the reader would take those of the next frame
    return result;
}

// --- The handle

AacDecoder::AacDecoder()
    : m_instance(new (kMayFail) AacDecoderInstance)
{
}

AacDecoder::~AacDecoder()
{
    delete m_instance;
}

int32_t AacDecoder::SetOutputFormat(const AacOutputFormat* format)
{
    if (!m_instance)
        return kAacOutOfMemory;
    if (!format)
        return kAacNullArgument;
    if (format->formatCode < 0 || format->formatCode > 7 || format->channels > kMaxChannels)
        return kAacUnsupported;
    m_instance->SetOutputFormat(*format);
    return kAacOk;
}

// Writes the parsed fields into the caller's info unless its tag says that this was done. Whatever
// keeps the data from being parsed, even an empty one, is answered with kAacUnsupported.
int32_t AacDecoder::ValidateDecoderConfig(AacDecoderSpecificInfo* info) const
{
    if (!m_instance)
        return kAacOutOfMemory;
    if (!info)
        return kAacNullArgument;
    if (info->tag != kAacParsed && ParseAacDecoderSpecificInfo(*info) != kAacOk)
        return kAacUnsupported;
    return IsAacSupported(info->objectType, info->sampleRate, info->channelConfiguration) ? kAacOk : kAacUnsupported;
}

int32_t AacDecoder::SetDecoderSpecificInfo(AacDecoderSpecificInfo* info)
{
    const int32_t result = ValidateDecoderConfig(info);
    if (result == kAacOk)
        m_instance->SetDecoderSpecificInfo(*info);
    return result;
}

int32_t AacDecoder::SetStreamFormat(const AacStreamFormat* format)
{
    if (!m_instance)
        return kAacOutOfMemory;
    if (!format)
        return kAacNullArgument;
    const bool isKnown = format->code == kAacAdts || format->code == kAacRaw || format->code == kAacRawToo
        || format->code == kAacRawOrAdts;
    if (!isKnown || !IsAacSupported(format->objectType, format->sampleRate, format->channels))
        return kAacUnsupported;
    m_instance->SetStreamFormat(*format);
    return kAacOk;
}

int32_t AacDecoder::DecodeAccessUnit(AacAccessUnit* unit, AacAccessUnitInfo* info)
{
    if (!m_instance)
        return kAacOutOfMemory;
    // A position outside the unit is answered like a null pointer. A position right at the end
    // passes.
    if (!unit || !info || !unit->data || unit->consumed < 0 || unit->consumed > unit->length)
        return kAacNullArgument;
    return m_instance->DecodeAccessUnit(*unit, *info);
}

int32_t AacDecoder::RenderFrame(AacPcmBuffer* buffer, AacFrameRecord* record)
{
    if (!m_instance)
        return kAacOutOfMemory;
    if (!buffer || !record || !buffer->base)
        return kAacNullArgument;
    return m_instance->RenderFrame(*buffer, *record);
}

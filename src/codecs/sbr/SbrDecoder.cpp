/*
 * Turns the core samples of a channel element into twice as many, with a high band made as the
 * payload says. Process has the payload parsed into a local frame, and only one that passes all
 * checks updates the levels, energies and stereo settings kept for later. Each channel then goes
 * through analysis, high band, joining and synthesis. When a payload fails after an earlier good
 * one, the last envelope is held; an LFE gets just its low band.
 */
#include "codecs/sbr/SbrDecoder.h"

#include <algorithm>
#include <iterator>

static constexpr int kSbrDataWithChecksum = 14;

SbrDecoder::SbrDecoder(int coreRate)
    : m_rate(SbrRateOf(coreRate))
{
}

// --- Reading

static uint32_t Checksum(BitReader reader, size_t bits)
{
    // The reader is a copy, so the caller's position does not move.
    uint32_t sum = 0;
    for (; bits > 0; bits--) {
        // A 10-bit CRC, highest bit first. From a sum of 0, a 1 bit gives 0x233; a 0 bit then
        // differs from the top bit, and 0x066 ^ 0x233 leaves 0x255.
        const bool differs = reader.ReadFlag() != (sum >> 9 & 1);
        sum = (sum << 1 & 0x3FF) ^ (differs ? 0x233 : 0);
    }
    return sum;
}

// Levels, energies and flags are indexed by band, so they mean nothing once the edges move.
// Crossover and overhang stay, because Join still needs them for slots of the frame before.
void SbrDecoder::ResetBands()
{
    for (auto& channel : m_channels) {
        if (!channel)
            continue;
        channel->highBand.Reset();
        channel->levels = {};
        channel->energies = {};
        std::fill(std::begin(channel->hasSine), std::end(channel->hasSine), false);
        std::fill(std::begin(channel->inverseFiltering), std::end(channel->inverseFiltering), uint8_t(0));
    }
}

// A header that can't be followed changes nothing.
bool SbrDecoder::ReadHeader(BitReader& reader)
{
    const SbrHeader header = SbrHeader::Read(reader);
    if (!m_hasBands || !header.HasSameBands(m_header)) {
        if (!SbrBands::DeriveSbrTables(m_rate, header, m_bands))
            return false;
        m_hasBands = true;
        ResetBands();
    } else if (header.limiterBands != m_header.limiterBands) {
        // Derived in a copy, so that a failure leaves the bands in use as they were.
        SbrBands bands = m_bands;
        if (!bands.DeriveLimiter(header.limiterBands))
            return false;
        m_bands = bands;
    }
    m_header = header;
    return true;
}

bool SbrDecoder::ReadPayload(const AacSbrPayload& payload, int count, SbrFrame& frame)
{
    if (payload.count <= 0 || payload.element != count - 1)
        return false;
    BitReader reader(payload.bytes, size_t(payload.count), BitReader::kOnes);
    reader.Skip(4); // the first byte is half full
    if (payload.extension == kSbrDataWithChecksum) {
        if (payload.count < 2)
            return false;
        const uint32_t expected = reader.Read(10);
        if (Checksum(reader, reader.BitsLeft()) != expected)
            return false;
    }
    if (reader.ReadFlag() && !ReadHeader(reader))
        return false;
    if (!m_hasBands)
        return false;

    // Parsing goes on from the settings in force, in a copy that TakeFrame stores only when the
    // whole payload holds up.
    frame.stereo = m_stereoFrame;
    // What was read must end in the payload's last byte; anything else means that it was misread.
    if (!frame.Read(reader, m_header, m_bands, count == 2) || reader.BytesUsed() != size_t(payload.count))
        return false;
    for (int i = 0; i < count; i++) {
        SbrChannelFrame& channel = frame.channels[i];
        if (!channel.grid.StartAt(m_channels[i]->overhang)
            || !DecodeSbrLevels(m_bands, m_channels[i]->levels, i == 1 && frame.isCoupled, channel))
            return false;
    }
    return true;
}

// Remembers what the next frame may build on.
void SbrDecoder::TakeFrame(const SbrFrame& frame, int count, SbrEnergies* energies)
{
    if (frame.isCoupled) {
        DequantizeCoupledSbr(m_bands, frame.channels[0], frame.channels[1], energies);
    } else {
        for (int i = 0; i < count; i++)
            DequantizeSbr(m_bands, frame.channels[i], energies[i]);
    }
    m_stereoFrame = frame.stereo;
    for (int i = 0; i < count; i++) {
        Channel& channel = *m_channels[i];
        const SbrChannelFrame& coded = frame.channels[i];
        const int last = coded.grid.envelopes - 1;
        const int lastNoise = coded.grid.noiseEnvelopes - 1;
        channel.levels.isHighResolution = coded.grid.isHighResolution[last];
        std::copy_n(coded.levels.envelopes[last], kSbrMaxBands, channel.levels.envelope);
        std::copy_n(coded.levels.noise[lastNoise], kSbrMaxNoiseBands, channel.levels.noise);
        // Index 0, because the grid held for a lost frame has one envelope and one noise envelope.
        std::copy_n(energies[i].envelopes[last], kSbrMaxBands, channel.energies.envelopes[0]);
        std::copy_n(energies[i].noise[lastNoise], kSbrMaxNoiseBands, channel.energies.noise[0]);
        std::copy_n(coded.hasSine, kSbrMaxBands, channel.hasSine);
        std::copy_n(coded.inverseFiltering, kSbrMaxNoiseBands, channel.inverseFiltering);
    }
}

// --- Sound

void SbrDecoder::MakeHighBand(Channel& channel, const SbrChannelFrame* frame, const SbrEnergies& energies, bool isReal)
{
    // By default a grid ends at 16, so this is one envelope from the overhang to the end of the
    // frame.
    SbrGrid held;
    held.borders[0] = channel.overhang;
    held.isHighResolution[0] = channel.levels.isHighResolution;
    const SbrGrid& grid = frame ? frame->grid : held;
    const SbrHighBand::Frame described { &m_header, &m_bands, &grid, channel.inverseFiltering, channel.hasSine,
        frame ? &energies : &channel.energies, isReal };
    channel.highBand.Run(described, channel.low + kExtraSlots, channel.high);
    // A last border of 18 leaves 2, where StartAt lets the next frame's first envelope begin.
    channel.overhang = grid.borders[grid.envelopes] - kSbrTimeSlots;
}

// The first slots may still belong to the frame before, with its border between the
// bands.
void SbrDecoder::Join(Channel& channel, int crossover, int overhang, QmfSlot* slots)
{
    for (int i = 0; i < kQmfSlots; i++) {
        const QmfSlot& low = channel.low[kExtraSlots + SbrHighBand::kLookAhead + i];
        // A time slot is two slots of the filter bank: an overhang of 2 keeps the old crossover
        // for slots 0 to 3.
        const int border = i < overhang * 2 ? channel.crossover : crossover;
        slots[i] = channel.high[i];
        for (int k = 0; k < border; k++) {
            slots[i].re[k] += low.re[k];
            slots[i].im[k] += low.im[k];
        }
    }
    channel.crossover = crossover;
}

int SbrDecoder::Process(const AacSbrPayload& payload, const float* const* samples, int count, bool isLfe, float* out)
{
    // Comes before ReadPayload, which needs the overhang and last levels of each channel.
    for (int i = 0; i < count; i++) {
        if (!m_channels[i])
            m_channels[i].reset(new Channel);
    }
    SbrFrame frame;
    SbrEnergies energies[2];
    const bool isGood = !isLfe && ReadPayload(payload, count, frame);
    if (isGood) {
        TakeFrame(frame, count, energies);
        m_isActive = true;
    } else if (!isLfe && !m_isActive) {
        // A header may have been taken before the payload failed; the next one has to derive the
        // bands anew.
        m_hasBands = false;
        return 0;
    }

    const bool isReal = count == 2;
    const bool hasNewStereo = isGood && frame.hasStereo;
    if (hasNewStereo && !m_stereo)
        m_stereo.reset(new Stereo);
    for (int i = 0; i < count; i++) {
        Channel& channel = *m_channels[i];
        QmfSlot slots[kQmfSlots];
        channel.analysis.Run(samples[i], isReal, channel.low + kOldSlots);
        // Taken before MakeHighBand replaces it with the overhang into the next frame.
        const int overhang = channel.overhang;
        if (!isLfe)
            MakeHighBand(channel, isGood ? &frame.channels[i] : nullptr, energies[i], isReal);
        Join(channel, isLfe ? kCoreBands : m_bands.high.First(), overhang, slots);
        if (m_stereo) {
            // Null when the frame brings no settings. Once made, the tool runs on in later frames
            // and the answer stays 2.
            m_stereo->tool.SetFrame(hasNewStereo ? &frame.stereo : nullptr);
            m_stereo->tool.Run(channel.low, slots, m_stereo->right);
            m_stereo->synthesis.Run(m_stereo->right, false, out + kOutputSamples);
        }
        channel.synthesis.Run(slots, isReal, out + i * kOutputSamples);
        // The newest slots move to the front as history for the next frame. Copying upward from
        // the first is right for this overlap, because the target begins before the source.
        std::copy(channel.low + kQmfSlots, std::end(channel.low), channel.low);
        std::copy(channel.high + kQmfSlots, std::end(channel.high), channel.high);
    }
    return m_stereo ? 2 : count;
}

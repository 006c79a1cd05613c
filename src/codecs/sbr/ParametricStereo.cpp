/*
 * Makes left and right filter-bank slots out of mono ones, steered by a few indexes per band.
 * ParsePsData reads a frame's coded changes into a record, SetFrame adds them up to indexes in 20
 * bands and settles the envelope borders, and Run mixes every slot with a blurred echo of itself.
 * SetFrame has to come before Run for each frame, because Run takes its envelopes from the members
 * filled there. Held indexes, delay lines and the last mix carry over between frames, so an object
 * belongs to one stream and must see its slots in order.
 */
#include "codecs/sbr/ParametricStereo.h"

#include "codecs/sbr/PsTables.h"
#include "codecs/sbr/SbrCodes.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>

using std::numbers::pi;

static constexpr int kBandCounts[3] = { 10, 20, 34 };

// --- Reading

static void ReadParameters(BitReader& reader, int codebook, int envelopes, int count, PsFrame::Parameters* parameters)
{
    static const auto& codes = *new SbrCodes<kPsCodebooks>(kPsCodes); // stays until the process ends
    for (int i = 0; i < envelopes; i++) {
        // The flag also picks the codebook: in PsCodebook each time table directly follows its
        // frequency table, so adding 1 moves from kLevelFrequency to kLevelTime.
        parameters[i].overTime = reader.ReadFlag();
        for (int band = 0; band < count; band++)
            parameters[i].values[band] = int8_t(codes.Read(reader, codebook + parameters[i].overTime));
    }
}

bool PsFrame::ParsePsData(BitReader& reader)
{
    if (reader.ReadFlag()) {
        hasLevels = reader.ReadFlag();
        if (hasLevels)
            levelMode = int(reader.Read(3));
        hasCoherences = reader.ReadFlag();
        if (hasCoherences) {
            coherenceMode = int(reader.Read(3));
            // Modes 3 to 5 become 0 to 2, while 6 and 7 end up as 3 and 4 and are turned down
            // below.
            if (coherenceMode > 2)
                coherenceMode -= 3; // asks for another way of mixing
        }
        hasExtension = reader.ReadFlag();
    }
    const bool isVariable = reader.ReadFlag();
    const int index = int(reader.Read(2));
    if (isVariable) {
        envelopes = index + 1;
        for (int i = 0; i < envelopes; i++)
            borders[i] = int(reader.Read(5)) + 1;
    } else {
        // The two bits mean 0, 1, 2 or 4 envelopes here. With 4 the borders are 8, 16, 24 and 32;
        // with 0 the frame brings no parameters and SetFrame goes on with the old ones.
        envelopes = index == 3 ? 4 : index;
        for (int i = 0; i < envelopes; i++)
            borders[i] = kQmfSlots * (i + 1) / envelopes;
    }
    if (levelMode > 5 || coherenceMode > 2)
        return false;

    if (hasLevels) {
        // Level modes pack two choices: the remainder by 3 gives the band count, and 3 or more
        // asks for fine steps. Mode 4 is thus 20 bands with fine steps.
        const int codebook = levelMode < 3 ? kLevelFrequency : kFineLevelFrequency;
        ReadParameters(reader, codebook, envelopes, kBandCounts[levelMode % 3], levels);
    }
    if (hasCoherences)
        ReadParameters(reader, kCoherenceFrequency, envelopes, kBandCounts[coherenceMode], coherences);
    if (hasExtension) { // phases, which the baseline leaves out
        int bytes = int(reader.Read(4));
        // 15 is an escape that adds another byte to the size, so up to 270 bytes can be skipped.
        if (bytes == 15)
            bytes += int(reader.Read(8));
        reader.Skip(size_t(bytes) * 8);
    }
    return true;
}

// --- Parameters

static void ToTwentyBands(const int8_t* values, int count, int8_t* out)
{
    for (int band = 0; band < kPsBands; band++) {
        if (count != 34) {
            out[band] = values[count == 10 ? band / 2 : band];
            continue;
        }
        const PsMapping& mapping = kPsMapping34[band];
        int sum = 0;
        for (int i = 0; i < mapping.count; i++)
            sum += values[mapping.bands[i]];
        // Division drops the fraction towards zero: -1 and -2 average to -1.
        out[band] = int8_t(sum / mapping.count);
    }
}

static void FromTwentyBands(const int8_t* values, int count, int8_t* out)
{
    for (int band = 0; band < kPsBands; band++) {
        if (count == 10) {
            // Two bands share each of the ten, and both write the even one's index, so bands 2 and
            // 3 both put values[2] into out[1].
            out[band / 2] = values[band & ~1];
        } else if (count == 20) {
            out[band] = values[band];
        } else {
            const PsMapping& mapping = kPsMapping34[band];
            for (int i = 0; i < mapping.count; i++)
                out[mapping.bands[i]] = values[band];
        }
    }
}

void ParametricStereo::Decode(const PsFrame::Parameters* coded, int envelopes, int count, int lowest, int highest,
    Held& held, int8_t (*out)[kPsBands])
{
    // Changes over time need a base in the same bands, so a new band count first converts the held
    // indexes by way of 20 bands. The extra array is needed since FromTwentyBands must not write
    // over what it still reads.
    if (held.count != count) {
        int8_t twenty[kPsBands];
        ToTwentyBands(held.values, held.count, twenty);
        FromTwentyBands(twenty, count, held.values);
        held.count = count;
    }
    for (int i = 0; i < envelopes; i++) {
        for (int band = 0; band < count; band++) {
            // One array serves both kinds of change, because it is updated in place from the
            // lowest band up: held.values[band] is still the previous envelope's, held.values[band
            // - 1] already this one's. Over frequency, changes of 3, -1 and 2 give 3, 2 and 4.
            const int before = coded[i].overTime ? held.values[band] : band ? held.values[band - 1] : 0;
            // The clamped index is also the base of the next change, and it keeps the table
            // lookups of MixOf in range.
            held.values[band] = int8_t(std::clamp(before + coded[i].values[band], lowest, highest));
        }
        ToTwentyBands(held.values, count, out[i]);
    }
}

// Every envelope gets a slot at least, and the last one ends with the frame.
void ParametricStereo::SetBorders(const PsFrame& frame)
{
    int before = 0;
    for (int i = 0; i < m_envelopes; i++) {
        // Sent borders may repeat or fall back. Room is left for the envelopes still to come, so
        // the lower limit never passes the upper one: three envelopes with borders 5, 5 and 32 end
        // at 5, 6 and 32.
        m_borders[i] = std::clamp(frame.borders[i], before + 1, kQmfSlots - (m_envelopes - 1 - i));
        before = m_borders[i];
    }
    if (before == kQmfSlots)
        return;
    // The rest of the frame repeats the last envelope's indexes as an envelope of its own, the
    // fifth at most.
    std::copy_n(m_levels[m_envelopes - 1], kPsBands, m_levels[m_envelopes]);
    std::copy_n(m_coherences[m_envelopes - 1], kPsBands, m_coherences[m_envelopes]);
    m_borders[m_envelopes++] = kQmfSlots;
}

void ParametricStereo::SetFrame(const PsFrame* frame)
{
    const bool isNew = frame && frame->envelopes > 0;
    // Without new envelopes the last one is stretched over the whole frame. Its index is valid
    // because m_envelopes starts at 1 and doesn't fall below that.
    if (!isNew) {
        std::copy_n(m_levels[m_envelopes - 1], kPsBands, m_levels[0]);
        std::copy_n(m_coherences[m_envelopes - 1], kPsBands, m_coherences[0]);
        m_envelopes = 1;
        m_borders[0] = kQmfSlots;
    } else {
        m_envelopes = frame->envelopes;
    }
    if (!frame)
        return;

    if (!frame->hasLevels) {
        // The held indexes go back to zero too, so that changes over time start from 0 once levels
        // return.
        m_heldLevels = {};
        std::fill_n(m_levels[0], m_envelopes * kPsBands, int8_t(0));
    } else if (isNew) {
        m_isFine = frame->levelMode >= 3;
        const int highest = m_isFine ? 15 : 7;
        Decode(
            frame->levels, m_envelopes, kBandCounts[frame->levelMode % 3], -highest, highest, m_heldLevels, m_levels);
    }
    if (!frame->hasCoherences) {
        m_heldCoherences = {};
        std::fill_n(m_coherences[0], m_envelopes * kPsBands, int8_t(0));
    } else if (isNew) {
        Decode(frame->coherences, m_envelopes, kBandCounts[frame->coherenceMode], 0, 7, m_heldCoherences, m_coherences);
    }
    // Borders come last, since SetBorders may copy the final envelope and raise m_envelopes, which
    // the steps above use as the coded count.
    if (isNew)
        SetBorders(*frame);
}

// Turns the signal and its echo so that both channels get their levels and are as
// much alike as they should be.
ParametricStereo::Mix ParametricStereo::MixOf(int envelope, int band) const
{
    const int index = m_levels[envelope][band];
    const int decibels = m_isFine ? kPsFineLevels[index + 15] : kPsLevels[std::clamp(index, -7, 7) + 7];
    const float ratio = std::pow(10.0f, float(decibels) / 20);
    // The squares of c1 and c2 add up to 2, so the level moves between the channels while their
    // total energy stays. At 6 dB the ratio is about 2, which gives c1 near 0.63 and c2, for the
    // left, near 1.26.
    const float c1 = std::sqrt(2 / (1 + ratio * ratio));
    const float c2 = ratio * c1;
    const float a = std::acos(kPsCoherences[m_coherences[envelope][band]]) / 2;
    const float b = a * (c1 - c2) / std::numbers::sqrt2_v<float>;
    // The two channels' angles differ by 2a, whose cosine is the wanted coherence, provided that
    // the echo is as strong as the signal and unrelated to it. At coherence 1 both angles are 0
    // and no echo is mixed in.
    return { c2 * std::cos(b + a), c1 * std::cos(b - a), c2 * std::sin(b + a), c1 * std::sin(b - a) };
}

// --- Splitting the lowest bands

namespace {
struct StereoTables {
    struct Turn {
        float re;
        float im;
    };
    // Subbands, then bands from 3 on.
    static constexpr int kChannels = 71;

    Turn split[8][13];
    uint8_t parameter[kChannels];
    uint8_t band[kChannels]; // of the filter bank
    Turn inputTurn[kChannels];
    Turn linkTurn[3][kChannels];
    float linkGain[3][kChannels];

    StereoTables()
    {
        for (int q = 0; q < 8; q++) {
            // The stored half is mirrored around tap 6, so tap 8 equals tap 4. The phase is 0 at
            // that middle tap, which keeps the filter's output in step with the present slot.
            for (int n = 0; n < 13; n++)
                split[q][n] = Scaled(kPsSplit8[n < 7 ? n : 12 - n], 2 * pi / 8 * (q + 0.5) * (n - 6));
        }
        for (int i = 0; i < kChannels; i++) {
            const bool isSubband = i < 10;
            const int k = isSubband ? kPsSubbands[i].band : i - 10 + 3;
            // This finds the first edge above k, so the edge before it begins k's parameter band.
            // The last edge has to lie above band 63, or the index would run past the 20 bands.
            const uint8_t* const edge = std::upper_bound(std::begin(kPsBandEdges), std::end(kPsBandEdges), k);
            band[i] = uint8_t(k);
            parameter[i] = uint8_t(isSubband ? kPsSubbands[i].parameter : 8 + (edge - kPsBandEdges) - 1);
            const double centre = isSubband ? kPsSubbands[i].centre : k + 0.5;
            // Band 4 gets 0.95, band 10 gets 0.65, and band 23 reaches 0, where a link is a mere
            // delay.
            const double decay = k < 4 ? 1 : std::max(1.15 - 0.05 * k, 0.0);
            // A delay of d slots turns the phase at a band's centre by -pi * centre * d, so these
            // factors stand for fractions of a slot.
            inputTurn[i] = Scaled(1, -0.39 * pi * centre);
            for (int link = 0; link < 3; link++) {
                linkTurn[link][i] = Scaled(1, -pi * centre * kPsLinks[link].phase);
                linkGain[link][i] = float(kPsLinks[link].factor * decay);
            }
        }
    }

    static Turn Scaled(double size, double angle)
    {
        return { float(size * std::cos(angle)), float(size * std::sin(angle)) };
    }

    static const StereoTables& Get()
    {
        static const StereoTables tables;
        return tables;
    }
};
} // namespace

// The middle of the 13 slots is the present one.
void ParametricStereo::Split(const QmfSlot* lowest, const QmfSlot& slot, Value* channels)
{
    const StereoTables& t = StereoTables::Get();
    Value eight[8];
    for (int q = 0; q < 8; q++) {
        Value sum {};
        for (int n = 0; n < 13; n++) {
            const QmfSlot& in = lowest[12 - n];
            sum.re += in.re[0] * t.split[q][n].re - in.im[0] * t.split[q][n].im;
            sum.im += in.re[0] * t.split[q][n].im + in.im[0] * t.split[q][n].re;
        }
        eight[q] = sum;
    }
    // What little is left there belongs to the next band.
    eight[2] = { eight[2].re + eight[5].re, eight[2].im + eight[5].im };
    // Filters 4 and 5 are used up now. kPsSubbands must not pick them as well, since Join adds the
    // subbands and would count them twice.
    eight[3] = { eight[3].re + eight[4].re, eight[3].im + eight[4].im };

    Value two[3][2];
    for (int band = 1; band < kSplitBands; band++) {
        Value odd {};
        // Of the even taps just the middle one is used. The odd sum enters the two halves with
        // opposite signs, so it cancels when Join adds them.
        for (int n = 1; n < 13; n += 2) {
            const float tap = kPsSplit2[n < 7 ? n : 12 - n];
            odd.re += lowest[12 - n].re[band] * tap;
            odd.im += lowest[12 - n].im[band] * tap;
        }
        const Value even = { lowest[6].re[band] * kPsSplit2[6], lowest[6].im[band] * kPsSplit2[6] };
        two[band][0] = { even.re + odd.re, even.im + odd.im };
        two[band][1] = { even.re - odd.re, even.im - odd.im };
    }

    for (int i = 0; i < kSubbands; i++) {
        const PsSubband& subband = kPsSubbands[i];
        channels[i] = subband.band == 0 ? eight[subband.filter] : two[subband.band][subband.filter];
    }
    // These bands aren't filtered and come from the present slot, which is the middle one of the
    // 13 that the filters saw.
    for (int i = kSubbands; i < kChannels; i++) {
        const int band = i - kSubbands + kSplitBands;
        channels[i] = { slot.re[band], slot.im[band] };
    }
}

void ParametricStereo::Join(const Value* channels, QmfSlot& slot)
{
    const StereoTables& t = StereoTables::Get();
    // Several subbands add into each of these bands, so they must start at 0; the others are
    // simply overwritten.
    std::fill_n(slot.re, kSplitBands, 0.0f);
    std::fill_n(slot.im, kSplitBands, 0.0f);
    for (int i = 0; i < kSubbands; i++) {
        slot.re[t.band[i]] += channels[i].re;
        slot.im[t.band[i]] += channels[i].im;
    }
    for (int i = kSubbands; i < kChannels; i++) {
        slot.re[t.band[i]] = channels[i].re;
        slot.im[t.band[i]] = channels[i].im;
    }
}

// --- The echo

// Chains of all-pass links blur the signal in time; high bands are only late.
void ParametricStereo::Decorrelate(const Value* in, Value* out)
{
    constexpr int kFirstDelayed = 23;
    constexpr int kFirstShort = 35;
    constexpr int kLongDelay = 14;
    constexpr int kInputDelay = 2;
    const StereoTables& t = StereoTables::Get();
    const auto turned = [](Value v, StereoTables::Turn turn) {
        return Value { v.re * turn.re - v.im * turn.im, v.re * turn.im + v.im * turn.re };
    };
    // The mask needs kMemory to be a power of two and also wraps negative rows: in slot 0, a delay
    // of 14 reads row 2, which is still silent.
    const auto delayed = [this](int slots) { return m_delays[(m_slot - slots) & (kMemory - 1)]; };

    std::copy_n(in, kChannels, m_delays[m_slot & (kMemory - 1)]);
    for (int i = 0; i < kChannels; i++) {
        if (t.band[i] >= kFirstDelayed) {
            out[i] = delayed(t.band[i] >= kFirstShort ? 1 : kLongDelay)[i];
            continue;
        }
        Value value = turned(delayed(kInputDelay)[i], t.inputTurn[i]);
        for (int link = 0; link < 3; link++) {
            const float gain = t.linkGain[link][i];
            const Value late = turned(m_links[link][(m_slot - kPsLinks[link].delay) & 7][i], t.linkTurn[link][i]);
            const Value next = { late.re - gain * value.re, late.im - gain * value.im };
            // With D as the turned delay, each link works out to (D - g) / (1 - gD), which changes
            // phases but not magnitudes. The ring has eight rows, and the old row is read before
            // this write replaces it.
            m_links[link][m_slot & 7][i] = { value.re + gain * next.re, value.im + gain * next.im };
            value = next;
        }
        out[i] = value;
    }
    m_slot++;
}

// The echo of a stroke would be heard by itself.
void ParametricStereo::DampTransients(const Value* in, Value* echo)
{
    constexpr float kPeakDecay = 0.76592834f;
    constexpr float kSmoothing = 0.25f;
    constexpr float kImpact = 1.5f;
    const StereoTables& t = StereoTables::Get();
    float energies[kPsBands] = {};
    for (int i = 0; i < kChannels; i++)
        energies[t.parameter[i]] += in[i].re * in[i].re + in[i].im * in[i].im;
    float gains[kPsBands];
    for (int band = 0; band < kPsBands; band++) {
        const float energy = energies[band];
        // A peak rises at once and then decays, so the gap between it and the energy opens after a
        // stroke, not during it.
        m_peaks[band] = std::max(kPeakDecay * m_peaks[band], energy);
        m_energies[band] += kSmoothing * (energy - m_energies[band]);
        m_differences[band] += kSmoothing * (m_peaks[band] - energy - m_differences[band]);
        const float difference = kImpact * m_differences[band];
        // Silence gives 0 > 0 and thus a gain of 1, without a division. After one slot of energy
        // 100 from rest, a silent one leaves a smoothed energy of 18.75 against 28.7, so the echo
        // falls to about 0.65.
        gains[band] = difference > m_energies[band] ? m_energies[band] / difference : 1;
    }
    for (int i = 0; i < kChannels; i++) {
        echo[i].re *= gains[t.parameter[i]];
        echo[i].im *= gains[t.parameter[i]];
    }
}

// --- A frame

void ParametricStereo::Run(const QmfSlot* lowest, QmfSlot* slots, QmfSlot* right)
{
    static_assert(StereoTables::kChannels == kChannels);
    const StereoTables& t = StereoTables::Get();
    int slot = 0;
    for (int envelope = 0; envelope < m_envelopes; envelope++) {
        const int begin = slot;
        const int end = m_borders[envelope];
        Mix target[kPsBands];
        for (int band = 0; band < kPsBands; band++)
            target[band] = MixOf(envelope, band);
        for (; slot < end; slot++) {
            Value signal[kChannels], echo[kChannels], other[kChannels];
            // Split reads this slot before Join overwrites it with the left channel. The filters
            // also need earlier mono slots, so lowest must not share memory with slots.
            Split(lowest + slot, slots[slot], signal);
            Decorrelate(signal, echo);
            DampTransients(signal, echo);
            // The mix gets there in the last slot of the envelope.
            const float part = float(slot - begin + 1) / float(end - begin);
            // m_mixes is where the previous envelope ended, even in the frame before. In an
            // envelope of 8 slots the first goes an eighth of the way, which avoids jumps.
            Mix mixes[kPsBands];
            for (int band = 0; band < kPsBands; band++) {
                const Mix& from = m_mixes[band];
                const Mix& to = target[band];
                mixes[band] = { from.h11 + part * (to.h11 - from.h11), from.h12 + part * (to.h12 - from.h12),
                    from.h21 + part * (to.h21 - from.h21), from.h22 + part * (to.h22 - from.h22) };
            }
            for (int i = 0; i < kChannels; i++) {
                const Mix& mix = mixes[t.parameter[i]];
                const Value s = signal[i];
                const Value d = echo[i];
                signal[i] = { mix.h11 * s.re + mix.h21 * d.re, mix.h11 * s.im + mix.h21 * d.im };
                other[i] = { mix.h12 * s.re + mix.h22 * d.re, mix.h12 * s.im + mix.h22 * d.im };
            }
            Join(signal, slots[slot]);
            Join(other, right[slot]);
        }
        std::copy_n(target, kPsBands, m_mixes);
    }
}

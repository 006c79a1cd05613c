/*
 * Builds a channel's spectrum above the coded core, one frame of QMF slots at a time. Run first
 * has the low band predicted, flattened and copied upward; then each envelope is measured, given
 * gains for signal, noise and sines, limited, and scaled in place. The steps of an envelope hand
 * their results on through one Gains on the stack. Chirps, gain histories, noise position, sine
 * phase and the last sines are kept in members, so an object must see the frames of a single
 * channel in order.
 */
#include "codecs/sbr/SbrHighBand.h"

#include "codecs/sbr/SbrTables.h"

#include <algorithm>
#include <cmath>
#include <iterator>

// Grid borders count pairs of slots: borders 0, 4, 12 and 18 stand for slots 0, 8, 24 and 36.
static constexpr int kSlotsPerBorder = 2;
static constexpr float kTiny = 1e-12f; // keeps divisions sound

// Clears what belongs to the old bands or the previous frame. m_links needs no clearing because
// Copy rebuilds it in each frame, and dropping m_hasHistory is enough to void both gain histories.
void SbrHighBand::Reset()
{
    // The noise and the sines' phase run on.
    std::fill(std::begin(m_chirps), std::end(m_chirps), 0.0f);
    std::fill(std::begin(m_inverseFiltering), std::end(m_inverseFiltering), uint8_t(0));
    std::fill(std::begin(m_sines), std::end(m_sines), false);
    m_transientFollows = false;
    m_hasHistory = false;
}

void SbrHighBand::Run(const Frame& frame, const QmfSlot* low, QmfSlot* high)
{
    // Copy reads the chirps, so they have to be those of this frame by then.
    UpdateChirps(frame);
    Copy(frame, low, high);
    for (int envelope = 0; envelope < frame.grid->envelopes; envelope++) {
        Gains gains;
        bool sines[64];
        MeasureEnergies(frame, envelope, high, gains);
        FindSines(frame, envelope, sines);
        MakeGains(frame, envelope, sines, gains);
        Limit(frame, gains);
        if (frame.isReal)
            EvenOutLinked(frame, gains);
        Apply(frame, envelope, gains, high);
        // FindSines takes m_sines as the state at the end of the previous frame, so it must stay
        // untouched until the last envelope is done.
        if (envelope == frame.grid->envelopes - 1)
            std::copy(std::begin(sines), std::end(sines), m_sines);
    }
    // Meant for envelope 0 of the next frame. Stored after the loop because this frame's envelope
    // 0 still needed the old value.
    m_transientFollows = frame.grid->HasTransientAtEnd();
}

// --- Copying

// How strongly a band is flattened, moving slowly.
void SbrHighBand::UpdateChirps(const Frame& frame)
{
    constexpr float kLeast = 0.015625f;
    constexpr float kMost = 0.99609375f;
    for (int band = 0; band < frame.bands->noise.count; band++) {
        float& chirp = m_chirps[band];
        const float target = kSbrChirps[m_inverseFiltering[band]][frame.inverseFiltering[band]];
        // A falling chirp keeps a quarter of its old value, a rising one less than a tenth. With a
        // target of 0, a chirp of 0.8 goes to 0.2, then 0.05, then 0.0125, which is below kLeast
        // and becomes 0.
        chirp = target < chirp ? 0.75f * target + 0.25f * chirp : 0.90625f * target + 0.09375f * chirp;
        chirp = chirp < kLeast ? 0 : std::min(chirp, kMost);
        m_inverseFiltering[band] = frame.inverseFiltering[band];
    }
}

// Second-order linear prediction over the whole frame.
SbrHighBand::Prediction SbrHighBand::Predict(const QmfSlot* low, int band, float* reflection) const
{
    float f11 = 0, f22 = 0;
    Value f01 {}, f02 {}, f12 {};
    const auto add = [](Value& sum, Value a, Value b) { // a times conjugate b
        sum.re += a.re * b.re + a.im * b.im;
        sum.im += a.im * b.re - a.re * b.im;
    };
    // Starts at 2 because x2 reaches two slots back. The sums are the covariances of a slot with
    // its two predecessors.
    for (int n = 2; n < kLowSlots; n++) {
        const Value x0 = { low[n].re[band], low[n].im[band] };
        const Value x1 = { low[n - 1].re[band], low[n - 1].im[band] };
        const Value x2 = { low[n - 2].re[band], low[n - 2].im[band] };
        add(f01, x0, x1);
        add(f02, x0, x2);
        add(f12, x1, x2);
        f11 += x1.re * x1.re + x1.im * x1.im;
        f22 += x2.re * x2.re + x2.im * x2.im;
    }

    constexpr float kRelaxation = 1.000001f;
    constexpr float kUnstable = 4;
    // Stays all zero for a silent band, which Copy then turns into a plain copy. The reflection is
    // clamped because its two sums cover slightly different slots, so the quotient can pass 1, and
    // FindLinks would then get a negative share.
    Prediction p {};
    *reflection = f11 > 0 ? std::clamp(-f01.re / f11, -1.0f, 1.0f) : 0;
    // A steady tone makes both products equal. The relaxation keeps a small rest: with f11, f22
    // and the size of f12 all 100, the divisor is about 0.01 instead of 0.
    const float divisor = f22 * f11 - (f12.re * f12.re + f12.im * f12.im) / kRelaxation;
    if (divisor != 0) {
        p.second.re = (f01.re * f12.re - f01.im * f12.im - f02.re * f11) / divisor;
        p.second.im = (f01.re * f12.im + f01.im * f12.re - f02.im * f11) / divisor;
    }
    // Builds on the second coefficient, so it has to come after it. If that stayed 0, this is the
    // plain one-step prediction.
    if (f11 != 0) {
        p.first.re = -(f01.re + p.second.re * f12.re + p.second.im * f12.im) / f11;
        p.first.im = -(f01.im + p.second.im * f12.re - p.second.re * f12.im) / f11;
    }
    // If either coefficient has a magnitude of 4 or more, both are dropped, since one without the
    // other would not fit the sound.
    const auto isStable = [](Value v) { return v.re * v.re + v.im * v.im < kUnstable * kUnstable; };
    return isStable(p.first) && isStable(p.second) ? p : Prediction {};
}

// Neighbours that hold the same sound, by the sign of their reflections.
void SbrHighBand::FindLinks(int count, const float* reflections, float* links) const
{
    std::fill_n(links, 64, 0.0f);
    for (int k = 2; k < count; k++) {
        // The sign that counts alternates from band to band: even bands need a negative
        // reflection, odd ones a positive. With -0.5 in band 4, -0.6 in band 3 and 0.3 in band 2,
        // links[4] becomes 1 and links[3] becomes 1 - 0.36 = 0.64.
        const float sign = k & 1 ? 1.0f : -1.0f;
        const float below = reflections[k - 1];
        if (sign * reflections[k] <= 0)
            continue;
        const float shared = 1 - below * below;
        if (sign * below > 0) {
            links[k] = 1;
            if (sign * reflections[k - 2] < 0)
                links[k - 1] = shared;
        } else if (sign * reflections[k - 2] < 0) {
            links[k] = shared;
        }
    }
}

void SbrHighBand::Copy(const Frame& frame, const QmfSlot* low, QmfSlot* high)
{
    const SbrBands& bands = *frame.bands;
    Prediction predictions[64];
    float reflections[64] = {};
    float links[64];
    // Patches draw only on bands below firstMaster, so these predictions cover each source.
    for (int k = 0; k < bands.firstMaster; k++)
        predictions[k] = Predict(low, k, &reflections[k]);
    FindLinks(bands.firstMaster, reflections, links);
    std::fill(std::begin(m_links), std::end(m_links), 0.0f);

    const int begin = frame.grid->borders[0] * kSlotsPerBorder;
    const int end = frame.grid->borders[frame.grid->envelopes] * kSlotsPerBorder;
    // The patches may end a little below the top of the high band. Bands they don't reach stay
    // silent through this, and unlinked through the fill of m_links.
    std::fill(high + begin, high + end, QmfSlot {});
    for (int i = 0; i < bands.patchCount; i++) {
        const SbrPatch& patch = bands.patches[i];
        for (int j = 0; j < patch.width; j++) {
            const int source = patch.source + j;
            const int target = patch.target + j;
            // The band below the first one of a patch comes from another source, so the two share
            // nothing.
            m_links[target] = j ? links[source] : 0;
            const float chirp = m_chirps[bands.noise.Find(target)];
            const Prediction& p = predictions[source];
            // The chirp scales the first coefficient once and the second twice: 0.5 halves one and
            // quarters the other. A chirp of 0 copies the band as it is, one near 1 takes out
            // nearly all that can be predicted.
            const Value a = { chirp * p.first.re, chirp * p.first.im };
            const Value b = { chirp * chirp * p.second.re, chirp * chirp * p.second.im };
            for (int slot = begin; slot < end; slot++) {
                // kLookAhead makes in[-2] valid for slot 0, where it is the first slot of low.
                const QmfSlot* const in = low + slot + kLookAhead;
                const Value x1 = { in[-1].re[source], in[-1].im[source] };
                const Value x2 = { in[-2].re[source], in[-2].im[source] };
                high[slot].re[target] = in->re[source] + a.re * x1.re - a.im * x1.im + b.re * x2.re - b.im * x2.im;
                high[slot].im[target] = in->im[source] + a.re * x1.im + a.im * x1.re + b.re * x2.im + b.im * x2.re;
            }
        }
    }
}

// --- Gains

void SbrHighBand::MeasureEnergies(const Frame& frame, int envelope, const QmfSlot* high, Gains& gains) const
{
    const SbrBands& bands = *frame.bands;
    const int begin = frame.grid->borders[envelope] * kSlotsPerBorder;
    const int end = frame.grid->borders[envelope + 1] * kSlotsPerBorder;
    // The real form holds only the real half of a band's energy, hence the 2. An envelope must
    // span at least one slot, or this divides by zero.
    const float scale = (frame.isReal ? 2.0f : 1.0f) / float(end - begin);
    for (int k = bands.high.First(); k < bands.high.Last(); k++) {
        float sum = 0;
        for (int slot = begin; slot < end; slot++)
            sum += high[slot].re[k] * high[slot].re[k] + high[slot].im[k] * high[slot].im[k];
        gains.copied[k] = sum * scale;
    }
    // Without interpolation the bands of one table entry share a single mean and so a single gain:
    // energies 1 and 3 both become 2.
    if (frame.header->interpolates)
        return;
    const SbrBands::Table& table = frame.grid->isHighResolution[envelope] ? bands.high : bands.low;
    for (int i = 0; i < table.count; i++) {
        float* const first = gains.copied + table.edges[i];
        float* const last = gains.copied + table.edges[i + 1];
        float sum = 0;
        for (const float* energy = first; energy < last; energy++)
            sum += *energy;
        std::fill(first, last, sum / float(last - first));
    }
}

void SbrHighBand::FindSines(const Frame& frame, int envelope, bool* sines) const
{
    const SbrBands::Table& high = frame.bands->high;
    std::fill_n(sines, 64, false);
    for (int i = 0; i < high.count; i++) {
        const int middle = (high.edges[i] + high.edges[i + 1]) / 2;
        // A new sine waits for the transient envelope, while one that sounded at the end of the
        // last frame goes on from envelope 0.
        sines[middle] = frame.hasSine[i] && (envelope >= frame.grid->TransientEnvelope() || m_sines[middle]);
    }
}

void SbrHighBand::MakeGains(const Frame& frame, int envelope, const bool* sines, Gains& gains) const
{
    const SbrBands& bands = *frame.bands;
    const SbrGrid& grid = *frame.grid;
    const bool isHigh = grid.isHighResolution[envelope];
    const SbrBands::Table& table = isHigh ? bands.high : bands.low;
    const float* const noise = frame.energies->noise[grid.NoiseEnvelopeOf(envelope)];
    gains.hasNoise = envelope != grid.TransientEnvelope() && !(envelope == 0 && m_transientFollows);
    for (int i = 0; i < table.count; i++) {
        const float energy = frame.energies->envelopes[envelope][i];
        const bool hasSine
            = std::find(sines + table.edges[i], sines + table.edges[i + 1], true) != sines + table.edges[i + 1];
        for (int k = table.edges[i]; k < table.edges[i + 1]; k++) {
            const float q = noise[bands.noise.Find(k)];
            gains.coded[k] = energy;
            // The noise ratio q splits the coded energy. With energy 12 and q = 0.5, the copied
            // sound gets 8 and the noise 4. If a sine lies in the entry, it takes the 8 and the
            // copied sound is left with 4. Where noise is off and no sine stands, the copied sound
            // gets all 12.
            const float wanted = hasSine ? energy * q / (1 + q) : energy / (1 + (gains.hasNoise ? q : 0));
            // The 1 keeps a silent copy from dividing by zero.
            gains.signal[k] = std::sqrt(wanted / (1 + gains.copied[k]));
            gains.noise[k] = std::sqrt(energy * q / (1 + q));
            gains.sine[k] = sines[k] ? std::sqrt(energy / (1 + q)) : 0;
        }
    }
}

// Copied bands that were nearly silent must not be blown up; what is lost by that is
// given back to their neighbours.
void SbrHighBand::Limit(const Frame& frame, Gains& gains) const
{
    static constexpr float kLimits[4] = { 0.70795f, 1, 1.41254f, 1e10f };
    constexpr float kHighestGain = 100000;
    constexpr float kHighestBoost = 1.584893f;
    const SbrBands& bands = *frame.bands;

    for (int i = 0; i < bands.limiter.count; i++) {
        const int first = bands.limiter.edges[i];
        const int last = bands.limiter.edges[i + 1];
        float coded = kTiny;
        float copied = kTiny;
        for (int k = first; k < last; k++) {
            coded += gains.coded[k];
            copied += gains.copied[k];
        }
        // No gain may exceed the mean gain of its limiter band by more than the header's factor.
        const float highest = std::min(kHighestGain, kLimits[frame.header->limiterGains] * std::sqrt(coded / copied));
        float sum = kTiny;
        for (int k = first; k < last; k++) {
            // Noise shrinks by the same factor, which keeps its ratio to the signal.
            if (gains.signal[k] > highest) {
                gains.noise[k] *= highest / gains.signal[k];
                gains.signal[k] = highest;
            }
            // Counts the energy Apply will really produce, so noise is left out where Apply skips
            // it: beside no sine, and only while hasNoise is set.
            sum += gains.copied[k] * gains.signal[k] * gains.signal[k] + gains.sine[k] * gains.sine[k];
            if (gains.hasNoise && gains.sine[k] == 0)
                sum += gains.noise[k] * gains.noise[k];
        }
        // With 100 coded and 64 produced the boost is 1.25. With only 25 produced it would be 2,
        // but is held at 1.58, about 4 dB. It drops below 1 if too much was produced.
        const float boost = std::min(kHighestBoost, std::sqrt(coded / sum));
        for (int k = first; k < last; k++) {
            gains.signal[k] *= boost;
            gains.noise[k] *= boost;
            gains.sine[k] *= boost;
        }
    }
}

// Real form: the alias of a sound that two bands share only cancels when both have
// the same gain.
void SbrHighBand::EvenOutLinked(const Frame& frame, Gains& gains) const
{
    const int end = frame.bands->high.Last();
    // A sine on either side breaks the link, as its band has to keep its own gain.
    const auto isLinked = [&](int k) { // to the band below
        return k < end && m_links[k] > 0 && gains.sine[k] == 0 && gains.sine[k - 1] == 0;
    };
    for (int first = frame.bands->high.First(); first < end;) {
        int last = first + 1;
        while (isLinked(last))
            last++;
        float copied = kTiny;
        float total = 0;
        for (int k = first; k < last; k++) {
            copied += gains.copied[k];
            total += gains.copied[k] * gains.signal[k] * gains.signal[k];
        }
        float evened = kTiny;
        for (int k = first; k < last && last > first + 1; k++) {
            // A full link gives a band the mean gain of its run, a weaker one mixes that with its
            // own. Two fully linked bands of copied energy 1 with gains 1 and 3 both get the root
            // of 5.
            const float part = std::max(k > first ? m_links[k] : 0, k + 1 < last ? m_links[k + 1] : 0);
            const float square = part * total / copied + (1 - part) * gains.signal[k] * gains.signal[k];
            gains.signal[k] = std::sqrt(square);
            evened += gains.copied[k] * square;
        }
        // Partial links shift the run's energy, and this brings it back to total.
        for (int k = first; k < last && last > first + 1; k++)
            gains.signal[k] *= std::sqrt(total / evened);
        first = last;
    }
}

// --- Applying them

// Real form: what a sine leaves in the bands beside its own.
void SbrHighBand::AddSines(const Frame& frame, const Gains& gains, QmfSlot& slot) const
{
    static constexpr float kRe[4] = { 1, 0, -1, 0 };
    static constexpr float kIm[4] = { 0, 1, 0, -1 };
    static constexpr float kBeside[4] = { 0, -0.00815f, 0, 0.00815f };
    // A sine turns by a quarter in each slot, so it repeats after four.
    const int phase = m_phase & 3;
    for (int k = frame.bands->high.First(); k < frame.bands->high.Last(); k++) {
        const float sine = gains.sine[k];
        if (sine == 0)
            continue;
        slot.re[k] += sine * kRe[phase];
        if (!frame.isReal) {
            slot.im[k] += k & 1 ? -sine * kIm[phase] : sine * kIm[phase];
            continue;
        }
        // In odd phases the sine's own band gets nothing and the neighbours get opposite traces.
        // For a sine of 1000 in an even band at phase 1, the band below gets -8.15 and the one
        // above 8.15.
        const float beside = k & 1 ? -sine * kBeside[phase] : sine * kBeside[phase];
        slot.re[k - 1] += beside;
        if (k + 1 < 64)
            slot.re[k + 1] -= beside;
    }
}

void SbrHighBand::Apply(const Frame& frame, int envelope, const Gains& gains, QmfSlot* high)
{
    const int first = frame.bands->high.First();
    const int last = frame.bands->high.Last();
    const int begin = frame.grid->borders[envelope] * kSlotsPerBorder;
    const int end = frame.grid->borders[envelope + 1] * kSlotsPerBorder;
    // Envelopes without noise are where a sound sets in, and smoothing would blur its start.
    const bool isSmooth = !frame.header->smoothingOff && gains.hasNoise;
    const auto push = [&](float(*history)[64], const float* now) {
        // With no past yet, the current gains fill all five rows, so that smoothing doesn't fade
        // in from zero.
        if (!m_hasHistory) {
            for (int i = 0; i < 5; i++)
                std::copy(now + first, now + last, history[i] + first);
            return;
        }
        memmove(history[1], history[0], 4 * sizeof(history[0]));
        std::copy(now + first, now + last, history[0] + first);
    };
    const auto smoothed = [&](const float(*history)[64], int k) {
        float sum = 0;
        for (int i = 0; i < 5; i++)
            sum += kSbrSmoothing[i] * history[i][k];
        return sum;
    };

    for (int slot = begin; slot < end; slot++) {
        // Pushed even when this envelope isn't smoothed, because a later one may be and needs the
        // true past. m_hasHistory is set after both pushes, or the noise history would shift
        // rather than fill.
        push(m_signalHistory, gains.signal);
        push(m_noiseHistory, gains.noise);
        m_hasHistory = true;
        for (int k = first; k < last; k++) {
            const float signal = isSmooth ? smoothed(m_signalHistory, k) : gains.signal[k];
            high[slot].re[k] *= signal;
            high[slot].im[k] *= signal;
            // Advances for bands that get no noise as well, so the position depends only on the
            // slots and bands passed.
            const int32_t* const noise = kSbrNoise[m_noiseIndex++ & 511];
            if (!gains.hasNoise || gains.sine[k] != 0)
                continue;
            const float level = (isSmooth ? smoothed(m_noiseHistory, k) : gains.noise[k]) * 1e-5f;
            high[slot].re[k] += level * float(noise[0]);
            if (!frame.isReal)
                high[slot].im[k] += level * float(noise[1]);
        }
        // Comes after the loop because a sine also writes to its neighbours, which would otherwise
        // be scaled afterwards.
        AddSines(frame, gains, high[slot]);
        m_phase++;
    }
}

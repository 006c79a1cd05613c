/*
 * Hides lost frames by repeating the end of the sound before them. After Reset has set the frame
 * size, the caller passes each frame in order to AddGoodFrame or ConcealFrame, which rewrite it in
 * place; both end in PushHistory, so the output runs kDelay samples late. The first loss copies
 * the history and finds its pitch, the next ones lengthen the repeated span and fade it, and long
 * gaps turn silent. The first good frame afterwards is blended with the repetition.
 */
#include "codecs/speech/PacketLossConcealer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

static int16_t Clip(double value)
{
    return int16_t(std::clamp(value, -32768.0, 32767.0));
}

// The weight ends at exactly 1: four samples get 0.25, 0.5, 0.75 and 1. out may be one of the
// inputs, as each sample is read before it is written.
static void CrossFade(int count, const int16_t* first, const int16_t* second, int16_t* out)
{
    for (int i = 0; i < count; i++) {
        const double weight = double(i + 1) / count;
        out[i] = Clip((1 - weight) * first[i] + weight * second[i]);
    }
}

void PacketLossConcealer::Reset(int frameSize)
{
    m_erasures = 0;
    m_frameSize = std::max(frameSize, 0);
    m_fadeStep = m_frameSize ? kFadePerFrame / (2.0 * m_frameSize) : 0;
    m_pitch = m_overlap = m_span = m_offset = 0;
    memset(m_history, 0, sizeof(m_history));
    memset(m_period, 0, sizeof(m_period));
    memset(m_tail, 0, sizeof(m_tail));
}

void PacketLossConcealer::AddGoodFrame(int16_t* frame)
{
    if (m_erasures > 0) {
        int16_t synthetic[kMaxErasures * kEndOverlapStep + kMaxOverlap];
        // The blend grows by kEndOverlapStep for each further lost frame, but stays within the
        // frame.
        const int count = std::min(m_frameSize, (m_erasures - 1) * kEndOverlapStep + m_overlap);
        ReadSynthetic(synthetic, count);
        BlendIntoGoodFrame(frame, synthetic, count);
        m_erasures = 0;
    }
    PushHistory(frame);
}

void PacketLossConcealer::ConcealFrame(int16_t* frame)
{
    if (m_erasures == 0) {
        StartErasure();
        ReadSynthetic(frame, m_frameSize);
    } else if (m_erasures < 3) {
        // One more period repeats, which sounds less like a buzz.
        int16_t before[kMaxOverlap];
        const int offset = m_offset;
        // Reads how the old span would have gone on, to fade from it into the longer one. The
        // offset is then put back, so both cover the same moment.
        ReadSynthetic(before, m_overlap);
        m_offset = offset;
        // Spans are whole pitch periods, so taking periods off keeps the phase.
        while (m_offset > m_pitch)
            m_offset -= m_pitch;
        m_span += m_pitch;
        JoinSpanEnd();
        ReadSynthetic(frame, m_frameSize);
        CrossFade(std::min(m_overlap, m_frameSize), before, frame, frame);
        FadeFrame(frame);
    } else if (m_erasures < kMaxErasures) {
        ReadSynthetic(frame, m_frameSize);
        FadeFrame(frame);
    } else {
        std::fill_n(frame, m_frameSize, int16_t(0));
    }
    // The limit keeps long gaps in the silent branch and bounds the synthetic buffer in
    // AddGoodFrame.
    m_erasures = std::min(m_erasures + 1, kMaxErasures);
    PushHistory(frame);
}

void PacketLossConcealer::StartErasure()
{
    memcpy(m_period, m_history, sizeof(m_period));
    m_pitch = FindPitch();
    m_overlap = m_pitch / 4;
    // JoinSpanEnd overwrites this stretch of m_period. The copy lets it start from the original
    // again each time the span grows.
    memcpy(m_tail, m_period + kHistory - m_overlap, m_overlap * sizeof(int16_t));
    m_offset = 0;
    m_span = m_pitch;
    JoinSpanEnd();
    // These samples are still held back, so they can lead into the repetition.
    const int joined = kHistory - m_overlap;
    memcpy(m_history + joined, m_period + joined, m_overlap * sizeof(int16_t));
}

// The span's end leads over to its start.
void PacketLossConcealer::JoinSpanEnd()
{
    int16_t* const end = m_period + kHistory;
    CrossFade(m_overlap, m_tail, end - m_span - m_overlap, end - m_overlap);
}

// Compares the newest samples with earlier stretches. The first pass tries every second position
// on every second sample, the second one only the neighbours of the best, in full. A higher k is a
// shorter pitch.
int PacketLossConcealer::FindPitch() const
{
    const int16_t* const reference = m_period + kHistory - kCorrelationLength;
    const int16_t* const candidates = m_period + kHistory - kCorrelationSpan;

    // Negative correlation is the opposite phase, no match.
    const auto score = [&](int k, int step) {
        int64_t energy = 0;
        int64_t correlation = 0;
        for (int i = 0; i < kCorrelationLength; i += step) {
            energy += candidates[k + i] * candidates[k + i];
            correlation += candidates[k + i] * reference[i];
        }
        // Squaring the correlation but keeping its sign saves a square root. The floor of 250
        // avoids dividing by 0 and stops near silence from scoring high.
        return double(correlation) * std::abs(double(correlation)) / double(std::max<int64_t>(energy, 250));
    };

    int best = 0;
    double bestScore = score(0, 2);
    for (int k = 2; k <= kPitchRange; k += 2) {
        const double s = score(k, 2);
        // Equal scores go to the later position, hence the shorter pitch.
        if (s >= bestScore) {
            bestScore = s;
            best = k;
        }
    }

    const int last = std::min(best + 1, kPitchRange);
    int fine = std::max(best - 1, 0);
    bestScore = score(fine, 1);
    for (int k = fine + 1; k <= last; k++) {
        const double s = score(k, 1);
        if (s > bestScore) {
            bestScore = s;
            fine = k;
        }
    }
    return kMaxPitch - fine;
}

void PacketLossConcealer::ReadSynthetic(int16_t* out, int count)
{
    const int16_t* const span = m_period + kHistory - m_span;
    for (int i = 0; i < count; i++) {
        out[i] = span[m_offset++];
        if (m_offset >= m_span)
            m_offset = 0;
    }
}

void PacketLossConcealer::FadeFrame(int16_t* frame) const
{
    double gain = ErasureGain();
    for (int i = 0; i < m_frameSize; i++) {
        frame[i] = int16_t(gain * frame[i]);
        gain -= m_fadeStep;
    }
}

void PacketLossConcealer::BlendIntoGoodFrame(int16_t* frame, const int16_t* synthetic, int count) const
{
    // The gain isn't allowed below 0, which would turn the repetition upside down.
    const double gain = std::max(0.0, ErasureGain());
    for (int i = 0; i < count; i++) {
        const double weight = double(i + 1) / count;
        frame[i] = Clip(gain * (1 - weight) * synthetic[i] + weight * frame[i]);
    }
}

// Takes the frame in and gives back what lies kDelay samples earlier.
void PacketLossConcealer::PushHistory(int16_t* frame)
{
    int16_t held[kDelay];
    // Must be saved before the history moves.
    memcpy(held, m_history + kHistory - kDelay, sizeof(held));

    // A frame longer than the history leaves nothing of the old, and only its last kHistory
    // samples go in.
    const int kept = std::max(kHistory - m_frameSize, 0);
    const int added = kHistory - kept;
    memmove(m_history, m_history + added, kept * sizeof(int16_t));
    memcpy(m_history + kept, frame + m_frameSize - added, added * sizeof(int16_t));

    // A frame shorter than kDelay is made up of held samples alone. The history already has the
    // frame's own samples, so they may be overwritten.
    const int fromHeld = std::min(kDelay, m_frameSize);
    memmove(frame + fromHeld, frame, (m_frameSize - fromHeld) * sizeof(int16_t));
    memcpy(frame, held, fromHeld * sizeof(int16_t));
}

#pragma once

#include <cstdint>

// Fills lost frames of 16-bit speech with the last pitch periods, which fade out.
//
// Every frame of a stream passes through, received or lost, and comes back 30
// samples later: that much is held to join a repeated period smoothly. A change of
// the frame size needs a Reset.
class PacketLossConcealer {
public:
    PacketLossConcealer() { Reset(0); }

    void Reset(int frameSize);
    int GetFrameSize() const { return m_frameSize; }

    void AddGoodFrame(int16_t* frame); // in: the received samples, out: this period's sound
    void ConcealFrame(int16_t* frame); // out: this period's sound

private:
    static constexpr int kHistory = 990;
    static constexpr int kMaxPitch = 60;
    static constexpr int kPitchRange = 40; // so the shortest pitch is 20
    static constexpr int kCorrelationLength = 640;
    static constexpr int kCorrelationSpan = kCorrelationLength + kMaxPitch;
    static constexpr int kDelay = 30;
    static constexpr int kEndOverlapStep = 16;
    static constexpr int kMaxErasures = 6;
    static constexpr int kMaxOverlap = kMaxPitch / 4;
    static constexpr double kFadePerFrame = 0.2;

    int FindPitch() const;
    void StartErasure();
    void JoinSpanEnd();
    void ReadSynthetic(int16_t* out, int count);
    void FadeFrame(int16_t* frame) const;
    void BlendIntoGoodFrame(int16_t* frame, const int16_t* synthetic, int count) const;
    void PushHistory(int16_t* frame);
    double ErasureGain() const { return 1.0 - kFadePerFrame * (m_erasures - 1); }

    int m_erasures;  // lost frames in a row, up to kMaxErasures
    int m_frameSize; // samples
    double m_fadeStep;
    int m_pitch;                 // samples
    int m_overlap;               // samples of a cross-fade
    int m_span;                  // the last samples of m_period that repeat: 1 to 3 pitches
    int m_offset;                // of the next synthetic sample in the span
    int16_t m_history[kHistory]; // oldest first
    int16_t m_period[kHistory];  // the history when the erasure began
    int16_t m_tail[kMaxOverlap]; // its end, before it was joined to the span's start
};

#pragma once

#include "capture/sound/TimeScaleBuffer.h"
#include "memory/OwnedPtr.h"

// Makes a stream that lies behind play faster, at the same pitch.
class SoundShifter : public FixedObject {
public:
    // Shortens 16-bit frames in place by one part in divisor; 0 and 1: not at all. The
    // answer is how many frames lie there now. What finds no room waits for Take.
    int Process(int16_t* samples, int frames, int divisor, int capacityBytes, uint32_t format);
    int Take(int16_t* out, int maxFrames); // interleaved like the input

private:
    static constexpr int kPiece = 4096;                                    // frames worked on at a time
    static constexpr int kRoom = kPiece + 2 * TimeScaleBuffer::kMaxOutput; // frames they may give

    void Prepare(int divisor, uint32_t format);
    void ProcessPiece(const int16_t* samples, int frames);
    void Keep(const int16_t* samples, int count);

    OwnedPtr<TimeScaleBuffer> m_mid; // null until a divisor asks for it
    OwnedPtr<TimeScaleBuffer> m_side;
    double m_ratio = 1;
    int m_channels = 1;
    int16_t* m_waiting = nullptr; // finished samples
    int m_waitingCount = 0;
    int m_waitingCapacity = 0;

public:
    SoundShifter() = default;
    ~SoundShifter() { FixedFree(m_waiting); }
    SoundShifter(const SoundShifter&) = delete;
    SoundShifter& operator=(const SoundShifter&) = delete;
};

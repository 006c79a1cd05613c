#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>

// Shortens mono sound without changing its pitch: from each frame a stretch is left out,
// at the place where what comes before and behind it match best.
class TimeScaleBuffer : public FixedObject {
public:
    static constexpr int kMaxOutput = 1500; // samples of one frame

    // Where a frame was joined. The second channel of a sound is cut where the first was.
    struct Joints {
        static constexpr int kMost = 64;
        int offsets[kMost];
        int count = 0;
    };

    TimeScaleBuffer(double ratio, int rate); // input over output, 1 or more
    ~TimeScaleBuffer();
    TimeScaleBuffer(const TimeScaleBuffer&) = delete;
    TimeScaleBuffer& operator=(const TimeScaleBuffer&) = delete;

    void SetRatio(double ratio);
    int GetRate() const { return m_rate; }
    // How many samples another count gives.
    int OutputFor(int count) const { return (m_waiting + count) / m_inputLength * m_outputLength; }
    // Writes OutputFor(count) samples; joints are written, or followed when there are any.
    void Process(const int16_t* input, int count, int16_t* output, Joints& joints);

    static int FrameLengthForRate(int rate);

private:
    void ProcessFrame(int16_t* output, int* offset);
    int FindOffset() const;

    const int m_rate;
    const int m_outputLength; // samples of a frame
    int m_inputLength;
    int m_overlap = 0; // samples behind the last output that the next frame is joined to
    int m_waiting = 0; // input that is no whole frame yet
    double m_ratio;
    int16_t* m_queue; // the waiting input, and what comes to it
    double* m_input;  // a frame of it
    double* m_history;
};

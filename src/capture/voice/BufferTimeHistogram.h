#pragma once

#include <cstdint>

// Learns from how irregularly messages arrive how much of their sound should wait.
//
// Sound is cut into stretches of ten seconds. Each remembers by how much its messages came
// later than the first of their run; a run ends with silence.
class BufferTimeHistogram {
public:
    static constexpr int kLeastMs = 120;
    static constexpr int kMostMs = 500; // in a talk it is better to miss a word than to answer late

    BufferTimeHistogram() { Reset(); }
    void Reset();
    void EndRun();
    void AddSample(uint32_t nowMs, uint32_t timestamp, int durationMs);
    int GetBufferTime() const; // ms

private:
    struct Stretch {
        bool isRunning;
        uint32_t first; // lateness, of the run
        int32_t most;   // later than that
        int64_t sum;    // of what earlier runs spread over

        int64_t Spread() const { return isRunning ? most + sum : sum; }
    };
    static constexpr int kStretches = 16;

    Stretch m_stretches[kStretches];
    int m_current;
    int m_durationMs; // of the current one
};

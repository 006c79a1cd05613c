#pragma once

#include "memory/FixedSizeHeap.h"

#include <cstdint>
#include <memory>

// The windowed-sinc taps that bring sound from one rate to another: a row of 32 for each
// step between two input samples. Shared by all sounds of the process; any thread.
class ResampleFilter : public FixedObject {
public:
    static constexpr int kTaps = 32;

    // Built on first use. The latest ones stay until FreeAll, others as long as a sound uses them: streams may name
    // any rate, and ever new ones.
    static std::shared_ptr<const ResampleFilter> Get(double outputRate, double inputRate, int phases);
    static void FreeAll(); // when no sound is left

    ~ResampleFilter() { FixedFree(m_rows); }

    const float* Row(int phase) const { return m_rows + phase * kTaps; } // 0 to phases
    double OutputRate() const { return m_outputRate; }
    double InputRate() const { return m_inputRate; }
    int Phases() const { return m_phases; }

private:
    ResampleFilter(double outputRate, double inputRate, int phases);
    void Build();

    const double m_outputRate;
    const double m_inputRate;
    const int m_phases;
    float* m_rows;
};

// Brings one sound from its own rate to another, block by block.
class SoundResampler {
public:
    struct Progress {
        int taken; // input frames
        int made;  // output frames
    };

    // 4 to 441 steps, enough for an exact or a good result; 0 for 44100 Hz.
    static int PhaseCount(int inputRate);

    void Select(double outputRate, double inputRate, int phases); // the history stays
    void Forget() { m_filter.reset(); }
    void Reset(); // silence came before
    bool HasFilter() const { return m_filter != nullptr; }

    // Interleaved frames of 1 or 2 channels on the scale of 16 bits. Without a filter
    // every frame comes out as it was, 31 frames later. A null output only makes time pass.
    template <class Sample>
    Progress Run(
        const Sample* input, int inputFrames, int inputChannels, int16_t* output, int outputFrames, int outputChannels);

    // How many frames Run takes to make so many.
    int InputNeeded(int outputFrames) const;

private:
    static constexpr int kTaps = ResampleFilter::kTaps;

    void Push(float left, float right)
    {
        // Written twice, so that the last 32 always lie in a row.
        m_index = (m_index + 1) % kTaps;
        m_left[m_index] = m_left[m_index + kTaps] = left;
        m_right[m_index] = m_right[m_index + kTaps] = right;
    }
    void Filter(const float* row, float& left, float& right) const;

    std::shared_ptr<const ResampleFilter> m_filter;
    double m_phase = 0; // in hertz; below 0: an output frame lies before the next input frame
    int m_index = 0;    // of the newest frame
    alignas(16) float m_left[2 * kTaps] = {};
    alignas(16) float m_right[2 * kTaps] = {};
};

// The sum that the filter makes, one tap after another. Its fast twin is in Run.
void FilterTapsPlain(const float* row, const float* left, const float* right, float& leftOut, float& rightOut);
void FilterTapsSse(const float* row, const float* left, const float* right, float& leftOut, float& rightOut);

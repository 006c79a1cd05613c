#pragma once

// The filter banks around the high band. 32 bands split the core's samples, and 64
// make samples of twice the rate; each band has a value for every slot of 32 core
// samples. A sine comes back 578 samples late.
//
// In the real form, which pairs use, all imaginary parts stay 0.

constexpr int kQmfSlots = 32; // of a frame

struct QmfSlot {
    alignas(16) float re[64];
    alignas(16) float im[64];
};

class QmfAnalysis {
public:
    void Run(const float* samples, bool isReal, QmfSlot* slots); // 1024 samples; sets bands 0 to 31

private:
    static constexpr int kMemory = 288;
    float m_samples[kMemory + 32 * kQmfSlots] = {};
};

class QmfSynthesis {
public:
    void Run(const QmfSlot* slots, bool isReal, float* samples); // 2048 samples

private:
    static constexpr int kMemory = 9;
    alignas(16) float m_history[kMemory + kQmfSlots][128] = {}; // oldest first
};

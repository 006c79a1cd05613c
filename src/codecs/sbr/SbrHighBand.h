#pragma once

#include "codecs/sbr/QmfBanks.h"
#include "codecs/sbr/SbrFrame.h"

// Makes the high band of one channel: copies the low one upward, flattens it, and
// gives it the energies, noise and sines that the stream describes.
//
// In the real form (see QmfBanks.h) what the filter bank's neighbours leave in each
// other has to be kept from growing into audible images.
class SbrHighBand {
public:
    static constexpr int kLookAhead = 2;             // slots of the low band before the first high one
    static constexpr int kLowSlots = kQmfSlots + 8;  // of a frame
    static constexpr int kHighSlots = kQmfSlots + 6; // those that an envelope may reach

    struct Frame {
        const SbrHeader* header;
        const SbrBands* bands;
        const SbrGrid* grid;
        const uint8_t* inverseFiltering;
        const bool* hasSine;
        const SbrEnergies* energies;
        bool isReal;
    };

    void Reset(); // for new bands

    // Fills the slots of the grid from the low band's; slot i of high belongs to slot
    // i + kLookAhead of low.
    void Run(const Frame& frame, const QmfSlot* low, QmfSlot* high);

private:
    struct Value {
        float re;
        float im;
    };
    struct Prediction { // from the two slots before
        Value first;
        Value second;
    };
    struct Gains {
        bool hasNoise; // false where a sound sets in
        float signal[64];
        float noise[64];
        float sine[64];
        float copied[64]; // mean energy of the copied band
        float coded[64];  // and what it should be
    };

    void UpdateChirps(const Frame& frame);
    void Copy(const Frame& frame, const QmfSlot* low, QmfSlot* high);
    Prediction Predict(const QmfSlot* low, int band, float* reflection) const;
    void FindLinks(int count, const float* reflections, float* links) const;

    void MeasureEnergies(const Frame& frame, int envelope, const QmfSlot* high, Gains& gains) const;
    void FindSines(const Frame& frame, int envelope, bool* sines) const;
    void MakeGains(const Frame& frame, int envelope, const bool* sines, Gains& gains) const;
    void Limit(const Frame& frame, Gains& gains) const;
    void EvenOutLinked(const Frame& frame, Gains& gains) const;
    void Apply(const Frame& frame, int envelope, const Gains& gains, QmfSlot* high);
    void AddSines(const Frame& frame, const Gains& gains, QmfSlot& slot) const;

    float m_chirps[kSbrMaxNoiseBands] = {};
    uint8_t m_inverseFiltering[kSbrMaxNoiseBands] = {};
    float m_links[64] = {}; // real form: how much a band shares with the one below
    bool m_sines[64] = {};  // that sounded last
    bool m_transientFollows = false;
    bool m_hasHistory = false;
    float m_signalHistory[5][64] = {}; // gains of this slot and those before
    float m_noiseHistory[5][64] = {};
    uint32_t m_noiseIndex = 0;
    uint32_t m_phase = 0;
};

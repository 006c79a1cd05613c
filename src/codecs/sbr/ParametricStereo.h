#pragma once

#include "codecs/BitReader.h"
#include "codecs/sbr/QmfBanks.h"

// Makes two channels of one: the signal itself and a diffuse echo of it are mixed
// as the stream's levels and coherences ask, in 20 bands.

constexpr int kPsBands = 20;
constexpr int kPsMaxEnvelopes = 5; // 4 coded, and one up to the end of the frame

// What a frame says. Fields keep their values while no new header comes, so one
// record reads frame after frame.
struct PsFrame {
    // Moves past the data, whose end the caller knows. False for modes of the future.
    bool ParsePsData(BitReader& reader);

    struct Parameters { // changes, in the band count that was sent
        bool overTime;
        int8_t values[34];
    };

    bool hasLevels = false;
    bool hasCoherences = false;
    int levelMode = 0; // 10, 20 or 34 bands; from 3 on with fine steps
    int coherenceMode = 0;
    bool hasExtension = false;
    int envelopes = 0;
    int borders[kPsMaxEnvelopes]; // slots where envelopes end
    Parameters levels[4];
    Parameters coherences[4];
};

class ParametricStereo {
public:
    // The parameters of a frame; null goes on with those before.
    void SetFrame(const PsFrame* frame);

    // Slots hold the mono signal and become the left channel. The three lowest bands
    // are taken from lowest, which begins 6 slots earlier and ends 6 later: that far
    // do their filters look.
    void Run(const QmfSlot* lowest, QmfSlot* slots, QmfSlot* right);

    const int8_t* Levels(int envelope) const { return m_levels[envelope]; }
    const int8_t* Coherences(int envelope) const { return m_coherences[envelope]; }

private:
    static constexpr int kSubbands = 10; // of the lowest bands
    static constexpr int kSplitBands = 3;
    static constexpr int kChannels = kSubbands + 64 - kSplitBands; // subbands, then the other bands
    static constexpr int kMemory = 16;                             // slots

    struct Value {
        float re;
        float im;
    };
    struct Mix {
        float h11 = 1, h12 = 1, h21 = 0, h22 = 0;
    };

    struct Held { // the last indexes, in the band count that they were sent in
        int count = kPsBands;
        int8_t values[34] = {};
    };

    static void Decode(const PsFrame::Parameters* coded, int envelopes, int count, int lowest, int highest, Held& held,
        int8_t (*out)[kPsBands]);
    void SetBorders(const PsFrame& frame);
    static void Split(const QmfSlot* lowest, const QmfSlot& slot, Value* channels);
    static void Join(const Value* channels, QmfSlot& slot);
    void Decorrelate(const Value* in, Value* out);
    void DampTransients(const Value* in, Value* echo);
    Mix MixOf(int envelope, int band) const;

    Held m_heldLevels;
    Held m_heldCoherences;
    int8_t m_levels[kPsMaxEnvelopes][kPsBands] = {};
    int8_t m_coherences[kPsMaxEnvelopes][kPsBands] = {};
    bool m_isFine = false;
    int m_envelopes = 1;
    int m_borders[kPsMaxEnvelopes] = { kQmfSlots };

    Mix m_mixes[kPsBands];
    int m_slot = 0; // runs on; rows of the delays are taken modulo
    Value m_delays[kMemory][kChannels] = {};
    Value m_links[3][8][kChannels] = {};
    float m_peaks[kPsBands] = {};
    float m_energies[kPsBands] = {};
    float m_differences[kPsBands] = {};
};

#pragma once

#include "codecs/aac/AacChannel.h"
#include "codecs/sbr/SbrHighBand.h"

#include <memory>

// Doubles the rate of one channel element and adds its high band. A single channel
// can become two, when the stream says how.
class SbrDecoder : public FixedObject {
public:
    static constexpr int kOutputSamples = 2 * kAacFrameSamples;

    explicit SbrDecoder(int coreRate);

    // Samples of count channels (1 or 2) to twice as many each in out, channel after
    // channel; it has room for two. The answer is how many came out: none before the stream has
    // described its high band.
    int Process(const AacSbrPayload& payload, const float* const* samples, int count, bool isLfe, float* out);

private:
    static constexpr int kCoreBands = 32;
    // The low band of a frame begins with slots of the frame before. The filters of
    // parametric stereo look back furthest.
    static constexpr int kOldSlots = 12;
    static constexpr int kExtraSlots = kOldSlots - (SbrHighBand::kLowSlots - kQmfSlots);

    struct Channel : FixedObject {
        QmfAnalysis analysis;
        QmfSynthesis synthesis;
        SbrHighBand highBand;
        QmfSlot low[kOldSlots + kQmfSlots] = {};
        QmfSlot high[SbrHighBand::kHighSlots] = {};

        SbrLastLevels levels;
        // What the last envelope had, in place of a frame that is lost.
        SbrEnergies energies {};
        bool hasSine[kSbrMaxBands] = {};
        uint8_t inverseFiltering[kSbrMaxNoiseBands] = {};

        int overhang = 0;  // of the last envelope into this frame
        int crossover = 0; // of the frame before
    };
    struct Stereo : FixedObject {
        ParametricStereo tool;
        QmfSynthesis synthesis;
        QmfSlot right[kQmfSlots];
    };

    bool ReadPayload(const AacSbrPayload& payload, int count, SbrFrame& frame);
    bool ReadHeader(BitReader& reader);
    void ResetBands();
    void TakeFrame(const SbrFrame& frame, int count, SbrEnergies* energies);
    void MakeHighBand(Channel& channel, const SbrChannelFrame* frame, const SbrEnergies& energies, bool isReal);
    static void Join(Channel& channel, int crossover, int overhang, QmfSlot* slots);

    int m_rate; // of the output
    bool m_hasBands = false;
    bool m_isActive = false;
    SbrHeader m_header;
    SbrBands m_bands {};
    PsFrame m_stereoFrame; // its header stays in force
    std::unique_ptr<Channel> m_channels[2];
    std::unique_ptr<Stereo> m_stereo; // from the first frame that has any
};

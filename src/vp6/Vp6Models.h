#pragma once

#include "vp6/Vp6Tables.h"

// What a stream has taught its two ends so far. Encoder and decoder keep one each and
// change it in the same way with every frame.

// The order in which a block's coefficients are sent.
struct Vp6ScanOrder {
    uint8_t order[64];  // the index in zigzag order
    uint8_t extent[64]; // one for each position: how much of a block that ends there is to be transformed

    void Build(const uint8_t (&bands)[64], int version);
};

// Chances for the mode of a macroblock, by what its neighbours' vectors look like and by
// the mode before it.
struct Vp6ModeProbabilities {
    uint8_t same[kVp6ModeCount];
    uint8_t tree[kVp6ModeCount][9];
};

struct Vp6Models {
    int version = 0;
    Vp6ModeStatistics modeStatistics[3];
    Vp6VectorModel vectors[2]; // x, y
    uint8_t dc[2][11];         // of luma and chroma
    uint8_t runs[2][14];
    uint8_t ac[3][2][6][11]; // by the size of the coefficient before, plane and band
    uint8_t bands[64];

    // These follow from the others.
    Vp6ModeProbabilities modes[3];
    uint8_t dcContext[2][3][5]; // by how many neighbours have a DC
    Vp6ScanOrder scan;

    void ResetForKeyFrame(int streamVersion); // all but DC and AC, which a key frame always sends
    void DeriveModeProbabilities();
    void DeriveDcContexts();
};

// Whether a block beside this one has a DC, and which; the next one is predicted from it.
struct Vp6DcNeighbour {
    uint8_t isNotZero = 0;
    Vp6Reference reference = kVp6Outside;
    int16_t dc = 0;
};

// What the DC of a frame's next blocks is predicted from.
class Vp6DcPredictor {
public:
    static constexpr int kMaxColumns = 256; // of macroblocks

    void StartFrame();
    void StartRow();

    Vp6DcNeighbour& Above(int column, int block)
    {
        return m_above[kPlaces[block].above + column * kPlaces[block].aboveStep];
    }
    Vp6DcNeighbour& Left(int block) { return m_left[kPlaces[block].left]; }

    // Around one macroblock, so that it can be coded for a trial.
    struct Surroundings {
        Vp6DcNeighbour above[4];
        Vp6DcNeighbour left[4];
        int16_t last[3][3];
    };
    Surroundings Save(int column) const;
    void Restore(int column, const Surroundings& saved);

    int Predict(int column, int block, Vp6Reference reference)
    {
        const Vp6DcNeighbour& left = Left(block);
        const Vp6DcNeighbour& above = Above(column, block);
        if (above.reference == reference)
            return left.reference == reference ? int16_t(above.dc + left.dc) / 2 : above.dc;
        return left.reference == reference ? left.dc : m_last[kPlaces[block].plane][reference];
    }
    void Set(int column, int block, Vp6Reference reference, int dc)
    {
        for (Vp6DcNeighbour* neighbour : { &Left(block), &Above(column, block) }) {
            neighbour->reference = reference;
            neighbour->dc = int16_t(dc);
        }
        m_last[kPlaces[block].plane][reference] = int16_t(dc);
    }

private:
    struct Place { // of a macroblock's blocks
        uint8_t plane;
        uint8_t left;
        uint8_t aboveStep; // to the next macroblock
        uint16_t above;
    };
    static constexpr int kChroma = kMaxColumns * 2;
    static constexpr Place kPlaces[6] = { { 0, 0, 2, 0 }, { 0, 0, 2, 1 }, { 0, 1, 2, 0 }, { 0, 1, 2, 1 },
        { 1, 2, 1, kChroma }, { 2, 3, 1, kChroma + kMaxColumns } };

    Vp6DcNeighbour m_above[kMaxColumns * 4]; // luma, then u and v
    Vp6DcNeighbour m_left[4];                // two of luma
    int16_t m_last[3][3];                    // by plane and reference
};

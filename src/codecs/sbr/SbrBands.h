#pragma once

#include "codecs/BitReader.h"

// How the high band is divided. A stream's header chooses; everything derives from it.

struct SbrHeader {
    int coarseSteps = 1; // 3 dB instead of 1.5
    int startFrequency = 5;
    int stopFrequency = 0;
    int crossoverBand = 0;
    int frequencyScale = 2;
    int alterScale = 1;
    int noiseBands = 2;
    int limiterBands = 2;
    int limiterGains = 2;
    int interpolates = 1;
    int smoothingOff = 1;

    static SbrHeader Read(BitReader& reader); // keeps nothing of the one before
    bool HasSameBands(const SbrHeader& other) const;
};

constexpr int kSbrMaxBands = 48;
constexpr int kSbrMaxNoiseBands = 5;

struct SbrPatch { // where a piece of the high band is copied from
    int source;
    int width;
    int target;
};

// Edges are bands of the filter bank; a table of n bands has n + 1 edges.
struct SbrBands {
    struct Table {
        int count = 0;
        uint8_t edges[kSbrMaxBands + 1];

        int First() const { return edges[0]; }
        int Last() const { return edges[count]; }
        int Find(int band) const; // which one holds it
    };

    int firstMaster; // k0: the high band is made of what lies below
    Table master;
    Table high; // resolutions of the envelopes
    Table low;
    Table noise;
    Table limiter;
    int patchCount;
    SbrPatch patches[6];

    // False when a header asks for what can't be; then nothing has changed.
    static bool DeriveSbrTables(int rate, const SbrHeader& header, SbrBands& bands);
    bool DeriveLimiter(int limiterBands);

private:
    bool DeriveMaster(int rate, const SbrHeader& header);
    bool DeriveResolutions(const SbrHeader& header);
    bool DerivePatches(int goal);
};

// Twice the core's rate, unless that is high already.
int SbrRateOf(int coreRate);

#pragma once

#include <cstdint>

// The constants of spectral band replication.

struct SbrRate {
    int rate;         // Hz, of the output
    int minStop;      // the lowest band where the high band can end
    int goal;         // patches aim here
    int8_t start[16]; // by bs_start_freq, from the usual first band
};
extern const SbrRate kSbrRates[6];

extern const float kSbrChirps[4][4];    // by the band's inverse filtering before and now
extern const float kSbrSmoothing[5];    // weights of a slot and the four before it
extern const float kSbrWindow[321];     // of both filter banks, first half
extern const int32_t kSbrNoise[512][2]; // real and imaginary, times 100000

// Codes of the changes -range to range, as PrefixCode wants them.
struct SbrCodeTable {
    const uint32_t* codes;
    int range;
};

enum SbrCodebook {
    kEnvelopeTime, // 1.5 dB steps
    kEnvelopeFrequency,
    kBalanceTime, // the second of two coupled channels
    kBalanceFrequency,
    kEnvelopeTimeCoarse,      // 3 dB steps
    kEnvelopeFrequencyCoarse, // also noise
    kBalanceTimeCoarse,
    kBalanceFrequencyCoarse, // also noise
    kNoiseTime,
    kNoiseBalanceTime,
    kSbrCodebooks
};
extern const SbrCodeTable kSbrCodes[kSbrCodebooks];

#pragma once

#include "codecs/TestBits.h"
#include "codecs/aac/AacChannel.h"
#include "codecs/sbr/PsTables.h"
#include "codecs/sbr/SbrTables.h"

#include <algorithm>

// Descriptions of a high band, written bit by bit for tests. The bands are those of
// bs_start_freq 5 and bs_stop_freq 9 at 44100 Hz: 8 low-resolution ones from band 14
// to 47, 16 high-resolution ones and 3 for noise.
struct SbrTestPayload {
    int channels = 1;
    int level = 40; // 64 * 2^(level / 2)
    int tilt = 0;   // added from each low-resolution band to the next
    int noise = 30; // 2^(6 - noise)
    int sine = -1;  // high-resolution band that has one
    bool hasHeader = true;
    bool hasStereo = false;
    int stereoLevel = 0;     // index from -7 to 7
    int stereoCoherence = 0; // index from 0 to 7

    static TestBits& AddChange(TestBits& bits, const SbrCodeTable& table, int change)
    {
        return bits.AddCode(table.codes[change + table.range]);
    }

    TestBits Stereo() const
    {
        TestBits bits;
        bits.Add(2, 2).Add(1, 1).Add(1, 1).Add(0, 3).Add(1, 1).Add(0, 3).Add(0, 1); // 10 bands each
        bits.Add(0, 1).Add(1, 2);                                                   // one envelope
        bits.Add(0, 1);
        for (int band = 0; band < 10; band++)
            AddChange(bits, kPsCodes[kLevelFrequency], band ? 0 : stereoLevel);
        bits.Add(0, 1);
        for (int band = 0; band < 10; band++)
            AddChange(bits, kPsCodes[kCoherenceFrequency], band ? 0 : stereoCoherence);
        return bits.PadToByte();
    }

    TestBits Bits() const
    {
        TestBits bits;
        bits.Add(0, 4).Add(hasHeader, 1);
        if (hasHeader) // without limiter and smoothing
            bits.Add(0, 1).Add(5, 4).Add(9, 4).Add(0, 3).Add(0, 2).Add(0, 1).Add(1, 1).Add(2, 2).Add(3, 2).Add(3, 2);
        bits.Add(0, 1);
        if (channels == 2)
            bits.Add(0, 1); // not coupled
        for (int i = 0; i < channels; i++)
            bits.Add(0, 2).Add(0, 2).Add(0, 1); // one envelope of low resolution
        bits.Add(0, 2 * channels).Add(0, 6 * channels);
        for (int i = 0; i < channels; i++) {
            bits.Add(level, 7);
            for (int band = 1; band < 8; band++)
                AddChange(bits, kSbrCodes[kEnvelopeFrequency], tilt);
        }
        for (int i = 0; i < channels; i++) {
            bits.Add(noise, 5);
            for (int band = 1; band < 3; band++)
                AddChange(bits, kSbrCodes[kEnvelopeFrequencyCoarse], 0);
        }
        for (int i = 0; i < channels; i++) {
            bits.Add(sine >= 0, 1);
            for (int band = 0; band < 16 && sine >= 0; band++)
                bits.Add(band == sine, 1);
        }
        bits.Add(hasStereo, 1);
        if (hasStereo) {
            const TestBits stereo = Stereo();
            bits.Add(stereo.Count() / 8, 4).Add(stereo);
        }
        return bits.PadToByte();
    }

    AacSbrPayload Make() const
    {
        const std::vector<uint8_t> bytes = Bits().Bytes();
        AacSbrPayload payload;
        payload.element = channels - 1;
        payload.extension = 13;
        payload.count = int(bytes.size());
        std::copy(bytes.begin(), bytes.end(), payload.bytes);
        return payload;
    }
};

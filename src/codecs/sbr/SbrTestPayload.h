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
    bool hasChecksum = false;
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

    // The rest of a division by the checksum's polynomial.
    static uint32_t Checksum(const TestBits& bits)
    {
        std::vector<int> rest;
        for (int i = 0; i < bits.Count(); i++)
            rest.push_back(bits.Bytes()[size_t(i / 8)] >> (7 - i % 8) & 1);
        rest.resize(rest.size() + 10);
        for (int i = 0; i < bits.Count(); i++) {
            for (int k = 10; rest[size_t(i)] && k >= 0; k--)
                rest[size_t(i + k)] ^= 0x633 >> (10 - k) & 1;
        }
        uint32_t last = 0;
        for (int i = 0; i < 10; i++)
            last = last << 1 | uint32_t(rest[size_t(bits.Count() + i)]);
        return last;
    }

    TestBits Bits() const
    {
        TestBits content = Content();
        if (!hasChecksum)
            return TestBits().Add(0, 4).Add(content).PadToByte();
        while ((14 + content.Count()) % 8)
            content.Add(0, 1);
        return TestBits().Add(0, 4).Add(Checksum(content), 10).Add(content);
    }

    TestBits Content() const
    {
        TestBits bits;
        bits.Add(hasHeader, 1);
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
        return bits;
    }

    AacSbrPayload Make() const
    {
        const std::vector<uint8_t> bytes = Bits().Bytes();
        AacSbrPayload payload;
        payload.element = channels - 1;
        payload.extension = hasChecksum ? 14 : 13;
        payload.count = int(bytes.size());
        std::copy(bytes.begin(), bytes.end(), payload.bytes);
        return payload;
    }
};

/*
 * Tests spectral band replication from its parts up to the whole decoder. The filter banks are run
 * back to back, band tables are checked for one known header and then for a sweep of headers, and
 * two fixed payloads are read and compared value by value. The sound tests feed tones, noise or
 * silence with made-up payloads through SbrDecoder and measure energies in the output. Decoders,
 * filter banks and readers keep state between calls, so the order of calls within a test matters.
 */
#include "codecs/TestSound.h"
#include "codecs/sbr/SbrBank.h"
#include "codecs/sbr/SbrTestPayload.h"
#include "tools/testkit/HeapTest.h"

// --- Filter banks

static std::vector<float> ThroughBanks(const std::vector<double>& core, bool isReal)
{
    // Both banks live across the loop because each frame continues the one before. 1024 samples go
    // in and 2048 come out, and a partial frame at the end is dropped.
    QmfAnalysis analysis;
    QmfSynthesis synthesis;
    std::vector<float> out;
    for (size_t at = 0; at + 1024 <= core.size(); at += 1024) {
        const std::vector<float> in(core.begin() + at, core.begin() + at + 1024);
        std::vector<QmfSlot> slots(kQmfSlots);
        analysis.Run(in.data(), isReal, slots.data());
        out.resize(out.size() + 2048);
        synthesis.Run(slots.data(), isReal, out.data() + out.size() - 2048);
    }
    return out;
}

TEST(QmfBanks, SinesComeBackAtTwiceTheRate)
{
    for (double hz : { 500.0, 3210.0, 7777.0 }) {
        for (bool isReal : { false, true }) {
            SCOPED_TRACE(testing::Message() << hz << " Hz" << (isReal ? ", real" : ""));
            // Twice the samples at twice the rate last equally long, so both signals can be
            // compared directly once the banks' delay of 578 output samples is taken off.
            const std::vector<float> out = ThroughBanks(MakeTones(22050, 16 * 1024, { { hz, 10000 } }), isReal);
            const std::vector<double> expected = MakeTones(44100, 32 * 1024, { { hz, 10000 } });
            EXPECT_GT(SignalToNoise(expected, out, 578), 50);
        }
    }
}

// --- The description of the high band

static std::vector<int> Edges(const SbrBands::Table& table)
{
    // A table of count bands has count + 1 edges, the last being the end of the last band.
    return { table.edges, table.edges + table.count + 1 };
}

static SbrHeader UsualHeader()
{
    SbrHeader header;
    header.stopFrequency = 9;
    return header;
}

TEST(SbrBands, DerivesTables)
{
    SbrBands bands;
    ASSERT_TRUE(SbrBands::DeriveSbrTables(44100, UsualHeader(), bands));
    // The tables build on each other: low takes every second edge of high, and the limiter has
    // edges at 26 and 36, where the second and third patch begin.
    EXPECT_EQ(Edges(bands.high), (std::vector { 14, 15, 16, 17, 18, 19, 20, 22, 24, 26, 28, 30, 33, 36, 39, 43, 47 }));
    EXPECT_EQ(Edges(bands.low), (std::vector { 14, 16, 18, 20, 24, 28, 33, 39, 47 }));
    EXPECT_EQ(Edges(bands.noise), (std::vector { 14, 18, 28, 47 }));
    EXPECT_EQ(Edges(bands.limiter), (std::vector { 14, 18, 26, 36, 47 }));
    ASSERT_EQ(bands.patchCount, 3);
    // Source, width and target. The targets join up: 14 + 12 = 26, 26 + 10 = 36, and 36 + 11 = 47,
    // the end of the high band.
    const int patches[3][3] = { { 2, 12, 14 }, { 4, 10, 26 }, { 2, 11, 36 } };
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(bands.patches[i].source, patches[i][0]);
        EXPECT_EQ(bands.patches[i].width, patches[i][1]);
        EXPECT_EQ(bands.patches[i].target, patches[i][2]);
    }
}

// Whatever a header says: either it is refused, or the tables fit together.
TEST(SbrBands, EveryHeaderIsSoundOrRefused)
{
    int accepted = 0;
    for (int rate : { 16000, 22050, 24000, 32000, 44100, 48000, 64000 }) {
        // The 16 bits of i are cut into the header's fields, so i = 0x95 means start 5 and stop 9
        // with the rest 0. The noise and limiter settings share two bits and vary together.
        for (int i = 0; i < 1 << 16; i++) {
            SbrHeader header;
            header.startFrequency = i & 15;
            header.stopFrequency = i >> 4 & 15;
            header.crossoverBand = i >> 8 & 7;
            header.frequencyScale = i >> 11 & 3;
            header.alterScale = i >> 13 & 1;
            header.noiseBands = header.limiterBands = i >> 14 & 3;
            SbrBands bands;
            if (!SbrBands::DeriveSbrTables(rate, header, bands))
                continue;
            accepted++;
            // This rate must be refused whatever the header says.
            ASSERT_NE(rate, 64000);
            for (const SbrBands::Table* table : { &bands.master, &bands.high, &bands.low, &bands.limiter }) {
                ASSERT_GE(table->count, 1);
                ASSERT_TRUE(std::is_sorted(table->edges, table->edges + table->count + 1));
                ASSERT_EQ(table->Last(), bands.high.Last());
            }
            // Patches have to follow each other without gap or overlap from the first high band
            // on.
            int target = bands.high.First();
            for (int p = 0; p < bands.patchCount; p++) {
                const SbrPatch& patch = bands.patches[p];
                ASSERT_EQ(patch.target, target);
                ASSERT_GE(patch.source, 1);
                // SbrHighBand predicts only the bands below firstMaster, so a source beyond them
                // would have no prediction.
                ASSERT_LE(patch.source + patch.width, bands.firstMaster);
                target += patch.width;
            }
            // The patches may fall short of the top by two bands at most, but must not pass it.
            ASSERT_GT(target, bands.high.Last() - 3);
            ASSERT_LE(target, bands.high.Last());
        }
    }
    // Keeps the test from passing because nearly all was refused. There are 7 * 65536 = 458752
    // headers in the sweep.
    EXPECT_GT(accepted, 100000);
}

static std::vector<uint8_t> FromHex(const char* text)
{
    // Two digits make a byte, so "0D64" gives 13 and 100. An odd digit at the end is ignored.
    std::vector<uint8_t> out;
    for (; text[0] && text[1]; text += 2)
        out.push_back(uint8_t(std::stoi(std::string(text, 2), nullptr, 16)));
    return out;
}

static SbrFrame ReadFrame(const std::vector<uint8_t>& payload, bool isPair, SbrBands& bands)
{
    // Each step needs the one before: the header yields the bands, and the bands tell how many
    // values the frame holds. The checks are EXPECT because ASSERT can't be used in a function
    // that returns a value.
    BitReader reader(payload.data(), payload.size(), BitReader::kOnes);
    reader.Skip(4);
    EXPECT_TRUE(reader.ReadFlag());
    const SbrHeader header = SbrHeader::Read(reader);
    EXPECT_TRUE(header.HasSameBands(UsualHeader()));
    EXPECT_TRUE(SbrBands::DeriveSbrTables(44100, header, bands));
    SbrFrame frame;
    EXPECT_TRUE(frame.Read(reader, header, bands, isPair));
    // Ending exactly at the last byte shows that no field was read too short or too long by a byte
    // or more.
    EXPECT_EQ(reader.BytesUsed(), payload.size());
    // isPair counts as 0 or 1 here, so this decodes one channel or two. The empty levels stand in
    // for a previous frame.
    for (int i = 0; i <= isPair; i++)
        EXPECT_TRUE(DecodeSbrLevels(bands, {}, i == 1, frame.channels[i]));
    return frame;
}

template <class T> static std::vector<int> First(const T* values, int count)
{
    // Widens flags and small integers to int, so that they compare with plain lists and print as
    // numbers.
    return { values, values + count };
}

// A single channel with parametric stereo inside.
static const char* const kSinglePayload
    = "0D641DAB64AD46B6BEDF9BDEEFAEFCFCF9EFFCFFCFFF7FFFD5FFDFFF1FFFB3FFE9FFEBFEFFFD7F"
      "FEBFFEBFFDBFFECFFFDC8FCF7E484007C06CC8AF1B9BC9DEBBAC6732398D60B46400";
static const char* const kCoupledPayload = "0D641DAB400033C2FBDC0CF1DEDBB38DBC00";

TEST(SbrFrame, ReadsASingleChannel)
{
    SbrBands bands;
    const SbrFrame frame = ReadFrame(FromHex(kSinglePayload), false, bands);
    const SbrChannelFrame& channel = frame.channels[0];
    ASSERT_EQ(channel.grid.envelopes, 3);
    // Three envelopes need four borders. The first has high resolution and so 16 values, the
    // others 8, which matches the band counts in DerivesTables.
    EXPECT_EQ(First(channel.grid.borders, 4), (std::vector { 0, 4, 12, 18 }));
    EXPECT_EQ(First(channel.grid.isHighResolution, 3), (std::vector { 1, 0, 0 }));
    EXPECT_EQ(channel.grid.noiseEnvelopes, 2);
    EXPECT_EQ(channel.grid.noiseBorder, 2);
    EXPECT_EQ(channel.grid.TransientEnvelope(), 2);
    const auto* const envelopes = channel.levels.envelopes;
    EXPECT_EQ(
        First(envelopes[0], 16), (std::vector { 23, 24, 25, 28, 29, 31, 33, 31, 28, 27, 25, 28, 31, 28, 28, 30 }));
    EXPECT_EQ(First(envelopes[1], 8), (std::vector { 17, 19, 16, 16, 18, 17, 16, 14 }));
    EXPECT_EQ(First(envelopes[2], 8), (std::vector { 26, 24, 27, 27, 27, 27, 28, 28 }));
    EXPECT_EQ(First(channel.levels.noise[0], 3), (std::vector { 8, 11, 13 }));
    EXPECT_EQ(First(channel.levels.noise[1], 3), (std::vector { 11, 12, 13 }));
    EXPECT_EQ(First(channel.inverseFiltering, 3), (std::vector { 1, 2, 3 }));
    EXPECT_EQ(First(channel.hasSine, 16), (std::vector { 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0 }));

    ASSERT_TRUE(frame.hasStereo);
    ParametricStereo stereo;
    stereo.SetFrame(&frame.stereo);
    EXPECT_EQ(First(stereo.Levels(0), 20),
        (std::vector { -1, 2, 2, 0, 2, 0, 3, 4, 1, -2, -2, -5, -7, -7, -5, -5, -3, 0, 2, 3 }));
    EXPECT_EQ(
        First(stereo.Coherences(0), 20), (std::vector { 2, 2, 1, 1, 1, 0, 1, 0, 0, 0, 0, 0, 1, 0, 1, 1, 1, 0, 0, 1 }));
}

TEST(SbrFrame, ReadsACoupledPair)
{
    SbrBands bands;
    const SbrFrame frame = ReadFrame(FromHex(kCoupledPayload), true, bands);
    ASSERT_TRUE(frame.isCoupled);
    ASSERT_EQ(frame.channels[0].grid.envelopes, 1);
    EXPECT_EQ(First(frame.channels[0].levels.envelopes[0], 8), (std::vector { 51, 48, 48, 46, 50, 53, 50, 50 }));
    EXPECT_EQ(First(frame.channels[1].levels.envelopes[0], 8), (std::vector { 28, 32, 34, 36, 32, 34, 34, 30 }));
    EXPECT_EQ(First(frame.channels[0].levels.noise[0], 3), (std::vector { 6, 6, 8 }));
    EXPECT_EQ(First(frame.channels[1].levels.noise[0], 3), (std::vector { 12, 14, 18 }));
    SbrEnergies energies[2];
    // The first channel carries the level of both, the second their balance. For level 51 the
    // energies add up to 64 * 2^(51 / 2 + 1), about 6.074e9, and are split here 4 to 1. Comparing
    // quotients with 1 makes the tolerance relative.
    DequantizeCoupledSbr(bands, frame.channels[0], frame.channels[1], energies);
    EXPECT_NEAR(energies[0].envelopes[0][0] / 4.8592e9, 1, 1e-4);
    EXPECT_NEAR(energies[1].envelopes[0][0] / 1.2148e9, 1, 1e-4);
}

// --- Sound

class SbrSoundTest : public HeapTest {
protected:
    using Sound = std::vector<float>;

    static std::vector<double> Noise(int count)
    {
        // The fixed seed gives the same noise in each run, so the tolerances below don't depend on
        // luck.
        std::mt19937 random(1);
        std::normal_distribution<double> values(0, 1000);
        std::vector<double> out(count);
        for (double& value : out)
            value = values(random);
        return out;
    }

    // The channels that come out for frames that all have the same description. Of a
    // pair, both get the same samples.
    static std::vector<Sound> Play(SbrDecoder& decoder, const std::vector<double>& core, const AacSbrPayload& payload)
    {
        // The caller owns the decoder, so several calls in a row continue one stream. A result of
        // no channels empties out, including what earlier frames had put there.
        std::vector<Sound> out;
        const int channels = payload.element + 1;
        for (size_t at = 0; at + 1024 <= core.size(); at += 1024) {
            const Sound in(core.begin() + at, core.begin() + at + 1024);
            const float* const samples[2] = { in.data(), in.data() };
            Sound frame(2 * SbrDecoder::kOutputSamples);
            out.resize(size_t(decoder.Process(payload, samples, channels, false, frame.data())));
            for (size_t i = 0; i < out.size(); i++)
                out[i].insert(out[i].end(), frame.begin() + i * 2048, frame.begin() + (i + 1) * 2048);
        }
        return out;
    }

    // Mean energies of 32 bands, each of which holds two of the 64.
    static std::vector<double> BandEnergies(const Sound& sound)
    {
        QmfAnalysis analysis;
        std::vector<double> out(32);
        int slotCount = 0;
        // The first 4096 samples are skipped while the decoder settles. The block at 4096 only
        // fills the analysis filter's memory and isn't counted, so a sound has to be longer than
        // 6144 samples.
        for (size_t at = 4096; at + 1024 <= sound.size(); at += 1024) {
            std::vector<QmfSlot> slots(kQmfSlots);
            analysis.Run(sound.data() + at, false, slots.data());
            for (const QmfSlot& slot : slots) {
                for (int k = 0; k < 32 && at > 4096; k++)
                    out[k] += slot.re[k] * slot.re[k] + slot.im[k] * slot.im[k];
                slotCount += at > 4096;
            }
        }
        for (double& energy : out)
            energy /= slotCount;
        return out;
    }

    // Of one frequency, given in bands of 64.
    static double ToneEnergy(const Sound& sound, double band)
    {
        double re = 0, im = 0;
        const size_t first = 8192;
        const size_t count = sound.size() - first;
        for (size_t i = 0; i < count; i++) {
            // The window fades both ends to zero, so that a strong tone doesn't spill over a weak
            // one close by. Its mean is 1, which leaves the level alone: a sine of amplitude 2
            // measures 1.
            const double window = 1 - std::cos(2 * std::numbers::pi * double(i) / double(count));
            re += sound[first + i] * window * std::cos(std::numbers::pi * band / 64 * double(i));
            im += sound[first + i] * window * std::sin(std::numbers::pi * band / 64 * double(i));
        }
        return (re * re + im * im) / double(count) / double(count);
    }

    static double Decibels(double ratio) { return 10 * std::log10(ratio); }
};

TEST_F(SbrSoundTest, BandsGetTheirEnergies)
{
    for (int channels = 1; channels <= 2; channels++) {
        for (int noise : { 30, 6, 0 }) { // none, half, nearly all
            SCOPED_TRACE(testing::Message() << "channels " << channels << ", noise " << noise);
            SbrDecoder decoder(22050);
            const auto out
                = Play(decoder, Noise(60 * 1024), SbrTestPayload { .channels = channels, .noise = noise }.Make());
            ASSERT_EQ(out.size(), size_t(channels));
            const std::vector<double> energies = BandEnergies(out[0]);
            // Noise that is new in each slot is wider than its band; in the complex form
            // the filters keep little more than half of it.
            const double ratio = std::exp2(6 - noise);
            const double kept = channels == 1 ? (1 + 0.53 * ratio) / (1 + ratio) : 1;
            const double coded = 2 * 64 * std::exp2(40 / 2.0) * kept;
            // Measured bands 8 to 21 are bands 16 to 43, clear of both ends of the high band at 14
            // and 47. Band 26 lies above it and must be silent.
            for (int k = 8; k < 22; k++)
                EXPECT_NEAR(Decibels(energies[k] / coded), 0, 1) << "band " << k;
            EXPECT_LT(Decibels(energies[26] / coded), -50);
        }
    }
}

TEST_F(SbrSoundTest, SinesStandInTheMiddleOfTheirBands)
{
    for (int channels = 1; channels <= 2; channels++) {
        SCOPED_TRACE(channels);
        SbrDecoder decoder(22050);
        const std::vector<double> silence(60 * 1024);
        const auto out = Play(decoder, silence, SbrTestPayload { .channels = channels, .sine = 9 }.Make());
        // High band 9 is 26 to 28, so the sine is in band 27. It makes up for what is
        // missing beside it, up to 4 dB.
        const std::vector<double> energies = BandEnergies(out[0]);
        const double coded = 64 * std::exp2(40 / 2.0);
        // Limiter band 26 to 36 is coded with the energy of ten bands but holds little more than
        // the sine. The boost would be the root of 10, about 3.16, and is capped at 1.58, which is
        // 4 dB.
        EXPECT_NEAR(Decibels(energies[13] / coded), 4, 1);
        // Band 14 is left out since its filter overlaps the sine just below it.
        for (int k : { 11, 12, 15, 16, 20 })
            EXPECT_LT(Decibels(energies[k] / coded), -35) << k;
    }
}

// Silence above, so that only the core's sound remains.
TEST_F(SbrSoundTest, TheLowBandPassesUnchanged)
{
    const std::vector<TestTone> tones = { { 440, 5000 }, { 1300, 3000 }, { 3210, 2000 } };
    const std::vector<double> core = MakeTones(22050, 30 * 1024, tones);
    const std::vector<double> expected = MakeTones(44100, 60 * 1024, tones);
    // Besides the 578 samples of the filter banks, the decoder holds the sound back by six slots
    // of 64 output samples, 962 in all.
    constexpr int kDelay = 578 + 6 * 64;
    for (int channels = 1; channels <= 2; channels++) {
        SCOPED_TRACE(channels);
        SbrDecoder decoder(22050);
        const auto out = Play(decoder, core, SbrTestPayload { .channels = channels, .level = 0 }.Make());
        EXPECT_GT(SignalToNoise(expected, out[0], kDelay), 45);
    }

    // Parametric stereo without a difference gives the same sound twice.
    SbrDecoder stereo(22050);
    const auto out = Play(stereo, core, SbrTestPayload { .level = 0, .hasStereo = true }.Make());
    ASSERT_EQ(out.size(), 2u);
    EXPECT_GT(SignalToNoise(expected, out[0], kDelay), 45);
    EXPECT_GT(SignalToNoise(out[0], out[1], 0), 80);
}

TEST_F(SbrSoundTest, StereoFollowsItsParameters)
{
    const struct {
        int level, coherence;
        double decibels, correlation;
    } cases[]
        = { { 0, 0, 0, 1 }, { 7, 0, 25, 1 }, { -4, 0, -10, 1 }, { 0, 3, 0, 0.6 }, { 0, 5, 0, 0 }, { 2, 7, 4, -1 } };
    // The correlation is 1 for equal shapes, 0 for unrelated ones and -1 for opposite ones. It is
    // divided by both energies, so a difference in level doesn't change it.
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "level " << c.level << ", coherence " << c.coherence);
        SbrDecoder decoder(22050);
        const auto out = Play(decoder, Noise(60 * 1024),
            SbrTestPayload { .hasStereo = true, .stereoLevel = c.level, .stereoCoherence = c.coherence }.Make());
        ASSERT_EQ(out.size(), 2u);
        double left = 0, right = 0, both = 0;
        for (size_t i = 8192; i < out[0].size(); i++) {
            left += double(out[0][i]) * out[0][i];
            right += double(out[1][i]) * out[1][i];
            both += double(out[0][i]) * out[1][i];
        }
        EXPECT_NEAR(Decibels(left / right), c.decibels, 1);
        EXPECT_NEAR(both / std::sqrt(left * right), c.correlation, 0.1);
    }
}

TEST_F(SbrSoundTest, LostFramesGoOnWithTheLastDescription)
{
    const AacSbrPayload good = SbrTestPayload { .noise = 10, .hasStereo = true }.Make();
    AacSbrPayload damaged = good;
    damaged.extension = 14; // whose checksum is wrong
    AacSbrPayload noHeader = SbrTestPayload { .hasHeader = false }.Make();

    SbrDecoder decoder(22050);
    // Before the first good description there is nothing to go on with, so neither payload may
    // yield sound.
    EXPECT_EQ(Play(decoder, Noise(1024), noHeader).size(), 0u);
    EXPECT_EQ(Play(decoder, Noise(1024), damaged).size(), 0u);
    EXPECT_EQ(Play(decoder, Noise(1024), good).size(), 2u);
    // Measured on the same decoder that meets the damage next, so that its remembered description
    // is the one compared.
    const std::vector<double> expected = BandEnergies(Play(decoder, Noise(40 * 1024), good)[0]);
    AacSbrPayload none = damaged;
    none.count = 0;
    // The decoder must keep both channels and the energies for 40 frames, whether the payload is
    // damaged or absent.
    for (const AacSbrPayload& payload : { damaged, none }) {
        const auto out = Play(decoder, Noise(40 * 1024), payload);
        ASSERT_EQ(out.size(), 2u);
        const std::vector<double> energies = BandEnergies(out[0]);
        for (int k = 8; k < 22; k++)
            EXPECT_NEAR(Decibels(energies[k] / expected[k]), 0, 0.5) << k;
    }

    AacSbrPayload checked = SbrTestPayload { .hasChecksum = true }.Make();
    SbrDecoder checking(22050);
    EXPECT_EQ(Play(checking, Noise(1024), checked).size(), 1u);
    checked.bytes[checked.count - 2] ^= 4;
    // A fresh decoder is needed here, as one that had read the good payload would go on with that
    // instead of returning nothing.
    SbrDecoder refusing(22050);
    EXPECT_EQ(Play(refusing, Noise(1024), checked).size(), 0u);

    // 33075 Hz is a rate the decoder doesn't know, so even a good payload gives no channels.
    SbrDecoder unknownRate(11025 * 3);
    EXPECT_EQ(Play(unknownRate, Noise(1024), good).size(), 0u);
}

// A tone beside a border lies in two bands. Only with like gains do their aliases
// cancel in the real form.
TEST_F(SbrSoundTest, TonesBesideBordersHaveNoImages)
{
    for (double place : { 8.95, 9.05, 6.9, 7.85 }) {
        for (int channels = 1; channels <= 2; channels++) {
            SCOPED_TRACE(testing::Message() << "band " << place << ", channels " << channels);
            SbrDecoder decoder(22050);
            const auto core = MakeTones(22050, 30 * 1024, { { place * 22050 / 64, 5000 } });
            const auto out = Play(decoder, core, SbrTestPayload { .channels = channels }.Make());
            // The first patch lifts band 2 to band 14, hence the 12. An alias mirrors the tone at
            // the nearest border: 8.95 is copied to 20.95, and its image would stand at 21.05.
            const double copy = place + 12;
            const double image = 2 * std::round(copy) - copy;
            // Makes sure that the copy is there at all, or the ratio below would mean nothing.
            EXPECT_GT(ToneEnergy(out[0], copy), 1);
            EXPECT_LT(Decibels(ToneEnergy(out[0], image) / ToneEnergy(out[0], copy)), -35);
        }
    }
}

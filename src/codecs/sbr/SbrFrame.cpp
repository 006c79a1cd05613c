/*
 * Takes a frame's description of the high band from bits to energies. SbrFrame::Read fills the
 * time grids, the flags and the first values and changes, in the order they are coded.
 * DecodeSbrLevels then sums the changes up in place, starting from the last levels of the frame
 * before, so it may run only once per frame. The two Dequantize functions need those finished
 * levels and turn them into powers of two, with a coupled pair split into its channels on the way.
 */
#include "codecs/sbr/SbrFrame.h"

#include "codecs/sbr/SbrCodes.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>

static const SbrCodes<kSbrCodebooks>& Codes()
{
    static const auto& codes = *new SbrCodes<kSbrCodebooks>(kSbrCodes); // stays until the process ends
    return codes;
}

// --- The grid of envelopes

bool SbrGrid::ReadBorders(BitReader& reader)
{
    const auto readStep = [&] { return int(reader.Read(2)) * 2 + 2; };
    int begin = 0;
    int end = kSbrTimeSlots;
    int fromBegin = 0; // steps
    int fromEnd = 0;
    if (frameClass != FixVar)
        begin = int(reader.Read(2));
    if (frameClass != VarFix)
        end += int(reader.Read(2));
    if (frameClass != FixVar)
        fromBegin = int(reader.Read(2));
    if (frameClass != VarFix)
        fromEnd = int(reader.Read(2));
    envelopes = fromBegin + fromEnd + 1;
    // Two counts of 3 would make 7 envelopes, more than borders has room for.
    if (envelopes > kSbrMaxEnvelopes)
        return false;
    borders[0] = begin;
    for (int i = 1; i <= fromBegin; i++)
        borders[i] = borders[i - 1] + readStep();
    borders[envelopes] = end;
    // Steps from the end are coded backwards, and the envelope between gets what is left. From 1
    // to 17, with a step of 4 after the begin and one of 6 before the end, the borders become 1,
    // 5, 11, 17.
    for (int i = envelopes - 1; i > fromBegin; i--)
        borders[i] = borders[i + 1] - readStep();
    return true;
}

bool SbrGrid::Read(BitReader& reader)
{
    frameClass = int(reader.Read(2));
    if (frameClass == FixFix) {
        envelopes = 1 << reader.Read(2);
        if (envelopes > kSbrMaxEnvelopes)
            return false;
        std::fill_n(isHighResolution, envelopes, reader.ReadFlag());
        for (int i = 0; i <= envelopes; i++)
            borders[i] = i * kSbrTimeSlots / envelopes;
    } else {
        if (!ReadBorders(reader))
            return false;
        // Just enough bits for 0 to envelopes: 4 envelopes take 3 bits, so 5 to 7 can turn up and
        // are refused.
        pointer = int(reader.Read(std::bit_width(uint32_t(envelopes))));
        if (pointer > envelopes)
            return false;
        // FixVar has these flags from the last envelope to the first.
        for (int i = 0; i < envelopes; i++)
            isHighResolution[frameClass == FixVar ? envelopes - 1 - i : i] = reader.ReadFlag();
    }

    noiseEnvelopes = envelopes == 1 ? 1 : 2;
    // With two or more envelopes, each case lands between 1 and envelopes - 1, so both noise
    // envelopes cover at least one. For FixVar with 4 envelopes, a pointer of 2 gives 4 + 1 - 2 =
    // 3.
    if (frameClass == FixFix)
        noiseBorder = envelopes / 2;
    else if (frameClass == VarFix)
        noiseBorder = pointer == 0 ? 1 : pointer == 1 ? envelopes - 1 : pointer - 1;
    else
        noiseBorder = pointer < 2 ? envelopes - 1 : envelopes + 1 - pointer;
    // Borders must rise strictly; steps from both sides can meet or cross.
    int* const end = borders + envelopes + 1;
    return std::adjacent_find(borders, end, std::greater_equal<int>()) == end;
}

// VarFix counts the pointer from the front, the other two from the back: with 4 envelopes, 2 names
// envelope 1 or envelope 3. Counted from the back, 1 gives 4, one past the last, which is the
// first of the next frame.
int SbrGrid::TransientEnvelope() const
{
    if (frameClass == FixFix || pointer == 0)
        return -1;
    if (frameClass == VarFix)
        return pointer > 1 ? pointer - 1 : -1;
    return envelopes + 1 - pointer;
}

bool SbrGrid::StartAt(int border)
{
    borders[0] = border;
    // Read has made the later borders rise, so only the first envelope can vanish.
    return borders[1] > border;
}

// --- Reading a frame

static void ReadFlags(BitReader& reader, const SbrGrid& grid, SbrChannelFrame& channel)
{
    for (int i = 0; i < grid.envelopes; i++)
        channel.envelopeOverTime[i] = reader.ReadFlag();
    for (int i = 0; i < grid.noiseEnvelopes; i++)
        channel.noiseOverTime[i] = reader.ReadFlag();
}

static void ReadInverseFiltering(BitReader& reader, const SbrBands& bands, SbrChannelFrame& channel)
{
    for (int i = 0; i < bands.noise.count; i++)
        channel.inverseFiltering[i] = uint8_t(reader.Read(2));
}

// A first value, unless all build on the time before, and changes. A balance counts
// in double steps.
static void ReadValues(
    BitReader& reader, int count, bool overTime, int firstBits, int codebook, bool isBalance, int16_t* values)
{
    for (int i = 0; i < count; i++) {
        // Nothing is summed yet: a first value of 40 and changes of -2 and 3 are stored as such,
        // and DecodeSbrLevels makes them 40, 38, 41.
        const int value = i == 0 && !overTime ? int(reader.Read(firstBits)) : Codes().Read(reader, codebook);
        values[i] = int16_t(isBalance ? 2 * value : value);
    }
}

static void ReadEnvelopes(BitReader& reader, const SbrBands& bands, bool isBalance, SbrChannelFrame& channel)
{
    // Relies on the order of the codebooks: frequency directly follows time, and the balance pair
    // comes two after.
    const int firstCodebook = (channel.isCoarse ? kEnvelopeTimeCoarse : kEnvelopeTime) + (isBalance ? 2 : 0);
    const int firstBits = (isBalance ? 6 : 7) - channel.isCoarse;
    for (int i = 0; i < channel.grid.envelopes; i++) {
        const bool overTime = channel.envelopeOverTime[i];
        const int count = channel.grid.isHighResolution[i] ? bands.high.count : bands.low.count;
        ReadValues(
            reader, count, overTime, firstBits, firstCodebook + !overTime, isBalance, channel.levels.envelopes[i]);
    }
}

static void ReadNoise(BitReader& reader, const SbrBands& bands, bool isBalance, SbrChannelFrame& channel)
{
    const int timeCodebook = isBalance ? kNoiseBalanceTime : kNoiseTime;
    // Changes over frequency share the coarse envelope codebooks; those over time have their own.
    const int frequencyCodebook = isBalance ? kBalanceFrequencyCoarse : kEnvelopeFrequencyCoarse;
    for (int i = 0; i < channel.grid.noiseEnvelopes; i++) {
        const bool overTime = channel.noiseOverTime[i];
        ReadValues(reader, bands.noise.count, overTime, 5, overTime ? timeCodebook : frequencyCodebook, isBalance,
            channel.levels.noise[i]);
    }
}

static void ReadSines(BitReader& reader, const SbrBands& bands, SbrChannelFrame& channel)
{
    if (!reader.ReadFlag())
        return;
    for (int i = 0; i < bands.high.count; i++)
        channel.hasSine[i] = reader.ReadFlag();
}

// False for parametric stereo in a pair, which is stereo already.
static bool ReadExtensions(BitReader& reader, bool isPair, SbrFrame& frame)
{
    constexpr int kParametricStereo = 2;
    if (!reader.ReadFlag())
        return true;
    int bytes = int(reader.Read(4));
    if (bytes == 15)
        bytes += int(reader.Read(8));
    // The length alone decides where reading goes on, whatever the loop understood or left.
    const size_t end = reader.Position() + size_t(bytes) * 8;
    while (reader.Position() + 8 <= end) {
        if (reader.Read(2) != kParametricStereo)
            break; // of unknown length
        if (isPair)
            return false;
        // A second description, or one that can't be parsed, ends the loop without failing the
        // frame.
        if (frame.hasStereo || !frame.stereo.ParsePsData(reader))
            break;
        frame.hasStereo = true;
    }
    reader.Seek(end);
    return true;
}

bool SbrFrame::Read(BitReader& reader, const SbrHeader& header, const SbrBands& bands, bool isPair)
{
    const int count = isPair ? 2 : 1;
    if (reader.ReadFlag())
        reader.Skip(4 * size_t(count));
    isCoupled = isPair && reader.ReadFlag();
    for (int i = 0; i < count; i++) {
        SbrGrid& grid = channels[i].grid;
        if (i == 1 && isCoupled)
            grid = channels[0].grid;
        else if (!grid.Read(reader))
            return false;
        // A single FixFix envelope has fine steps whatever the header says.
        channels[i].isCoarse = header.coarseSteps && !(grid.frameClass == SbrGrid::FixFix && grid.envelopes == 1);
    }
    for (int i = 0; i < count; i++)
        ReadFlags(reader, channels[i].grid, channels[i]);
    for (int i = 0; i < (isCoupled ? 1 : count); i++)
        ReadInverseFiltering(reader, bands, channels[i]);
    // Coupled channels come one whole after the other, separate ones as both envelopes and then
    // both noises. Another order would misplace the bits that follow.
    if (isCoupled) {
        std::copy_n(channels[0].inverseFiltering, kSbrMaxNoiseBands, channels[1].inverseFiltering);
        for (int i = 0; i < 2; i++) {
            ReadEnvelopes(reader, bands, i == 1, channels[i]);
            ReadNoise(reader, bands, i == 1, channels[i]);
        }
    } else {
        for (int i = 0; i < count; i++)
            ReadEnvelopes(reader, bands, false, channels[i]);
        for (int i = 0; i < count; i++)
            ReadNoise(reader, bands, false, channels[i]);
    }
    for (int i = 0; i < count; i++)
        ReadSines(reader, bands, channels[i]);
    return ReadExtensions(reader, isPair, *this);
}

// --- From changes to levels

// The level before of the band where this one begins, whatever its resolution was.
static int LevelBefore(const SbrBands& bands, bool isHigh, int band, bool wasHigh, const int16_t* levels)
{
    if (isHigh == wasHigh)
        return levels[band];
    // With high bands from 10, 12 and 14 after low ones from 10 and 14, high band 1 begins at 12,
    // which low band 0 holds, so it builds on that level.
    const SbrBands::Table& table = isHigh ? bands.high : bands.low;
    return levels[(wasHigh ? bands.high : bands.low).Find(table.edges[band])];
}

static bool IsWithin(const int16_t* levels, int count, int highest)
{
    return std::all_of(levels, levels + count, [=](int level) { return level >= 0 && level <= highest; });
}

bool DecodeSbrLevels(const SbrBands& bands, const SbrLastLevels& last, bool isBalance, SbrChannelFrame& frame)
{
    const SbrGrid& grid = frame.grid;
    // 63 and 127 are all that 6 and 7 bits of a first value can hold. A balance ends at 24 coarse
    // or 48 fine steps, with its middle halfway.
    const int highestLevel = isBalance ? (frame.isCoarse ? 24 : 48) : frame.isCoarse ? 63 : 127;
    const int highestNoise = isBalance ? 24 : 30;
    const int16_t* before = last.envelope;
    bool wasHigh = last.isHighResolution;
    for (int i = 0; i < grid.envelopes; i++) {
        int16_t* const levels = frame.levels.envelopes[i];
        const bool isHigh = grid.isHighResolution[i];
        const int count = isHigh ? bands.high.count : bands.low.count;
        for (int band = 0; band < count; band++) {
            if (frame.envelopeOverTime[i])
                levels[band] = int16_t(levels[band] + LevelBefore(bands, isHigh, band, wasHigh, before));
            else if (band > 0)
                levels[band] = int16_t(levels[band] + levels[band - 1]);
        }
        // Checked before the next envelope or the next frame can build on them.
        if (!IsWithin(levels, count, highestLevel))
            return false;
        before = levels;
        wasHigh = isHigh;
    }

    before = last.noise;
    for (int i = 0; i < grid.noiseEnvelopes; i++) {
        int16_t* const levels = frame.levels.noise[i];
        for (int band = 0; band < bands.noise.count; band++) {
            if (frame.noiseOverTime[i])
                levels[band] = int16_t(levels[band] + before[band]);
            else if (band > 0)
                levels[band] = int16_t(levels[band] + levels[band - 1]);
        }
        if (!IsWithin(levels, bands.noise.count, highestNoise))
            return false;
        before = levels;
    }
    return true;
}

// --- From levels to energies

template <class Body> static void ForEachLevel(const SbrBands& bands, const SbrGrid& grid, Body body)
{
    for (int i = 0; i < grid.envelopes; i++) {
        const int count = grid.isHighResolution[i] ? bands.high.count : bands.low.count;
        for (int band = 0; band < count; band++)
            body(true, i, band);
    }
    for (int i = 0; i < grid.noiseEnvelopes; i++) {
        for (int band = 0; band < bands.noise.count; band++)
            body(false, i, band);
    }
}

void DequantizeSbr(const SbrBands& bands, const SbrChannelFrame& frame, SbrEnergies& energies)
{
    // The exponent of two per step: a level of 4 gives 64 * 16 = 1024 in coarse steps and 64 * 4 =
    // 256 in fine ones.
    const float perStep = frame.isCoarse ? 1 : 0.5f;
    ForEachLevel(bands, frame.grid, [&](bool isEnvelope, int i, int band) {
        if (isEnvelope)
            energies.envelopes[i][band] = 64 * std::exp2(float(frame.levels.envelopes[i][band]) * perStep);
        else
            energies.noise[i][band] = std::exp2(6 - float(frame.levels.noise[i][band]));
    });
}

void DequantizeCoupledSbr(
    const SbrBands& bands, const SbrChannelFrame& sum, const SbrChannelFrame& balance, SbrEnergies* energies)
{
    constexpr float kMiddle = 12; // of the balance, in 3 dB
    // Both channels have the same grid and header, so the step of the first holds for the second.
    const float perStep = sum.isCoarse ? 1 : 0.5f;
    ForEachLevel(bands, sum.grid, [&](bool isEnvelope, int i, int band) {
        float whole, tilt;
        if (isEnvelope) {
            // The extra 1 doubles the energy, so that a balance in the middle gives each channel
            // what DequantizeSbr would: level 4 in coarse steps makes 2048, split into 1024 and
            // 1024.
            whole = 64 * std::exp2(float(sum.levels.envelopes[i][band]) * perStep + 1);
            tilt = kMiddle - float(balance.levels.envelopes[i][band]) * perStep;
        } else {
            whole = std::exp2(7 - float(sum.levels.noise[i][band]));
            tilt = kMiddle - float(balance.levels.noise[i][band]);
        }
        for (int channel = 0; channel < 2; channel++) {
            // The two parts add up to the whole. A balance above the middle favours the first
            // channel: 24 coarse steps give a tilt of -12, and the second gets 1 / 4097.
            const float part = whole / (1 + std::exp2(channel ? -tilt : tilt));
            (isEnvelope ? energies[channel].envelopes[i][band] : energies[channel].noise[i][band]) = part;
        }
    });
}

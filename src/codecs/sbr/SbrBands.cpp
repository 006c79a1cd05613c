/*
 * Works out from a header and the output rate how the high band is divided. DeriveSbrTables drives
 * it: the master table comes first, the high, low and noise tables are thinned out of it, then
 * patches say which low bands are copied where, and the limiter table joins the low edges with the
 * patch borders. Each step reads what the earlier ones left in the same object, so their order is
 * fixed. Any step may fail for headers that give no usable layout.
 */
#include "codecs/sbr/SbrBands.h"

#include "codecs/sbr/SbrTables.h"

#include <algorithm>
#include <cmath>
#include <iterator>

int SbrRateOf(int coreRate)
{
    return coreRate <= 24000 ? coreRate * 2 : coreRate;
}

SbrHeader SbrHeader::Read(BitReader& reader)
{
    // Every header starts from the defaults, so an optional group that isn't sent falls back to
    // them and not to the previous header.
    SbrHeader header;
    header.coarseSteps = int(reader.Read(1));
    header.startFrequency = int(reader.Read(4));
    header.stopFrequency = int(reader.Read(4));
    header.crossoverBand = int(reader.Read(3));
    reader.Skip(2);
    const bool hasBands = reader.ReadFlag();
    const bool hasLimits = reader.ReadFlag();
    if (hasBands) {
        header.frequencyScale = int(reader.Read(2));
        header.alterScale = int(reader.Read(1));
        header.noiseBands = int(reader.Read(2));
    }
    if (hasLimits) {
        header.limiterBands = int(reader.Read(2));
        header.limiterGains = int(reader.Read(2));
        header.interpolates = int(reader.Read(1));
        header.smoothingOff = int(reader.Read(1));
    }
    return header;
}

// The limiter's fields aren't compared, so equal bands don't imply an equal limiter table.
bool SbrHeader::HasSameBands(const SbrHeader& other) const
{
    return startFrequency == other.startFrequency && stopFrequency == other.stopFrequency
        && crossoverBand == other.crossoverBand && frequencyScale == other.frequencyScale
        && alterScale == other.alterScale && noiseBands == other.noiseBands;
}

int SbrBands::Table::Find(int band) const
{
    // Bands outside the table get the nearest entry: with edges 5, 7 and 10, band 2 gives 0, band
    // 7 gives 1 and band 20 also gives 1.
    int i = 0;
    while (i + 1 < count && edges[i + 1] <= band)
        i++;
    return i;
}

// --- The master table

static int Round(double value)
{
    return int(std::floor(value + 0.5));
}

// Widths that grow by equal ratios between two edges, ascending.
static void MakeWidths(double from, double to, int count, int* widths)
{
    // Edges are rounded, not widths, so the widths add up to the span exactly. From 10 to 20 in 4
    // steps the edges are 10, 12, 14, 17 and 20, and the widths 2, 2, 3 and 3. A width may round
    // to 0, which DeriveMaster refuses.
    const auto edge = [&](int i) { return Round(from * std::pow(to / from, double(i) / count)); };
    for (int i = 0; i < count; i++)
        widths[i] = edge(i + 1) - edge(i);
    std::sort(widths, widths + count);
}

static int StopBand(const SbrRate& rate, int firstBand, int stopFrequency)
{
    // 14 and 15 stand for two and three times the first band; smaller values add that many of the
    // 13 widths, narrowest first.
    if (stopFrequency >= 14)
        return std::min(firstBand * (stopFrequency - 12), 64);
    int widths[13];
    MakeWidths(rate.minStop, 64, 13, widths);
    int band = rate.minStop;
    for (int i = 0; i < stopFrequency; i++)
        band += widths[i];
    return std::min(band, 64);
}

// Equal widths; what doesn't come out even goes to the ends.
static int LinearWidths(int span, bool isWide, int* widths)
{
    const int width = isWide ? 2 : 1;
    // The count is always even. A span of 11 gives 6 wide bands, the first of which shrinks to 1,
    // or 10 narrow ones, the last of which grows to 2.
    const int count = isWide ? 2 * Round(span / 4.0) : span / 2 * 2;
    std::fill_n(widths, count, width);
    int rest = span - count * width;
    for (int i = 0; rest < 0 && i < count; i++, rest++)
        widths[i]--;
    for (int i = count - 1; rest > 0 && i >= 0; i--, rest--)
        widths[i]++;
    return count;
}

static int BandsOf(int perOctave, double from, double to, double warp)
{
    // Halving before the rounding makes the count even: 12 per octave over one octave with the
    // warp 0.769 is 9.2 and becomes 10.
    return 2 * Round(perOctave * warp * std::log2(to / from) / 2);
}

// The upper of two regions must not begin with bands narrower than those below it.
static int OctaveWidths(int first, int last, const SbrHeader& header, int* widths)
{
    constexpr double kTwoRegions = 2.245;
    constexpr double kWarp = 0.76904296875;
    const int perOctave = 14 - 2 * header.frequencyScale;
    // The lower region is then exactly one octave, and the upper one takes the rest, with fewer
    // bands if alterScale is set.
    const bool hasTwoRegions = double(last) / first > kTwoRegions;
    const int middle = hasTwoRegions ? 2 * first : last;
    const int lowerCount = BandsOf(perOctave, first, middle, 1);
    if (lowerCount <= 0 || lowerCount > kSbrMaxBands)
        return 0;
    MakeWidths(first, middle, lowerCount, widths);
    if (!hasTwoRegions)
        return lowerCount;

    int* const upper = widths + lowerCount;
    const int upperCount = BandsOf(perOctave, middle, last, header.alterScale ? kWarp : 1);
    if (upperCount <= 0 || lowerCount + upperCount > kSbrMaxBands)
        return 0;
    MakeWidths(middle, last, upperCount, upper);
    const int largestBelow = widths[lowerCount - 1];
    if (upper[0] < largestBelow) {
        // What the narrowest band gains the widest loses, so the span stays. At most half their
        // gap moves: with 4 below, the widths 2, 3 and 5 become 3, 3 and 4.
        const int moved = std::min(largestBelow - upper[0], (upper[upperCount - 1] - upper[0]) / 2);
        upper[0] += moved;
        upper[upperCount - 1] -= moved;
        std::sort(upper, upper + upperCount);
    }
    return lowerCount + upperCount;
}

bool SbrBands::DeriveMaster(int outputRate, const SbrHeader& header)
{
    const SbrRate* const rate = std::find_if(
        std::begin(kSbrRates), std::end(kSbrRates), [=](const SbrRate& r) { return r.rate == outputRate; });
    if (rate == std::end(kSbrRates))
        return false;
    // One band is outputRate / 128 Hz wide, so 4000 Hz at 44100 is 11.6 and gives band 12.
    const int usualStart = Round((outputRate < 32000 ? 3000 : 4000) * 128.0 / outputRate);
    const int first = usualStart + rate->start[header.startFrequency];
    const int last = StopBand(*rate, first, header.stopFrequency);
    const int widest = outputRate == 44100 ? 35 : outputRate >= 48000 ? 32 : kSbrMaxBands;
    constexpr int kLowestFirst = 5; // the patches need some bands to copy
    if (first < kLowestFirst || first >= last || last - first > widest)
        return false;

    int widths[2 * kSbrMaxBands];
    const int count = header.frequencyScale ? OctaveWidths(first, last, header, widths)
                                            : LinearWidths(last - first, header.alterScale, widths);
    // Every width must be positive, or edges would coincide and leave empty bands.
    if (count <= 0 || count > kSbrMaxBands || *std::min_element(widths, widths + count) <= 0)
        return false;
    firstMaster = first;
    master.count = count;
    master.edges[0] = uint8_t(first);
    for (int i = 0; i < count; i++)
        master.edges[i + 1] = uint8_t(master.edges[i] + widths[i]);
    return DeriveResolutions(header) && DerivePatches(rate->goal);
}

// --- What follows from it

bool SbrBands::DeriveResolutions(const SbrHeader& header)
{
    constexpr int kMaxLowBands = 24;
    constexpr int kHighestFirst = 32;
    if (header.crossoverBand >= master.count)
        return false;
    high.count = master.count - header.crossoverBand;
    std::copy_n(master.edges + header.crossoverBand, high.count + 1, high.edges);

    low.count = (high.count + 1) / 2;
    low.edges[0] = high.edges[0];
    for (int i = 1; i <= low.count; i++)
        low.edges[i] = high.edges[2 * i - high.count % 2];
    // low.edges takes every second high edge, counted from the top, so an odd count leaves the
    // lowest band single: 5 high bands give the edges 0, 1, 3 and 5.
    if (low.count > kMaxLowBands || high.First() > kHighestFirst)
        return false;

    const double octaves = std::log2(double(high.Last()) / high.First());
    noise.count = std::max(1, Round(header.noiseBands * octaves));
    if (noise.count > kSbrMaxNoiseBands)
        return false;
    noise.edges[0] = low.edges[0];
    // Each noise band takes an even share of the low bands still left, and the last takes them
    // all: 5 low bands split in two become 2 and 3.
    for (int i = 1, edge = 0; i <= noise.count; i++) {
        edge += (low.count - edge) / (noise.count + 1 - i);
        noise.edges[i] = low.edges[edge];
    }
    return true;
}

bool SbrBands::DerivePatches(int goal)
{
    constexpr int kNarrow = 3;
    constexpr int kMaxTries = 64; // no header takes nearly as many
    const int end = high.Last();
    // If no edge reaches the goal, this is the index of the last edge, which is still valid.
    const auto firstAtGoal = std::lower_bound(master.edges, master.edges + master.count, goal);
    int top = int(firstAtGoal - master.edges);
    int sourceEnd = firstMaster; // the highest band that may be copied, and one
    int target = high.First();
    patchCount = 0;
    int edge = -1;
    for (int tries = 0; edge != end; tries++) {
        if (tries == kMaxTries)
            return false;
        int i = top;
        int odd;
        for (;; i--) {
            edge = master.edges[i];
            // One band less is used when needed to make the copying distance even. With
            // firstMaster 10, target 12 and edge 18, odd is 0 and bands 4 to 9 go to 12 to 17. The
            // limit on edge keeps band 0 from being a source.
            odd = (edge - 2 + firstMaster) % 2;
            if (i == 0 || edge <= firstMaster - 1 + sourceEnd - odd)
                break;
        }
        const int width = std::max(edge - target, 0);
        if (width > 0) {
            if (patchCount == int(std::size(patches)))
                return false;
            patches[patchCount++] = { firstMaster - odd - width, width, target };
            target = sourceEnd = edge;
        } else {
            // Nothing fitted above the target, so the next try may reach further, counting from
            // the crossover.
            sourceEnd = high.First();
        }
        // Once the goal is nearly met, the following patches aim for the end of the master table.
        if (master.edges[top] - edge < kNarrow)
            top = master.count;
    }
    // A sliver at the end is dropped unless it is the sole patch, so the patches may stop below
    // high.Last().
    if (patchCount > 1 && patches[patchCount - 1].width < kNarrow)
        patchCount--;
    return patchCount > 0;
}

bool SbrBands::DeriveLimiter(int limiterBands)
{
    constexpr int kMaxLimiterBands = 12;
    constexpr double kNarrow = 0.49;
    static constexpr double kPerOctave[4] = { 0, 1.2, 2, 3 };
    limiter.count = 1;
    limiter.edges[0] = uint8_t(low.First());
    limiter.edges[1] = uint8_t(low.Last());
    if (limiterBands == 0)
        return true;

    // The ends stay, and so do the borders of patches, where levels jump.
    bool isFixed[65] = {};
    isFixed[low.First()] = isFixed[low.Last()] = true;
    uint8_t edges[kSbrMaxBands + 8];
    int count = low.count + 1;
    std::copy_n(low.edges, count, edges);
    for (int i = 1; i < patchCount; i++) {
        isFixed[patches[i].target] = true;
        edges[count++] = uint8_t(patches[i].target);
    }
    const SbrPatch& last = patches[patchCount - 1];
    isFixed[last.target + last.width] = true;
    edges[count++] = uint8_t(last.target + last.width);
    std::sort(edges, edges + count);

    // Pairs of neighbours that lie too close lose one edge, by preference one that isn't fixed; of
    // two equal edges one always goes. After a drop i stays, as a new pair now stands there. At 2
    // per octave, 20 and 22 give 0.28 and are too close, while 20 and 24 give 0.53 and both stay.
    for (int i = 1; i < count;) {
        const double octaves = std::log2(double(edges[i]) / edges[i - 1]);
        int dropped;
        if (octaves * kPerOctave[limiterBands] >= kNarrow)
            dropped = -1;
        else if (edges[i] == edges[i - 1] || !isFixed[edges[i]])
            dropped = i;
        else
            dropped = isFixed[edges[i - 1]] ? -1 : i - 1;
        if (dropped < 0) {
            i++;
            continue;
        }
        std::copy(edges + dropped + 1, edges + count, edges + dropped);
        count--;
    }
    if (count - 1 > kMaxLimiterBands)
        return false;
    limiter.count = count - 1;
    std::copy_n(edges, count, limiter.edges);
    return true;
}

bool SbrBands::DeriveSbrTables(int rate, const SbrHeader& header, SbrBands& bands)
{
    // Work is done on a fresh object, so after a failure the caller's bands are as they were.
    SbrBands derived {};
    if (!derived.DeriveMaster(rate, header) || !derived.DeriveLimiter(header.limiterBands))
        return false;
    bands = derived;
    return true;
}

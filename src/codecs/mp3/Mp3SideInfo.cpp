#include "codecs/mp3/Mp3Spectrum.h"
#include "codecs/mp3/Mp3Tables.h"

#include <algorithm>
#include <iterator>

// At 8000 Hz the lowest bands are twice as wide.
static constexpr int kRow8000 = 8;

int Mp3SideInfo::Bytes(const Mp3Header& header)
{
    if (header.version == kMpeg1)
        return header.Channels() == 1 ? 17 : 32;
    return header.Channels() == 1 ? 9 : 17;
}

static bool ReadGranule(BitReader& reader, const Mp3Header& header, Mp3Granule& granule)
{
    const uint16_t* const edges = kMp3LongEdges[header.RateRow()];
    granule = {};
    granule.bits = int(reader.Read(12));
    granule.bigValues = int(reader.Read(9));
    granule.globalGain = int(reader.Read(8));
    granule.scalefacCompress = int(reader.Read(header.version == kMpeg1 ? 4 : 9));
    const bool windowSwitching = reader.ReadFlag();
    if (windowSwitching) {
        granule.blockType = int(reader.Read(2));
        granule.mixed = reader.ReadFlag();
        for (int i = 0; i < 2; i++)
            granule.tableSelect[i] = int(reader.Read(5));
        for (int& gain : granule.subblockGain)
            gain = int(reader.Read(3));
        granule.regionEnd[0] = granule.blockType != kShortBlocks ? edges[8] : header.RateRow() == kRow8000 ? 72 : 36;
        granule.regionEnd[1] = kMp3Lines;
    } else {
        for (int& table : granule.tableSelect)
            table = int(reader.Read(5));
        const int first = int(reader.Read(4)) + 1;
        const int second = first + int(reader.Read(3)) + 1;
        if (second > 22)
            return false;
        granule.regionEnd[0] = edges[first];
        granule.regionEnd[1] = edges[second];
    }
    if (header.version == kMpeg1)
        granule.preflag = reader.ReadFlag();
    granule.coarseScale = reader.ReadFlag();
    granule.count1TableB = reader.ReadFlag();

    if (granule.bigValues > kMp3Lines / 2 || (windowSwitching && granule.blockType == kNormalBlock))
        granule.bits = granule.bigValues = granule.scalefacCompress = 0;
    return true;
}

// Its scale factors then say where a sound is.
static bool HasIntensityPositions(const Mp3Header& header, int channel)
{
    return header.intensity && channel == 1;
}

bool Mp3SideInfo::Read(BitReader& reader, const Mp3Header& header)
{
    const int channels = header.Channels();
    *this = {};
    if (header.version == kMpeg1) {
        mainDataBegin = int(reader.Read(9));
        reader.Skip(channels == 1 ? 5 : 3);
        for (int channel = 0; channel < channels; channel++)
            reusedScaleGroups[channel] = int(reader.Read(4));
    } else {
        mainDataBegin = int(reader.Read(8));
        reader.Skip(channels);
    }
    for (int granule = 0; granule < header.Granules(); granule++) {
        for (int channel = 0; channel < channels; channel++) {
            Mp3Granule& info = granules[granule][channel];
            if (!ReadGranule(reader, header, info))
                return false;
            if (header.version != kMpeg1)
                info.preflag = info.scalefacCompress >= 500 && !HasIntensityPositions(header, channel);
        }
    }
    return true;
}

// --- Bands

enum BlockKind { kLongBlock, kShortBlock, kMixedBlock };

static BlockKind KindOf(const Mp3Granule& granule)
{
    if (granule.blockType != kShortBlocks)
        return kLongBlock;
    return granule.mixed ? kMixedBlock : kShortBlock;
}

static Mp3BandLayout MakeLayout(int row, BlockKind kind)
{
    constexpr int kFirstShortOfMixed = 3;
    Mp3BandLayout layout {};
    layout.longCount = kind == kLongBlock ? 22 : kind == kShortBlock ? 0 : row < 3 ? 8 : 6;
    std::copy_n(kMp3LongEdges[row], layout.longCount + 1, layout.edges);
    layout.count = layout.longCount;
    if (kind == kLongBlock)
        return layout;
    const uint16_t* const edges = kMp3ShortEdges[row];
    for (int band = kind == kMixedBlock ? kFirstShortOfMixed : 0; band < 13; band++) {
        for (int window = 0; window < 3; window++) {
            const int width = edges[band + 1] - edges[band];
            layout.edges[layout.count + 1] = uint16_t(layout.edges[layout.count] + width);
            layout.count++;
        }
    }
    return layout;
}

const Mp3BandLayout& Mp3BandLayout::Get(int rateRow, const Mp3Granule& granule)
{
    struct Layouts {
        Mp3BandLayout rows[9][3];
        Layouts()
        {
            for (int row = 0; row < 9; row++) {
                for (int kind = 0; kind < 3; kind++)
                    rows[row][kind] = MakeLayout(row, BlockKind(kind));
            }
        }
    };
    static const Layouts layouts;
    return layouts.rows[rateRow][KindOf(granule)];
}

// --- Scale factors

static void ReadMpeg1(BitReader& reader, const Mp3Granule& granule, int reused, Mp3ScaleFactors& factors)
{
    static constexpr uint8_t kCounts[3][2] = { { 11, 10 }, { 18, 18 }, { 17, 18 } };
    static constexpr uint8_t kGroupEnds[4] = { 6, 11, 16, 21 };

    const BlockKind kind = KindOf(granule);
    if (kind != kLongBlock)
        reused = 0;
    int band = 0;
    for (int part = 0; part < 2; part++) {
        const int bits = kMp3ScaleFactorBits[part][granule.scalefacCompress];
        for (const int end = band + kCounts[kind][part]; band < end; band++) {
            const int group = int(std::upper_bound(kGroupEnds, kGroupEnds + 4, band) - kGroupEnds);
            if (reused && (reused >> (3 - group) & 1))
                continue;
            factors.values[band] = uint8_t(reader.Read(bits));
        }
    }
    std::fill(factors.values + band, std::end(factors.values), 0);
}

namespace {
struct Partitions {
    int rows; // class of kMp3ScaleFactorCounts
    int bits[4];
};
} // namespace

static Partitions PartitionsOf(int compress, bool intensityPositions)
{
    if (intensityPositions) {
        int s = compress / 2;
        if (s < 180)
            return { 3, { s / 36, s % 36 / 6, s % 6, 0 } };
        s -= 180;
        if (s < 64)
            return { 4, { s / 16, s % 16 / 4, s % 4, 0 } };
        s -= 64;
        return { 5, { s / 3, s % 3, 0, 0 } };
    }
    int s = compress;
    if (s < 400)
        return { 0, { s / 16 / 5, s / 16 % 5, s % 16 / 4, s % 4 } };
    s -= 400;
    if (s < 100)
        return { 1, { s / 4 / 5, s / 4 % 5, s % 4, 0 } };
    s -= 100;
    return { 2, { s / 3, s % 3, 0, 0 } };
}

static void ReadMpeg2(BitReader& reader, const Mp3Granule& granule, bool intensityPositions, Mp3ScaleFactors& factors)
{
    const Partitions partitions = PartitionsOf(granule.scalefacCompress, intensityPositions);
    const uint8_t* const counts = kMp3ScaleFactorCounts[partitions.rows * 3 + KindOf(granule)];
    factors = {};
    int band = 0;
    for (int part = 0; part < 4; part++) {
        const int bits = partitions.bits[part];
        for (const int end = band + counts[part]; band < end; band++) {
            factors.values[band] = uint8_t(reader.Read(bits));
            factors.noPosition[band] = bits > 0 && factors.values[band] == (1 << bits) - 1;
        }
    }
}

void ReadMp3ScaleFactors(BitReader& reader, const Mp3Header& header, const Mp3SideInfo& side, int granule, int channel,
    Mp3ScaleFactors& factors)
{
    const Mp3Granule& info = side.granules[granule][channel];
    if (header.version == kMpeg1)
        ReadMpeg1(reader, info, granule == 1 ? side.reusedScaleGroups[channel] : 0, factors);
    else
        ReadMpeg2(reader, info, HasIntensityPositions(header, channel), factors);
}

#include "codecs/jxr/JxrHeaders.h"

#include <algorithm>

int JxrTileEdges::Largest() const
{
    int largest = 0;
    for (int i = 0; i < Count(); i++)
        largest = std::max(largest, starts[size_t(i) + 1] - starts[size_t(i)]);
    return largest;
}

// The sizes of all tiles but the last.
static void ReadTileSizes(BitReader& reader, int count, bool isShort, JxrTileEdges& edges)
{
    edges.starts.assign(1, 0);
    for (int i = 0; i + 1 < count; i++)
        edges.starts.push_back(edges.starts.back() + int(reader.Read(isShort ? 8 : 16)));
}

static bool EndTiles(JxrTileEdges& edges, int macroblocks)
{
    if (edges.starts.back() > macroblocks)
        return false;
    edges.starts.push_back(macroblocks);
    return true;
}

JxrStatus JxrReadImageHeader(BitReader& reader, const JxrExpectations& expected, JxrImageHeader& header)
{
    for (const char c : { 'W', 'M', 'P', 'H', 'O', 'T', 'O', '\0' }) {
        if (reader.Read(8) != uint32_t(c))
            return kJxrNoSignature;
    }
    reader.Skip(4);
    header.hasHardTiles = reader.ReadFlag();
    reader.Skip(3);
    header.isTiled = reader.ReadFlag();
    header.isByFrequency = reader.ReadFlag();
    reader.Skip(3); // how the image should be turned
    header.hasIndexTable = reader.ReadFlag();
    header.overlap = int(reader.Read(2));
    header.isShort = reader.ReadFlag();
    header.hasLongWords = reader.ReadFlag();
    const bool hasMargins = reader.ReadFlag();
    header.trimsFlexBits = reader.ReadFlag();
    reader.Skip(3); // a reserved one, the order of red and blue, premultiplied alpha
    header.hasAlphaPlane = reader.ReadFlag();
    header.colour = JxrColourFormat(reader.Read(4));
    header.depth = JxrBitDepth(reader.Read(4));

    const JxrPixelFormat& format = *expected.format;
    const bool fits = (header.depth == kJxrBit1Black ? kJxrBit1White : header.depth) == format.depth
        && (expected.isAlphaImage || header.colour == format.colour)
        && header.hasAlphaPlane == (!expected.hasAlphaImage && format.hasAlpha);
    if (!fits)
        return kJxrMalformed;

    const int sizeBits = header.isShort ? 16 : 32;
    header.width = reader.Read(sizeBits) + 1;
    header.height = reader.Read(sizeBits) + 1;
    if (header.width != expected.width || header.height != expected.height || !header.width || !header.height)
        return kJxrMalformed;

    const int tileColumns = header.isTiled ? int(reader.Read(12)) + 1 : 1;
    const int tileRows = header.isTiled ? int(reader.Read(12)) + 1 : 1;
    ReadTileSizes(reader, tileColumns, header.isShort, header.columns);
    ReadTileSizes(reader, tileRows, header.isShort, header.rows);

    uint32_t top = 0, left = 0, bottom = -header.height & 15, right = -header.width & 15;
    if (hasMargins) {
        top = reader.Read(6);
        left = reader.Read(6);
        bottom = reader.Read(6);
        right = reader.Read(6);
    }
    // Whatever is larger would not fit into memory, nor into the numbers here.
    static constexpr uint32_t kSizeLimit = 268435440;
    if (header.width >= kSizeLimit || header.height >= kSizeLimit)
        return kJxrMalformed;
    header.extendedWidth = left + header.width + right;
    header.extendedHeight = top + header.height + bottom;
    if (header.extendedWidth % 16 || header.extendedHeight % 16)
        return kJxrMalformed;
    if (!EndTiles(header.columns, header.MacroblockColumns()) || !EndTiles(header.rows, header.MacroblockRows()))
        return kJxrMalformed;
    return kJxrOk;
}

void JxrReadQuantisers(BitReader& reader, int channels, int count, JxrQuantiserSets& sets)
{
    enum { kOne, kLumaAndChroma, kEach, kAsBefore };
    sets.count = count;
    for (int set = 0; set < count; set++) {
        const int mode = channels > 1 ? int(reader.Read(2)) : int(kOne);
        if (mode == kAsBefore)
            continue;
        uint8_t(&quantisers)[kJxrMaxChannels] = sets.quantisers[set];
        for (int channel = 0; channel < channels; channel++) {
            const bool isRead = channel == 0 || mode == kEach || (mode == kLumaAndChroma && channel == 1);
            quantisers[channel] = isRead ? uint8_t(reader.Read(8)) : quantisers[channel - 1];
        }
    }
}

int JxrReadSetIndex(BitReader& reader, int sets)
{
    static constexpr uint8_t kBits[17] = { 0, 0, 1, 1, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 4, 4, 4 };
    return reader.ReadFlag() ? int(reader.Read(kBits[sets])) + 1 : 0;
}

JxrStatus JxrReadPlaneHeader(BitReader& reader, const JxrImageHeader& header, bool isAlpha, JxrPlane& plane)
{
    plane.colour = uint8_t(reader.Read(3));
    plane.isScaled = reader.ReadFlag();
    plane.bands = uint8_t(reader.Read(4));
    if (isAlpha && plane.colour != kJxrGrey)
        return kJxrMalformed;
    switch (plane.colour) {
    case kJxrGrey:
        plane.channels = 1;
        break;
    case kJxrYuv420:
    case kJxrYuv422:
        reader.Skip(1);
        plane.centeringX = uint8_t(reader.Read(3));
        reader.Skip(1);
        plane.centeringY = uint8_t(reader.Read(3));
        if (plane.colour == kJxrYuv422)
            plane.centeringY = 0;
        plane.channels = 3;
        break;
    case kJxrYuv444:
        reader.Skip(8);
        plane.channels = 3;
        break;
    case kJxrCmyk:
        plane.channels = 4;
        break;
    case kJxrNComponent:
        plane.channels = int(reader.Read(4)) + 1;
        reader.Skip(4);
        if (plane.channels > kJxrMaxChannels)
            return kJxrMalformed;
        break;
    default:
        return kJxrMalformed;
    }
    switch (header.depth) {
    case kJxrBits16:
    case kJxrBits16Signed:
    case kJxrBits32Signed:
        plane.shiftBits = uint8_t(reader.Read(8));
        break;
    case kJxrFloat:
        plane.mantissaBits = uint8_t(reader.Read(8));
        plane.exponentBias = uint8_t(reader.Read(8));
        break;
    default:
        break;
    }
    plane.hasUniformDc = reader.ReadFlag();
    if (plane.hasUniformDc)
        JxrReadQuantisers(reader, plane.channels, 1, plane.dc);
    if (plane.bands != kJxrDcOnly) {
        reader.Skip(1);
        plane.hasUniformLp = reader.ReadFlag();
        if (plane.hasUniformLp)
            JxrReadQuantisers(reader, plane.channels, 1, plane.lp);
        if (plane.bands != kJxrNoHighPass) {
            reader.Skip(1);
            plane.hasUniformHp = reader.ReadFlag();
            if (plane.hasUniformHp)
                JxrReadQuantisers(reader, plane.channels, 1, plane.hp);
        }
    }
    reader.AlignToByte();
    return kJxrOk;
}

uint64_t JxrReadEscapedNumber(BitReader& reader)
{
    const uint32_t first = reader.Read(8);
    if (first <= 250)
        return first << 8 | reader.Read(8);
    if (first == 251)
        return reader.Read(32);
    if (first == 252) {
        const uint64_t high = reader.Read(32);
        return high << 32 | reader.Read(32);
    }
    return 0;
}

int JxrBandCount(int bands)
{
    return bands <= kJxrDcOnly ? 4 - bands : 4;
}

JxrStatus JxrReadIndexTable(
    BitReader& reader, const JxrImageHeader& header, const JxrPlane& plane, std::vector<uint64_t>& table)
{
    if (reader.Read(16) != 1)
        return kJxrOutOfRange;
    const size_t tiles = size_t(header.columns.Count()) * size_t(header.rows.Count());
    const size_t count = tiles * size_t(header.isByFrequency ? JxrBandCount(plane.bands) : 1);
    if (count > reader.BitsLeft() / 8) // each takes a byte at least
        return kJxrMalformed;
    for (size_t i = 0; i < count; i++)
        table.push_back(JxrReadEscapedNumber(reader));
    return kJxrOk;
}

static bool FitsProfile(int profile, const JxrImageHeader& header, const JxrPlane& plane)
{
    static constexpr int kSubBaseline = 44, kBaseline = 55, kAdvanced = 111;
    if (profile > kBaseline)
        return profile <= kAdvanced;
    if ((plane.channels != 1 && plane.channels != 3) || header.hasAlphaPlane)
        return false;
    if (header.depth == kJxrHalf || header.depth == kJxrBits32Signed || header.depth == kJxrFloat)
        return false;
    return profile > kSubBaseline
        || (header.overlap != 2 && !header.hasLongWords && header.depth != kJxrBits16
            && header.depth != kJxrBits16Signed);
}

// 0 for depths that no level allows.
static uint64_t ImageBytes(const JxrImageHeader& header, const JxrPlane& plane)
{
    const uint64_t pixels = uint64_t(header.extendedWidth) * header.extendedHeight;
    const uint64_t samples = pixels * uint64_t(plane.channels + header.hasAlphaPlane);
    switch (header.depth) {
    case kJxrBit1White:
    case kJxrBit1Black:
        return uint64_t((header.extendedWidth + 7) / 8) * ((header.extendedHeight + 7) / 8) * 8;
    case kJxrBits8:
        return samples;
    case kJxrBits16:
    case kJxrBits16Signed:
    case kJxrHalf:
    case kJxrBits10:
        return samples * 2;
    case kJxrBits32Signed:
    case kJxrFloat:
        return samples * 4;
    case kJxrBits5:
    case kJxrBits565:
        return pixels * 2;
    default:
        return 0;
    }
}

static bool FitsLevel(int level, const JxrImageHeader& header, const JxrPlane& plane)
{
    static constexpr struct {
        int level;
        uint32_t size;
        int tiles;
        int tileSize;
        int byteBits;
    } kLevels[] = {
        { 255, UINT32_MAX, 4096, INT32_MAX, 63 },
        { 128, 65536, 1024, 4096, 32 },
        { 64, 16384, 256, 4096, 30 },
        { 32, 8192, 128, 4096, 28 },
        { 16, 4096, 64, 4096, 26 },
        { 8, 2048, 32, 2048, 24 },
        { 4, 1024, 16, 1024, 22 },
    };
    const auto* limits
        = std::find_if(std::begin(kLevels), std::end(kLevels), [&](const auto& entry) { return level >= entry.level; });
    const uint64_t bytes = ImageBytes(header, plane);
    return limits != std::end(kLevels) && bytes && header.extendedWidth <= limits->size
        && header.extendedHeight <= limits->size && header.columns.Count() <= limits->tiles
        && header.rows.Count() <= limits->tiles && header.columns.Largest() < limits->tileSize
        && header.rows.Largest() < limits->tileSize && bytes < uint64_t(1) << limits->byteBits;
}

JxrStatus JxrCheckProfile(BitReader& reader, const JxrImageHeader& header, const JxrPlane& plane)
{
    int profile = 111;
    int level = 255;
    const uint64_t bytes = JxrReadEscapedNumber(reader);
    const size_t start = reader.Position();
    for (bool isLast = !bytes; !isLast && !reader.Overrun();) {
        profile = int(reader.Read(8));
        level = int(reader.Read(8));
        reader.Skip(15);
        isLast = reader.ReadFlag();
    }
    const uint64_t used = (reader.Position() - start) / 8;
    if (bytes > used)
        reader.Skip(size_t(std::min<uint64_t>(bytes - used, UINT32_MAX)) * 8);
    return FitsProfile(profile, header, plane) && FitsLevel(level, header, plane) ? kJxrOk : kJxrMalformed;
}

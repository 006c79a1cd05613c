/*
 * Reads the DC, low-pass and high-pass coefficients of a plane's macroblocks and undoes their
 * prediction from neighbours. They go straight into the macroblocks of m_plane, where the first of
 * each block's 16 values is a DC or low-pass one and the rest are high-pass. PredictLp needs the
 * results of DecodeDc and DecodeLp, and picks the mode that DecodeHp and PredictHp use. Low bits
 * must be in before prediction, as they go by a value's own sign. Codes, scans and bit counts
 * adapt with use, so macroblocks are decoded in stream order, with StartTile before each tile.
 */
#include "codecs/jxr/JxrBandDecoder.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

// From a coefficient's number, counted row by row, to its slot among the 16 values of a block.
// Numbers 1 to 3 are the rest of the first row and 4, 8 and 12 the rest of the first column, which
// is what the predictions copy. Low-pass values use the same table, with the slot times 16.
const uint8_t kJxrCoefficientPlace[16] = { 0, 8, 4, 13, 2, 15, 3, 14, 1, 12, 5, 9, 7, 11, 6, 10 };

// Low bits come column by column.
static constexpr uint8_t kRefinementOrder[15] = { 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15 };

// From which neighbour values are predicted.
enum Prediction { kFromLeft, kFromTop, kFromBoth, kFromNone };

// The joint formats need nine kinds of block pattern, because DecodePattern also learns from the
// kind whether chroma blocks are present. Channels coded one by one need five.
JxrBandDecoder::JxrBandDecoder(JxrPlane& plane)
    : m_plane(plane)
    , m_patternBlocks(plane.colour >= kJxrYuv420 && plane.colour <= kJxrYuv444 ? JxrTables9() : JxrTables5(), 2)
{
    StartTile();
}

template <class Function> void JxrBandDecoder::BlockCodes::ForEach(const Function& function)
{
    // first and next go by luma or chroma, level by the context of DecodeBlock. Each has two
    // entries, so one loop reaches them all.
    for (int i = 0; i < 2; i++) {
        function(first[i]);
        function(next[i][0]);
        function(next[i][1]);
        function(level[i]);
    }
}

// Puts back everything that adapts, so that a tile doesn't depend on what was decoded before it.
void JxrBandDecoder::StartTile()
{
    const auto reset = [](JxrAdaptiveCode& code) { code.Reset(); };
    reset(m_dcLevel[0]);
    reset(m_dcLevel[1]);
    m_lpCodes.ForEach(reset);
    m_hpCodes.ForEach(reset);
    reset(m_patternCount);
    reset(m_patternBlocks);
    m_lpScan.Reset();
    m_horizontalScan.Reset();
    m_verticalScan.Reset();
    m_dcBits.Reset();
    m_lpBits.Reset();
    m_hpBits.Reset();
    // With both at 1, DecodePresence reads plain bits until an empty or a full macroblock has
    // pulled one of them down.
    m_presenceFull = m_presenceEmpty = 1;
    m_patternModels[0] = m_patternModels[1] = { -4, 4, 0 };
}

// Codes adapt behind each sixteenth macroblock of a row, and behind its last one.
bool JxrBandDecoder::IsAdaptationDue(const Place& place) const
{
    // Counted from the left edge of the tile: one that is 20 macroblocks wide adapts behind
    // columns 0, 16 and 19.
    return (place.column - place.tileColumn) % 16 == 0 || place.column + 1 == place.tileEnd;
}

// A size above 1.
static int ReadLevel(BitReader& reader, JxrAdaptiveCode& code)
{
    // The first six symbols cover 2 to 17 without gaps: 2, 3, 4 to 5, 6 to 9, 10 to 13 and 14 to
    // 17.
    static constexpr struct {
        int base;
        int bits;
    } kRanges[6] = { { 2, 0 }, { 3, 0 }, { 4, 1 }, { 6, 2 }, { 10, 2 }, { 14, 2 } };
    const int index = code.Read(reader);
    if (index < 6)
        return kRanges[index].base + int(reader.Read(kRanges[index].bits));
    // Larger sizes give their number of bits first. The least is 4, so they start at 2 + 16 = 18,
    // right behind the ranges. Each full field adds another: 15 leads to 2 more bits, and 3 there
    // to 3 more, up to 29 bits. The largest size is then 2^30 + 1, which still fits an int.
    int bits = int(reader.Read(4)) + 4;
    if (bits == 19) {
        bits += int(reader.Read(2));
        if (bits == 22)
            bits += int(reader.Read(3));
    }
    return 2 + (1 << bits) + int(reader.Read(bits));
}

static int ReadSign(BitReader& reader, int size)
{
    // Callers ask only for sizes other than 0, since a 0 has no sign in the stream.
    return reader.ReadFlag() ? -size : size;
}

// Adds low bits to a value; one that was 0 gets its sign behind them.
static void Refine(BitReader& reader, int32_t& value, int bits, int shift = 0)
{
    // Low bits enlarge the magnitude, whatever the sign: -3 with room for two bits is -12, and low
    // bits of 1 make it -13. shift leaves room for bits that the stream left out.
    const int low = int(reader.Read(bits)) << shift;
    if (value)
        value += value < 0 ? -low : low;
    else if (low)
        value = ReadSign(reader, low);
}

void JxrBandDecoder::DecodeDc(BitReader& reader, const Place& place)
{
    int present = 0; // bit by channel, the first one lowest
    const bool isJoint = m_plane.colour >= kJxrYuv420 && m_plane.colour <= kJxrYuv444;
    if (isJoint) {
        // The code has the first channel in its highest bit and present has it in the lowest, so
        // the three bits are turned round: 4 is the first channel alone, 6 the first two.
        const int code = JxrDcPresenceCode().Read(reader);
        present = code >> 2 | (code & 2) | (code & 1) << 2;
    }
    int counts[2] = {};
    for (int channel = 0; channel < m_plane.channels; channel++) {
        const int kind = channel > 0;
        if (isJoint ? present >> channel & 1 : reader.ReadFlag()) {
            present |= 1 << channel;
            counts[kind]++;
        }
        // ReadLevel starts at 2, so a size that is present is at least 1.
        const int size = present >> channel & 1 ? ReadLevel(reader, m_dcLevel[kind]) - 1 : 0;
        const int bits = m_dcBits.bits[kind];
        // Low bits are there even when the size is 0, and the sign follows only if both together
        // aren't 0. A size of 3 with two low bits of 1 gives 13.
        const int value = int(uint32_t(size) << bits | reader.Read(bits));
        m_plane.At(channel, place.column, place.row).values[0] = value ? ReadSign(reader, value) : 0;
    }
    // Behind the loop, so that all channels of this macroblock are read with the same bit counts.
    m_dcBits.Update(m_plane.colour, m_plane.channels, counts[0], counts[1]);
    if (IsAdaptationDue(place)) {
        m_dcLevel[0].Adapt();
        m_dcLevel[1].Adapt();
    }
}

// How many coefficients of 0 lie before the next one: at least 1, at most limit.
static int ReadRun(BitReader& reader, int limit)
{
    // A set flag ends the run, and the longest one needs no flag to end it. For a limit of 3, 1 is
    // a run of 1, 01 is 2 and 00 is 3; a limit of 1 reads nothing.
    if (limit < 5) {
        int run = 1;
        while (run < limit && !reader.ReadFlag())
            run++;
        return run;
    }
    static const PrefixCode& code = *JxrTables5()[0].code;
    static constexpr struct {
        int base;
        int bits;
    } kRanges[3][5] = {
        { { 1, 0 }, { 2, 0 }, { 3, 1 }, { 5, 1 }, { 7, 3 } }, // up to 14
        { { 1, 0 }, { 2, 0 }, { 3, 1 }, { 5, 1 }, { 7, 2 } }, // up to 10
        { { 1, 0 }, { 2, 0 }, { 3, 0 }, { 4, 0 }, { 5, 1 } }, // up to 6
    };
    // Limits share rows, so a run can exceed its own limit: 7 uses the row up to 10. DecodeBlock
    // notices, because its position then passes 16.
    const auto& range = kRanges[limit > 10 ? 0 : limit > 6 ? 1 : 2][code.Read(reader)];
    return range.base + int(reader.Read(range.bits));
}

// Reads runs and levels until no coefficient follows, and returns how many there are, or -1 if
// they pass the end of the block. position is the number of the first coefficient that may be
// coded, and the last one is always 15, so smaller sets start later. From 1 on, at most 15 entries
// are written.
int JxrBandDecoder::DecodeBlock(BitReader& reader, BlockCodes& codes, bool chroma, int position, RunLevel* coefficients)
{
    // Symbols say whether the level is above 1, and whether a coefficient follows: none
    // (0), the very next one (1) or a later one (2). The first one also says whether
    // it comes at once.
    const int first = codes.first[chroma].Read(reader);
    int sign = int(reader.Read(1));
    bool isNext = first & 1;
    bool isLarge = first & 2;
    int following = first >> 2;
    // The context is 1 as long as no zeros have come between coefficients. Below, following & 1 is
    // 0 for a later coefficient, so the context drops at the first gap and stays 0 for the rest of
    // the block.
    int context = isNext && following == 1;
    int count = 0;
    for (;;) {
        const int size = isLarge ? ReadLevel(reader, codes.level[context]) : 1;
        RunLevel& coefficient = coefficients[count++];
        coefficient.level = sign ? -size : size;
        // The first coefficient has its run behind its level. For the others the run comes first,
        // then the symbol, the sign and the level.
        if (count == 1) {
            coefficient.run = isNext ? 0 : ReadRun(reader, 15 - position);
            position += coefficient.run + 1;
        }
        // position is now one past the coefficient. 16 is fine if it was the last one, but then
        // nothing may follow.
        if (position > 16)
            return -1;
        if (!following)
            return count;
        if (position > 15)
            return -1;

        const int run = following == 1 ? 0 : ReadRun(reader, 15 - position);
        coefficients[count].run = run;
        position += run + 1;
        int symbol;
        // The nearer the end, the fewer symbols are possible. At 15 only one coefficient is left,
        // so a later one can't be meant: 0 is symbol 0, 10 is 2, 110 is 1 and 111 is 3. Past that
        // nothing can follow, and a single bit says whether the level is large.
        if (position < 15)
            symbol = codes.next[chroma][context].Read(reader);
        else if (position == 15)
            symbol = !reader.ReadFlag() ? 0 : !reader.ReadFlag() ? 2 : 1 + 2 * int(reader.Read(1));
        else
            symbol = int(reader.Read(1));
        sign = int(reader.Read(1));
        isLarge = symbol & 1;
        following = symbol >> 1;
        context &= following;
    }
}

// Which channels have low-pass coefficients.
int JxrBandDecoder::DecodePresence(BitReader& reader)
{
    if (m_plane.colour < kJxrYuv420 || m_plane.colour > kJxrYuv444) {
        int present = 0;
        for (int channel = 0; channel < m_plane.channels; channel++)
            present |= int(reader.Read(1)) << channel;
        return present;
    }
    const int groups = m_plane.IsSubsampled() ? 2 : 3; // U and V may share one
    const int all = (1 << groups) - 1;
    int present;
    // Once empty or full macroblocks are frequent, the commoner of the two gets a code of one bit.
    // With three groups, 0 means none, 100 the first group alone, and 1 with two bits that aren't
    // both 0 takes one more bit. If full is the commoner, the result is turned round, so 0 means
    // all three.
    if (m_presenceEmpty <= 0 || m_presenceFull < 0) {
        present = 0;
        if (reader.ReadFlag()) {
            const int rest = int(reader.Read(groups - 1));
            present = rest ? rest * 2 + int(reader.Read(1)) : 1;
        }
        if (m_presenceFull < m_presenceEmpty)
            present = all - present;
    } else {
        present = int(reader.Read(groups));
    }
    // A counter loses 3 when its case occurs and gains 1 when it doesn't, so it falls if the case
    // comes more often than once in four. The bounds let it turn round quickly.
    m_presenceFull = std::clamp(m_presenceFull + (present == all ? -3 : 1), -8, 7);
    m_presenceEmpty = std::clamp(m_presenceEmpty + (present == 0 ? -3 : 1), -8, 7);
    return present;
}

bool JxrBandDecoder::DecodeLpBlock(BitReader& reader, int column, int row, int channel, int& count)
{
    RunLevel coefficients[17];
    int32_t* values = m_plane.At(channel, column, row).values;
    if (!channel || !m_plane.IsSubsampled()) {
        // One block holds the 15 low-pass values, and each goes to the first slot of its own
        // block, hence the 16. A count of -1 skips the loop and leaves the values as they were.
        count = DecodeBlock(reader, m_lpCodes, channel > 0, 1, coefficients);
        int position = 1;
        for (int i = 0; i < count; i++, position++) {
            position += coefficients[i].run;
            values[kJxrCoefficientPlace[m_lpScan.Take(position)] * 16] = coefficients[i].level;
        }
        return count >= 0;
    }
    // U and V take turns; in 4:2:2 the coefficient between the halves comes first.
    static constexpr int kOrder[7] = { 4, 1, 2, 3, 5, 6, 7 };
    const bool isHalf = m_plane.colour == kJxrYuv422;
    // 4:2:2 has seven coefficients each for U and V and 4:2:0 has three, so they start at 2 and 10
    // to end at 15. Even positions are U and odd ones V: position 3 is V's coefficient 1 in 4:2:2
    // and its coefficient 2 in 4:2:0.
    count = DecodeBlock(reader, m_lpCodes, true, isHalf ? 2 : 10, coefficients);
    int32_t* pair[2] = { values, m_plane.At(channel + 1, column, row).values };
    int position = 0;
    for (int i = 0; i < count; i++, position++) {
        position += coefficients[i].run;
        pair[position & 1][kOrder[(position >> 1) + (isHalf ? 0 : 1)] * 16] = coefficients[i].level;
    }
    return count >= 0;
}

void JxrBandDecoder::RefineLp(BitReader& reader, int column, int row, int channel)
{
    const int bits = m_lpBits.bits[channel > 0];
    if (!bits)
        return;
    const auto refine = [&](int32_t& value) {
        // All values make room for the low bits, also those that were not coded. The shift is
        // unsigned because a value may be negative.
        value = int32_t(uint32_t(value) << bits);
        Refine(reader, value, bits);
    };
    int32_t* values = m_plane.At(channel, column, row).values;
    if (!channel || !m_plane.IsSubsampled()) {
        for (int i : kRefinementOrder)
            refine(values[kJxrCoefficientPlace[i] * 16]);
        return;
    }
    // U and V alternate here too. Block 0 is left out, as its first value is the DC.
    for (int i = 1; i < m_plane.Blocks(channel); i++) {
        refine(values[i * 16]);
        refine(m_plane.At(channel + 1, column, row).values[i * 16]);
    }
}

JxrStatus JxrBandDecoder::DecodeLp(BitReader& reader, const Place& place)
{
    // Before the first coefficient of the macroblock is taken, at the columns where the codes
    // adapt behind it.
    if ((place.column - place.tileColumn) % 16 == 0)
        m_lpScan.ResetTotals();
    const int present = DecodePresence(reader);
    const int groups = m_plane.IsSubsampled() ? 2 : m_plane.channels;
    int counts[2] = {};
    for (int channel = 0; channel < groups; channel++) {
        int count = 0;
        // In a subsampled picture channel 1 stands for U and V together. A channel without
        // coefficients still has its low bits, so RefineLp runs either way.
        if (present >> channel & 1 && !DecodeLpBlock(reader, place.column, place.row, channel, count))
            return kJxrMalformed;
        counts[channel > 0] += count;
        RefineLp(reader, place.column, place.row, channel);
    }
    m_lpBits.Update(m_plane.colour, m_plane.channels, counts[0], counts[1]);
    if (IsAdaptationDue(place))
        m_lpCodes.ForEach([](JxrAdaptiveCode& code) { code.Adapt(); });
    return kJxrOk;
}

// The neighbour towards which the picture changes less.
int JxrBandDecoder::DcPrediction(const Place& place) const
{
    const bool isLeftmost = place.column == place.tileColumn;
    const bool isTopmost = place.row == place.tileRow;
    // Neighbours in another tile are not used: the left column can only look up, the top row only
    // left, and the first macroblock has nothing to go by.
    if (isLeftmost || isTopmost)
        return isLeftmost ? (isTopmost ? kFromNone : kFromTop) : kFromLeft;
    const auto difference = [&](int channel, int column, int row) {
        const int32_t corner = m_plane.At(channel, place.column - 1, place.row - 1).values[0];
        return std::abs(int64_t(corner) - m_plane.At(channel, column, row).values[0]);
    };
    // The change from the corner to the left neighbour is the one downwards, and from the corner
    // to the upper neighbour the one across. 64 bits hold the differences, weights and sums.
    int64_t down = difference(0, place.column - 1, place.row);
    int64_t across = difference(0, place.column, place.row - 1);
    if (m_plane.colour != kJxrGrey && m_plane.colour != kJxrNComponent) {
        // Luma weighs more the smaller the chroma planes are.
        const int weight = m_plane.colour == kJxrYuv420 ? 8 : m_plane.colour == kJxrYuv422 ? 4 : 2;
        down *= weight;
        across *= weight;
        for (int channel = 1; channel < 3; channel++) {
            down += difference(channel, place.column - 1, place.row);
            across += difference(channel, place.column, place.row - 1);
        }
    }
    // One direction must change more than four times as much as the other. 5 down and 30 across
    // predict from the top, as 20 < 30; 10 and 30 take both.
    return down * 4 < across ? kFromTop : across * 4 < down ? kFromLeft : kFromBoth;
}

// Adds the neighbours' values to those of this macroblock in place. The neighbours have to be
// through it already, so it goes row by row from the left.
void JxrBandDecoder::PredictLp(const Place& place)
{
    const int mode = DcPrediction(place);
    const auto neighbour = [&](int channel, int from) -> const JxrMacroblock& {
        return from == kFromLeft ? m_plane.At(channel, place.column - 1, place.row)
                                 : m_plane.At(channel, place.column, place.row - 1);
    };
    // Coefficients of another quantiser say nothing.
    const bool usesLp = (mode == kFromLeft || mode == kFromTop) && m_plane.bands != kJxrDcOnly
        && neighbour(0, mode).lpSet == m_plane.At(0, place.column, place.row).lpSet;
    for (int channel = 0; channel < m_plane.channels; channel++) {
        int32_t* values = m_plane.At(channel, place.column, place.row).values;
        const bool isSmall = channel && m_plane.IsSubsampled();
        if (mode == kFromBoth) {
            const int64_t sum
                = int64_t(neighbour(channel, kFromLeft).values[0]) + neighbour(channel, kFromTop).values[0];
            // The mean is rounded down in large planes and up in small ones: a sum of 7 gives 3 or
            // 4.
            values[0] += int32_t((sum + isSmall) >> 1);
        } else if (mode != kFromNone) {
            values[0] += neighbour(channel, mode).values[0];
        }
        const auto add = [&](int to, int from) { values[to * 16] += neighbour(channel, mode).values[from * 16]; };
        if (!isSmall) {
            // From the top the first row of coefficients goes on, from the left the first column.
            for (int i = 1; usesLp && i < 4; i++) {
                const int place16 = kJxrCoefficientPlace[mode == kFromTop ? i : 4 * i];
                add(place16, place16);
            }
        } else if (m_plane.colour == kJxrYuv420) {
            if (usesLp)
                add(mode == kFromTop ? 2 : 1, mode == kFromTop ? 2 : 1);
        } else if (usesLp && mode == kFromLeft) {
            add(4, 4);
            add(1, 1);
            add(5, 5);
        } else if (mode == kFromTop && m_plane.bands != kJxrDcOnly) {
            // In 4:2:2 the upper half continues the lower half of the macroblock above, so 2 takes
            // that one's 6.
            if (usesLp) {
                add(4, 4);
                add(2, 6);
            }
            // Needs the finished 2 from above. It doesn't depend on usesLp, since both halves
            // belong to this macroblock. If 2 was 1 and the 6 above is 5, 2 becomes 6, and a 6 of
            // 0 becomes 6 as well.
            values[6 * 16] += values[2 * 16]; // the lower half follows the upper one
        }
    }
    // Last, because it weighs the predicted values. Channel 0 keeps the mode for all channels.
    m_plane.At(0, place.column, place.row).prediction = uint8_t(HpPrediction(place));
}

int JxrBandDecoder::HpPrediction(const Place& place) const
{
    int64_t vertical = 0;
    int64_t horizontal = 0;
    const auto size = [&](int channel, int index) {
        return std::abs(int64_t(m_plane.At(channel, place.column, place.row).values[index * 16]));
    };
    // The sizes in the first row count as horizontal, those in the first column as vertical.
    for (int i = 1; i < 4; i++) {
        horizontal += size(0, kJxrCoefficientPlace[i]);
        vertical += size(0, kJxrCoefficientPlace[4 * i]);
    }
    if (m_plane.colour != kJxrGrey && m_plane.colour != kJxrNComponent) {
        for (int channel = 1; channel < 3; channel++) {
            if (!m_plane.IsSubsampled()) {
                horizontal += size(channel, kJxrCoefficientPlace[1]);
                vertical += size(channel, kJxrCoefficientPlace[4]);
                continue;
            }
            // Small planes have their vertical coefficient at 1 and the horizontal one at 2; 4:2:2
            // repeats them at 5 and 6 for its other half.
            vertical += size(channel, 1);
            horizontal += size(channel, 2);
            if (m_plane.colour == kJxrYuv422) {
                vertical += size(channel, 5);
                horizontal += size(channel, 6);
            }
        }
    }
    // As for the DC, one side must outweigh the other more than four times. There is no mean here:
    // anything closer, such as two sums of 0, means no prediction.
    return vertical * 4 < horizontal ? kFromTop : horizontal * 4 < vertical ? kFromLeft : kFromNone;
}

// --- High-pass band
//
// Patterns have a bit for each block. Luma blocks, and those of planes as large, go
// by quarters of the macroblock:  0  1  4  5
//                                 2  3  6  7
//                                 8  9 12 13
//                                10 11 14 15

// So many of four blocks.
static int ReadBlocksOfFour(BitReader& reader, int count)
{
    // Two of four blocks make six pairs: 3 and 5 take two bits, the other four a third one. Code 3
    // and then 0 is the pair 10, the second and the fourth block.
    static constexpr int kPairs[4] = { 6, 9, 10, 12 };
    switch (count) {
    case 1:
        return 1 << reader.Read(2);
    case 2: {
        const int code = int(reader.Read(2));
        return code == 0 ? 3 : code == 1 ? 5 : kPairs[(code - 2) * 2 + int(reader.Read(1))];
    }
    case 3:
        return 15 ^ (1 << reader.Read(2));
    default:
        return count ? 15 : 0;
    }
}

// 1, 2 or 3: the first, the second or both.
static int ReadOneOrBoth(BitReader& reader)
{
    // 1 is the first, 01 the second and 00 both.
    return reader.ReadFlag() ? 1 : reader.ReadFlag() ? 2 : 3;
}

// The patterns of a channel, or of Y, U and V together.
void JxrBandDecoder::DecodePattern(BitReader& reader, int (&patterns)[3])
{
    const int quarters = ReadBlocksOfFour(reader, m_patternCount.Read(reader));
    for (int quarter = 0; quarter < 4; quarter++) {
        if (!(quarters >> quarter & 1))
            continue;
        // Kinds 1 to 5 have luma blocks only. From 6 on there are chroma blocks as well, and less
        // 6 the kind tells the luma blocks, where 0 is none. 9 stands for three kinds and reads
        // which: symbol 8 with 01 becomes 10 and then 4, three luma blocks.
        int kind = m_patternBlocks.Read(reader) + 1;
        int chroma = 0;
        if (kind >= 6) {
            chroma = ReadOneOrBoth(reader);
            if (kind == 9)
                kind += ReadOneOrBoth(reader) - 1;
            kind -= 6;
        }
        static constexpr struct {
            uint8_t bits;
            uint8_t blocks[4];
        } kKinds[6] = { { 0, { 0 } }, { 2, { 1, 2, 4, 8 } }, { 1, { 3, 12 } }, { 2, { 5, 6, 9, 10 } },
            { 2, { 7, 11, 13, 14 } }, { 0, { 15 } } };
        patterns[0] |= kKinds[kind].blocks[reader.Read(kKinds[kind].bits)] << (quarter * 4);
        for (int i = 0; i < 2; i++) {
            if (!(chroma >> i & 1))
                continue;
            if (m_plane.colour == kJxrYuv444) {
                const int count = JxrChromaBlocksCode().Read(reader) + 1;
                patterns[i + 1] |= ReadBlocksOfFour(reader, count) << (quarter * 4);
            } else if (m_plane.colour == kJxrYuv422) {
                // Two blocks, one above the other.
                static constexpr int kBlocks[3] = { 1, 4, 5 };
                // The plane has two blocks in a row, so the block below is 2 further on. In
                // quarter 1 both blocks are 5 << 1, which is blocks 1 and 3.
                static constexpr int kShifts[4] = { 0, 1, 4, 5 };
                patterns[i + 1] |= kBlocks[ReadOneOrBoth(reader) - 1] << kShifts[quarter];
            } else {
                patterns[i + 1] |= 1 << quarter;
            }
        }
    }
}

// Undoes what was taken off a pattern, and learns which way suits the next ones.
int JxrBandDecoder::PredictPattern(const Place& place, int channel, int pattern)
{
    // U and V share a model, so what U teaches it already counts for V.
    PatternModel& model = m_patternModels[channel > 0];
    const int blocks = m_plane.Blocks(channel);
    const int all = (1 << blocks) - 1;
    if (model.state == 0) {
        // The first block is like its neighbour, and each other one like the one before.
        const bool hasLeft = place.column > place.tileColumn;
        const bool hasTop = place.row > place.tileRow;
        int like = 1;
        // The block that touches block 0: on the left the neighbour's upper right one, which is 5
        // by quarters, and above the lower left one, which is 10. Without a neighbour it counts as
        // coded.
        if (hasLeft)
            like = m_plane.At(channel, place.column - 1, place.row).pattern >> (blocks == 16 ? 5 : 1);
        else if (hasTop)
            like = m_plane.At(channel, place.column, place.row - 1).pattern >> (blocks == 16 ? 10 : blocks - 2);
        pattern ^= like & 1;
        // Each step needs the bits that the one before has finished: first along the top row,
        // through 0, 1, 4 and 5, then down row by row. A pattern of 0 with like at 1 becomes 3,
        // 0x33, 0xFF, 0x33FF and at last 0xFFFF.
        pattern ^= pattern << 1 & 0x2;
        if (blocks == 16) {
            pattern ^= pattern << 3 & 0x10;
            pattern ^= pattern << 1 & 0x20;
            pattern ^= (pattern & 0x33) << 2;
            pattern ^= (pattern & 0xCC) << 6;
            pattern ^= (pattern & 0x3300) << 2;
        } else {
            for (int row = 2; row < blocks; row += 2)
                pattern ^= (pattern >> (row - 2) & 3) << row;
        }
    } else if (model.state == 2) {
        pattern ^= all;
    }
    // Counted as if of 16 blocks, so that small planes teach at the same rate. zeros falls when
    // fewer than 3 are coded, ones when more than 13 are.
    const int ones = std::popcount(unsigned(pattern)) * (16 / blocks);
    model.zeros = std::clamp(model.zeros + ones - 3, -16, 15);
    model.ones = std::clamp(model.ones + 16 - ones - 3, -16, 15);
    // Mostly empty patterns are then taken as they are (1), mostly full ones inverted (2), and
    // mixed ones predicted from neighbours (0).
    if (model.zeros < 0)
        model.state = model.zeros < model.ones ? 1 : 2;
    else
        model.state = model.ones < 0 ? 2 : 0;
    return pattern;
}

void JxrBandDecoder::DecodePatterns(BitReader& reader, const Place& place)
{
    const bool isJoint = m_plane.colour >= kJxrYuv420 && m_plane.colour <= kJxrYuv444;
    // Joint formats have one code for three channels. The finished pattern is stored, as DecodeHp
    // and the next neighbours need it.
    for (int channel = 0; channel < m_plane.channels; channel += isJoint ? 3 : 1) {
        int patterns[3] = {};
        DecodePattern(reader, patterns);
        for (int i = channel; i < channel + (isJoint ? 3 : 1); i++) {
            m_plane.At(i, place.column, place.row).pattern = uint16_t(PredictPattern(place, i, patterns[i - channel]));
        }
    }
}

// In the order they are coded: the channel, the number for the pattern, the values.
template <class Function> void JxrBandDecoder::ForEachHpBlock(const Place& place, const Function& function)
{
    // From the number by quarters to the number by rows, which is how values are laid out: number
    // 2 is below block 0 and so is block 4.
    static constexpr uint8_t kByQuarters[16] = { 0, 1, 4, 5, 2, 3, 6, 7, 8, 9, 12, 13, 10, 11, 14, 15 };
    for (int channel = 0; channel < m_plane.channels; channel++) {
        const JxrMacroblock& macroblock = m_plane.At(channel, place.column, place.row);
        const int blocks = m_plane.Blocks(channel);
        for (int i = 0; i < blocks; i++)
            function(channel, i, macroblock.values + (blocks == 16 ? kByQuarters[i] : i) * 16);
    }
}

static void RefineBlock(BitReader& reader, int32_t* values, int bits, int trim)
{
    if (bits <= trim)
        return;
    // The lowest trim bits aren't in the stream. With 5 bits and a trim of 2, three bits are read,
    // and 6 adds 24.
    for (int i : kRefinementOrder)
        Refine(reader, values[kJxrCoefficientPlace[i]], bits - trim, trim);
}

JxrStatus JxrBandDecoder::DecodeHp(BitReader& reader, const Place& place, int trim)
{
    if ((place.column - place.tileColumn) % 16 == 0) {
        m_horizontalScan.ResetTotals();
        m_verticalScan.ResetTotals();
    }
    DecodePatterns(reader, place);
    // The mode comes from PredictLp, which must have run for this macroblock, or the wrong scan is
    // used and adapted.
    const bool isVertical = m_plane.At(0, place.column, place.row).prediction == kFromTop;
    JxrAdaptiveScan& scan = isVertical ? m_verticalScan : m_horizontalScan;
    int counts[2] = {};
    bool isValid = true;
    ForEachHpBlock(place, [&](int channel, int index, int32_t* values) {
        const int bits = m_hpBits.bits[channel > 0];
        JxrMacroblock& macroblock = m_plane.At(channel, place.column, place.row);
        // Kept for RefineHp, which may read the low bits after m_hpBits has moved on.
        macroblock.modelBits = uint8_t(bits);
        // The walk over the blocks can't be left early, so after a failure the rest read nothing.
        if (!isValid)
            return;
        if (macroblock.pattern >> index & 1) {
            RunLevel coefficients[17];
            const int count = DecodeBlock(reader, m_hpCodes, channel > 0, 1, coefficients);
            isValid = count >= 0;
            int position = 1;
            for (int i = 0; i < count; i++, position++) {
                position += coefficients[i].run;
                values[kJxrCoefficientPlace[scan.Take(position)]] = int32_t(uint32_t(coefficients[i].level) << bits);
            }
            counts[channel > 0] += std::max(count, 0);
        }
        // A trim below 0 means that the low bits don't follow here, and RefineHp has to read them.
        // Otherwise they come behind each block, also behind one that has no coefficients.
        if (trim >= 0)
            RefineBlock(reader, values, bits, trim);
    });
    // Before the updates, so a broken macroblock doesn't change the bit counts or adapt the codes.
    if (!isValid)
        return kJxrOutOfRange;
    m_hpBits.Update(m_plane.colour, m_plane.channels, counts[0], counts[1]);
    if (IsAdaptationDue(place)) {
        m_hpCodes.ForEach([](JxrAdaptiveCode& code) { code.Adapt(); });
        m_patternCount.Adapt();
        m_patternBlocks.Adapt();
    }
    return kJxrOk;
}

void JxrBandDecoder::RefineHp(BitReader& reader, const Place& place, int trim)
{
    // Goes through the blocks in the order of DecodeHp, and must come before PredictHp, which
    // would change the signs and zeros that Refine goes by.
    ForEachHpBlock(place, [&](int channel, int, int32_t* values) {
        RefineBlock(reader, values, m_plane.At(channel, place.column, place.row).modelBits, trim);
    });
}

// Blocks inside a macroblock go on from the one above or to the left. Small chroma
// blocks don't.
void JxrBandDecoder::PredictHp(const Place& place)
{
    const int mode = m_plane.At(0, place.column, place.row).prediction;
    if (mode != kFromLeft && mode != kFromTop)
        return;
    // One mode serves all channels, the one stored with channel 0.
    for (int channel = 0; channel < (m_plane.IsSubsampled() ? 1 : m_plane.channels); channel++) {
        int32_t* values = m_plane.At(channel, place.column, place.row).values;
        const int columns = m_plane.BlockColumns(channel);
        // In rising order, so each block adds one that is already finished and values run on: 5, 0
        // and -1 down a column become 5, 5 and 4.
        for (int block = 0; block < m_plane.Blocks(channel); block++) {
            // The first row or column has no block before it in this macroblock and stays as it
            // is.
            if (mode == kFromTop ? block < columns : block % columns == 0)
                continue;
            const int before = mode == kFromTop ? block - columns : block - 1;
            for (int i = 1; i < 4; i++) {
                const int coefficient = kJxrCoefficientPlace[mode == kFromTop ? i : 4 * i];
                values[block * 16 + coefficient] += values[before * 16 + coefficient];
            }
        }
    }
}

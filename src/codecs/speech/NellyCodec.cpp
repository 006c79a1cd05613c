/*
 * Codes 256 samples as 64 bytes and back, as two overlapping transforms of 128 that share one set
 * of band levels. The encoder measures the levels, writes them as one absolute value and a chain
 * of changes, then writes each coefficient divided by its band's gain. No bit counts travel: both
 * sides derive them from the decoded levels with nelly_allocate_bits, so any difference in that
 * arithmetic garbles the rest of the frame. The handle carries half a window of folded samples
 * from call to call, which delays the sound by 128 samples.
 */
#include "codecs/speech/NellyCodec.h"

#include "codecs/transform/Dct4.h"
#include "memory/FixedSizeHeap.h"
#include "memory/Numbers.h"
#include "runtime/Clock.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

static constexpr int kBands = 23;
static constexpr int kCoefficients = 124; // coded; the transform has 128
static constexpr int kHalfFrame = 128;
// A frame is 6 + 22 * 5 = 116 bits of levels and two halves of 198 bits, together 512 bits or 64
// bytes.
static constexpr int kHalfFrameBits = 198;
static constexpr int kFirstLevelBits = 6;
static constexpr int kLevelChangeBits = 5;
static constexpr int kMaxCoefficientBits = 6;
static constexpr int kLoudest = 64 * 1024; // no sound has such a level; beyond, values could overflow
static constexpr uint32_t kTag = 0xFACE;
static constexpr uint8_t kEncoder = 10;
static constexpr uint8_t kDecoder = 11;

static constexpr int kBandEdges[kBands + 1]
    = { 0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 21, 24, 28, 32, 37, 43, 49, 56, 64, 73, 83, 95, 109, 124 };

// Levels count in 1/1024 of a binary logarithm of a coefficient's mean energy.
static constexpr int kFirstLevels[64] = { 3134, 5342, 6870, 7792, 8569, 9185, 9744, 10191, 10631, 11061, 11434, 11770,
    12116, 12513, 12925, 13300, 13674, 14027, 14352, 14716, 15117, 15477, 15824, 16157, 16513, 16804, 17090, 17401,
    17679, 17948, 18238, 18520, 18764, 19078, 19381, 19640, 19921, 20205, 20500, 20813, 21162, 21465, 21794, 22137,
    22453, 22756, 23067, 23350, 23636, 23926, 24227, 24521, 24819, 25107, 25414, 25730, 26120, 26497, 26895, 27344,
    27877, 28463, 29426, 31355 };
static constexpr int kLevelChanges[32]
    = { -11725, -9420, -7910, -6801, -5948, -5233, -4599, -4039, -3507, -3030, -2596, -2170, -1774, -1383, -1016, -660,
          -329, -1, 337, 696, 1085, 1512, 1962, 2433, 2968, 3569, 4314, 5279, 6622, 8154, 10076, 12975 };

// What a code of b bits stands for, ascending: 2^b values from index 2^b - 2.
static constexpr float kReconstruction[126] = { -0.847256f, 0.722471f, -1.524748f, -0.453148f, 0.375361f, 1.47179f,
    -1.982258f, -1.192938f, -0.582937f, -0.069378f, 0.390957f, 0.90692f, 1.486274f, 2.221541f, -2.388787f, -1.806754f,
    -1.410542f, -1.077361f, -0.799501f, -0.555811f, -0.333402f, -0.132449f, 0.056802f, 0.254877f, 0.477355f, 0.738685f,
    1.044306f, 1.395446f, 1.809875f, 2.391876f, -2.389383f, -1.988468f, -1.751404f, -1.564312f, -1.392213f, -1.216465f,
    -1.04695f, -0.89051f, -0.764558f, -0.645458f, -0.525928f, -0.405955f, -0.302972f, -0.20969f, -0.123987f, -0.047923f,
    0.025773f, 0.100134f, 0.173718f, 0.258554f, 0.35229f, 0.456988f, 0.576775f, 0.700316f, 0.842552f, 1.009388f,
    1.182135f, 1.353456f, 1.532082f, 1.733262f, 1.972235f, 2.397814f, -2.575631f, -2.057332f, -1.898492f, -1.772781f,
    -1.66626f, -1.574218f, -1.499332f, -1.431664f, -1.365228f, -1.300099f, -1.228093f, -1.158858f, -1.092125f,
    -1.013574f, -0.920285f, -0.828705f, -0.737489f, -0.644776f, -0.559094f, -0.485714f, -0.411032f, -0.34597f,
    -0.285116f, -0.234162f, -0.187058f, -0.14425f, -0.110717f, -0.073968f, -0.036561f, -0.007329f, 0.020361f, 0.047904f,
    0.075197f, 0.0981f, 0.122039f, 0.1459f, 0.169435f, 0.197046f, 0.225243f, 0.255687f, 0.28701f, 0.31971f, 0.352583f,
    0.388907f, 0.433492f, 0.476946f, 0.520482f, 0.564453f, 0.612204f, 0.668593f, 0.734165f, 0.803216f, 0.878404f,
    0.956621f, 1.03971f, 1.12938f, 1.22112f, 1.30803f, 1.40248f, 1.50568f, 1.62277f, 1.7725f, 1.94309f, 2.29039f };

struct NellyCodec {
    // Set once both allocations have succeeded and cleared before they are freed; Check and
    // Destroy refuse a handle without it.
    uint32_t tag;
    uint8_t kind;
    float* overlap; // kHalfFrame / 2 values
};

// --- Bits, the lowest first, in a ring of bytes

class BitRing {
public:
    // Position and bit are references into the caller's NellyCodecIO, so reading and writing
    // advance it directly, even though the ring itself is passed by value.
    BitRing(uint8_t* bytes, uint16_t size, uint16_t& position, uint8_t& bit)
        : m_bytes(bytes)
        , m_size(size)
        , m_position(position)
        , m_bit(bit)
    {
    }

    uint32_t Read(int count)
    {
        uint32_t value = 0;
        for (int done = 0; done < count;) {
            const int run = std::min(count - done, 8 - m_bit);
            // One pass takes no more than the rest of the current byte. Reading 5 bits from bit 6
            // takes 2 here, then 3 from the next byte, which land from bit 2 of the value up.
            value |= (uint32_t(m_bytes[m_position] >> m_bit) & ((1u << run) - 1)) << done;
            Move(run);
            done += run;
        }
        return value;
    }

    void Write(uint32_t value, int count)
    {
        while (count > 0) {
            const int run = std::min(count, 8 - m_bit);
            // Only the bits under the mask change, so what is already in the rest of the byte
            // survives.
            const uint32_t mask = ((1u << run) - 1) << m_bit;
            m_bytes[m_position] = uint8_t((m_bytes[m_position] & ~mask) | ((value << m_bit) & mask));
            Move(run);
            value >>= run;
            count -= run;
        }
    }

private:
    void Move(int bits)
    {
        m_bit = uint8_t(m_bit + bits);
        if (m_bit < 8)
            return;
        m_bit = 0;
        // Check has made sure that the position starts below the size; wrapping here keeps it
        // there.
        if (++m_position >= m_size)
            m_position = 0;
    }

    uint8_t* const m_bytes;
    const uint16_t m_size;
    uint16_t& m_position;
    uint8_t& m_bit;
};

// --- Bit allocation

static int32_t ShiftLeft(int32_t value, int count)
{
    return int32_t(uint32_t(value) << count);
}

static int32_t Shift(int32_t value, int left)
{
    // The caps at 31 keep the shifts defined, as a 32-bit value can't be shifted by 32 or more. A
    // negative count shifts right and keeps the sign.
    if (left >= 0)
        return ShiftLeft(value, std::min(left, 31));
    return value >> std::min(-left, 31);
}

// How far left a value goes until its magnitude is at least 2^30; 31 for 0.
static int HeadRoom(int32_t value)
{
    if (value == 0)
        return 31;
    const uint32_t magnitude = value > 0 ? uint32_t(value) : 0 - uint32_t(value);
    // The magnitude of -2^31 has no leading zero, which would give -1 without the lower bound.
    return std::max(std::countl_zero(magnitude) - 1, 0);
}

struct Reciprocal {
    int mantissa; // 1 / x is mantissa / 2^exponent
    int exponent;
};

// Takes a rough value from a table and refines it twice by Newton's method, in integers only. For
// 124, shifts is 9, y is 31744 and the seed 16913, which becomes 8457 and then 4228; 4228 / 2^19
// is about 1 / 124.
static Reciprocal MakeReciprocal(uint16_t x)
{
    static constexpr int kSeeds[17] = { 32767, 30840, 29127, 27594, 26214, 24966, 23831, 22795, 21845, 20972, 20165,
        19418, 18725, 18079, 17476, 16913, 16384 };
    // With no levels to share among, the zero mantissa makes the first offset and the step 0.
    if (x == 0)
        return { 0, 0 };
    const int shifts = std::countl_zero(x);
    const int y = (x << shifts) >> 1;
    // y lies between 0x4000 and 0x7FFF and the seeds are 0x400 apart. Subtracting 0x3E00 instead
    // of 0x4000 picks the nearest one.
    const int seed = kSeeds[(y - 0x3E00) >> 10];
    const int better = (((0x40004000 - y * seed) >> 15) * seed + 0x4000) >> 15;
    const int best = (((0x20004000 - better * y) >> 15) * better + 0x2000) >> 14;
    return { std::min(best, 32767), 28 - shifts };
}

namespace {
// Every level above the offset gets a bit for each unit of 2^unitShift that it is
// above; the search looks for the offset that uses up the budget.
struct Allocation {
    int16_t levels[kCoefficients];
    int count;
    int unitShift;

    int BitsOf(int i, int16_t offset) const
    {
        if (levels[i] < offset)
            return 0;
        // Half a unit is added to round to the nearest count. With unitShift 11, a level 10000
        // above the offset gets (10000 + 1024) >> 11 = 5 bits.
        return std::min(kMaxCoefficientBits, (levels[i] - offset + (1 << (unitShift - 1))) >> unitShift);
    }

    int Total(int16_t offset) const
    {
        int total = 0;
        for (int i = 0; i < count; i++)
            total += BitsOf(i, offset);
        return total;
    }
};

struct Trial {
    int16_t offset;
    int total;
};
} // namespace

// Solves for the offset as if no level were cut off at 0 or at 6 bits: the sum of the levels less
// the budget in units, divided by the count. FindOffset corrects for those that are.
static int16_t FirstOffset(const Allocation& allocation, int budget, Reciprocal perLevel)
{
    int32_t excess = 0;
    for (int i = 0; i < allocation.count; i++)
        excess += allocation.levels[i];
    // Unsigned, so that it wraps instead of overflowing: when no level is above 0, unitShift is 26
    // and a budget of 198 doesn't fit in 32 bits.
    excess = int32_t(uint32_t(excess) - (uint32_t(budget) << allocation.unitShift));
    // Moving the sum to the top of the word before its upper 16 bits are taken keeps the most
    // precision; the last shift undoes it.
    const int room = HeadRoom(excess);
    const int mean = ((ShiftLeft(excess, room) >> 16) * perLevel.mantissa) >> 15;
    return int16_t(Shift(int16_t(mean), 31 - perLevel.exponent - room));
}

// Starts from an estimate, walks in equal steps until the total crosses the budget, then halves
// the interval. A higher offset always means the same total or a smaller one.
static int16_t FindOffset(const Allocation& allocation, int budget, Reciprocal perLevel)
{
    // Both phases count towards this limit. A search that runs out returns its best so far, so
    // another limit can change the allocation and with it the meaning of coded data.
    constexpr int kMaxTrials = 20;
    Trial now { FirstOffset(allocation, budget, perLevel), 0 };
    now.total = allocation.Total(now.offset);
    int trials = 1;
    if (now.total == budget)
        return now.offset;

    const int miss = int16_t(now.total - budget);
    const int room = HeadRoom(miss) - 16;
    // The miss in units, spread over all levels. With 62 bits too many, 124 levels and unitShift
    // 11, the step is 1023, about half a unit.
    const int step = Shift(int16_t((ShiftLeft(miss, room) * perLevel.mantissa) >> 15),
        allocation.unitShift - perLevel.exponent - room + 15);
    Trial before;
    do {
        before = now;
        now.offset = int16_t(uint32_t(now.offset) + uint32_t(step));
        now.total = allocation.Total(now.offset);
        // A product above 0 means that both totals are still on the same side of the budget.
        trials++;
    } while ((before.total - budget) * (now.total - budget) > 0 && trials < kMaxTrials);
    if (now.total == budget)
        return now.offset;

    Trial upper = before; // uses more than the budget
    Trial lower = now;
    if (now.total > budget)
        std::swap(upper, lower);
    while (trials < kMaxTrials) {
        now.offset = int16_t((upper.offset + lower.offset) >> 1);
        now.total = allocation.Total(now.offset);
        trials++;
        (now.total > budget ? upper : lower) = now;
        if (now.total == budget)
            break;
    }
    // An exact hit was stored in lower, so it is returned here too. A tie also goes to lower.
    return std::abs(upper.total - budget) < std::abs(lower.total - budget) ? upper.offset : lower.offset;
}

int nelly_allocate_bits(const float* levels, int count, int budget, uint8_t* bits)
{
    Allocation allocation;
    allocation.count = count = std::clamp(count, 0, kCoefficients);
    float highest = 0;
    for (int i = 0; i < count; i++)
        highest = std::max(highest, levels[i]);
    const int room = HeadRoom(int32_t(highest));
    // The unit follows the scaling of the levels below, so one bit stands for 2^11 / 0.75, about
    // 2731, of the caller's units however loud the sound is.
    allocation.unitShift = room - 5;
    // The shift brings the highest level to between 2^14 and 2^15, so it fits 16 bits; 0x6000 /
    // 2^15 is 0.75.
    for (int i = 0; i < count; i++)
        allocation.levels[i] = int16_t((int16_t(Shift(int32_t(levels[i]), room - 16)) * 0x6000) >> 15);

    const int16_t offset = FindOffset(allocation, budget, MakeReciprocal(uint16_t(count)));
    int used = 0;
    for (int i = 0; i < count; i++) {
        const int wanted = allocation.BitsOf(i, offset);
        // The offset found may ask for more than the budget. The last coefficients then go short,
        // and the rest returned is never negative.
        bits[i] = uint8_t(std::min(wanted, budget - used));
        used += bits[i];
    }
    return budget - used;
}

// --- Transform

static const float* Window()
{
    struct Table {
        float values[kHalfFrame];
        Table()
        {
            // The squares of values[n] and values[127 - n] add up to 1, which lets Synthesise
            // restore the level exactly.
            for (int n = 0; n < kHalfFrame; n++)
                values[n] = float(std::sin((n + 0.5) * std::numbers::pi / (2 * kHalfFrame)));
        }
    };
    static const Table table;
    return table.values;
}

static void Transform(float* values)
{
    Dct4<kHalfFrame>(values, values);
    // 0.125 is sqrt(2 / 128), the factor that makes an unscaled DCT-IV of 128 values its own
    // inverse. Analyse and Synthesise can therefore share this function.
    for (int i = 0; i < kHalfFrame; i++)
        values[i] *= 0.125f;
}

// Folds the previous 128 samples and the new ones, windowed, into 128 values. The new samples fill
// the first half of out; the second comes from what the call before left in overlap.
static void Analyse(const int16_t* x, float* overlap, float* out)
{
    const float* const w = Window();
    for (int j = 0; j < 64; j++) {
        out[j] = -(w[63 - j] * x[64 + j] + w[64 + j] * x[63 - j]);
        out[64 + j] = overlap[j];
    }
    // Only now may overlap change, since the loop above has just used the previous block's part.
    for (int j = 0; j < 64; j++)
        overlap[j] = w[j] * x[j] - w[127 - j] * x[127 - j];
    Transform(out);
}

static int16_t ToSample(float value)
{
    return int16_t(std::clamp(value, -32768.0f, 32767.0f));
}

static void Synthesise(float* u, float* overlap, int16_t* out)
{
    const float* const w = Window();
    Transform(u);
    for (int j = 0; j < 64; j++) {
        // u and overlap hold the same block folded with opposite signs, so the mirrored samples
        // cancel and w[j]^2 + w[127 - j]^2 = 1 leaves the sample itself.
        out[j] = ToSample(w[j] * u[64 + j] + w[127 - j] * overlap[j]);
        out[127 - j] = ToSample(w[j] * overlap[j] - w[127 - j] * u[64 + j]);
    }
    // Kept for the next call, which can finish this block only with its own second half.
    for (int j = 0; j < 64; j++)
        overlap[j] = -u[63 - j];
}

// --- Frames

namespace {
struct BandLevels {
    int levels[kBands];

    // Spreads the levels over the coefficients and shares the bits out.
    int Allocate(float* gains, uint8_t* bits) const
    {
        float perCoefficient[kCoefficients];
        for (int band = 0; band < kBands; band++) {
            // Levels measure energy, so the amplitude takes half the exponent: level 20480 gives
            // 2^10. The cap holds the gain to 2^32 and leaves the allocation alone.
            const float gain = float(std::pow(2.0, std::min(levels[band], kLoudest) / 2048.0));
            for (int i = kBandEdges[band]; i < kBandEdges[band + 1]; i++) {
                perCoefficient[i] = float(levels[band]);
                gains[i] = gain;
            }
        }
        return nelly_allocate_bits(perCoefficient, kCoefficients, kHalfFrameBits, bits);
    }
};
} // namespace

static int NearestIndex(int wanted, const int* table, int count)
{
    int best = 0;
    for (int i = 1; i < count; i++) {
        if (std::abs(table[i] - wanted) < std::abs(table[best] - wanted))
            best = i;
    }
    return best;
}

// Both halves are measured together because they share one set of levels.
static int BandTarget(const float* a, const float* b, int band)
{
    float sum = 0;
    for (int i = kBandEdges[band]; i < kBandEdges[band + 1]; i++)
        sum += a[i] * a[i] + b[i] * b[i];
    // The lower limit of 1 avoids the logarithm of 0, so silence aims at level 0.
    const float mean = std::max(sum / float(2 * (kBandEdges[band + 1] - kBandEdges[band])), 1.0f);
    // 1.442695 turns a natural logarithm into a binary one: a mean of 1024 gives 10 * 1024 =
    // 10240.
    return int(std::floor(std::log(mean) * 1.442695f * 1024.0f + 0.5f));
}

static uint32_t NearestCode(float value, int bits)
{
    const float* const first = kReconstruction + (1 << bits) - 2;
    // The last entry itself stays out of the search, so a value beyond the table ends there and
    // above can always be read.
    const float* const last = first + (1 << bits) - 1;
    const float* const above = std::lower_bound(first, last, value);
    if (above != first && value - above[-1] <= above[0] - value)
        return uint32_t(above - 1 - first);
    return uint32_t(above - first);
}

static void EncodeFrame(float* overlap, const int16_t* samples, BitRing out)
{
    float halves[2][kHalfFrame];
    Analyse(samples, overlap, halves[0]);
    Analyse(samples + kHalfFrame, overlap, halves[1]);

    BandLevels bands;
    int level = 0;
    for (int band = 0; band < kBands; band++) {
        const int* const table = band ? kLevelChanges : kFirstLevels;
        const int index = NearestIndex(BandTarget(halves[0], halves[1], band) - level, table, band ? 32 : 64);
        out.Write(uint32_t(index), band ? kLevelChangeBits : kFirstLevelBits);
        // Adds the change as coded, not as wanted. The next band then makes up for the rounding,
        // and the level matches the one DecodeFrame reaches.
        level += table[index];
        bands.levels[band] = level;
    }

    float gains[kCoefficients];
    uint8_t bits[kCoefficients];
    const int unused = bands.Allocate(gains, bits);
    for (const float* half : halves) {
        for (int i = 0; i < kCoefficients; i++) {
            // Coefficients without bits write nothing; the decoder sees the same zero and fills
            // them with noise.
            if (bits[i])
                out.Write(NearestCode(half[i] / gains[i], bits[i]), bits[i]);
        }
        // Filling up to 198 bits keeps every frame at 64 bytes, so the next one starts at the same
        // bit of its byte.
        for (int left = unused; left > 0; left -= 32)
            out.Write(0, std::min(left, 32));
    }
}

static void DecodeFrame(float* overlap, BitRing in, int16_t* samples)
{
    BandLevels bands;
    int level = 0;
    for (int band = 0; band < kBands; band++) {
        // Indices of 5 and 6 bits can't leave tables of 32 and 64 entries, so any input yields a
        // level.
        level += band ? kLevelChanges[in.Read(kLevelChangeBits)] : kFirstLevels[in.Read(kFirstLevelBits)];
        bands.levels[band] = level;
    }

    float gains[kCoefficients];
    uint8_t bits[kCoefficients];
    const int unused = bands.Allocate(gains, bits);
    // The seed is the time, so decoding the same bytes twice can give different samples where
    // coefficients have no bits.
    int noise = int(GetClockMs());
    for (int half = 0; half < 2; half++) {
        // The last 4 of the 128 values are never coded and stay 0.
        float values[kHalfFrame] = {};
        for (int i = 0; i < kCoefficients; i++) {
            if (bits[i]) {
                values[i] = gains[i] * kReconstruction[(1 << bits[i]) - 2 + in.Read(bits[i])];
                continue;
            }
            // Uncoded coefficients get their energy with a random sign, so that
            // quiet bands don't fall silent.
            noise = hashRandomInt(noise);
            values[i] = gains[i] * (noise < 16385 ? -0.7071f : 0.7071f);
        }
        // Skips the filling, as the second half or the next frame starts right after it.
        for (int left = unused; left > 0; left -= 32)
            in.Read(std::min(left, 32));
        Synthesise(values, overlap, samples + half * kHalfFrame);
    }
}

// --- Handles

static int Create(NellyCodec** handle, uint8_t kind)
{
    *handle = nullptr;
    NellyCodec* const codec = static_cast<NellyCodec*>(FixedAlloc(sizeof(NellyCodec), kZeroFill | kMayFail));
    if (!codec)
        return kNellyOutOfMemory;
    // Zeroed, so a stream begins as if silence came before it.
    codec->overlap = static_cast<float*>(FixedAlloc(kHalfFrame / 2 * sizeof(float), kZeroFill | kMayFail));
    if (!codec->overlap) {
        FixedFree(codec);
        return kNellyOutOfMemory;
    }
    codec->tag = kTag;
    codec->kind = kind;
    *handle = codec;
    return kNellyOk;
}

static int Destroy(NellyCodec** handle, uint8_t kind)
{
    if (!handle || !*handle)
        return kNellyNullArgument;
    NellyCodec* const codec = *handle;
    if (codec->tag != kTag)
        return kNellyBadHandle;
    if (codec->kind != kind)
        return kNellyNotAnEncoder;
    // Order matters: the marks go first and the overlap before the struct that points to it. The
    // caller's pointer is then cleared, so a second call with it returns kNellyNullArgument.
    codec->tag = 0;
    codec->kind = 0;
    FixedFree(codec->overlap);
    FixedFree(codec);
    *handle = nullptr;
    return kNellyOk;
}

static int Check(const NellyCodec* handle, const NellyCodecIO* io, uint8_t kind)
{
    if (!handle || handle->tag != kTag)
        return kNellyBadHandle;
    if (handle->kind != kind)
        return kind == kEncoder ? kNellyNotAnEncoder : kNellyNotADecoder;
    if (!io)
        return kNellyNullArgument;
    if (!io->buffer)
        return kNellyNoBuffer;
    if (!io->samples)
        return kNellyNoSamples;
    // Both positions are checked whichever side is used, so the caller has to keep the idle one
    // valid too. A ring of size 0 fails here.
    if (io->readPosition >= io->size)
        return kNellyBadReadPosition;
    if (io->writePosition >= io->size)
        return kNellyBadWritePosition;
    if (io->readBit > 7)
        return kNellyBadReadBit;
    if (io->writeBit > 7)
        return kNellyBadWriteBit;
    return kNellyOk;
}

int nellyenc_create(NellyCodec** handle)
{
    return Create(handle, kEncoder);
}

int nellydec_create(NellyCodec** handle)
{
    return Create(handle, kDecoder);
}

int nellyenc_encode(NellyCodec* handle, NellyCodecIO* io)
{
    if (const int error = Check(handle, io, kEncoder))
        return error;
    EncodeFrame(handle->overlap, io->samples, BitRing(io->buffer, io->size, io->writePosition, io->writeBit));
    return kNellyOk;
}

int nellydec_decode(NellyCodec* handle, NellyCodecIO* io)
{
    if (const int error = Check(handle, io, kDecoder))
        return error;
    DecodeFrame(handle->overlap, BitRing(io->buffer, io->size, io->readPosition, io->readBit), io->samples);
    io->sampleCount = kNellyFrameSamples;
    return kNellyOk;
}

int nellyenc_destroy(NellyCodec** handle)
{
    return Destroy(handle, kEncoder);
}

int nellydec_destroy(NellyCodec** handle)
{
    return Destroy(handle, kDecoder);
}

/*
 * Transforms, predicts, smooths and compares blocks of 8-bit pixels and 16-bit values with SSE2;
 * callers reach the functions through the table at the end. Both transforms run an 8-point pass
 * over eight columns at once, transpose, and run a second pass, multiplying in 32 bits and
 * rounding back to 16 after each. The functions share no state, and their loads and stores take
 * unaligned addresses. The tests want the results of the plain kernels bit for bit, so the order
 * of passes and the way of rounding are part of the contract.
 */
#include "codecs/h263/BlockKernels.h"

#include <emmintrin.h>

using namespace H263Transform;

static inline __m128i Load(const void* from)
{
    return _mm_loadu_si128(static_cast<const __m128i*>(from));
}

static inline void Store(void* to, __m128i value)
{
    _mm_storeu_si128(static_cast<__m128i*>(to), value);
}

static inline __m128i Load8(const uint8_t* from)
{
    return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(from));
}

static inline void Store8(uint8_t* to, __m128i value)
{
    _mm_storel_epi64(reinterpret_cast<__m128i*>(to), value);
}

static inline __m128i Widen(__m128i bytes)
{
    return _mm_unpacklo_epi8(bytes, _mm_setzero_si128());
}

// Eight 32-bit sums.
struct Wide {
    __m128i low;
    __m128i high;

    friend Wide operator+(Wide a, Wide b) { return { _mm_add_epi32(a.low, b.low), _mm_add_epi32(a.high, b.high) }; }
    friend Wide operator-(Wide a, Wide b) { return { _mm_sub_epi32(a.low, b.low), _mm_sub_epi32(a.high, b.high) }; }
};

// Two rows of values side by side, ready to be multiplied with two factors.
struct Pair {
    Pair(__m128i a, __m128i b)
        : low(_mm_unpacklo_epi16(a, b))
        , high(_mm_unpackhi_epi16(a, b))
    {
    }
    // Gives a * factorA + b * factorB in eight places: the constructor laid a and b side by side,
    // and madd multiplies such neighbours and adds the products. Both factors must fit in signed
    // 16 bits. With a = 3 and b = 1, Times(8192, -8192) gives 24576 - 8192 = 16384.
    Wide Times(int factorA, int factorB) const
    {
        // Without the cast to uint16_t, the sign bits of a negative factorA would overwrite
        // factorB in the upper half.
        const __m128i factors = _mm_set1_epi32(int(uint32_t(factorB) << 16 | uint16_t(factorA)));
        return { _mm_madd_epi16(low, factors), _mm_madd_epi16(high, factors) };
    }

    __m128i low;
    __m128i high;
};

// Divides by 2^kShift, rounding halves up, and saturates to 16 bits. With a shift of 11, 65536
// gives 66560 >> 11 = 32, and -1024 gives 0.
template <int kShift> static inline __m128i Narrow(Wide value)
{
    const __m128i half = _mm_set1_epi32(1 << (kShift - 1));
    return _mm_packs_epi32(_mm_srai_epi32(_mm_add_epi32(value.low, half), kShift),
        _mm_srai_epi32(_mm_add_epi32(value.high, half), kShift));
}

// If row and column are read as one six-bit number, interleaving x[i] with x[i + 4] rotates that
// number left by a bit, so three rounds swap row and column. Row 1, column 6 is 001110; it moves
// through 011100 and 111000 to 110001, which is row 6, column 1.
static inline void Transpose(__m128i x[8])
{
    __m128i a[8];
    for (int i = 0; i < 4; i++) {
        a[2 * i] = _mm_unpacklo_epi16(x[i], x[i + 4]);
        a[2 * i + 1] = _mm_unpackhi_epi16(x[i], x[i + 4]);
    }
    __m128i b[8];
    for (int i = 0; i < 4; i++) {
        b[2 * i] = _mm_unpacklo_epi16(a[i], a[i + 4]);
        b[2 * i + 1] = _mm_unpackhi_epi16(a[i], a[i + 4]);
    }
    for (int i = 0; i < 4; i++) {
        x[2 * i] = _mm_unpacklo_epi16(b[i], b[i + 4]);
        x[2 * i + 1] = _mm_unpackhi_epi16(b[i], b[i + 4]);
    }
}

// All columns at once. Reduced: x[4] to x[7] are 0.
template <int kShift, bool kReduced> static inline void InverseColumns(__m128i x[8])
{
    const __m128i zero = _mm_setzero_si128();
    const Pair p04(x[0], kReduced ? zero : x[4]);
    const Pair p26(x[2], kReduced ? zero : x[6]);
    const Pair p13(x[1], x[3]);
    const Pair p57(kReduced ? zero : x[5], kReduced ? zero : x[7]);
    const Wide sum = p04.Times(8192, 8192);
    const Wide difference = p04.Times(8192, -8192);
    const Wide outer = p26.Times(k2to2, k6to2);
    const Wide inner = p26.Times(k6to2, k6to6);
    const Wide even[4] = { sum + outer, difference + inner, difference - inner, sum - outer };
    Wide odd[4]
        = { p13.Times(k1to1, k3to1), p13.Times(k3to1, k3to3), p13.Times(k5to1, k5to3), p13.Times(k7to1, k7to3) };
    if (!kReduced) {
        odd[0] = odd[0] + p57.Times(k5to1, k7to1);
        odd[1] = odd[1] + p57.Times(k5to3, k7to3);
        odd[2] = odd[2] + p57.Times(k5to5, k3to1);
        odd[3] = odd[3] + p57.Times(k3to1, k7to7);
    }
    // Even-numbered cosines mirror around the middle of the block and odd-numbered ones change
    // sign there, so outputs i and 7 - i share the same two halves. Overwriting x is possible
    // because the pairs above already hold copies of the inputs.
    for (int i = 0; i < 4; i++) {
        x[i] = Narrow<kShift>(even[i] + odd[i]);
        x[7 - i] = Narrow<kShift>(even[i] - odd[i]);
    }
}

// The first pass runs down the columns, the second along the rows. The reduced form needs zeros
// outside the upper left 4 by 4 coefficients: rows 4 to 7 must be empty for the first pass,
// columns 4 to 7 for the second. The shifts add up to 29 against two factors of 2^13, which leaves
// 1/8: a lone first coefficient of 8 becomes 32, then 1 in all 64 places.
template <bool kReduced> static void Inverse(const int16_t* coefficients, int16_t* values)
{
    __m128i x[8];
    for (int i = 0; i < 8; i++)
        x[i] = Load(coefficients + 8 * i);
    InverseColumns<11, kReduced>(x);
    Transpose(x);
    InverseColumns<18, kReduced>(x);
    Transpose(x);
    for (int i = 0; i < 8; i++)
        Store(values + 8 * i, x[i]);
}

// Folds the inputs into sums and differences of the mirrored places i and 7 - i. Even coefficients
// depend on the sums alone, odd ones on the differences.
template <int kShift> static inline void ForwardColumns(__m128i x[8])
{
    __m128i sum[4];
    __m128i difference[4];
    for (int i = 0; i < 4; i++) {
        // These additions wrap at 16 bits, which limits the input. Values of 255 throughout leave
        // the first pass as 8 * 255 * 8192 >> 11 = 8160, and four of those make 32640, just below
        // 32767; 256 throughout would wrap.
        sum[i] = _mm_add_epi16(x[i], x[7 - i]);
        difference[i] = _mm_sub_epi16(x[i], x[7 - i]);
    }
    const Pair total(_mm_add_epi16(sum[0], sum[3]), _mm_add_epi16(sum[1], sum[2]));
    const Pair rest(_mm_sub_epi16(sum[0], sum[3]), _mm_sub_epi16(sum[1], sum[2]));
    const Pair d01(difference[0], difference[1]);
    const Pair d23(difference[2], difference[3]);
    x[0] = Narrow<kShift>(total.Times(8192, 8192));
    x[4] = Narrow<kShift>(total.Times(8192, -8192));
    x[2] = Narrow<kShift>(rest.Times(k2to2, k6to2));
    x[6] = Narrow<kShift>(rest.Times(k6to2, k6to6));
    x[1] = Narrow<kShift>(d01.Times(k1to1, k3to1) + d23.Times(k5to1, k7to1));
    x[3] = Narrow<kShift>(d01.Times(k3to1, k3to3) + d23.Times(k5to3, k7to3));
    x[5] = Narrow<kShift>(d01.Times(k5to1, k5to3) + d23.Times(k5to5, k3to1));
    x[7] = Narrow<kShift>(d01.Times(k7to1, k7to3) + d23.Times(k3to1, k7to7));
}

// Goes along the rows first and then down the columns, the reverse of Inverse. The second
// Transpose already puts the rows back in place, so none follows the last pass. 64 values of 1
// give 32 after the first pass and 8 as the first coefficient.
static void Forward(const int16_t* values, int16_t* coefficients)
{
    __m128i x[8];
    for (int i = 0; i < 8; i++)
        x[i] = Load(values + 8 * i);
    Transpose(x);
    ForwardColumns<11>(x);
    Transpose(x);
    ForwardColumns<18>(x);
    for (int i = 0; i < 8; i++)
        Store(coefficients + 8 * i, x[i]);
}

static void Put(const int16_t* values, uint8_t* target, ptrdiff_t pitch)
{
    for (int y = 0; y < 8; y++, target += pitch, values += 8) {
        const __m128i row = Load(values);
        Store8(target, _mm_packus_epi16(row, row));
    }
}

static void Add(const int16_t* values, uint8_t* target, ptrdiff_t pitch)
{
    for (int y = 0; y < 8; y++, target += pitch, values += 8) {
        // The saturating sum keeps a large value from wrapping to a negative one, which would turn
        // white into black. packus then clamps: 200 + 100 = 300 is stored as 255.
        const __m128i row = _mm_adds_epi16(Widen(Load8(target)), Load(values));
        Store8(target, _mm_packus_epi16(row, row));
    }
}

// Results lie between -255 and 255, within what ForwardColumns can add up in 16 bits.
static void Subtract(
    const uint8_t* pixels, ptrdiff_t pixelPitch, const uint8_t* prediction, ptrdiff_t predictionPitch, int16_t* values)
{
    for (int y = 0; y < 8; y++, pixels += pixelPitch, prediction += predictionPitch, values += 8)
        Store(values, _mm_sub_epi16(Widen(Load8(pixels)), Widen(Load8(prediction))));
}

// A half step reads beyond the block: kHalfX needs a ninth column and kHalfY a row below the last,
// so the source must have both there.
template <bool kHalfX, bool kHalfY>
static void Predict8(const uint8_t* source, ptrdiff_t sourcePitch, uint8_t* target, ptrdiff_t targetPitch, int rows)
{
    for (int y = 0; y < rows; y++, source += sourcePitch, target += targetPitch) {
        __m128i row = Load8(source);
        if (kHalfX && kHalfY) {
            const uint8_t* below = source + sourcePitch;
            // Four pixels are summed in 16 bits because an average of averages could round up
            // twice: 0, 0, 0 and 1 give (1 + 2) >> 2 = 0 here, but 1 that way.
            __m128i sum = _mm_add_epi16(Widen(row), Widen(Load8(source + 1)));
            sum = _mm_add_epi16(sum, _mm_add_epi16(Widen(Load8(below)), Widen(Load8(below + 1))));
            sum = _mm_srli_epi16(_mm_add_epi16(sum, _mm_set1_epi16(2)), 2);
            row = _mm_packus_epi16(sum, sum);
        } else if (kHalfX) {
            // Rounds halves up, so 10 and 11 give 11.
            row = _mm_avg_epu8(row, Load8(source + 1));
        } else if (kHalfY) {
            row = _mm_avg_epu8(row, Load8(source + sourcePitch));
        }
        Store8(target, row);
    }
}

static void Predict(const uint8_t* source, ptrdiff_t sourcePitch, uint8_t* target, ptrdiff_t targetPitch, int size,
    bool halfX, bool halfY)
{
    static constexpr decltype(&Predict8<false, false>) kForms[2][2]
        = { { Predict8<false, false>, Predict8<false, true> }, { Predict8<true, false>, Predict8<true, true> } };
    // size is width and height at once and a multiple of 8; 16 takes two strips of 16 rows.
    for (int x = 0; x < size; x += 8)
        kForms[halfX][halfY](source + x, sourcePitch, target + x, targetPitch, size);
}

static inline __m128i Negate(__m128i value, __m128i where)
{
    // A mask of all ones turns 5 into -6 and then, by subtracting -1, into -5. A mask of 0 changes
    // nothing.
    return _mm_sub_epi16(_mm_xor_si128(value, where), where);
}

// Division by a power of two towards zero.
template <int kShift> static inline __m128i Divide(__m128i value)
{
    // A shift alone rounds down, so negative values first get 2^kShift - 1: for a shift of 3, -9 +
    // 7 = -2 gives -1, where -9 >> 3 would be -2.
    const __m128i sign = _mm_srai_epi16(value, 15);
    return _mm_srai_epi16(_mm_add_epi16(value, _mm_srli_epi16(sign, 16 - kShift)), kShift);
}

// Takes the pixels across an edge that lies between x[1] and x[2], and moves both sides towards
// each other. With strength 5, the step 100 100 | 108 108 gives (-8 + 32) / 8 = 3, so the inner
// pixels move by 3 and the outer ones by 1: 101 103 | 105 107.
static inline void Smooth(__m128i x[4], int strength)
{
    const __m128i zero = _mm_setzero_si128();
    const __m128i difference = _mm_sub_epi16(x[0], x[3]);
    const __m128i step = Divide<3>(_mm_add_epi16(difference, _mm_slli_epi16(_mm_sub_epi16(x[2], x[1]), 2)));
    const __m128i sign = _mm_srai_epi16(step, 15);
    const __m128i size = Negate(step, sign);
    const __m128i excess = _mm_max_epi16(zero, _mm_sub_epi16(size, _mm_set1_epi16(short(strength))));
    // The correction grows up to strength, then falls back to 0 at twice strength, so that a large
    // step, likely part of the picture, survives. With strength 5, sizes 4, 7 and 10 give 4, 3 and
    // 0.
    const __m128i faded = _mm_max_epi16(zero, _mm_sub_epi16(size, _mm_slli_epi16(excess, 1)));
    const __m128i inner = Negate(faded, sign);
    const __m128i limit = _mm_srli_epi16(faded, 1);
    const __m128i outer = _mm_max_epi16(_mm_sub_epi16(zero, limit), _mm_min_epi16(limit, Divide<2>(difference)));
    x[0] = _mm_sub_epi16(x[0], outer);
    x[1] = _mm_add_epi16(x[1], inner);
    x[2] = _mm_sub_epi16(x[2], inner);
    x[3] = _mm_add_epi16(x[3], outer);
}

// pixel is the first one behind the edge, and eight pixels along the edge are treated. One of the
// two distances must be 1: if along is not, the code takes neighbours across the edge to be
// adjacent bytes.
static void SmoothEdge(uint8_t* pixel, ptrdiff_t across, ptrdiff_t along, int strength)
{
    __m128i x[4];
    if (along == 1) {
        for (int i = 0; i < 4; i++)
            x[i] = Widen(Load8(pixel + (i - 2) * across));
        Smooth(x, strength);
        for (int i = 0; i < 4; i++)
            Store8(pixel + (i - 2) * across, _mm_packus_epi16(x[i], x[i]));
        return;
    }
    // The edge runs downwards: turn its four columns into rows, and back.
    uint32_t rows[8];
    for (int i = 0; i < 8; i++)
        __builtin_memcpy(&rows[i], pixel - 2 + i * along, 4);
    const __m128i upper = Load(rows);
    const __m128i lower = Load(rows + 4);
    const __m128i a = _mm_unpacklo_epi8(upper, lower); // rows 0 4, 1 5
    const __m128i b = _mm_unpackhi_epi8(upper, lower); // rows 2 6, 3 7
    const __m128i even = _mm_unpacklo_epi8(a, b);      // rows 0 2 4 6
    const __m128i odd = _mm_unpackhi_epi8(a, b);       // rows 1 3 5 7
    // left now holds column 0 and then column 1, eight bytes apiece, and right holds columns 2 and
    // 3.
    const __m128i left = _mm_unpacklo_epi8(even, odd);
    const __m128i right = _mm_unpackhi_epi8(even, odd);
    const __m128i zero = _mm_setzero_si128();
    x[0] = _mm_unpacklo_epi8(left, zero);
    x[1] = _mm_unpackhi_epi8(left, zero);
    x[2] = _mm_unpacklo_epi8(right, zero);
    x[3] = _mm_unpackhi_epi8(right, zero);
    Smooth(x, strength);
    const __m128i leftOut = _mm_packus_epi16(x[0], x[1]);
    const __m128i rightOut = _mm_packus_epi16(x[2], x[3]);
    // Two interleaving steps undo the turn: first bytes into pairs of columns 0 1 and 2 3, then
    // pairs into rows of four.
    const __m128i columns01 = _mm_unpacklo_epi8(leftOut, _mm_srli_si128(leftOut, 8));
    const __m128i columns23 = _mm_unpacklo_epi8(rightOut, _mm_srli_si128(rightOut, 8));
    Store(rows, _mm_unpacklo_epi16(columns01, columns23));
    Store(rows + 4, _mm_unpackhi_epi16(columns01, columns23));
    // Writes back just the four bytes that were read, so pixels further from the edge stay
    // untouched.
    for (int i = 0; i < 8; i++)
        __builtin_memcpy(pixel - 2 + i * along, &rows[i], 4);
}

static inline int Total(__m128i sums)
{
    // _mm_sad_epu8 leaves a separate sum in each 64-bit half.
    return _mm_cvtsi128_si32(sums) + _mm_cvtsi128_si32(_mm_srli_si128(sums, 8));
}

static int Difference16(const uint8_t* a, ptrdiff_t pitchA, const uint8_t* b, ptrdiff_t pitchB)
{
    __m128i sum = _mm_setzero_si128();
    for (int y = 0; y < 16; y++, a += pitchA, b += pitchB)
        sum = _mm_add_epi32(sum, _mm_sad_epu8(Load(a), Load(b)));
    return Total(sum);
}

static inline __m128i AbsoluteDifference(__m128i a, __m128i b)
{
    // Of the two saturating differences at least one is 0, so the OR yields the other: 3 and 10
    // give 0 | 7 = 7.
    return _mm_or_si128(_mm_subs_epu8(a, b), _mm_subs_epu8(b, a));
}

static int Difference8(const uint8_t* a, ptrdiff_t pitchA, const uint8_t* b, ptrdiff_t pitchB)
{
    __m128i sum = _mm_setzero_si128();
    for (int y = 0; y < 8; y += 2, a += 2 * pitchA, b += 2 * pitchB) {
        const __m128i pair = _mm_adds_epu8(
            AbsoluteDifference(Load8(a), Load8(b)), AbsoluteDifference(Load8(a + pitchA), Load8(b + pitchB)));
        sum = _mm_add_epi32(sum, _mm_sad_epu8(pair, _mm_setzero_si128()));
    }
    // Load8 clears the upper eight bytes, so the upper sum is 0 and the low one suffices.
    return _mm_cvtsi128_si32(sum);
}

static int Deviation8(const uint8_t* pixels, ptrdiff_t pitch)
{
    const auto sumAgainst = [&](__m128i value) {
        __m128i sum = _mm_setzero_si128();
        for (int y = 0; y < 8; y++)
            sum = _mm_add_epi32(sum, _mm_sad_epu8(Load8(pixels + y * pitch), value));
        return _mm_cvtsi128_si32(sum);
    };
    // The mean of 64 pixels, rounded. If half of them are 10 and half 20, it is (960 + 32) >> 6 =
    // 15, and the second run returns 64 * 5 = 320.
    const int mean = (sumAgainst(_mm_setzero_si128()) + 32) >> 6;
    return sumAgainst(_mm_srli_si128(_mm_set1_epi8(char(mean)), 8));
}

// The order must follow the members of H263BlockKernels. Several neighbours have the same
// signature, such as the two inverses or Put and Add, so the compiler would accept them swapped.
const H263BlockKernels kSse2BlockKernels = { Inverse<false>, Inverse<true>, Forward, Put, Add, Subtract, Predict,
    SmoothEdge, Difference16, Difference8, Deviation8 };

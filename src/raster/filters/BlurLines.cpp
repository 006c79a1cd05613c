/*
 * Blurs lines of bytes with a box filter whose cost per sample does not grow with the width: a
 * running sum gains what enters the box and loses what leaves it. The constructor turns the width
 * into integer weights and a divisor; rows or columns are then gathered in the object's buffer,
 * blurred there pass after pass, and copied out. Rows are turned first, so that one routine serves
 * both directions. The buffer is scratch space for all calls, and the blurring methods rely on the
 * caller having tested the object for memory.
 */
#include "raster/filters/BlurLines.h"

#include "memory/FixedSizeHeap.h"
#include "runtime/Avx2.h"

#include <algorithm>
#include <cstring>

bool BlurBox::Setup(double width)
{
    width = std::min(width, double(kWidest));
    // Written as a negation so that a width that is not a number is turned away too.
    if (!(width > 1))
        return false;
    // The weight halves when the width doubles, which bounds the sums. A width of 2.5 gives weight
    // 32, half 0.75, reach 0 and edge weight 24, in total 80, or 2.5 * 32. From 64 on the weight
    // is 1 and the parts at the ends vanish: 254 becomes 253 whole pixels, whose largest sum, 253
    // * 255 = 64515, still fits.
    int bits = 1;
    while (bits < 7 && (1 << bits) <= width)
        bits++;
    weight = 1 << (7 - bits);
    const double half = width * 0.5 - 0.5;
    reach = int(half);
    edgeWeight = int(half * weight - reach * weight);
    shape = kFractions;
    if (reach == 0 && edgeWeight == 0)
        return false; // so little wider than a pixel that nothing changes
    if (edgeWeight == 0) {
        shape = kWhole;
        weight = 1;
    } else if (edgeWeight * 2 == weight) {
        // Only the ratio matters for the quotient: a width of 2 has weights 32 and 16 with total
        // 64, which become 2 and 1 with total 4. All steps then add or subtract without
        // multiplying.
        shape = kHalves;
        weight = 2;
        edgeWeight = 1;
    }
    SetDivisor(weight * (2 * reach + 1) + 2 * edgeWeight);
    return true;
}

// One of two ways is exact for all sums: the reciprocal rounded up, or down with the sum one
// larger.
void BlurBox::SetDivisor(int total)
{
    shift = 0;
    while (2 << shift <= total)
        shift++;
    // A power of two would need a reciprocal of 65536, one too many for 16 bits. So a total of 4
    // takes shift 1 and 32768.
    if (1 << shift == total)
        shift--;
    const int64_t one = int64_t(65536) << shift;
    const int64_t up = (one + total - 1) / total;
    // Rounding up is right while its excess, grown over the largest sum, 255 * total, stays below
    // one unit. Total 3 gives 43691 with an excess of 1, which passes. Total 243 gives 34522 with
    // an excess of 238, which does not; it takes 34521 and increment 1, and a sum of 243 becomes
    // 244 * 34521 >> 16 = 128, then 128 >> 7 = 1.
    const bool roundsUp = up < 65536 && (up * total - one) * 255 * total < one;
    reciprocal = int(roundsUp ? up : one / total);
    increment = roundsUp ? 0 : 1;
}

// ---- One pass

namespace {

// As many of the bytes as there are; whole blocks without a call.
template <int kSize> inline __attribute__((always_inline)) void CopyUpTo(void* out, const void* in, int bytes)
{
    // A count of zero or less copies nothing, which callers use for the second line of a short
    // block.
    if (bytes >= kSize)
        memcpy(out, in, kSize);
    else if (bytes > 0)
        memcpy(out, in, size_t(bytes));
}

// Sixteen bytes widened to 16 bits. Differences may wrap below zero, but the running sum they are
// added to comes out right modulo 65536.
struct Lanes {
    __m128i low, high;

    explicit Lanes(const __m128i* column)
    {
        const __m128i bytes = _mm_load_si128(column);
        low = _mm_unpacklo_epi8(bytes, _mm_setzero_si128());
        high = _mm_unpackhi_epi8(bytes, _mm_setzero_si128());
    }
    Lanes(__m128i low, __m128i high)
        : low(low)
        , high(high)
    {
    }
    Lanes operator+(const Lanes& b) const { return { _mm_add_epi16(low, b.low), _mm_add_epi16(high, b.high) }; }
    Lanes operator-(const Lanes& b) const { return { _mm_sub_epi16(low, b.low), _mm_sub_epi16(high, b.high) }; }
    Lanes operator*(__m128i b) const { return { _mm_mullo_epi16(low, b), _mm_mullo_epi16(high, b) }; }
};

} // namespace

// One half of the columns: of each second 16 bytes.
template <BlurBox::Shape shape> static void BlurHalf(const BlurBox& box, const __m128i* in, __m128i* out, int length)
{
    const __m128i weight = _mm_set1_epi16(short(box.weight));
    const __m128i edgeWeight = _mm_set1_epi16(short(box.edgeWeight));
    const __m128i innerWeight = _mm_set1_epi16(short(box.weight - box.edgeWeight));
    const __m128i reciprocal = _mm_set1_epi16(short(box.reciprocal));
    const __m128i shift = _mm_cvtsi32_si128(box.shift);
    const __m128i increment = _mm_set1_epi16(short(box.increment));

    // A column is two vectors, so steps of two stay within one half. Both pointers start just
    // outside the whole pixels of the first box.
    const __m128i* trail = in - 2 * (box.reach + 1);
    const __m128i* lead = in + 2 * (box.reach + 1);
    // The increment goes in once and stays in the running sum, so no later step has to add it.
    Lanes sum(increment, increment);
    for (const __m128i* column = trail + 2; column < lead; column += 2)
        sum = sum + Lanes(column) * weight;
    Lanes leaving(trail), entering(lead);
    if (shape != BlurBox::kWhole)
        sum = sum + (leaving + entering) * edgeWeight;
    for (int i = 0; i < length; i++) {
        const __m128i low = _mm_srl_epi16(_mm_mulhi_epu16(sum.low, reciprocal), shift);
        const __m128i high = _mm_srl_epi16(_mm_mulhi_epu16(sum.high, reciprocal), shift);
        const Lanes nextLeaving(trail += 2);
        if (shape == BlurBox::kWhole) {
            sum = sum + (Lanes(lead) - nextLeaving);
            lead += 2;
        } else {
            // When the box moves by one, the old entering column grows from edge to full weight
            // and the next leaving one shrinks from full to edge, hence the inner weight for both.
            // The outermost two come and go with the edge weight.
            const Lanes nextEntering(lead += 2);
            if (shape == BlurBox::kHalves)
                sum = sum + ((entering + nextEntering) - (leaving + nextLeaving));
            else
                sum = sum + ((nextEntering - leaving) * edgeWeight + (entering - nextLeaving) * innerWeight);
            leaving = nextLeaving;
            entering = nextEntering;
        }
        // Stored after the loads of this step. With out lying reach + 1 columns before in, this
        // covers the column that was last read as leaving, which is no longer needed.
        _mm_store_si128(out + 2 * i, _mm_packus_epi16(low, high));
    }
}

void BlurOnce(const BlurBox& box, const BlurColumn* in, BlurColumn* out, int length)
{
    if (HasAvx2())
        return BlurOnceAvx2(box, in, out, length);
    const auto blur = box.shape == BlurBox::kWhole ? BlurHalf<BlurBox::kWhole>
        : box.shape == BlurBox::kHalves            ? BlurHalf<BlurBox::kHalves>
                                                   : BlurHalf<BlurBox::kFractions>;
    for (int half = 0; half < 2; half++)
        blur(box, &in->halves[half], &out->halves[half], length);
}

// ---- Lines

// Each pass moves the line to the left, over what it has read.
LineBlur::LineBlur(double width, int passes, int length)
    : m_passes(passes)
    , m_length(length)
    , m_blurs(passes > 0 && m_box.Setup(width))
    , m_lineSize(size_t(length) + (m_blurs ? size_t(m_box.reach + 1) * size_t(passes + 2) + 1 : 0))
    , m_buffer(static_cast<uint8_t*>(FixedAlloc((m_lineSize * kTogether + 1) * sizeof(BlurColumn), kMayFail)))
{
}

LineBlur::~LineBlur()
{
    FixedFree(m_buffer);
}

BlurColumn* LineBlur::Start(int line) const
{
    auto* const aligned = reinterpret_cast<BlurColumn*>(
        (uintptr_t(m_buffer) + sizeof(BlurColumn) - 1) & -uintptr_t(sizeof(BlurColumn)));
    // Each pass needs a margin of reach + 1 columns on the left, so the line starts behind as many
    // margins as there are passes. With width 3 and two passes the margin is 2: the line starts at
    // column 4, moves to 2, and ends at 0.
    return aligned + size_t(line) * m_lineSize + (m_blurs ? size_t(m_box.reach + 1) * size_t(m_passes) : 0);
}

// Where the result lies.
BlurColumn* LineBlur::Blur(BlurColumn* line) const
{
    const int margin = m_box.reach + 1;
    for (int pass = 0; m_blurs && pass < m_passes; pass++) {
        // The ends are laid out anew for each pass, as a pass writes just m_length results and the
        // repeated samples must be the blurred ones.
        std::fill_n(line - margin, margin, line[0]);
        // One more than on the left, since the shapes with edges load the next entering column
        // even in the last step.
        std::fill_n(line + m_length, margin + 1, line[m_length - 1]);
        BlurOnce(m_box, line, line - margin, m_length);
        line -= margin;
    }
    return line;
}

// Each row supplies one sample to each of the lines, so m_length rows are needed. They are all
// read before the first is written, which makes working in place possible.
void LineBlur::BlurColumns(uint8_t* const* rows, int end, int skipped, int first)
{
    constexpr int kColumn = sizeof(BlurColumn);
    constexpr int kBytes = kColumn * kTogether;
    BlurColumn* lines[kTogether];
    for (int j = 0; j < kTogether; j++)
        lines[j] = Start(j);
    const auto blur = [&](int left, int count) __attribute__((always_inline))
    {
        for (int i = 0; i < m_length; i++) {
            for (int j = 0; j < kTogether; j++)
                CopyUpTo<kColumn>(lines[j] + i, rows[i] + left + kColumn * j, count - kColumn * j);
        }
        const BlurColumn* blurred[kTogether];
        for (int j = 0; j < kTogether; j++)
            blurred[j] = Blur(lines[j]);
        // If the skipped ends meet or overlap, nothing is written.
        for (int i = skipped; i < m_length - skipped; i++) {
            for (int j = 0; j < kTogether; j++)
                CopyUpTo<kColumn>(rows[i] + left + kColumn * j, blurred[j] + i, count - kColumn * j);
        }
    };
    int left = first;
    for (; m_blurs && left + kBytes <= end; left += kBytes)
        blur(left, kBytes);
    // A remainder of 40 bytes fills the first line with 32 and the second with 8. What else the
    // second line holds is blurred along but not copied back.
    if (m_blurs && left < end)
        blur(left, end - left);
}

// ---- Rows

namespace {

inline __m128i InterleaveLow(__m128i a, __m128i b, uint8_t)
{
    return _mm_unpacklo_epi8(a, b);
}
inline __m128i InterleaveHigh(__m128i a, __m128i b, uint8_t)
{
    return _mm_unpackhi_epi8(a, b);
}
inline __m128i InterleaveLow(__m128i a, __m128i b, uint32_t)
{
    return _mm_unpacklo_epi32(a, b);
}
inline __m128i InterleaveHigh(__m128i a, __m128i b, uint32_t)
{
    return _mm_unpackhi_epi32(a, b);
}

// A square of samples changes rows for columns: every interleaving of the two halves moves one
// bit of the row's number into the column's.
template <class Sample, int kSize> void Turn(__m128i (&rows)[kSize])
{
    __m128i turned[kSize];
    // Each round is one interleaving, so 4 rows take two rounds and 16 take four. Rows a, b, c, d
    // become a0 c0 a1 c1 and so on, then a0 b0 c0 d0.
    for (int done = 1; done < kSize; done *= 2) {
        for (int i = 0; i < kSize / 2; i++) {
            turned[2 * i] = InterleaveLow(rows[i], rows[i + kSize / 2], Sample());
            turned[2 * i + 1] = InterleaveHigh(rows[i], rows[i + kSize / 2], Sample());
        }
        std::copy_n(turned, kSize, rows);
    }
}

} // namespace

// Takes 8 rows of pixels or 32 rows of bytes at a time, and reads such a group to its end before
// writing it. Where the width asks for no blur, the rows still get copied from in to out.
template <class Sample> void LineBlur::BlurTurned(const Sample* const* in, Sample* const* out, int count, int skipped)
{
    constexpr int kSize = int(sizeof(__m128i) / sizeof(Sample)); // rows in each half of a column
    for (int first = 0; first < count; first += 2 * kSize) {
        const int here = std::min(count - first, 2 * kSize);
        BlurColumn* const line = Start(0);
        const Sample* from[2 * kSize];
        // A short group repeats its last row to fill the square: with 5 rows of pixels, places 5
        // to 7 read row 4 again. The results of the repeats are not written.
        for (int j = 0; j < 2 * kSize; j++)
            from[j] = in[first + std::min(j, here - 1)];
        const auto read = [&](int i, int columns) __attribute__((always_inline))
        {
            for (int half = 0; half < 2; half++) {
                __m128i square[kSize];
                for (int j = 0; j < kSize; j++)
                    CopyUpTo<16>(&square[j], from[half * kSize + j] + i, columns * int(sizeof(Sample)));
                Turn<Sample>(square);
                for (int j = 0; j < columns; j++)
                    line[i + j].halves[half] = square[j];
            }
        };
        int i = 0;
        for (; i + kSize <= m_length; i += kSize)
            read(i, kSize);
        // Fewer columns than the square has: just that many turned vectors hold samples, and just
        // those go into the line.
        if (i < m_length)
            read(i, m_length - i);

        // Blur returns where the last pass left its results, which is to the left of line.
        const BlurColumn* const blurred = Blur(line) + skipped;
        const int length = m_length - 2 * skipped;
        const auto write = [&](int at, int columns) __attribute__((always_inline))
        {
            // Up to kSize rows lie in the first half alone; three rows of pixels need one square
            // and three copies.
            for (int half = 0; half * kSize < here; half++) {
                __m128i square[kSize];
                for (int j = 0; j < columns; j++)
                    square[j] = blurred[at + j].halves[half];
                Turn<Sample>(square);
                for (int j = 0; j < std::min(here - half * kSize, kSize); j++)
                    CopyUpTo<16>(out[first + half * kSize + j] + at, &square[j], columns * int(sizeof(Sample)));
            }
        };
        for (i = 0; i + kSize <= length; i += kSize)
            write(i, kSize);
        if (i < length)
            write(i, length - i);
    }
}

void LineBlur::BlurRows(const uint32_t* const* in, uint32_t* const* out, int count, int skipped)
{
    BlurTurned(in, out, count, skipped);
}

void LineBlur::BlurRows(const uint8_t* const* in, uint8_t* const* out, int count, int skipped)
{
    BlurTurned(in, out, count, skipped);
}

#include "raster/sweep/TilePainter.h"

#include "host/runtime/PaintBreak.h"
#include "raster/RFillStyle.h"
#include "raster/RasterPools.h"
#include "raster/pixels/ArgbSpans.h"
#include "raster/pixels/OverAvx2.h"
#include "raster/sweep/CurvePlacesAvx2.h"
#include "raster/sweep/StackPainter.h"
#include "raster/sweep/TileEdges.h"

#include <algorithm>
#include <bit>
#include <cstring>

// ---- Inks: what a fill lays over the pixels of a row

namespace {

// The same colour everywhere.
template <bool kOpaque> class PlainInk {
public:
    FOR_AVX2 explicit PlainInk(uint32_t argb)
        : m_color(_mm256_set1_epi32(int(argb)))
        , m_rest(_mm256_set1_epi16(short(256 - (argb >> 24))))
    {
    }
    static constexpr bool IsOpaque() { return kOpaque; }
    static void SetRow(int) { }
    static void Prepare(const TilePixels&, int, int) { }
    FOR_AVX2 __m256i LaySamples(int, __m256i below) const
    {
        return kOpaque ? m_color : OverAvx2(m_color, below, m_rest);
    }
    FOR_AVX2 __m256i LayPixels(int x, __m256i below) const { return LaySamples(x, below); }

private:
    const __m256i m_color;
    const __m256i m_rest;
};

// Gradients and pictures, and letters, whose colours depend on what lies below.
class PaintedInk {
public:
    PaintedInk(const RPaintJob& job, StackPainter& painter, uint32_t slot, uint32_t* colors)
        : m_painter(painter)
        , m_colors(colors)
        , m_slot(slot)
        , m_isOpaque(job.slots[slot].flags & RFillSlot::kOpaque)
        , m_hasLetters(job.slots[slot].fill->GetGlyphs())
    {
    }
    bool IsOpaque() const { return m_isOpaque; }
    void SetRow(int y) { m_painter.SetRow(y, nullptr); }

    // Before the pixels x to end - 1 are painted, or some of them.
    void Prepare(const TilePixels& row, int x, int end)
    {
        if (m_hasLetters)
            std::copy(row.colors + x, row.colors + end, m_colors + x);
        else
            std::fill(m_colors + x, m_colors + end, 0);
        m_painter.LayFill(m_slot, x, end, m_colors + x);
    }
    // Of one pixel.
    FOR_AVX2 __m256i LaySamples(int x, __m256i below) const
    {
        if (m_hasLetters)
            return LayLetters(x, below);
        const __m256i color = _mm256_set1_epi32(int(m_colors[x]));
        return m_isOpaque ? color : OverAvx2(color, below, _mm256_set1_epi16(short(256 - (m_colors[x] >> 24))));
    }
    // Of eight pixels that have one colour each.
    FOR_AVX2 __m256i LayPixels(int x, __m256i below) const
    {
        const __m256i colors = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(m_colors + x));
        if (m_hasLetters || m_isOpaque)
            return colors;
        const __m256i alphas = _mm256_srli_epi32(colors, 24);
        const __m256i both = _mm256_or_si256(alphas, _mm256_slli_epi32(alphas, 16));
        return OverAvx2(colors, below, _mm256_sub_epi16(_mm256_set1_epi16(256), both));
    }

private:
    FOR_AVX2 __m256i LayLetters(int x, __m256i below) const
    {
        alignas(32) uint32_t samples[8], laid[8];
        _mm256_store_si256(reinterpret_cast<__m256i*>(samples), below);
        for (int i = 0; i < 8; i++) {
            const bool isNew = i == 0 || samples[i] != samples[i - 1];
            laid[i] = isNew ? samples[i] : laid[i - 1];
            if (isNew)
                m_painter.LayFill(m_slot, x, x + 1, laid + i);
        }
        return _mm256_load_si256(reinterpret_cast<const __m256i*>(laid));
    }

    StackPainter& m_painter;
    uint32_t* const m_colors; // of the row: the fill's own, or those with the letters
    const uint32_t m_slot;
    const bool m_isOpaque;
    const bool m_hasLetters;
};

} // namespace

// The samples of a pixel that the masks choose.
template <class Ink>
FOR_AVX2 static inline void PaintSamples(const TilePixels& row, int x, __m256i inUpper, __m256i inLower, const Ink& ink)
{
    __m256i* const samples = reinterpret_cast<__m256i*>(row.samples + size_t(x) * 16);
    uint8_t& state = row.states[x];
    __m256i upper, lower;
    if (state & TilePixels::kMixed) {
        upper = _mm256_load_si256(samples);
        lower = _mm256_load_si256(samples + 1);
    } else {
        upper = lower = _mm256_set1_epi32(int(row.colors[x]));
    }
    _mm256_store_si256(samples, _mm256_blendv_epi8(upper, ink.LaySamples(x, upper), inUpper));
    _mm256_store_si256(samples + 1, _mm256_blendv_epi8(lower, ink.LaySamples(x, lower), inLower));
    if (!ink.IsOpaque() && state < UINT8_MAX - TilePixels::kOneFill)
        state += TilePixels::kOneFill;
    state |= TilePixels::kMixed;
}

// Those whose bits are set.
template <class Ink> FOR_AVX2 static inline void PaintPart(const TilePixels& row, int x, int bits, const Ink& ink)
{
    const __m256i upperBits = _mm256_setr_epi32(1, 2, 4, 8, 16, 32, 64, 128);
    const __m256i lowerBits = _mm256_slli_epi32(upperBits, 8);
    const __m256i all = _mm256_set1_epi32(bits);
    const __m256i inUpper = _mm256_cmpeq_epi32(_mm256_and_si256(all, upperBits), upperBits);
    const __m256i inLower = _mm256_cmpeq_epi32(_mm256_and_si256(all, lowerBits), lowerBits);
    PaintSamples(row, x, inUpper, inLower, ink);
}

// The columns from[i] to to[i] - 1 of the sub-rows i, as far as they lie in the pixels x to end - 1.
template <class Ink>
FOR_AVX2 static inline void PaintParts(const TilePixels& row, int x, int end, __m128i from, __m128i to, const Ink& ink)
{
    const __m256i upperRows = _mm256_setr_epi32(0, 0, 0, 0, 1, 1, 1, 1);
    const __m256i lowerRows = _mm256_setr_epi32(2, 2, 2, 2, 3, 3, 3, 3);
    const __m256i allFrom = _mm256_castsi128_si256(from), allTo = _mm256_castsi128_si256(to);
    const __m256i upperFrom = _mm256_permutevar8x32_epi32(allFrom, upperRows);
    const __m256i lowerFrom = _mm256_permutevar8x32_epi32(allFrom, lowerRows);
    const __m256i upperTo = _mm256_permutevar8x32_epi32(allTo, upperRows);
    const __m256i lowerTo = _mm256_permutevar8x32_epi32(allTo, lowerRows);
    __m256i at = _mm256_add_epi32(_mm256_set1_epi32(4 * x), _mm256_setr_epi32(0, 1, 2, 3, 0, 1, 2, 3));
    for (; x < end; x++, at = _mm256_add_epi32(at, _mm256_set1_epi32(4))) {
        const __m256i inUpper = _mm256_andnot_si256(_mm256_cmpgt_epi32(upperFrom, at), _mm256_cmpgt_epi32(upperTo, at));
        const __m256i inLower = _mm256_andnot_si256(_mm256_cmpgt_epi32(lowerFrom, at), _mm256_cmpgt_epi32(lowerTo, at));
        PaintSamples(row, x, inUpper, inLower, ink);
    }
}

template <class Ink> FOR_AVX2 static inline void PaintWhole(const TilePixels& row, int x, int end, const Ink& ink)
{
    constexpr uint64_t kInEach = 0x0101010101010101;
    const __m256i lanes = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7);
    for (; x < end; x += 8) {
        const int count = std::min(end - x, 8);
        const uint64_t here = ~uint64_t(0) >> (64 - 8 * count); // a byte for each pixel
        uint64_t states;
        memcpy(&states, row.states + x, sizeof(states));
        if (ink.IsOpaque()) {
            states &= ~here;
        } else {
            for (uint64_t mixed = states & here & kInEach * TilePixels::kMixed; mixed; mixed &= mixed - 1) {
                const int pixel = x + std::countr_zero(mixed) / 8;
                __m256i* const samples = reinterpret_cast<__m256i*>(row.samples + size_t(pixel) * 16);
                for (int i = 0; i < 2; i++)
                    _mm256_store_si256(samples + i, ink.LaySamples(pixel, _mm256_load_si256(samples + i)));
            }
            const uint64_t one = here & kInEach * TilePixels::kOneFill;
            states = uint64_t(
                _mm_cvtsi128_si64(_mm_adds_epu8(_mm_cvtsi64_si128(int64_t(states)), _mm_cvtsi64_si128(int64_t(one)))));
        }
        memcpy(row.states + x, &states, sizeof(states));
        __m256i* const colors = reinterpret_cast<__m256i*>(row.colors + x);
        const __m256i below = _mm256_loadu_si256(colors);
        const __m256i isHere = _mm256_cmpgt_epi32(_mm256_set1_epi32(count), lanes);
        _mm256_storeu_si256(colors, _mm256_blendv_epi8(below, ink.LayPixels(x, below), isHere));
    }
}

// On each of four sub-rows the columns from `from` to before `to`; none where that isn't greater.
template <class Ink> FOR_AVX2 static inline void PaintSpans(const TilePixels& row, __m128i from, __m128i to, Ink& ink)
{
    const __m128i isThere = _mm_cmpgt_epi32(to, from);
    if (_mm_testz_si128(isThere, isThere))
        return;
    from = _mm_blendv_epi8(_mm_set1_epi32(INT16_MAX), from, isThere);
    to = _mm_and_si128(to, isThere);
    const __m128i both = _mm_packs_epi32(from, to);
    __m128i least = _mm_min_epi16(both, _mm_srli_epi64(both, 32));
    __m128i most = _mm_max_epi16(both, _mm_srli_epi64(both, 32));
    least = _mm_min_epi16(least, _mm_srli_epi64(least, 16));
    most = _mm_max_epi16(most, _mm_srli_epi64(most, 16));
    const int first = _mm_extract_epi16(least, 0) >> 2;
    const int wholeFirst = (_mm_extract_epi16(most, 0) + 3) >> 2;
    const int wholeEnd = _mm_extract_epi16(least, 4) >> 2;
    const int end = (_mm_extract_epi16(most, 4) + 3) >> 2;
    ink.Prepare(row, first, end);
    if (wholeFirst >= wholeEnd)
        return PaintParts(row, first, end, from, to, ink);
    // The whole ones first: reading what was just written in smaller parts takes long.
    PaintWhole(row, wholeFirst, wholeEnd, ink);
    PaintParts(row, first, wholeFirst, from, to, ink);
    PaintParts(row, wholeEnd, end, from, to, ink);
}

FOR_AVX2 static inline uint32_t Average(const uint32_t* samples)
{
    const __m256i byChannel
        = _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15));
    const __m256i* const halves = reinterpret_cast<const __m256i*>(samples);
    const __m256i ones = _mm256_set1_epi8(1);
    const __m256i upper = _mm256_maddubs_epi16(_mm256_shuffle_epi8(_mm256_load_si256(halves), byChannel), ones);
    const __m256i lower = _mm256_maddubs_epi16(_mm256_shuffle_epi8(_mm256_load_si256(halves + 1), byChannel), ones);
    const __m256i eachHalf = _mm256_madd_epi16(_mm256_add_epi16(upper, lower), _mm256_set1_epi16(1));
    const __m128i sums = _mm_add_epi32(_mm256_castsi256_si128(eachHalf), _mm256_extracti128_si256(eachHalf, 1));
    const __m128i words = _mm_packs_epi32(_mm_srli_epi32(sums, 4), _mm_setzero_si128());
    return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(words, words)));
}

// Gives each pixel one colour. False when more fills lie over each other somewhere than are composed.
FOR_AVX2 bool TilePainter::FinishRow(int number)
{
    const TilePixels row = m_pixels.Row(number);
    uint8_t most = 0;
    for (int x = 0; x < m_job.Width(); x++) {
        most = std::max(most, row.states[x]);
        if (row.states[x] & TilePixels::kMixed)
            row.colors[x] = Average(row.samples + size_t(x) * 16);
    }
    return most / TilePixels::kOneFill < m_job.maxStack;
}

// ---- Edges

namespace {

// Where an edge crosses the sub-rows of one row of pixels after another. Columns count from the left.
class TileColumns {
public:
    // row: the first one, a multiple of four. The columns are kept between those of the clip.
    FOR_AVX2 TileColumns(const RTileEdge& e, int row, int left, const IntRect& clip)
        : m_least(_mm_set1_epi32(clip.xmin - left))
        , m_most(_mm_set1_epi32(clip.xmax - left))
        , m_isCurve(e.isCurve)
        , m_row(row)
        , m_left(left)
    {
        if (m_isCurve) {
            m_curve = RCurve(e.x0, e.y0, e.bend.cx, e.bend.cy, e.bend.x1, e.y1);
            return;
        }
        const int64_t place = (int64_t(e.x0) - left) * 65536 + 0x8000 + (int64_t(row) - e.y0) * e.step;
        m_places = _mm256_setr_epi64x(place, place + e.step, place + 2 * e.step, place + 3 * e.step);
        m_step = _mm256_set1_epi64x(4 * e.step);
    }

    FOR_AVX2 __m128i Next()
    {
        __m128i columns;
        if (m_isCurve) {
            const __m256i places = _mm256_add_epi64(m_curve.PlacesAtAvx2(m_row), _mm256_set1_epi64x(0x8000));
            columns = _mm_sub_epi32(WholeOf(places), _mm_set1_epi32(m_left));
            m_row += 4;
        } else {
            columns = WholeOf(m_places);
            m_places = _mm256_add_epi64(m_places, m_step);
        }
        return _mm_max_epi32(_mm_min_epi32(columns, m_most), m_least);
    }

private:
    FOR_AVX2 static __m128i WholeOf(__m256i places)
    {
        const __m256i lowerHalves = _mm256_setr_epi32(0, 2, 4, 6, 0, 2, 4, 6);
        return _mm256_castsi256_si128(_mm256_permutevar8x32_epi32(_mm256_srli_epi64(places, 16), lowerHalves));
    }

    const __m128i m_least;
    const __m128i m_most;
    const bool m_isCurve;
    int m_row;
    const int m_left;
    __m256i m_places = _mm256_setzero_si256(); // of a line: from the left, and half a column more
    __m256i m_step = m_places;
    RCurve m_curve;
};

} // namespace

// The lanes of those of four sub-rows that lie from `start` to before `end`.
FOR_AVX2 static inline __m128i LanesOf(int start, int end, int row)
{
    const __m128i rows = _mm_add_epi32(_mm_set1_epi32(row), _mm_setr_epi32(0, 1, 2, 3));
    return _mm_andnot_si128(_mm_cmpgt_epi32(_mm_set1_epi32(start), rows), _mm_cmpgt_epi32(_mm_set1_epi32(end), rows));
}

// How an edge crosses a row of pixels: in the lane of each sub-row the column, and in the lowest two bits
// what it adds to the winding number, and one more. Where it doesn't cross a sub-row it adds nothing, but has a
// column all the same, so that it is soon in its place among the others.
static constexpr int kTurnBits = 2;
static constexpr int kNoTurn = 1;

// ---- Sorting, each lane by itself. Batcher's way takes the same steps for any numbers

FOR_AVX2 static inline void Order(__m128i& a, __m128i& b)
{
    const __m128i less = _mm_min_epi32(a, b);
    b = _mm_max_epi32(a, b);
    a = less;
}

template <int kFirst, int kEnd, int kStep, int kDistance> FOR_AVX2 static inline void OrderPairs(__m128i* v)
{
    if constexpr (kFirst + kDistance < kEnd) {
        Order(v[kFirst], v[kFirst + kDistance]);
        OrderPairs<kFirst + kStep, kEnd, kStep, kDistance>(v);
    }
}

template <int kFirst, int kCount, int kDistance> FOR_AVX2 static inline void MergeHalves(__m128i* v)
{
    if constexpr (2 * kDistance < kCount) {
        MergeHalves<kFirst, kCount, 2 * kDistance>(v);
        MergeHalves<kFirst + kDistance, kCount, 2 * kDistance>(v);
        OrderPairs<kFirst + kDistance, kFirst + kCount, 2 * kDistance, kDistance>(v);
    } else {
        Order(v[kFirst], v[kFirst + kDistance]);
    }
}

template <int kFirst, int kCount> FOR_AVX2 static inline void SortPart(__m128i* v)
{
    if constexpr (kCount > 1) {
        SortPart<kFirst, kCount / 2>(v);
        SortPart<kFirst + kCount / 2, kCount / 2>(v);
        MergeHalves<kFirst, kCount, 1>(v);
    }
}

template <int kCount> FOR_AVX2 static inline void SortUpTo(__m128i* crossings, int count)
{
    __m128i v[kCount];
    for (int i = 0; i < kCount; i++)
        v[i] = i < count ? crossings[i] : _mm_set1_epi32(INT32_MAX);
    SortPart<0, kCount>(v);
    for (int i = 0; i < count; i++)
        crossings[i] = v[i];
}

FOR_AVX2 static void SortMany(__m128i* crossings, int count)
{
    const int half = int(std::bit_ceil(unsigned(count)) / 2);
    for (int p = half; p > 0; p /= 2) {
        for (int q = half, r = 0, distance = p;; distance = q - p, q /= 2, r = p) {
            for (int first = r; first < count - distance; first += 2 * p) {
                for (int i = first; i < std::min(first + p, count - distance); i++)
                    Order(crossings[i], crossings[i + distance]);
            }
            if (q == p)
                break;
        }
    }
}

// The letters of a line come in their order, or the other way round.
FOR_AVX2 static bool SortNearlySorted(__m128i* crossings, int count)
{
    if (_mm_cvtsi128_si32(crossings[0]) > _mm_cvtsi128_si32(crossings[count - 1]))
        std::reverse(crossings, crossings + count);
    int patience = 8 * count;
    for (int i = 1; i < count; i++) {
        for (int k = i; k > 0 && _mm_movemask_epi8(_mm_cmpgt_epi32(crossings[k - 1], crossings[k])); k--) {
            Order(crossings[k - 1], crossings[k]);
            if (patience-- == 0)
                return false;
        }
    }
    return true;
}

FOR_AVX2 static inline void SortLanes(__m128i* crossings, int count)
{
    if (count <= 4)
        SortUpTo<4>(crossings, count);
    else if (count <= 8)
        SortUpTo<8>(crossings, count);
    else if (count <= 16)
        SortUpTo<16>(crossings, count);
    else if (!SortNearlySorted(crossings, count))
        SortMany(crossings, count);
}

// ---- Fills

FOR_AVX2 static inline int Least(__m128i v)
{
    v = _mm_min_epi32(v, _mm_shuffle_epi32(v, _MM_SHUFFLE(1, 0, 3, 2)));
    return _mm_cvtsi128_si32(_mm_min_epi32(v, _mm_shuffle_epi32(v, _MM_SHUFFLE(2, 3, 0, 1))));
}

FOR_AVX2 static inline int Most(__m128i v)
{
    v = _mm_max_epi32(v, _mm_shuffle_epi32(v, _MM_SHUFFLE(1, 0, 3, 2)));
    return _mm_cvtsi128_si32(_mm_max_epi32(v, _mm_shuffle_epi32(v, _MM_SHUFFLE(2, 3, 0, 1))));
}

namespace {

// What a fill covers of a row of pixels: a bit for each column of the four sub-rows.
class Marks {
public:
    Marks(__m256i* groups, int width)
        : m_groups(groups)
        , m_first(width / kGroup)
    {
    }

    // On each sub-row the columns from `from` to before `to`; none where that isn't greater.
    FOR_AVX2 void Add(__m128i from, __m128i to)
    {
        const __m128i isThere = _mm_cmpgt_epi32(to, from);
        if (_mm_testz_si128(isThere, isThere))
            return;
        from = _mm_blendv_epi8(to, from, isThere);
        const int first = Least(_mm_blendv_epi8(_mm_set1_epi32(INT32_MAX), from, isThere)) / kColumns;
        const int last = (Most(_mm_and_si128(to, isThere)) - 1) / kColumns;
        m_first = std::min(m_first, first);
        m_last = std::max(m_last, last);
        const __m256i one = _mm256_set1_epi64x(1);
        for (int i = first; i <= last; i++) {
            const __m128i start = _mm_set1_epi32(i * kColumns), all = _mm_set1_epi32(kColumns),
                          zero = _mm_setzero_si128();
            const __m128i here = _mm_min_epi32(_mm_max_epi32(_mm_sub_epi32(from, start), zero), all);
            const __m128i end = _mm_min_epi32(_mm_max_epi32(_mm_sub_epi32(to, start), zero), all);
            // 64 bits further is none, and one less are all.
            const __m256i before = _mm256_sub_epi64(_mm256_sllv_epi64(one, _mm256_cvtepi32_epi64(here)), one);
            const __m256i until = _mm256_sub_epi64(_mm256_sllv_epi64(one, _mm256_cvtepi32_epi64(end)), one);
            _mm256_store_si256(
                m_groups + i, _mm256_or_si256(_mm256_load_si256(m_groups + i), _mm256_xor_si256(before, until)));
        }
    }

    template <class Ink> FOR_AVX2 void Paint(const TilePixels& row, int width, Ink& ink)
    {
        if (m_first <= m_last)
            ink.Prepare(row, m_first * kGroup, std::min((m_last + 1) * kGroup, width));
        for (int i = m_first; i <= m_last; i++) {
            PaintGroup(row, i * kGroup, reinterpret_cast<const uint64_t*>(m_groups + i), ink);
            _mm256_store_si256(m_groups + i, _mm256_setzero_si256());
        }
    }

private:
    static constexpr int kGroup = 16; // pixels
    static constexpr int kColumns = 4 * kGroup;

    template <class Ink>
    FOR_AVX2 static void PaintGroup(const TilePixels& row, int x, const uint64_t* marks, const Ink& ink)
    {
        constexpr uint64_t kInEach = 0x1111111111111111; // pixel
        uint64_t all = marks[0] & marks[1] & marks[2] & marks[3];
        uint64_t any = marks[0] | marks[1] | marks[2] | marks[3];
        all &= all >> 2;
        any |= any >> 2;
        all &= all >> 1 & kInEach;
        any = (any | any >> 1) & kInEach;
        // The whole ones first: reading what was just written in smaller parts takes long.
        for (uint64_t whole = all; whole;) {
            const int first = std::countr_zero(whole) / 4;
            const int end = first + std::countr_one(whole >> 4 * first | ~kInEach) / 4;
            PaintWhole(row, x + first, x + end, ink);
            whole = end < kGroup ? whole >> 4 * end << 4 * end : 0;
        }
        for (uint64_t parts = any & ~all; parts; parts &= parts - 1) {
            const int shift = std::countr_zero(parts);
            const int bits = int((marks[0] >> shift & 15) | (marks[1] >> shift & 15) << 4
                | (marks[2] >> shift & 15) << 8 | (marks[3] >> shift & 15) << 12);
            PaintPart(row, x + shift / 4, bits, ink);
        }
    }

    __m256i* const m_groups;
    int m_first;
    int m_last = -1;
};

} // namespace

// right: where an outline that is broken ends.
template <class Ink>
FOR_AVX2 static inline void PaintBetween(
    const TilePixels& row, __m128i* crossings, int count, bool winds, int right, int width, __m256i* groups, Ink& ink)
{
    const __m128i zero = _mm_setzero_si128();
    if (count == 2) {
        const __m128i turnA = _mm_and_si128(crossings[0], _mm_set1_epi32(3));
        const __m128i turnB = _mm_and_si128(crossings[1], _mm_set1_epi32(3));
        const __m128i opposite = winds ? _mm_sub_epi32(_mm_set1_epi32(2 * kNoTurn), turnA) : turnA;
        if (_mm_movemask_epi8(_mm_cmpeq_epi32(turnB, opposite)) == 0xffff) {
            const __m128i a = _mm_srli_epi32(crossings[0], kTurnBits), b = _mm_srli_epi32(crossings[1], kTurnBits);
            const __m128i isNone = _mm_cmpeq_epi32(turnA, _mm_set1_epi32(kNoTurn));
            return PaintSpans(row, _mm_min_epi32(a, b), _mm_andnot_si128(isNone, _mm_max_epi32(a, b)), ink);
        }
    }
    SortLanes(crossings, count);
    Marks marks(groups, width);
    __m128i number = zero, from = zero;
    for (int i = 0; i < count; i++) {
        const __m128i column = _mm_srli_epi32(crossings[i], kTurnBits);
        const __m128i turn = _mm_sub_epi32(_mm_and_si128(crossings[i], _mm_set1_epi32(3)), _mm_set1_epi32(kNoTurn));
        const __m128i next = winds ? _mm_add_epi32(number, turn) : _mm_xor_si128(number, turn);
        const __m128i wasClosed = _mm_cmpeq_epi32(number, zero), isClosed = _mm_cmpeq_epi32(next, zero);
        const __m128i closes = _mm_andnot_si128(wasClosed, isClosed);
        if (!_mm_testz_si128(closes, closes))
            marks.Add(from, _mm_and_si128(column, closes));
        from = _mm_blendv_epi8(from, column, _mm_andnot_si128(isClosed, wasClosed));
        number = next;
    }
    marks.Add(from, _mm_andnot_si128(_mm_cmpeq_epi32(number, zero), _mm_set1_epi32(right)));
    marks.Paint(row, width, ink);
}

template <class Ink>
FOR_AVX2 bool TilePainter::PaintEdges(std::span<const uint32_t> numbers, const IntRect& clip, Ink ink)
{
    const TileEdges& edges = *m_job.tiles;
    const int left = m_job.area.xmin * 4;
    const int top = std::max(m_top, clip.ymin), bottom = std::min(m_bottom, clip.ymax);
    if (top >= bottom)
        return true;
    const RTileEdge& a = edges[numbers[0]];

    // Most of thin lines: both sides.
    if (numbers.size() == 2) {
        const RTileEdge& b = edges[numbers[1]];
        const int start = std::max(a.y0, top), end = std::min(a.y1, bottom);
        if (start == std::max(b.y0, top) && end == std::min(b.y1, bottom) && a.winds == b.winds
            && !(a.winds && a.runsUp == b.runsUp)) {
            TileColumns ofA(a, start & ~3, left, clip), ofB(b, start & ~3, left, clip);
            for (int row = start & ~3; row < end; row += 4) {
                const __m128i columnsA = ofA.Next(), columnsB = ofB.Next();
                __m128i to = _mm_max_epi32(columnsA, columnsB);
                if (row < start || row + 4 > end)
                    to = _mm_and_si128(to, LanesOf(start, end, row));
                ink.SetRow(row / 4);
                PaintSpans(m_pixels.Row((row - m_top) / 4), _mm_min_epi32(columnsA, columnsB), to, ink);
            }
            return true;
        }
    }

    // How many cross each row, then where its crossings lie.
    int firsts[TileEdges::kRows + 2] = {};
    int* const next = firsts + 1;
    for (const uint32_t number : numbers) {
        const RTileEdge& edge = edges[number];
        if (edge.winds != a.winds)
            return false;
        if (edge.y0 >= bottom || edge.y1 <= top)
            continue;
        const int last = (std::min(edge.y1, bottom) - 1 - m_top) / 4;
        for (int row = (std::max(edge.y0, top) - m_top) / 4; row <= last; row++)
            next[row + 1]++;
    }
    for (int row = 0; row < TileEdges::kRows; row++)
        next[row + 1] += next[row];
    if (!m_pools.tileCrossings.Reserve(size_t(next[TileEdges::kRows])))
        return false;
    auto* const crossings = reinterpret_cast<__m128i*>(m_pools.tileCrossings.Data());
    auto* const marks = reinterpret_cast<__m256i*>(m_marks);
    for (const uint32_t number : numbers) {
        const RTileEdge& edge = edges[number];
        const int start = std::max(edge.y0, top), end = std::min(edge.y1, bottom);
        if (start >= end)
            continue;
        const __m128i turn = _mm_set1_epi32(edge.winds && edge.runsUp ? 0 : 2);
        TileColumns columns(edge, start & ~3, left, clip);
        for (int row = start & ~3; row < end; row += 4) {
            const __m128i column = _mm_slli_epi32(columns.Next(), kTurnBits);
            const bool isWhole = row >= start && row + 4 <= end;
            const __m128i turns
                = isWhole ? turn : _mm_blendv_epi8(_mm_set1_epi32(kNoTurn), turn, LanesOf(start, end, row));
            crossings[next[(row - m_top) / 4]++] = _mm_or_si128(column, turns);
        }
    }
    for (int row = 0; row < (m_bottom - m_top) / 4; row++) {
        const int count = firsts[row + 1] - firsts[row];
        if (count == 0)
            continue;
        ink.SetRow(m_top / 4 + row);
        PaintBetween(
            m_pixels.Row(row), crossings + firsts[row], count, a.winds, clip.xmax - left, m_job.Width(), marks, ink);
    }
    return true;
}

// ---- Tiles

bool TilePainter::Attach()
{
    constexpr int kPadding = 8; // pixels behind a row that are read and written with it
    constexpr size_t kCacheLine = 64;
    m_pixels.rowLength = m_job.Width() + kPadding;
    const size_t count = size_t(m_pixels.rowLength) * TileEdges::kRows;
    const size_t markBytes = (size_t(m_job.Width()) / 32 + 1) * kCacheLine; // two bytes a pixel
    const size_t rowBytes = size_t(m_pixels.rowLength) * sizeof(uint32_t);
    if (!m_pools.tile.Reserve(
            markBytes + count * (16 * sizeof(uint32_t) + sizeof(uint32_t) + 1) + rowBytes + kCacheLine)
        || !m_pools.glyphCursors.Reserve(m_job.slotCount))
        return false;
    memset(m_pools.glyphCursors.Data(), 0, m_job.slotCount * sizeof(GlyphCursor*));
    uint8_t* const memory = m_pools.tile.Data();
    m_marks = memory + (-uintptr_t(memory) & (kCacheLine - 1));
    memset(m_marks, 0, markBytes);
    m_pixels.samples = reinterpret_cast<uint32_t*>(m_marks + markBytes);
    m_pixels.colors = m_pixels.samples + count * 16;
    m_painted = m_pixels.colors + count;
    m_pixels.states = reinterpret_cast<uint8_t*>(m_painted + m_pixels.rowLength);
    return true;
}

int TilePainter::PaintRows(int start, int end)
{
    if (!Attach())
        return start;
    const int top = m_job.firstRow / 4;
    for (int y = start; y < end;) {
        if (PaintBreak::IsDue())
            return end;
        const int tile = (y - top) / TileEdges::kRows;
        const int next = std::min(top + (tile + 1) * TileEdges::kRows, end);
        if (!PaintTile(tile, y, next))
            return y;
        y = next;
    }
    return end;
}

bool TilePainter::PaintFill(uint32_t slot, std::span<const uint32_t> edges)
{
    const RFillSlot& fill = m_job.slots[slot];
    const IntRect& area = m_job.area;
    IntRect clip = m_job.tiles->GetClip(slot);
    clip.xmin = std::max(clip.xmin, area.xmin * 4);
    clip.xmax = std::min(clip.xmax, area.xmax * 4);
    if (fill.flags & RFillSlot::kClip || clip.xmin >= clip.xmax)
        return true;
    if (!(fill.flags & RFillSlot::kSolid))
        return PaintEdges(edges, clip, PaintedInk(m_job, m_painter, slot, m_painted));
    const uint32_t color = PackWide(fill.color);
    return color >> 24 == 255 ? PaintEdges(edges, clip, PlainInk<true>(color))
                              : PaintEdges(edges, clip, PlainInk<false>(color));
}

bool TilePainter::PaintTile(int tile, int start, int end)
{
    m_top = start * 4;
    m_bottom = end * 4;
    const size_t count = size_t(m_pixels.rowLength) * size_t(end - start);
    std::fill_n(m_pixels.colors, count, 0);
    memset(m_pixels.states, 0, count);

    const TileEdges& edges = *m_job.tiles;
    const std::span<const uint32_t> numbers = edges.GetTile(tile);
    for (size_t i = 0; i < numbers.size();) {
        const size_t first = i;
        const uint32_t slot = edges[numbers[i]].slot;
        while (++i < numbers.size() && edges[numbers[i]].slot == slot) { }
        if (!PaintFill(slot, numbers.subspan(first, i - first)))
            return false;
    }
    for (int row = 0; row < end - start; row++) {
        if (!FinishRow(row))
            return false;
    }
    for (int row = 0; row < end - start; row++) {
        const uint32_t* const colors = m_pixels.Row(row).colors;
        uint32_t* const target = reinterpret_cast<uint32_t*>(m_job.Row(start + row)) + m_job.offsetX + m_job.area.xmin;
        if (m_job.keepTarget)
            CompositeSpanOver(colors, target, m_job.Width());
        else
            memcpy(target, colors, size_t(m_job.Width()) * sizeof(uint32_t));
    }
    return true;
}

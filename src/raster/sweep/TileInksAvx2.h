#pragma once

#include "raster/RFillStyle.h"
#include "raster/pixels/OverAvx2.h"
#include "raster/sweep/StackPainter.h"
#include "raster/sweep/TilePainter.h"

#include <algorithm>
#include <bit>
#include <cstring>

// ---- Inks: what a fill lays over the pixels of a row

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

// The samples of a pixel that the masks choose.
template <class Ink>
FOR_AVX2 inline void PaintSamples(const TilePixels& row, int x, __m256i inUpper, __m256i inLower, const Ink& ink)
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
template <class Ink> FOR_AVX2 inline void PaintPart(const TilePixels& row, int x, int bits, const Ink& ink)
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
FOR_AVX2 inline void PaintParts(const TilePixels& row, int x, int end, __m128i from, __m128i to, const Ink& ink)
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

template <class Ink> FOR_AVX2 inline void PaintWhole(const TilePixels& row, int x, int end, const Ink& ink)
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
template <class Ink> FOR_AVX2 inline void PaintSpans(const TilePixels& row, __m128i from, __m128i to, Ink& ink)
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

FOR_AVX2 inline uint32_t Average(const uint32_t* samples)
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

// ---- Fills of many edges

FOR_AVX2 inline int Least(__m128i v)
{
    v = _mm_min_epi32(v, _mm_shuffle_epi32(v, _MM_SHUFFLE(1, 0, 3, 2)));
    return _mm_cvtsi128_si32(_mm_min_epi32(v, _mm_shuffle_epi32(v, _MM_SHUFFLE(2, 3, 0, 1))));
}

FOR_AVX2 inline int Most(__m128i v)
{
    v = _mm_max_epi32(v, _mm_shuffle_epi32(v, _MM_SHUFFLE(1, 0, 3, 2)));
    return _mm_cvtsi128_si32(_mm_max_epi32(v, _mm_shuffle_epi32(v, _MM_SHUFFLE(2, 3, 0, 1))));
}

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

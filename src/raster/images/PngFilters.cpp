/*
 * Works on one PNG row at a time: takes the filter off its bytes, turns RGBA bytes into ARGB words
 * and multiplies the colours by alpha. Rows must be restored from the top down, since a restored
 * row serves as up for the next. The functions without Plain in their names use SSE2 steps where
 * these fit and give what is left to plain code, so both ways must round alike. Filters and
 * premultiplication work in place, and nothing is kept between calls.
 */
#include "raster/images/PngFilters.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <emmintrin.h>

// The prediction is left + up - corner; the three values are its distances from each neighbour,
// with common terms cancelled. A tie goes to left, then to up. With left 100, up 50 and corner 60
// the prediction is 90, the distances are 10, 40 and 30, and left wins.
static int Paeth(int left, int up, int corner)
{
    const int toLeft = std::abs(up - corner);
    const int toUp = std::abs(left - corner);
    const int toCorner = std::abs(left + up - 2 * corner);
    if (toLeft <= toUp && toLeft <= toCorner)
        return left;
    return toUp <= toCorner ? up : corner;
}

// Bytes are restored from left to right, since row[i - step] must already hold its final value.
// Neighbours outside the image count as 0.
void UndoPngFilterPlain(int filter, uint8_t* row, const uint8_t* up, int64_t count, int step)
{
    // A row may be shorter than one pixel.
    const int64_t first = std::min<int64_t>(step, count);
    switch (filter) {
    case 1:
        for (int64_t i = step; i < count; i++)
            row[i] = uint8_t(row[i] + row[i - step]);
        break;
    case 2:
        for (int64_t i = 0; up && i < count; i++)
            row[i] = uint8_t(row[i] + up[i]);
        break;
    case 3:
        for (int64_t i = 0; up && i < first; i++)
            row[i] = uint8_t(row[i] + up[i] / 2);
        // The sum is an int, so its ninth bit survives until it is halved.
        for (int64_t i = step; i < count; i++)
            row[i] = uint8_t(row[i] + (row[i - step] + (up ? up[i] : 0)) / 2);
        break;
    case 4:
        // With left and corner 0 Paeth picks up, so a plain sum does. Without a row above it would
        // pick left, as the next loop does.
        for (int64_t i = 0; up && i < first; i++)
            row[i] = uint8_t(row[i] + up[i]);
        for (int64_t i = step; i < count; i++)
            row[i] = uint8_t(row[i] + (up ? Paeth(row[i - step], up[i], up[i - step]) : row[i - step]));
        break;
    }
}

namespace {

// One pixel of 3 or 4 bytes in the lowest bytes of a register. Three bytes go through no
// memory: what was written in parts is slow to read as a whole.
template <int step> __m128i Load(const uint8_t* pixel)
{
    uint32_t value;
    if constexpr (step == 3) {
        uint16_t low;
        std::memcpy(&low, pixel, 2);
        value = low | uint32_t(pixel[2]) << 16;
    } else {
        std::memcpy(&value, pixel, 4);
    }
    return _mm_cvtsi32_si128(int(value));
}

template <int step> void Store(uint8_t* pixel, __m128i value)
{
    const uint32_t bytes = uint32_t(_mm_cvtsi128_si32(value));
    // Writes just step bytes: a fourth one would overwrite the start of the next pixel, which is
    // still filtered.
    std::memcpy(pixel, &bytes, step);
}

// Predict gets the pixels on the left, above and between the two.
template <int step, class Predict> void UndoWith(uint8_t* row, const uint8_t* up, int64_t count, const Predict& predict)
{
    __m128i left = _mm_setzero_si128();
    __m128i corner = left;
    for (int64_t i = 0; i + step <= count; i += step) {
        const __m128i above = Load<step>(up + i);
        // The restored pixel becomes the left neighbour of the next round, so pixels cannot be
        // done side by side. Each byte wraps on its own.
        left = _mm_add_epi8(Load<step>(row + i), predict(left, above, corner));
        corner = above;
        Store<step>(row + i, left);
    }
}

__m128i Average(__m128i left, __m128i above, __m128i)
{
    // The instruction rounds up.
    const __m128i odd = _mm_and_si128(_mm_xor_si128(left, above), _mm_set1_epi8(1));
    // For 3 and 4 the instruction gives 4; their lowest bits differ, so 1 comes off and 3 remains,
    // as in the plain division.
    return _mm_sub_epi8(_mm_avg_epu8(left, above), odd);
}

__m128i PaethOf(__m128i leftBytes, __m128i aboveBytes, __m128i cornerBytes)
{
    // Differences need a sign and toCorner can reach 510, so the bytes are widened to 16 bits.
    const __m128i zero = _mm_setzero_si128();
    const __m128i left = _mm_unpacklo_epi8(leftBytes, zero);
    const __m128i above = _mm_unpacklo_epi8(aboveBytes, zero);
    const __m128i corner = _mm_unpacklo_epi8(cornerBytes, zero);
    const auto absolute = [zero](__m128i v) { return _mm_max_epi16(v, _mm_sub_epi16(zero, v)); };
    const auto choose = [](__m128i mask, __m128i yes, __m128i no) {
        return _mm_or_si128(_mm_and_si128(mask, yes), _mm_andnot_si128(mask, no));
    };
    const __m128i alongUp = _mm_sub_epi16(above, corner);
    const __m128i alongLeft = _mm_sub_epi16(left, corner);
    const __m128i toLeft = absolute(alongUp);
    const __m128i toUp = absolute(alongLeft);
    const __m128i toCorner = absolute(_mm_add_epi16(alongUp, alongLeft));
    const __m128i least = _mm_min_epi16(toCorner, _mm_min_epi16(toLeft, toUp));
    // The order of the two choices keeps the ties of Paeth: up beats corner here, and left beats
    // both below.
    const __m128i other = choose(_mm_cmpeq_epi16(least, toUp), above, corner);
    return _mm_packus_epi16(choose(_mm_cmpeq_epi16(least, toLeft), left, other), zero);
}

template <int step> void UndoInPixels(int filter, uint8_t* row, const uint8_t* up, int64_t count)
{
    if (filter == 3)
        UndoWith<step>(row, up, count, Average);
    else
        UndoWith<step>(row, up, count, PaethOf);
}

// This filter looks only at the row above, so no byte waits for its left neighbour and 16 go at
// once.
void AddRow(uint8_t* row, const uint8_t* up, int64_t count)
{
    int64_t i = 0;
    for (; i + 16 <= count; i += 16) {
        __m128i* const at = reinterpret_cast<__m128i*>(row + i);
        const __m128i above = _mm_loadu_si128(reinterpret_cast<const __m128i*>(up + i));
        _mm_storeu_si128(at, _mm_add_epi8(_mm_loadu_si128(at), above));
    }
    for (; i < count; i++)
        row[i] = uint8_t(row[i] + up[i]);
}

} // namespace

void UndoPngFilter(int filter, uint8_t* row, const uint8_t* up, int64_t count, int step)
{
    // The fast ways read up without a test, so a first row must go to the plain one, as do filter
    // 1 and other pixel sizes.
    if (filter == 2 && up)
        AddRow(row, up, count);
    else if ((filter == 3 || filter == 4) && up && step == 4)
        UndoInPixels<4>(filter, row, up, count);
    else if ((filter == 3 || filter == 4) && up && step == 3)
        UndoInPixels<3>(filter, row, up, count);
    else
        UndoPngFilterPlain(filter, row, up, count, step);
}

void ConvertRgbaRowPlain(const uint8_t* in, uint32_t* out, int count)
{
    for (int i = 0; i < count; i++, in += 4)
        out[i] = uint32_t(in[3]) << 24 | uint32_t(in[0]) << 16 | uint32_t(in[1]) << 8 | in[2];
}

void ConvertRgbaRow(const uint8_t* in, uint32_t* out, int count)
{
    // Alpha and green are already in place. The bytes 11 22 33 44 (hex) load as 0x44332211 and
    // come out as 0x44112233.
    const __m128i kept = _mm_set1_epi32(int(0xff00ff00));
    int i = 0;
    for (; i + 4 <= count; i += 4) {
        const __m128i four = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in + ptrdiff_t(i) * 4));
        const __m128i moved = _mm_andnot_si128(kept, four); // red and blue, whose halves change places
        const __m128i turned = _mm_or_si128(_mm_slli_epi32(moved, 16), _mm_srli_epi32(moved, 16));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i), _mm_or_si128(_mm_and_si128(kept, four), turned));
    }
    ConvertRgbaRowPlain(in + ptrdiff_t(i) * 4, out + i, count - i);
}

void PremultiplyPngRowPlain(uint32_t* pixels, int count)
{
    for (int i = 0; i < count; i++) {
        const uint32_t pixel = pixels[i];
        const uint32_t alpha = pixel >> 24;
        // Opaque pixels are skipped because 255 * 255 >> 8 would darken 255 to 254. Below that a
        // product is at most 255 * 254, so red and blue can share one multiplication without
        // touching.
        if (alpha < 255)
            pixels[i]
                = alpha << 24 | ((pixel & 0xff00ff) * alpha >> 8 & 0xff00ff) | ((pixel & 0xff00) * alpha >> 8 & 0xff00);
    }
}

void PremultiplyPngRow(uint32_t* pixels, int count)
{
    const __m128i zero = _mm_setzero_si128();
    const __m128i full = _mm_set1_epi16(255);
    const __m128i alphaLanes = _mm_set1_epi32(int(0xff000000));
    const auto scale = [full](__m128i wide) {
        const __m128i alpha = _mm_shufflehi_epi16(_mm_shufflelo_epi16(wide, 0xff), 0xff);
        // The comparison yields -1 where alpha is 255, and subtracting it adds 1. A factor of 256
        // then gives the colour back unchanged.
        const __m128i factor = _mm_sub_epi16(alpha, _mm_cmpeq_epi16(alpha, full)); // 255 becomes 256
        return _mm_srli_epi16(_mm_mullo_epi16(wide, factor), 8);
    };
    int i = 0;
    for (; i + 4 <= count; i += 4) {
        __m128i* const at = reinterpret_cast<__m128i*>(pixels + i);
        const __m128i four = _mm_loadu_si128(at);
        const __m128i scaled
            = _mm_packus_epi16(scale(_mm_unpacklo_epi8(four, zero)), scale(_mm_unpackhi_epi8(four, zero)));
        // The scaling has also multiplied alpha by itself, so the old alpha is put back.
        _mm_storeu_si128(at, _mm_or_si128(_mm_and_si128(alphaLanes, four), _mm_andnot_si128(alphaLanes, scaled)));
    }
    PremultiplyPngRowPlain(pixels + i, count - i);
}

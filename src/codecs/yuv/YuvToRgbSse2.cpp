/*
 * Converts one or two rows that share their chroma with SSE2, 16 columns at a time.
 * ConvertYuvRowsSse2 spreads the factors over registers once, then runs ConvertBlock over the full
 * blocks and ConvertRest over what is left. ConvertBlock works out the chroma part of each colour
 * once and uses it for both rows; Channel adds it to the luma and narrows the result to bytes.
 */
#include "codecs/yuv/YuvToRgbConverter.h"

#include <cstring>
#include <emmintrin.h>

// A pixel is (luma * gain / 2 + chroma) / 64, with chroma = its difference from 128
// times a factor. All of it fits 16 bits; what leaves them saturates, and is beyond
// 255 anyway. The luma offset is taken off with the chroma, once for four pixels.

namespace {

// Every factor is repeated in eight lanes of 16 bits. The luma offset is stored already multiplied
// and halved, 16 * 149 / 2 = 1192, to match the halved luma it is taken from.
struct Constants {
    explicit Constants(const YuvFactors& factors)
        : yGain(Repeat(factors.yGain))
        , yOffset(Repeat(factors.yOffset * factors.yGain / 2))
        , vToR(Repeat(factors.vToR))
        , uToB(Repeat(factors.uToB))
        , vToG(Repeat(factors.vToG))
        , uToG(Repeat(factors.uToG))
    {
    }

    static __m128i Repeat(int value) { return _mm_set1_epi16(short(value)); }

    __m128i yGain, yOffset, vToR, uToB, vToG, uToG;
};

} // namespace

static inline __m128i Channel(__m128i lumaLow, __m128i lumaHigh, __m128i chroma)
{
    // Each chroma value is doubled to serve two columns. The addition has to saturate: with BT.709
    // in the limited range, luma 255 and u 255 give 18997 + 15953 = 34950. Held at 32767 this ends
    // as 255, while wrapping would make it negative and so 0.
    const __m128i low = _mm_adds_epi16(lumaLow, _mm_unpacklo_epi16(chroma, chroma));
    const __m128i high = _mm_adds_epi16(lumaHigh, _mm_unpackhi_epi16(chroma, chroma));
    return _mm_packus_epi16(_mm_srai_epi16(low, 6), _mm_srai_epi16(high, 6));
}

// 16 columns from x on.
static inline void ConvertBlock(const Constants& constants, const YuvRows& rows, int x)
{
    // The chroma is read at x / 2, so x has to be even. 16 bytes of luma and 8 of each chroma
    // plane must be readable from there on.
    const __m128i zero = _mm_setzero_si128();
    const auto chromaAt = [&](const uint8_t* samples) {
        const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(samples + x / 2));
        return _mm_sub_epi16(_mm_unpacklo_epi8(bytes, zero), _mm_set1_epi16(128));
    };
    const __m128i u = chromaAt(rows.u);
    const __m128i v = chromaAt(rows.v);
    const __m128i red = _mm_sub_epi16(_mm_mullo_epi16(v, constants.vToR), constants.yOffset);
    const __m128i blue = _mm_sub_epi16(_mm_mullo_epi16(u, constants.uToB), constants.yOffset);
    const __m128i green = _mm_sub_epi16(_mm_sub_epi16(zero, constants.yOffset),
        _mm_add_epi16(_mm_mullo_epi16(v, constants.vToG), _mm_mullo_epi16(u, constants.uToG)));

    for (int row = 0; row < rows.count; row++) {
        const __m128i y = _mm_loadu_si128(reinterpret_cast<const __m128i*>(rows.y[row] + x));
        // 255 * 149 = 37995 is too large for a signed lane, but not for an unsigned one. The shift
        // must therefore be the logical one, and after it the value, 18997, is a valid signed
        // number.
        const __m128i low = _mm_srli_epi16(_mm_mullo_epi16(_mm_unpacklo_epi8(y, zero), constants.yGain), 1);
        const __m128i high = _mm_srli_epi16(_mm_mullo_epi16(_mm_unpackhi_epi8(y, zero), constants.yGain), 1);
        __m128i r = Channel(low, high, red);
        __m128i g = Channel(low, high, green);
        __m128i b = Channel(low, high, blue);
        // All bits set means an alpha of 255, which stays when the row has no alpha plane.
        // Otherwise each colour is limited to its alpha.
        __m128i a = _mm_set1_epi8(-1);
        if (rows.a[row]) {
            a = _mm_loadu_si128(reinterpret_cast<const __m128i*>(rows.a[row] + x));
            r = _mm_min_epu8(r, a);
            g = _mm_min_epu8(g, a);
            b = _mm_min_epu8(b, a);
        }
        // Interleaves bytes and then pairs, so that each pixel lies in memory as blue, green, red,
        // alpha. Read as a 32-bit number, alpha is on top, as in the plain form.
        const __m128i bgLow = _mm_unpacklo_epi8(b, g);
        const __m128i bgHigh = _mm_unpackhi_epi8(b, g);
        const __m128i raLow = _mm_unpacklo_epi8(r, a);
        const __m128i raHigh = _mm_unpackhi_epi8(r, a);
        __m128i* out = reinterpret_cast<__m128i*>(rows.out[row] + x);
        _mm_storeu_si128(out, _mm_unpacklo_epi16(bgLow, raLow));
        _mm_storeu_si128(out + 1, _mm_unpackhi_epi16(bgLow, raLow));
        _mm_storeu_si128(out + 2, _mm_unpacklo_epi16(bgHigh, raHigh));
        _mm_storeu_si128(out + 3, _mm_unpackhi_epi16(bgHigh, raHigh));
    }
}

// The last columns go through copies, since there is nothing to read behind them.
static void ConvertRest(const Constants& constants, const YuvRows& rows, int x, int width)
{
    // Width is 1 to 15 here, counted from x. The buffers have the size of one block, and the zeros
    // behind the copied samples only lead to pixels that aren't copied back.
    uint8_t y[2][16] = {}, a[2][16] = {}, u[8] = {}, v[8] = {};
    uint32_t out[2][16];
    YuvRows copy { { y[0], y[1] }, {}, u, v, { out[0], out[1] }, rows.count };
    // Rounds up, since an odd last column has a chroma sample of its own: 5 columns need 3.
    memcpy(u, rows.u + x / 2, size_t(width + 1) / 2);
    memcpy(v, rows.v + x / 2, size_t(width + 1) / 2);
    for (int row = 0; row < rows.count; row++) {
        memcpy(y[row], rows.y[row] + x, size_t(width));
        // Without an alpha plane copy.a stays null. Pointing it at the zeroed buffer instead would
        // make every pixel transparent black.
        if (rows.a[row]) {
            memcpy(a[row], rows.a[row] + x, size_t(width));
            copy.a[row] = a[row];
        }
    }
    ConvertBlock(constants, copy, 0);
    // Only the wanted columns go back, so nothing is written behind the end of the output row.
    for (int row = 0; row < rows.count; row++)
        memcpy(rows.out[row] + x, out[row], size_t(width) * 4);
}

// Any width will do: 33 columns make blocks at 0 and 16 and a rest of one. The pointers must begin
// at an even column, or a single one, for the chroma to fit.
void ConvertYuvRowsSse2(const YuvFactors& factors, const YuvRows& rows, int width)
{
    const Constants constants(factors);
    int x = 0;
    for (; x + 16 <= width; x += 16)
        ConvertBlock(constants, rows, x);
    if (x < width)
        ConvertRest(constants, rows, x, width - x);
}

#include "raster/sweep/RowSums.h"

#include "raster/pixels/ArgbSpans.h"

#include <algorithm>
#include <bit>
#include <cstring>

static inline __m128i Load(const void* place)
{
    return _mm_load_si128(static_cast<const __m128i*>(place));
}

// Writes finished pixels. Those without alpha are not there at all.
static void Put(const uint32_t* pixels, uint32_t* row, int count, bool keepTarget)
{
    if (keepTarget)
        return CompositeSpanOver(pixels, row, count);
    for (int i = 0; i < count; i++) {
        if (pixels[i] >> 24)
            row[i] = pixels[i];
    }
}

static void PutConstant(uint32_t color, uint32_t* row, int count, bool keepTarget)
{
    const uint32_t alpha = color >> 24;
    if (alpha == 0)
        return;
    if (alpha == 255 || !keepTarget)
        FillWords32(row, color, count);
    else
        CompositeConstantOver(color, row, count);
}

// The first block from the given one on in which something changes.
static int FindChange(const uint8_t* blocks, int block)
{
    for (;; block += 8) {
        uint64_t eight;
        memcpy(&eight, blocks + block, sizeof(eight));
        if (eight)
            return block + std::countr_zero(eight) / 8;
    }
}

void RowSums::ResolveFast(uint32_t* row)
{
    const __m128i shift = _mm_cvtsi32_si128(2 * m_shift);
    const __m128i colorBits = _mm_set1_epi32(0xffffff);
    const int blockCount = (m_width + kBlock - 1) / kBlock;
    __m128i sum = _mm_setzero_si128(); // of the last pixel, twice
    for (int block = 0; block < blockCount;) {
        const int first = block * kBlock;
        if (!m_blocks[block]) {
            block = std::min(FindChange(m_blocks, block), blockCount);
            const __m128i lanes = _mm_srl_epi16(sum, shift);
            const uint32_t color = uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(lanes, lanes)));
            PutConstant(color, row + first, std::min(block * kBlock, m_width) - first, m_keepTarget);
            continue;
        }
        m_blocks[block++] = 0;
        alignas(16) uint32_t pixels[kBlock];
        __m128i all = _mm_set1_epi32(-1);
        for (int i = 0; i < kBlock; i += 4) {
            __m128i* changes = reinterpret_cast<__m128i*>(m_changes + first + i);
            __m128i low = Load(changes);
            __m128i high = Load(changes + 1);
            _mm_store_si128(changes, _mm_setzero_si128());
            _mm_store_si128(changes + 1, _mm_setzero_si128());
            low = _mm_add_epi16(low, _mm_slli_si128(low, 8));
            high = _mm_add_epi16(high, _mm_slli_si128(high, 8));
            high = _mm_add_epi16(high, _mm_unpackhi_epi64(low, low));
            const __m128i before = sum; // the next four pixels wait for this one alone
            sum = _mm_add_epi16(sum, _mm_unpackhi_epi64(high, high));
            low = _mm_add_epi16(low, before);
            high = _mm_add_epi16(high, before);
            const __m128i four = _mm_packus_epi16(_mm_srl_epi16(low, shift), _mm_srl_epi16(high, shift));
            _mm_store_si128(reinterpret_cast<__m128i*>(pixels + i), four);
            all = _mm_and_si128(all, four);
        }
        const int count = std::min(int(kBlock), m_width - first);
        const bool opaque
            = _mm_movemask_epi8(_mm_cmpeq_epi32(_mm_or_si128(all, colorBits), _mm_set1_epi32(-1))) == 0xffff;
        if (opaque && count == kBlock) {
            for (int i = 0; i < kBlock; i += 4)
                _mm_storeu_si128(reinterpret_cast<__m128i*>(row + first + i), Load(pixels + i));
        } else {
            Put(pixels, row + first, count, m_keepTarget);
        }
    }
    // What lay beyond the last pixel.
    for (int pixel = blockCount * kBlock; pixel < (m_width / kBlock + 2) * kBlock; pixel++)
        m_changes[pixel] = 0;
    m_blocks[blockCount] = 0;
    m_blocks[m_width / kBlock + 1] = 0;
}

/*
 * Halves pictures by averaging blocks of two by two pixels. DownsampleRows walks the rectangle and
 * finds the two source rows for each output row; 32-bit rows go straight to DownsampleSpan, while
 * rows of 8 or 16 bits are first expanded in chunks on the stack. DownsampleSpan makes four pixels
 * at a time and leaves the rest to DownsampleSpanPlain, which rounds the same way.
 */
#include "raster/pixels/Downsample.h"

#include "raster/BitmapImage.h"

#include <algorithm>
#include <emmintrin.h>

void DownsampleSpanPlain(const uint32_t* upper, const uint32_t* lower, uint32_t* out, int count)
{
    constexpr uint32_t kLanes = 0x00ff00ff; // two at a time, with room for the sum of four
    for (int i = 0; i < count; i++, upper += 2, lower += 2) {
        // Four channels add up to at most 1020, which needs 10 of the 16 bits in a lane.
        const uint32_t low = (upper[0] & kLanes) + (upper[1] & kLanes) + (lower[0] & kLanes) + (lower[1] & kLanes);
        const uint32_t high
            = (upper[0] >> 8 & kLanes) + (upper[1] >> 8 & kLanes) + (lower[0] >> 8 & kLanes) + (lower[1] >> 8 & kLanes);
        // The mask after the shift removes the two bits that the upper lane drops into the lower
        // one.
        out[i] = (low >> 2 & kLanes) | (high >> 2 & kLanes) << 8;
    }
}

// The sums of two output pixels in 16-bit lanes.
static inline __m128i SumTwo(const uint32_t* upper, const uint32_t* lower)
{
    const __m128i zero = _mm_setzero_si128();
    const __m128i a = _mm_loadu_si128(reinterpret_cast<const __m128i*>(upper));
    const __m128i b = _mm_loadu_si128(reinterpret_cast<const __m128i*>(lower));
    // Adds the rows first: first holds the column sums of source pixels 0 and 1, second those of 2
    // and 3. The 64-bit unpacks then pair columns 0 and 2 with 1 and 3, so one addition completes
    // both output pixels.
    const __m128i first = _mm_add_epi16(_mm_unpacklo_epi8(a, zero), _mm_unpacklo_epi8(b, zero));
    const __m128i second = _mm_add_epi16(_mm_unpackhi_epi8(a, zero), _mm_unpackhi_epi8(b, zero));
    return _mm_add_epi16(_mm_unpacklo_epi64(first, second), _mm_unpackhi_epi64(first, second));
}

void DownsampleSpan(const uint32_t* upper, const uint32_t* lower, uint32_t* out, int count)
{
    int i = 0;
    for (; i + 4 <= count; i += 4) {
        const __m128i low = _mm_srli_epi16(SumTwo(upper + 2 * i, lower + 2 * i), 2);
        const __m128i high = _mm_srli_epi16(SumTwo(upper + 2 * i + 4, lower + 2 * i + 4), 2);
        // Stored only after all eight pixels of both rows are loaded, which is what lets out be
        // the start of the upper row.
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i), _mm_packus_epi16(low, high));
    }
    DownsampleSpanPlain(upper + 2 * i, lower + 2 * i, out + i, count - i);
}

// Colours of 8 or 16 bits as 32-bit pixels.
static void ExpandSpan(const BitmapRows& source, int y, int x, uint32_t* out, int count)
{
    const uint8_t* row = source.pixels + y * source.rowBytes;
    for (int i = 0; i < count; i++) {
        if (source.format == kBitmap16)
            out[i] = Rgb555ToArgb(reinterpret_cast<const uint16_t*>(row)[x + i]);
        else
            out[i] = source.table ? source.table->colors[row[x + i]] : 0;
    }
}

void DownsampleRows(const BitmapRows& source, uint32_t* out, ptrdiff_t outRowBytes, const IntRect& rect)
{
    for (int y = rect.ymin; y < rect.ymax; y++) {
        const int width = rect.Width();
        if (source.format == kBitmap32) {
            // An output pixel spans two source pixels of 4 bytes, hence the 8. The source must
            // reach row 2 * ymax - 1 and column 2 * xmax - 1.
            const uint8_t* upper = source.pixels + 2 * y * source.rowBytes + ptrdiff_t(rect.xmin) * 8;
            DownsampleSpan(reinterpret_cast<const uint32_t*>(upper),
                reinterpret_cast<const uint32_t*>(upper + source.rowBytes), out, width);
        } else if (source.format == kBitmap8 || source.format == kBitmap16) {
            // In output pixels, so each buffer holds 256 source pixels. A width of 300 is done as
            // 128, 128 and 44.
            constexpr int kChunk = 128;
            uint32_t upper[2 * kChunk], lower[2 * kChunk];
            for (int x = 0; x < width; x += kChunk) {
                const int count = std::min(width - x, kChunk);
                ExpandSpan(source, 2 * y, 2 * (rect.xmin + x), upper, 2 * count);
                ExpandSpan(source, 2 * y + 1, 2 * (rect.xmin + x), lower, 2 * count);
                DownsampleSpan(upper, lower, out + x, count);
            }
        }
        // The step is in bytes, not pixels.
        out = reinterpret_cast<uint32_t*>(reinterpret_cast<uint8_t*>(out) + outRowBytes);
    }
}

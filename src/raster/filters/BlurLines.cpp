#include "raster/filters/BlurLines.h"

#include "memory/FixedSizeHeap.h"

#include <algorithm>
#include <cstring>
#include <emmintrin.h>

namespace {

// Lines are blurred side by side: a column holds the same place of 4 lines of pixels, or
// of 16 lines of single bytes.
constexpr int kColumnBytes = 16;

struct BoxBlurKernel {
    enum Shape { kWhole, kHalves, kFractions };

    int reach;   // the box covers 2 * reach + 1 whole pixels and a part of one more at each end
    Shape shape; // of those parts: none, half a pixel, anything
    int weight;  // of a whole pixel; so small that the sums fit into 16 bits
    int edgeWeight;
    // sum / total weight = ((sum + increment) * reciprocal >> 16) >> shift
    int increment;
    int reciprocal;
    int shift;

    // False when there is nothing to blur.
    bool Setup(double width, int length)
    {
        width = std::min({ width, 254.0, length * 0.5 });
        if (!(width > 1))
            return false;
        int bits = 1;
        while (bits < 7 && (1 << bits) <= width)
            bits++;
        weight = 1 << (7 - bits);
        const double half = width * 0.5 - 0.5;
        reach = int(half);
        edgeWeight = int(half * weight - reach * weight);
        shape = kFractions;
        if (edgeWeight == 0) {
            shape = kWhole;
            weight = 1;
        } else if (edgeWeight * 2 == weight) {
            shape = kHalves;
            weight = 2;
            edgeWeight = 1;
        }
        SetDivisor(weight * (2 * reach + 1) + 2 * edgeWeight);
        return true;
    }

private:
    // One of two ways is exact for all sums: the reciprocal rounded up, or down with the
    // sum one larger.
    void SetDivisor(int total)
    {
        shift = 0;
        while (2 << shift <= total)
            shift++;
        if (1 << shift == total)
            shift--;
        const int64_t one = int64_t(65536) << shift;
        const int64_t up = (one + total - 1) / total;
        const bool roundsUp = up < 65536 && (up * total - one) * 255 * total < one;
        reciprocal = int(roundsUp ? up : one / total);
        increment = roundsUp ? 0 : 1;
    }
};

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

// One pass. The line goes on for reach + 1 columns beyond both ends. Results may go over
// columns that lie reach + 1 or more before theirs.
template <BoxBlurKernel::Shape shape>
void BlurColumns(const BoxBlurKernel& kernel, const __m128i* in, int length, uint8_t* out, ptrdiff_t step)
{
    const __m128i weight = _mm_set1_epi16(short(kernel.weight));
    const __m128i edgeWeight = _mm_set1_epi16(short(kernel.edgeWeight));
    const __m128i innerWeight = _mm_set1_epi16(short(kernel.weight - kernel.edgeWeight));
    const __m128i reciprocal = _mm_set1_epi16(short(kernel.reciprocal));
    const __m128i shift = _mm_cvtsi32_si128(kernel.shift);
    const __m128i increment = _mm_set1_epi16(short(kernel.increment));

    const __m128i* trail = in - kernel.reach - 1;
    const __m128i* lead = in + kernel.reach + 1;
    Lanes sum(increment, increment);
    for (const __m128i* column = trail + 1; column < lead; column++)
        sum = sum + Lanes(column) * weight;
    Lanes leaving(trail), entering(lead);
    if (shape != BoxBlurKernel::kWhole)
        sum = sum + (leaving + entering) * edgeWeight;
    for (int i = 0; i < length; i++, out += step) {
        const __m128i low = _mm_srl_epi16(_mm_mulhi_epu16(sum.low, reciprocal), shift);
        const __m128i high = _mm_srl_epi16(_mm_mulhi_epu16(sum.high, reciprocal), shift);
        const Lanes nextLeaving(++trail);
        if (shape == BoxBlurKernel::kWhole) {
            sum = sum + Lanes(lead++) - nextLeaving;
        } else {
            const Lanes nextEntering(++lead);
            if (shape == BoxBlurKernel::kHalves)
                sum = sum + (entering + nextEntering) - (leaving + nextLeaving);
            else
                sum = sum + (nextEntering - leaving) * edgeWeight + (entering - nextLeaving) * innerWeight;
            leaving = nextLeaving;
            entering = nextEntering;
        }
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_packus_epi16(low, high));
    }
}

// ---- Lines to columns

template <class Sample> constexpr int kLines = kColumnBytes / int(sizeof(Sample)); // of a column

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

// A square of samples: every interleaving of the two halves moves one bit of the row's number
// into the column's.
template <class Sample> void Turn(const Sample* const* lines, int at, __m128i* columns)
{
    constexpr int kSize = kLines<Sample>;
    __m128i rows[kSize], turned[kSize];
    for (int i = 0; i < kSize; i++)
        rows[i] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(lines[i] + at));
    for (int done = 1; done < kSize; done *= 2) {
        for (int i = 0; i < kSize / 2; i++) {
            turned[2 * i] = InterleaveLow(rows[i], rows[i + kSize / 2], Sample());
            turned[2 * i + 1] = InterleaveHigh(rows[i], rows[i + kSize / 2], Sample());
        }
        std::copy_n(turned, kSize, rows);
    }
    std::copy_n(rows, kSize, columns);
}

template <class Sample> class LineBlur {
public:
    explicit LineBlur(const BlurJob& job)
        : m_job(job)
        , m_blurs(m_kernel.Setup(job.width, job.length))
    {
        // Each pass moves the line to the left, over what it has read.
        const size_t room = m_blurs ? size_t(m_kernel.reach + 1) * size_t(job.passes + 2) + 1 : 0;
        m_buffer = static_cast<uint8_t*>(FixedAlloc((size_t(job.length) + room + 1) * kColumnBytes, kMayFail));
        m_start = reinterpret_cast<__m128i*>((uintptr_t(m_buffer) + kColumnBytes - 1) & -uintptr_t(kColumnBytes));
        if (m_blurs)
            m_start += (m_kernel.reach + 1) * job.passes;
    }
    ~LineBlur() { FixedFree(m_buffer); }
    LineBlur(const LineBlur&) = delete;
    LineBlur& operator=(const LineBlur&) = delete;

    bool Run()
    {
        if (!m_buffer)
            return false;
        for (int line = 0; line < m_job.lines; line += kLines<Sample>)
            BlurGroup(line, std::min(kLines<Sample>, m_job.lines - line));
        return true;
    }

private:
    void BlurGroup(int line, int count)
    {
        __m128i* columns = m_start;
        Gather(line, count, columns);
        uint8_t* const out = m_job.destination + line * ptrdiff_t(sizeof(Sample));
        for (int pass = 1; m_blurs && pass <= m_job.passes; pass++) {
            RepeatEnds(columns);
            if (pass == m_job.passes && count == kLines<Sample>) {
                BlurOnce(columns + m_job.skipped, m_job.length - 2 * m_job.skipped, out, m_job.step);
                return;
            }
            __m128i* const blurred = columns - m_kernel.reach - 1;
            BlurOnce(columns, m_job.length, reinterpret_cast<uint8_t*>(blurred), kColumnBytes);
            columns = blurred;
        }
        columns += m_job.skipped;
        for (int i = 0; i < m_job.length - 2 * m_job.skipped; i++)
            memcpy(out + i * m_job.step, columns + i, size_t(count) * sizeof(Sample));
    }

    void Gather(int line, int count, __m128i* columns) const
    {
        const Sample* lines[kLines<Sample>];
        for (int j = 0; j < kLines<Sample>; j++)
            lines[j]
                = reinterpret_cast<const Sample*>(m_job.source + (line + std::min(j, count - 1)) * m_job.sourceStep);
        int i = 0;
        for (; i + kLines<Sample> <= m_job.length; i += kLines<Sample>)
            Turn(lines, i, columns + i);
        for (; i < m_job.length; i++) {
            Sample* const column = reinterpret_cast<Sample*>(columns + i);
            for (int j = 0; j < kLines<Sample>; j++)
                column[j] = lines[j][i];
        }
    }

    void RepeatEnds(__m128i* columns) const
    {
        const int margin = m_kernel.reach + 1;
        std::fill_n(columns - margin, margin, columns[0]);
        std::fill_n(columns + m_job.length, margin + 1, columns[m_job.length - 1]);
    }

    void BlurOnce(const __m128i* columns, int length, uint8_t* out, ptrdiff_t step) const
    {
        const auto blur = m_kernel.shape == BoxBlurKernel::kWhole ? BlurColumns<BoxBlurKernel::kWhole>
            : m_kernel.shape == BoxBlurKernel::kHalves            ? BlurColumns<BoxBlurKernel::kHalves>
                                                                  : BlurColumns<BoxBlurKernel::kFractions>;
        blur(m_kernel, columns, length, out, step);
    }

    const BlurJob& m_job;
    BoxBlurKernel m_kernel = {};
    bool m_blurs;
    uint8_t* m_buffer;
    __m128i* m_start; // of a line that was just gathered
};

template <class Sample> bool Blur(const BlurJob& job)
{
    return job.passes <= 0 || job.length <= 0 || LineBlur<Sample>(job).Run();
}

} // namespace

bool BlurArgbLines(const BlurJob& job)
{
    return Blur<uint32_t>(job);
}

bool BlurAlphaPlane(const BlurJob& job)
{
    return Blur<uint8_t>(job);
}

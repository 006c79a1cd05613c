#include "raster/filters/BlurLines.h"

#include "memory/FixedSizeHeap.h"

#include <algorithm>
#include <cstring>
#include <emmintrin.h>

namespace {

// Eight bytes are blurred side by side: two lines of pixels, or eight of single bytes.
using Column = uint64_t;

// A box of 2 * reach + 1 whole pixels and a part of one more at each end. The weights
// are so small that the sums fit into 16 bits.
struct BoxBlurKernel {
    int reach;
    int weight;     // of a whole pixel
    int edgeWeight; // of the partial ones
    int total;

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
        total = weight * (2 * reach + 1) + 2 * edgeWeight;
        return true;
    }
};

__m128i Widen(const Column* column)
{
    return _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(column)), _mm_setzero_si128());
}

// One pass. The line goes on for reach + 2 columns beyond both ends.
void BlurColumns(const BoxBlurKernel& kernel, const Column* in, int length, uint8_t* out, ptrdiff_t step)
{
    const int reach = kernel.reach;
    const __m128i edge = _mm_set1_epi16(short(kernel.edgeWeight));
    const __m128i inner = _mm_set1_epi16(short(kernel.weight - kernel.edgeWeight));
    const __m128i whole = _mm_set1_epi16(short(kernel.weight));
    // sum / total: the product's high half, and one more when the rest adds up to it.
    const __m128i reciprocal = _mm_set1_epi16(short(65536 / kernel.total));
    const __m128i fraction = _mm_set1_epi16(short(65536LL * (65536 % kernel.total) / kernel.total + 1));
    const __m128i full = _mm_set1_epi16(-1);

    __m128i sum = _mm_mullo_epi16(edge, _mm_add_epi16(Widen(in - reach - 1), Widen(in + reach + 1)));
    for (int i = -reach; i <= reach; i++)
        sum = _mm_add_epi16(sum, _mm_mullo_epi16(whole, Widen(in + i)));
    for (int i = 0; i < length; i++, in++, out += step) {
        const __m128i rest = _mm_adds_epu16(_mm_mullo_epi16(sum, reciprocal), _mm_mulhi_epu16(sum, fraction));
        const __m128i quotient = _mm_sub_epi16(_mm_mulhi_epu16(sum, reciprocal), _mm_cmpeq_epi16(rest, full));
        _mm_storel_epi64(reinterpret_cast<__m128i*>(out), _mm_packus_epi16(quotient, quotient));
        const __m128i atEdge = _mm_sub_epi16(Widen(in + reach + 2), Widen(in - reach - 1));
        const __m128i inside = _mm_sub_epi16(Widen(in + reach + 1), Widen(in - reach));
        sum = _mm_add_epi16(sum, _mm_add_epi16(_mm_mullo_epi16(edge, atEdge), _mm_mullo_epi16(inner, inside)));
    }
}

template <class Sample> class LineBlur {
public:
    static constexpr int kLines = sizeof(Column) / sizeof(Sample); // at once

    explicit LineBlur(const BlurJob& job)
        : m_job(job)
        , m_blurs(m_kernel.Setup(job.width, job.length))
        , m_margin(m_blurs ? m_kernel.reach + 2 : 0)
    {
        const size_t columns = size_t(job.length) + 2 * size_t(m_margin);
        for (Column*& buffer : m_buffers)
            buffer = static_cast<Column*>(FixedAlloc(columns * sizeof(Column), kMayFail));
    }
    ~LineBlur()
    {
        for (Column* buffer : m_buffers)
            FixedFree(buffer);
    }

    bool Run()
    {
        if (!m_buffers[0] || !m_buffers[1])
            return false;
        for (int line = 0; line < m_job.lines; line += kLines)
            BlurGroup(line, std::min(kLines, m_job.lines - line));
        return true;
    }

private:
    void BlurGroup(int line, int count)
    {
        Column* from = m_buffers[0] + m_margin;
        Column* to = m_buffers[1] + m_margin;
        Gather(line, count, from);
        uint8_t* const out = m_job.destination + line * ptrdiff_t(sizeof(Sample));
        for (int pass = 1; m_blurs && pass <= m_job.passes; pass++) {
            RepeatEnds(from);
            if (pass == m_job.passes && count == kLines) {
                BlurColumns(m_kernel, from, m_job.length, out, m_job.step);
                return;
            }
            BlurColumns(m_kernel, from, m_job.length, reinterpret_cast<uint8_t*>(to), sizeof(Column));
            std::swap(from, to);
        }
        for (int i = 0; i < m_job.length; i++)
            memcpy(out + i * m_job.step, from + i, size_t(count) * sizeof(Sample));
    }

    void Gather(int line, int count, Column* columns) const
    {
        Sample* const samples = reinterpret_cast<Sample*>(columns);
        for (int j = 0; j < kLines; j++) {
            const int source = line + std::min(j, count - 1);
            const Sample* in = reinterpret_cast<const Sample*>(m_job.source + source * m_job.sourceStep);
            for (int i = 0; i < m_job.length; i++)
                samples[ptrdiff_t(i) * kLines + j] = in[i];
        }
    }

    void RepeatEnds(Column* columns) const
    {
        std::fill_n(columns - m_margin, m_margin, columns[0]);
        std::fill_n(columns + m_job.length, m_margin, columns[m_job.length - 1]);
    }

    const BlurJob& m_job;
    BoxBlurKernel m_kernel = {};
    bool m_blurs;
    int m_margin;
    Column* m_buffers[2];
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

#pragma once

#include "raster/sweep/ActiveEdges.h"
#include "runtime/Avx2.h"

#include <immintrin.h>

// The terms are those of XAt.
FOR_AVX2 inline __m256i RCurve::PlacesAtAvx2(int firstRow) const
{
    const __m256d one = _mm256_set1_pd(1), zero = _mm256_setzero_pd();
    const __m256d q
        = _mm256_sub_pd(_mm256_add_pd(_mm256_set1_pd(firstRow), _mm256_set_pd(3, 2, 1, 0)), _mm256_set1_pd(m_y0));
    const __m256d under
        = _mm256_max_pd(_mm256_add_pd(_mm256_set1_pd(m_bSquare), _mm256_mul_pd(_mm256_set1_pd(m_a4), q)), zero);
    const __m256d divisor = _mm256_add_pd(_mm256_set1_pd(m_b), _mm256_sqrt_pd(under));
    const __m256d part = _mm256_min_pd(_mm256_div_pd(_mm256_add_pd(q, q), divisor), one);
    const __m256d t = _mm256_and_pd(_mm256_cmp_pd(divisor, zero, _CMP_GT_OQ), part);
    const __m256d bend = _mm256_add_pd(_mm256_set1_pd(m_linear), _mm256_mul_pd(t, _mm256_set1_pd(m_square)));
    __m256d x = _mm256_add_pd(_mm256_set1_pd(m_x0), _mm256_mul_pd(t, bend));
    x = _mm256_min_pd(_mm256_max_pd(x, _mm256_set1_pd(-kFarthest)), _mm256_set1_pd(kFarthest));
    x = _mm256_add_pd(
        _mm256_mul_pd(_mm256_add_pd(x, _mm256_set1_pd(kFarthest)), _mm256_set1_pd(65536)), _mm256_set1_pd(0.5));

    // A whole number below 2^52 lies in the lower bits of its sum with that.
    const __m256d toBits = _mm256_set1_pd(0x1p52);
    const __m256i whole = _mm256_castpd_si256(_mm256_add_pd(_mm256_floor_pd(x), toBits));
    const __m256i middle = _mm256_set1_epi64x(int64_t(kFarthest) << 16);
    return _mm256_sub_epi64(_mm256_sub_epi64(whole, _mm256_castpd_si256(toBits)), middle);
}

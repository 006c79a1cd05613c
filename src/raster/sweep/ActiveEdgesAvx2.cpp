#include "host/runtime/Avx2.h"
#include "raster/sweep/ActiveEdges.h"

#include <immintrin.h>

// The terms are those of RCurve.
FOR_AVX2 static void FindPlaces(double y0, double b, double bSquare, double a4, double x0, double linear, double square,
    int firstRow, int64_t* places)
{
    const auto all = _mm256_set1_pd;
    const __m256d zero = _mm256_setzero_pd();
    const __m256d q = _mm256_sub_pd(_mm256_add_pd(all(firstRow), _mm256_set_pd(3, 2, 1, 0)), all(y0));
    const __m256d under = _mm256_max_pd(_mm256_add_pd(all(bSquare), _mm256_mul_pd(all(a4), q)), zero);
    const __m256d divisor = _mm256_add_pd(all(b), _mm256_sqrt_pd(under));
    const __m256d part = _mm256_min_pd(_mm256_div_pd(_mm256_add_pd(q, q), divisor), all(1));
    const __m256d t = _mm256_and_pd(_mm256_cmp_pd(divisor, zero, _CMP_GT_OQ), part);
    const __m256d bend = _mm256_add_pd(all(linear), _mm256_mul_pd(t, all(square)));
    __m256d x = _mm256_add_pd(all(x0), _mm256_mul_pd(t, bend));
    constexpr double kFarthest = RCurve::kFarthest;
    x = _mm256_min_pd(_mm256_max_pd(x, all(-kFarthest)), all(kFarthest));
    x = _mm256_add_pd(_mm256_mul_pd(_mm256_add_pd(x, all(kFarthest)), all(65536)), all(0.5));

    // A whole number below 2^52 lies in the lower bits of its sum with that.
    const __m256d toBits = all(0x1p52);
    const __m256i whole = _mm256_castpd_si256(_mm256_add_pd(_mm256_floor_pd(x), toBits));
    const __m256i middle = _mm256_set1_epi64x(int64_t(RCurve::kFarthest) << 16);
    const __m256i place = _mm256_sub_epi64(_mm256_sub_epi64(whole, _mm256_castpd_si256(toBits)), middle);
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(places), place);
}

void RCurve::FindPlacesAvx2(int firstRow)
{
    ::FindPlaces(m_y0, m_b, m_bSquare, m_a4, m_x0, m_linear, m_square, firstRow, m_places);
}

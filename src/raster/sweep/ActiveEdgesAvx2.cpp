#include "raster/sweep/CurvePlacesAvx2.h"

FOR_AVX2 void RCurve::FindPlacesAvx2(int firstRow)
{
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(m_places), PlacesAtAvx2(firstRow));
}

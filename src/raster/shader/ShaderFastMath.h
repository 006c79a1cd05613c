#pragma once

#include <emmintrin.h>

// Approximations for shaders that ask for speed, four values at once: some 11 bits are
// right. Sine, cosine and tangent need arguments that leave 2 x / pi within 31 bits.

__m128 ShaderFastSin(__m128 x);
__m128 ShaderFastCos(__m128 x);
__m128 ShaderFastTan(__m128 x); // finite at the poles
__m128 ShaderFastAtan(__m128 x);
__m128 ShaderFastAsin(__m128 x);
__m128 ShaderFastAcos(__m128 x);
__m128 ShaderFastAtan2(__m128 y, __m128 x);
__m128 ShaderFastExp(__m128 x); // arguments beyond the range of floats are held at its ends
__m128 ShaderFastExp2(__m128 x);
__m128 ShaderFastLog(__m128 x); // from the smallest normal number on
__m128 ShaderFastLog2(__m128 x);
__m128 ShaderFastPow(__m128 x, __m128 y); // 0 unless x is above 0
__m128 ShaderFastAbs(__m128 x);

// Exact, with the signs of floorf and ceilf.
__m128 Sse2Floor4(__m128 x);
__m128 Sse2Ceil4(__m128 x);

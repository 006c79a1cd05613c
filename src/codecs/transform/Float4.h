#pragma once

#include <cstring>

// Four floats that the processor works on at once. Code that is a template over
// its number type runs one value or four at a time, with the same results.

typedef float Float4 __attribute__((vector_size(16)));
typedef int Int4 __attribute__((vector_size(16)));

inline Float4 Load4(const float* from)
{
    Float4 v;
    memcpy(&v, from, sizeof(v));
    return v;
}

inline void Store4(float* to, Float4 v)
{
    memcpy(to, &v, sizeof(v));
}

template <int A, int B, int C, int D> inline Float4 Pick4(Float4 a, Float4 b) // 0 to 3: of a, 4 to 7: of b
{
    return __builtin_shufflevector(a, b, A, B, C, D);
}

inline Float4 Reverse4(Float4 v)
{
    return Pick4<3, 2, 1, 0>(v, v);
}

inline void Transpose4(Float4& a, Float4& b, Float4& c, Float4& d)
{
    const Float4 ab0 = Pick4<0, 4, 1, 5>(a, b);
    const Float4 ab1 = Pick4<2, 6, 3, 7>(a, b);
    const Float4 cd0 = Pick4<0, 4, 1, 5>(c, d);
    const Float4 cd1 = Pick4<2, 6, 3, 7>(c, d);
    a = Pick4<0, 1, 4, 5>(ab0, cd0);
    b = Pick4<2, 3, 6, 7>(ab0, cd0);
    c = Pick4<0, 1, 4, 5>(ab1, cd1);
    d = Pick4<2, 3, 6, 7>(ab1, cd1);
}

// The same words for one value and for four.
template <class V> constexpr int kLanes = int(sizeof(V) / sizeof(float));

template <class V> V Load(const float* from)
{
    V v;
    memcpy(&v, from, sizeof(v));
    return v;
}

template <class V> void Store(float* to, V v)
{
    memcpy(to, &v, sizeof(v));
}

inline float Reversed(float v)
{
    return v;
}

inline Float4 Reversed(Float4 v)
{
    return Reverse4(v);
}

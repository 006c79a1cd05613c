#pragma once

#include <cmath>
#include <numbers>

// 1 / (2 cos(pi (2k + 1) / 2N))
template <int N> struct HalfSecants {
    float values[N / 2];
    HalfSecants()
    {
        for (int k = 0; k < N / 2; k++)
            values[k] = float(0.5 / std::cos(std::numbers::pi * (2 * k + 1) / (2 * N)));
    }
};

// The cosine transform of type II: out[i] = sum over k < N of in[k] * cos(pi / N * i *
// (k + 1/2)), N a power of two. By halves: sums of opposite values give the even
// results, and differences the odd ones.
template <int N, class V> void Dct2(const V* in, V* out)
{
    if constexpr (N == 1) {
        out[0] = in[0];
    } else {
        static const HalfSecants<N> secants;
        constexpr int kHalf = N / 2;
        V sums[kHalf], differences[kHalf], even[kHalf], odd[kHalf + 1];
        for (int k = 0; k < kHalf; k++) {
            sums[k] = in[k] + in[N - 1 - k];
            differences[k] = (in[k] - in[N - 1 - k]) * secants.values[k];
        }
        Dct2<kHalf>(sums, even);
        Dct2<kHalf>(differences, odd);
        odd[kHalf] = V {};
        for (int i = 0; i < kHalf; i++) {
            out[2 * i] = even[i];
            out[2 * i + 1] = odd[i] + odd[i + 1];
        }
    }
}

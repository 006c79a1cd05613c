/*
 * Holds both forms of the cosine transform against its defining sum, on random input for every
 * size that is built.
 */
#include "codecs/transform/Dct4.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <random>
#include <vector>

template <int N> static void CompareForms()
{
    SCOPED_TRACE(N);
    std::mt19937 random(N);
    std::uniform_real_distribution<float> values(-1, 1);
    std::vector<float> in(N), fast(N), plain(N);
    for (float& v : in)
        v = values(random);
    Dct4<N>(in.data(), fast.data());
    Dct4Plain<N>(in.data(), plain.data());
    for (int k = 0; k < N; k++) {
        // Summed in double, so that the reference's own rounding stays far below the tolerance.
        // The fast form is compared with the plain one, which has just been checked.
        double sum = 0;
        for (int n = 0; n < N; n++)
            sum += in[n] * std::cos(std::numbers::pi / N * (n + 0.5) * (k + 0.5));
        ASSERT_NEAR(plain[k], sum, 1e-4) << k;
        ASSERT_NEAR(fast[k], plain[k], 1e-4) << k;
    }
}

TEST(Dct4, BothFormsEqualTheFormula)
{
    CompareForms<32>();
    CompareForms<64>();
    CompareForms<128>();
    CompareForms<1024>();
}

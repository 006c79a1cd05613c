/*
 * Checks the plain kernels' transforms against the cosine formula in floating point, then the SSE2
 * kernels against the plain ones on random data. The plain set thus serves as the reference for
 * the fast one. Fixed seeds make a failing round repeatable. In the second test both sets work on
 * their own copy of the same picture, and most kernels go on from what the previous one left
 * there.
 */
#include "codecs/h263/BlockKernels.h"

#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <vector>

// Random values whose size also varies, so that all ways of rounding and limiting occur.
static int16_t Spread(std::mt19937& random, int limit)
{
    // The range is a power of two from 1 to 2048, so small values are as well represented as large
    // ones. Where it exceeds limit, many results land exactly on -limit or limit - 1.
    const int range = 1 << (random() % 12);
    return int16_t(std::clamp<int>(int(random() % (2 * range + 1)) - range, -limit, limit - 1));
}

TEST(BlockKernels, TransformsAreTheCosineTransform)
{
    std::mt19937 random(1);
    for (int round = 0; round < 200; round++) {
        int16_t values[64], coefficients[64], back[64];
        for (int16_t& value : values)
            value = int16_t(random() % 511) - 255;
        kPlainBlockKernels.forward(values, coefficients);
        for (int v = 0; v < 8; v++) {
            for (int u = 0; u < 8; u++) {
                double sum = 0;
                for (int i = 0; i < 64; i++)
                    sum += values[i] * std::cos((2 * (i % 8) + 1) * u * M_PI / 16)
                        * std::cos((2 * (i / 8) + 1) * v * M_PI / 16);
                // The usual scaling, with 1/4 for the block and a further 1/sqrt(2) for u = 0 and
                // for v = 0. A block of 8s has 64 * 8 / 2 / 4 = 64 as its first coefficient.
                sum *= (u ? 1 : M_SQRT1_2) * (v ? 1 : M_SQRT1_2) / 4;
                // Exact rounding would stay within 0.5; the rest allows for the kernel rounding
                // after both passes.
                ASSERT_NEAR(coefficients[v * 8 + u], sum, 0.8);
            }
        }
        kPlainBlockKernels.inverse(coefficients, back);
        for (int i = 0; i < 64; i++)
            ASSERT_NEAR(back[i], values[i], 2);
    }
}

TEST(BlockKernels, FastTwinsAgree)
{
    const H263BlockKernels& plain = kPlainBlockKernels;
    const H263BlockKernels& fast = kSse2BlockKernels;
    std::mt19937 random(2);
    for (int round = 0; round < 3000; round++) {
        SCOPED_TRACE(round);
        int16_t in[64] = {}, a[64], b[64];
        for (int i = 0; i < 64; i++) {
            // Every third round fills just the upper left 4 by 4 coefficients, the input that
            // inverseReduced requires.
            if (round % 3 || (i / 8 < 4 && i % 8 < 4))
                in[i] = Spread(random, 2048);
        }
        plain.inverse(in, a);
        fast.inverse(in, b);
        ASSERT_EQ(memcmp(a, b, sizeof(a)), 0);
        if (round % 3 == 0) {
            fast.inverseReduced(in, b);
            ASSERT_EQ(memcmp(a, b, sizeof(a)), 0);
        }
        for (int16_t& value : in)
            value = Spread(random, 256);
        plain.forward(in, a);
        fast.forward(in, b);
        ASSERT_EQ(memcmp(a, b, sizeof(a)), 0);

        static constexpr int kPitch = 40;
        std::vector<uint8_t> from(kPitch * 40);
        // The brightest pixel possible is 199 + 55 = 254, so none wraps around.
        const int base = int(random() % 200);
        const int spread = 1 + int(random() % 56);
        for (uint8_t& pixel : from)
            pixel = uint8_t(base + random() % spread);
        std::vector<uint8_t> one = from;
        std::vector<uint8_t> two = from;
        // Row 10 and a varying column give changing alignment and leave a margin for pixels read
        // or changed around the block.
        const size_t at = 10 * kPitch + 10 + random() % 5;
        // Compares whole pictures, so a write outside the block shows up too.
        const auto compare = [&] { ASSERT_EQ(one, two); };
        for (int16_t& value : in)
            value = Spread(random, 2048);
        plain.put(in, &one[at], kPitch);
        fast.put(in, &two[at], kPitch);
        compare();
        plain.add(in, &one[at + 3], kPitch);
        fast.add(in, &two[at + 3], kPitch);
        compare();
        plain.subtract(&from[at], kPitch, &one[at], kPitch, a);
        fast.subtract(&from[at], kPitch, &two[at], kPitch, b);
        ASSERT_EQ(memcmp(a, b, sizeof(a)), 0);
        // Bits 0 to 2 of round choose half steps and size, so eight successive rounds cover all
        // combinations.
        const int size = round & 4 ? 8 : 16;
        plain.predict(&from[at + 7], kPitch, &one[at], kPitch, size, round & 1, round & 2);
        fast.predict(&from[at + 7], kPitch, &two[at], kPitch, size, round & 1, round & 2);
        compare();
        const int strength = 1 + int(random() % 12);
        // Odd rounds smooth an edge running downwards, even ones an edge running sideways.
        plain.smoothEdge(&one[at], round & 1 ? 1 : kPitch, round & 1 ? kPitch : 1, strength);
        fast.smoothEdge(&two[at], round & 1 ? 1 : kPitch, round & 1 ? kPitch : 1, strength);
        compare();
        ASSERT_EQ(plain.difference16(&from[at], kPitch, &one[1], kPitch),
            fast.difference16(&from[at], kPitch, &one[1], kPitch));
        ASSERT_EQ(plain.difference8(&from[at], kPitch, &one[at], kPitch),
            fast.difference8(&from[at], kPitch, &one[at], kPitch));
        ASSERT_EQ(plain.deviation8(&one[at], kPitch), fast.deviation8(&one[at], kPitch));
    }
}

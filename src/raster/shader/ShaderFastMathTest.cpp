#include "raster/shader/ShaderFastMath.h"

#include <cmath>
#include <gtest/gtest.h>

TEST(ShaderFastMath, StaysNearTheLibrary)
{
    const struct {
        const char* name;
        __m128 (*fast)(__m128);
        float (*exact)(float);
        float from;
        float to;
        float tolerance; // relative above 1
    } cases[] = {
        { "sin", ShaderFastSin, sinf, -20, 20, 2e-4f },
        { "cos", ShaderFastCos, cosf, -20, 20, 2e-4f },
        { "tan", ShaderFastTan, tanf, -1.5f, 1.5f, 1e-4f },
        { "atan", ShaderFastAtan, atanf, -50, 50, 1e-3f },
        { "asin", ShaderFastAsin, asinf, -0.99f, 0.99f, 1e-3f },
        { "acos", ShaderFastAcos, acosf, -0.99f, 0.99f, 2e-3f },
        { "exp", ShaderFastExp, expf, -80, 80, 1e-3f },
        { "exp2", ShaderFastExp2, exp2f, -120, 120, 1e-3f },
        { "log", ShaderFastLog, logf, 0.001f, 1000, 1e-3f },
        { "log2", ShaderFastLog2, log2f, 0.001f, 1000, 1e-3f },
        { "floor", Sse2Floor4, floorf, -9, 9, 0 },
        { "ceil", Sse2Ceil4, ceilf, -9, 9, 0 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        for (int i = 0; i <= 1000; i++) {
            const float x = c.from + (c.to - c.from) * float(i) / 1000;
            const float exact = c.exact(x);
            ASSERT_NEAR(_mm_cvtss_f32(c.fast(_mm_set1_ps(x))), exact, c.tolerance * fmaxf(1, fabsf(exact))) << x;
        }
    }
}

TEST(ShaderFastMath, StaysNearTheLibraryWithTwoOperands)
{
    const auto near = [](__m128 fast, float exact, float tolerance) {
        EXPECT_NEAR(_mm_cvtss_f32(fast), exact, tolerance * fmaxf(1, fabsf(exact)));
    };
    for (float x = -9.75f; x < 10; x += 0.5f) {
        for (float y = -9.75f; y < 10; y += 0.5f) {
            SCOPED_TRACE(testing::Message() << x << " and " << y);
            near(ShaderFastAtan2(_mm_set1_ps(y), _mm_set1_ps(x)), atan2f(y, x), 1e-3f);
            near(ShaderFastPow(_mm_set1_ps(fabsf(x)), _mm_set1_ps(y)), powf(fabsf(x), y), 2e-2f);
        }
    }
}

TEST(ShaderFastMath, HoldsItsEnds)
{
    const auto one = [](__m128 (*f)(__m128), float x) { return _mm_cvtss_f32(f(_mm_set1_ps(x))); };
    const auto two = [](__m128 (*f)(__m128, __m128), float x, float y) {
        return _mm_cvtss_f32(f(_mm_set1_ps(x), _mm_set1_ps(y)));
    };
    EXPECT_EQ(one(ShaderFastExp, 100), one(ShaderFastExp, 88.3762589f));
    EXPECT_EQ(one(ShaderFastExp, -100), one(ShaderFastExp, -88.3762589f));
    EXPECT_NEAR(one(ShaderFastLog, 0), -87.3f, 0.1f);
    EXPECT_NEAR(one(ShaderFastLog, -1), -87.3f, 0.1f);
    EXPECT_TRUE(std::isfinite(one(ShaderFastTan, 1.57079637f)));
    EXPECT_EQ(two(ShaderFastPow, -2, 2), 0);
    EXPECT_EQ(two(ShaderFastPow, 0, 0), 0);
    EXPECT_NEAR(two(ShaderFastPow, 2, 10), 1024, 1);
    EXPECT_NEAR(two(ShaderFastAtan2, 1, -1), 2.3561945f, 1e-3f);
    EXPECT_NEAR(two(ShaderFastAtan2, -1, -1), -2.3561945f, 1e-3f);
    EXPECT_EQ(one(Sse2Floor4, 3e9f), 3e9f);
    EXPECT_TRUE(std::signbit(one(Sse2Ceil4, -0.5f)));
}

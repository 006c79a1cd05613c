#include "codecs/jxr/JxrTransform.h"
#include "codecs/jxr/JxrBandDecoder.h"
#include "codecs/jxr/JxrTestAnalysis.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <gtest/gtest.h>
#include <random>

namespace {

using Matrix = std::vector<std::vector<double>>;

// What an operation does to each unit, as if there were no rounding.
Matrix MatrixOf(int size, const std::function<void(int32_t*)>& operation)
{
    static constexpr int kUnit = 1 << 20;
    const size_t count = size_t(size);
    Matrix matrix(count, std::vector<double>(count));
    for (int in = 0; in < size; in++) {
        std::vector<int32_t> values(size_t(size), 0);
        values[size_t(in)] = kUnit;
        operation(values.data());
        for (int out = 0; out < size; out++)
            matrix[size_t(out)][size_t(in)] = double(values[size_t(out)]) / kUnit;
    }
    return matrix;
}

// Four blocks around a point, of which the 4x4 samples in the middle are set.
void OverlapMiddle(int32_t* square, bool isHardHorizontal, bool isHardVertical)
{
    int32_t samples[4][16] = {};
    const auto at = [&](int i) -> int32_t& {
        const int x = i % 4 + 2;
        const int y = i / 4 + 2;
        return samples[y / 4 * 2 + x / 4][y % 4 * 4 + x % 4];
    };
    for (int i = 0; i < 16; i++)
        at(i) = square[i];
    JxrOverlap4x4({ { samples[0], 1 }, { samples[1], 1 }, { samples[2], 1 }, { samples[3], 1 } }, isHardHorizontal,
        isHardVertical);
    for (int i = 0; i < 16; i++)
        square[i] = at(i);
}

} // namespace

TEST(JxrTransform, SynthesisGivesTheInputBack)
{
    std::mt19937 random(1);
    for (int round = 0; round < 2000; round++) {
        int32_t input[16];
        for (int32_t& value : input)
            value = int32_t(random() % 4001) - 2000;
        const auto check = [&](const char* name, const auto& analysis, const auto& synthesis) {
            int32_t values[16];
            std::copy_n(input, 16, values);
            analysis(values);
            synthesis(values);
            ASSERT_TRUE(std::equal(input, input + 16, values)) << name << " " << round;
        };
        check("transform", JxrTestAnalysis::Forward4x4, [](int32_t* values) { JxrInverse4x4({ values, 1 }); });
        check("overlap", JxrTestAnalysis::ForwardSquare, [](int32_t* values) { OverlapMiddle(values, false, false); });
        check(
            "overlap in rows",
            [](int32_t* values) {
                for (int i = 0; i < 16; i += 4)
                    JxrTestAnalysis::ForwardRow(values[i], values[i + 1], values[i + 2], values[i + 3]);
            },
            [](int32_t* values) { OverlapMiddle(values, true, false); });
    }
}

// Coefficient 4 * v + u is the cosine of u half waves across and v down.
TEST(JxrTransform, IsNearTheCosineTransform)
{
    const Matrix matrix = MatrixOf(16, [](int32_t* values) { JxrInverse4x4({ values, 1 }); });
    for (int coefficient = 0; coefficient < 16; coefficient++) {
        const int u = coefficient % 4;
        const int v = coefficient / 4;
        for (int i = 0; i < 16; i++) {
            const double expected = std::cos((2 * (i % 4) + 1) * u * M_PI / 8)
                * std::cos((2 * (i / 4) + 1) * v * M_PI / 8) * (u ? 1 : M_SQRT1_2) * (v ? 1 : M_SQRT1_2) / 2;
            EXPECT_NEAR(matrix[size_t(i)][kJxrCoefficientPlace[coefficient]], expected, 0.05)
                << u << "," << v << " at " << i;
        }
    }
}

// Where blocks overlap in both directions, each direction does what it does alone. The
// rotations of the one are a little simpler than those of both.
TEST(JxrTransform, OverlapSeparates)
{
    const Matrix across = MatrixOf(16, [](int32_t* values) { OverlapMiddle(values, true, false); });
    const Matrix down = MatrixOf(16, [](int32_t* values) { OverlapMiddle(values, false, true); });
    const Matrix both = MatrixOf(16, [](int32_t* values) { OverlapMiddle(values, false, false); });
    for (size_t i = 0; i < 16; i++) {
        for (size_t j = 0; j < 16; j++) {
            double product = 0;
            for (size_t k = 0; k < 16; k++)
                product += across[i][k] * down[k][j];
            EXPECT_NEAR(both[i][j], product, 0.06) << i << " " << j;
        }
    }
    const auto overlap2 = [](bool isHardHorizontal, bool isHardVertical) {
        return MatrixOf(4, [=](int32_t* values) {
            int32_t* const samples[4] = { values, values + 1, values + 2, values + 3 };
            JxrOverlap2x2(samples, isHardHorizontal, isHardVertical);
        });
    };
    const Matrix smallAcross = overlap2(true, false);
    const Matrix smallDown = overlap2(false, true);
    const Matrix smallBoth = overlap2(false, false);
    for (size_t i = 0; i < 4; i++) {
        for (size_t j = 0; j < 4; j++) {
            double product = 0;
            for (size_t k = 0; k < 4; k++)
                product += smallAcross[i][k] * smallDown[k][j];
            EXPECT_NEAR(smallBoth[i][j], product, 0.02) << i << " " << j;
        }
    }
}

TEST(JxrCodes, AreComplete)
{
    for (const JxrCodeList& list : kJxrCodeLists) {
        int used = 0;
        for (int i = 0; i < list.count; i++) {
            const int length = 31 - __builtin_clz(list.codes[i]);
            used += 256 >> length;
            for (int j = 0; j < list.count; j++) {
                const int longer = 31 - __builtin_clz(list.codes[j]);
                EXPECT_FALSE(i != j && longer >= length && list.codes[j] >> (longer - length) == list.codes[i]);
            }
        }
        EXPECT_EQ(used, 256) << &list - kJxrCodeLists;
    }
}

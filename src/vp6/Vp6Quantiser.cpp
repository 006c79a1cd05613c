#include "vp6/Vp6Quantiser.h"
#include "vp6/Vp6Tables.h"

#include <bit>
#include <cstdlib>

// By quantiser index.
static constexpr int16_t kAcZeros[64] = { 330, 314, 298, 284, 264, 246, 228, 213, 201, 190, 178, 167, 156, 153, 149,
    146, 144, 141, 138, 135, 132, 130, 127, 124, 121, 115, 110, 104, 99, 96, 94, 90, 85, 82, 79, 76, 74, 71, 69, 66, 63,
    61, 58, 55, 53, 50, 47, 45, 43, 40, 38, 36, 33, 31, 28, 24, 21, 18, 16, 13, 10, 7, 4, 2 };
static constexpr int16_t kAcRounding[64] = { 48, 56, 64, 70, 78, 82, 86, 88, 91, 92, 94, 94, 99, 103, 102, 100, 99, 97,
    95, 93, 91, 89, 87, 85, 83, 79, 77, 73, 71, 69, 67, 65, 64, 62, 60, 58, 56, 54, 52, 50, 48, 46, 44, 42, 40, 38, 36,
    34, 32, 30, 28, 26, 24, 22, 20, 18, 16, 14, 12, 10, 8, 6, 4, 2 };
static constexpr int16_t kDcZeros[64] = { 170, 162, 152, 150, 140, 130, 125, 121, 121, 118, 113, 111, 110, 108, 108,
    106, 105, 96, 93, 87, 86, 83, 83, 83, 83, 78, 78, 78, 66, 66, 63, 63, 61, 61, 58, 58, 56, 56, 46, 46, 46, 46, 43,
    43, 41, 38, 38, 38, 38, 38, 35, 24, 24, 24, 23, 23, 20, 19, 16, 13, 6, 6, 4, 4 };
static constexpr int16_t kDcRounding[64] = { 20, 28, 38, 40, 44, 46, 50, 50, 51, 57, 59, 61, 62, 64, 66, 67, 67, 62, 63,
    64, 64, 62, 62, 62, 62, 62, 62, 62, 54, 54, 52, 52, 50, 50, 48, 48, 46, 46, 38, 38, 38, 38, 36, 36, 34, 32, 32, 32,
    32, 32, 30, 22, 22, 22, 20, 20, 18, 16, 14, 10, 6, 6, 4, 4 };

// What zeros before a coefficient add, in hundredths of a step.
static constexpr int RunWeight(int zeros)
{
    constexpr int8_t kFirst[12] = { -8, 0, 5, 10, 10, 10, 10, 10, 15, 15, 15, 15 };
    return zeros < 12 ? kFirst[zeros] : zeros < 40 ? 20 : zeros < 56 ? 25 : 30;
}

void Vp6Quantiser::Build(int index)
{
    if (index == m_index)
        return;
    m_index = index;
    m_dcStep = 4 * kVp6DcSteps[index];
    m_acStep = 4 * kVp6AcSteps[index];
    m_dcFactor = (65536 + m_dcStep / 2) / m_dcStep;
    m_acFactor = (65536 + m_acStep / 2) / m_acStep;
    m_dcRounding = kDcRounding[index];
    m_acRounding = kAcRounding[index];
    m_dcZeros = kDcZeros[index];
    for (int zeros = 0; zeros < 64; zeros++)
        m_acZeros[zeros] = kAcZeros[index] + m_acStep * RunWeight(zeros) / 100;
}

uint64_t Vp6Quantiser::QuantiseLarge(const int16_t* coefficients, uint64_t large, bool hasDc, int16_t* levels) const
{
    uint64_t found = 0;
    const auto put = [&](int position, int coefficient, int rounding, int factor) {
        const int size = (std::abs(coefficient) + rounding) * factor >> 16;
        levels[position] = int16_t(coefficient < 0 ? -size : size);
        found |= uint64_t(size != 0) << position;
    };
    if (hasDc)
        put(0, coefficients[0], m_dcRounding, m_dcFactor);

    // No limit is lower than the one without zeros.
    uint64_t candidates = 0;
    for (large &= ~uint64_t(1); large; large &= large - 1)
        candidates |= uint64_t(1) << kVp6ZigzagIndex[size_t(std::countr_zero(large))];
    int last = hasDc ? 0 : -1;
    for (; candidates; candidates &= candidates - 1) {
        const int position = std::countr_zero(candidates);
        const int coefficient = coefficients[kVp6Zigzag[position]];
        if (std::abs(coefficient) < m_acZeros[position - last - 1])
            continue;
        put(position, coefficient, m_acRounding, m_acFactor);
        last = position;
    }
    return found;
}

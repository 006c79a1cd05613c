#pragma once

#include <cstdint>
#include <cstdlib>

// Quantises blocks with one index. Small coefficients become 0, the sooner the more zeros
// stand before them.
class Vp6Quantiser {
public:
    void Build(int index);
    int GetIndex() const { return m_index; }
    int GetDcStep() const { return m_dcStep; } // of the coefficients
    int GetAcStep() const { return m_acStep; }

    int GetLeastAc() const { return m_acZeros[0]; } // below, a coefficient is 0 wherever it stands

    bool IsDcZero(int coefficient) const { return std::abs(coefficient) < m_dcZeros; }

    // Coefficients row by row, with a bit for each that is large enough; levels in zigzag order, all 0
    // before. The result has a bit for each level that isn't 0.
    uint64_t QuantiseBlock(const int16_t* coefficients, uint64_t large, int16_t* levels) const
    {
        const bool hasDc = !IsDcZero(coefficients[0]);
        return hasDc || large > 1 ? QuantiseLarge(coefficients, large, hasDc, levels) : 0;
    }

private:
    uint64_t QuantiseLarge(const int16_t* coefficients, uint64_t large, bool hasDc, int16_t* levels) const;

    int m_index = -1;
    int m_dcStep;
    int m_acStep;
    int m_dcFactor; // a step's part of 65536
    int m_acFactor;
    int m_dcRounding;
    int m_acRounding;
    int m_dcZeros;     // smaller ones are 0
    int m_acZeros[64]; // by the zeros before
};

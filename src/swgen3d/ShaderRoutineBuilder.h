#pragma once

#include "swgen3d/RoutineBuilder.h"

#include <vector>

// How exactly a kind of program wants functions: coefficients, the highest power first.
struct ShaderFunctions {
    std::vector<Mem128> power; // of 2, for a fraction
    std::vector<Mem128> logarithm;
    std::vector<Mem128> logarithmDivisor; // empty: none
};

// Functions that vertex and pixel programs have in common, of four numbers at once. The result may
// be a source.
class ShaderRoutineBuilder : public RoutineBuilder {
public:
    ShaderRoutineBuilder(const RenderState& state, const ShaderFunctions& functions)
        : RoutineBuilder(state)
        , m_functions(functions)
    {
    }

protected:
    // Partial: about 12 bits are exact, which takes less time.
    void EmitExp2(AsmFloats& result, AsmFloats& value, bool isPartial);
    void EmitLog2(AsmFloats& result, AsmFloats& value, bool isPartial); // of the magnitude
    void EmitPow(AsmFloats& result, AsmFloats& base, AsmFloats& exponent, bool isPartial);
    void EmitSine(AsmFloats& result, AsmFloats& angle); // from -pi to pi
    void EmitFraction(AsmFloats& result, AsmFloats& value);
    void EmitComparison(ShaderComparison comparison, AsmFloats& value, const AsmOperand& other);

private:
    void EmitPolynomial(AsmFloats& result, AsmFloats& x, const std::vector<Mem128>& coefficients);

    const ShaderFunctions& m_functions;
};

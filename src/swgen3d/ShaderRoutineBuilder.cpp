/*
 * Emits SSE code for powers of 2, logarithms, powers, sines, fractions and comparisons of four
 * floats at once. Nothing is computed here: each call appends instructions to the routine being
 * built, and isPartial and the tables decide what is emitted, not what runs later. Except for
 * EmitPolynomial, functions with a result work in registers of their own and write the result
 * last, so it may be a source.
 */
#include "swgen3d/ShaderRoutineBuilder.h"

// Coefficients 2, 3, 4 at x = 5 give 2 * 5 + 3 = 13, then 13 * 5 + 4 = 69. The list needs at least
// one entry, and result must not be x, which is still read after result is overwritten.
void ShaderRoutineBuilder::EmitPolynomial(AsmFloats& result, AsmFloats& x, const std::vector<Mem128>& coefficients)
{
    movaps(result, coefficients[0]);
    for (size_t i = 1; i < coefficients.size(); i++) {
        mulps(result, x);
        addps(result, coefficients[i]);
    }
}

void ShaderRoutineBuilder::EmitExp2(AsmFloats& result, AsmFloats& value, bool isPartial)
{
    AsmFloats t(this);
    AsmFloats floor(this);
    AsmFloats power(this);
    movaps(t, value);
    // A partial result stays a normal number: 100 gives the exponent field 227 and -100 gives 27.
    minps(t, isPartial ? LanesOf<BitsOf(100.0f)>() : LanesOf<BitsOf(129.0f)>());
    maxps(t, isPartial ? LanesOf<BitsOf(-100.0f)>() : LanesOf<0xc2fdffff>());
    movaps(floor, t);
    // With rounding to nearest, this makes the fraction run from 0 to 1: 2.75 becomes 2.25, then
    // 2, and leaves 0.75. Without it 2.75 goes to 3 and leaves -0.25, within the range of the
    // partial quotient.
    if (!isPartial)
        subps(floor, LanesOf<BitsOf(0.5f)>());
    cvtps2dq(power, floor);
    cvtdq2ps(floor, power);
    // The whole part goes into the exponent.
    paddd(power, LanesOf<127>());
    pslld(power, 23);
    subps(t, floor);
    if (isPartial) {
        // A quotient that is exact at both ends, 0.5 and -0.5.
        movaps(floor, LanesOf<0xc03a827a>());
        subps(floor, t);
        addps(t, LanesOf<0xc03a827a>());
        rcpps(t, t);
        mulps(t, floor);
    } else {
        EmitPolynomial(floor, t, m_functions.power);
        movaps(t, floor);
    }
    mulps(t, power);
    movaps(result, t);
}

void ShaderRoutineBuilder::EmitLog2(AsmFloats& result, AsmFloats& value, bool isPartial)
{
    AsmFloats exponent(this);
    AsmFloats mantissa(this);
    AsmFloats t(this);
    movaps(exponent, value);
    movaps(mantissa, value);
    // Zero has the exponent field 0 and gets a mantissa of 1, so its logarithm comes out as -127,
    // not as minus infinity.
    andps(mantissa, LanesOf<0x7fffff>());
    orps(mantissa, LanesOf<BitsOf(1.0f)>());
    andps(exponent, LanesOf<0x7f800000>());
    if (isPartial) {
        movaps(t, mantissa);
        mulps(mantissa, LanesOf<0x405b07b5>());
        subps(mantissa, LanesOf<0x405b07b5>());
        addps(t, LanesOf<0x3fb60f6b>());
        rcpps(t, t);
        mulps(mantissa, t);
        psrld(exponent, 23);
        psubd(exponent, LanesOf<127>());
        cvtdq2ps(exponent, exponent);
    } else {
        // Moved into the mantissa of 1, the exponent becomes a number by a subtraction.
        psrld(exponent, 8);
        orps(exponent, LanesOf<BitsOf(1.0f)>());
        // For 8 the field is 130: 130/256 is added to 1, and after the subtraction and the
        // multiplication 3 is left.
        subps(exponent, LanesOf<0x3fbf8000>());
        mulps(exponent, LanesOf<BitsOf(256.0f)>());
        EmitPolynomial(t, mantissa, m_functions.logarithm);
        if (!m_functions.logarithmDivisor.empty()) {
            AsmFloats divisor(this);
            EmitPolynomial(divisor, mantissa, m_functions.logarithmDivisor);
            divps(t, divisor);
        }
        // This has to wait until both polynomials have read the mantissa. As a factor it makes the
        // logarithm of 1 exactly 0.
        subps(mantissa, LanesOf<BitsOf(1.0f)>());
        mulps(mantissa, t);
    }
    addps(exponent, mantissa);
    movaps(result, exponent);
}

// The sign of the base is lost in the logarithm: -2 to the power of 3 gives about 8.
void ShaderRoutineBuilder::EmitPow(AsmFloats& result, AsmFloats& base, AsmFloats& exponent, bool isPartial)
{
    AsmFloats logarithm(this);
    EmitLog2(logarithm, base, isPartial);
    mulps(logarithm, exponent);
    EmitExp2(result, logarithm, isPartial);
}

// A parabola through the zeros and the peaks, then a second one that corrects it.
void ShaderRoutineBuilder::EmitSine(AsmFloats& result, AsmFloats& angle)
{
    AsmFloats t(this);
    AsmFloats square(this);
    movaps(t, angle);
    const auto parabola = [&](const Mem128& linear, const Mem128& squared) {
        // t * |t| keeps the sign, -0.5 gives -0.25, so one curve serves both halves. It must be
        // taken before t is scaled.
        movaps(square, t);
        andps(square, LanesOf<kNoSignBit>());
        mulps(square, t);
        mulps(t, linear);
        mulps(square, squared);
        addps(t, square);
    };
    parabola(LanesOf<0x3fa2f983>(), LanesOf<0xbecf817b>());
    parabola(LanesOf<0x3f4670f3>(), LanesOf<0x3e663c35>());
    movaps(result, t);
}

void ShaderRoutineBuilder::EmitFraction(AsmFloats& result, AsmFloats& value)
{
    AsmFloats fraction(this);
    AsmFloats whole(this);
    movaps(fraction, value);
    cvttps2dq(whole, fraction);
    cvtdq2ps(whole, whole);
    subps(fraction, whole);
    // Truncation goes towards zero, so -2.75 leaves -0.75; the mask of negative lanes then adds 1
    // and gives 0.25.
    movaps(whole, LanesOf<0>());
    cmpnleps(whole, fraction);
    andps(whole, LanesOf<BitsOf(1.0f)>());
    addps(fraction, whole);
    movaps(result, fraction);
}

// Turns each lane of value into all ones or all zeros. Greater is tested as not less or equal, and
// greater or equal as not less, so a NaN passes these two and kNotEqual but fails the others.
void ShaderRoutineBuilder::EmitComparison(ShaderComparison comparison, AsmFloats& value, const AsmOperand& other)
{
    switch (comparison) {
    case kGreater:
        cmpnleps(value, other);
        break;
    case kEqual:
        cmpeqps(value, other);
        break;
    case kGreaterEqual:
        cmpnltps(value, other);
        break;
    case kLess:
        cmpltps(value, other);
        break;
    case kNotEqual:
        cmpneqps(value, other);
        break;
    case kLessEqual:
        cmpleps(value, other);
        break;
    }
}

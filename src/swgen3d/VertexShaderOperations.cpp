/*
 * Holds the arithmetic of vertex program instructions as SSE code that works on four lanes at
 * once. EmitOperation picks the sequence by opcode and fills a result variable; write mask,
 * saturation and predicate are left to WriteDestination, so lanes outside the mask may hold
 * leftovers. Scalar instructions fetch one component into all lanes. Longer sequences have methods
 * of their own, some of which use the exponent, logarithm, power and fraction code of the base
 * class.
 */
#include "swgen3d/VertexShaderBuilder.h"

#include <atomic>
#include <cstdio>

// What the instructions of vertex programs do, four components at once.

static constexpr uint32_t kOne = BitsOf(1.0f);

const ShaderFunctions& VertexRoutineBuilder::VertexFunctions()
{
    static const ShaderFunctions functions = {
        { LanesOf<0x3af61905>(), LanesOf<0x3c134806>(), LanesOf<0x3d64aa23>(), LanesOf<0x3e75ead4>(),
            LanesOf<0x3f31727b>(), LanesOf<0x3f7fffff>() },
        { LanesOf<0x3dc36fd9>(), LanesOf<0x3ef4a104>(), LanesOf<0x3e4a9375>() },
        { LanesOf<0x3c882373>(), LanesOf<0x3e5063a3>(), LanesOf<0x3e8c3351>(), LanesOf<0x3d25dfdb>() },
    };
    return functions;
}

void VertexShaderBuilder::EmitOperation(const ShaderInstruction& instruction, AsmFloats& result)
{
    const ShaderOperand* const sources = instruction.sources;
    const bool isPartial = instruction.destination.isPartialPrecision;
    const bool isOld = m_state.vertexShader->Version() < 0x200;
    AsmFloats t(this);
    AsmFloats u(this);
    const auto combine = [&](auto operation) {
        FetchSource(result, sources[0]);
        FetchSource(t, sources[1]);
        (this->*operation)(result, t, {});
    };
    switch (instruction.opcode) {
    case kOpMov:
        FetchSource(result, sources[0]);
        // The address register takes the whole number below.
        if (instruction.destination.type == kAddressRegister)
            EmitFloor(result, result);
        break;
    case kOpMova:
        // The fraction stays in the register and FetchConstant rounds it on use. An address of 2.7
        // thus counts as 3 after mova, but as 2 after mov.
        FetchSource(result, sources[0]);
        break;
    case kOpAdd:
        combine(&VertexShaderBuilder::addps);
        break;
    case kOpSub:
        combine(&VertexShaderBuilder::subps);
        break;
    case kOpMul:
        combine(&VertexShaderBuilder::mulps);
        break;
    case kOpMin:
        combine(&VertexShaderBuilder::minps);
        break;
    case kOpMax:
        combine(&VertexShaderBuilder::maxps);
        break;
    case kOpSlt:
        combine(&VertexShaderBuilder::cmpltps);
        // The comparison leaves all ones or 0 in a lane; the AND turns that into 1.0 or 0.0.
        andps(result, LanesOf<kOne>());
        break;
    case kOpSge:
        // Tests "not less" instead of "greater or equal", so NaN gives 1.
        combine(&VertexShaderBuilder::cmpnltps);
        andps(result, LanesOf<kOne>());
        break;
    case kOpSetP:
        FetchSource(result, sources[0]);
        FetchSource(t, sources[1]);
        // The lanes have to stay bit masks here, since WriteDestination ANDs the predicate with
        // the write mask.
        EmitComparison(ShaderComparison(instruction.control), result, t);
        break;
    case kOpMad:
        combine(&VertexShaderBuilder::mulps);
        FetchSource(t, sources[2]);
        addps(result, t);
        break;
    case kOpLrp:
        // Computes s2 + s0 * (s1 - s2): for 0.25, 8 and 4 that is 4 + 0.25 * 4 = 5.
        FetchSource(t, sources[2]);
        FetchSource(result, sources[1]);
        subps(result, t);
        FetchSource(u, sources[0]);
        mulps(result, u);
        addps(result, t);
        break;
    case kOpSgn:
        // u gets -1 in negative lanes and result gets 1 in positive ones. No lane has both, so OR
        // joins them, and 0 stays 0.
        FetchSource(t, sources[0]);
        movaps(u, t);
        cmpltps(u, LanesOf<0>());
        andps(u, LanesOf<BitsOf(-1.0f)>());
        movaps(result, LanesOf<0>());
        cmpltps(result, t);
        andps(result, LanesOf<kOne>());
        orps(result, u);
        break;
    case kOpAbs:
        FetchSource(result, sources[0]);
        andps(result, LanesOf<kNoSignBit>());
        break;
    case kOpFrc:
        FetchSource(t, sources[0]);
        EmitFraction(result, t);
        break;
    case kOpDst:
        FetchSource(result, sources[0]);
        FetchSource(t, sources[1]);
        // Sets up (1, a.y, a.z, 1) and (1, b.y, 1, b.w), so that one multiplication gives (1, a.y
        // * b.y, a.z, b.w).
        andps(result, Lanes<0, kAllOnes, kAllOnes, 0>());
        andps(t, Lanes<0, kAllOnes, 0, kAllOnes>());
        orps(result, Lanes<kOne, 0, 0, kOne>());
        orps(t, Lanes<kOne, 0, kOne, 0>());
        mulps(result, t);
        break;
    case kOpCrs:
        FetchSource(t, sources[0]);
        FetchSource(u, sources[1]);
        // 0xc9 rotates to (y, z, x, w). The difference comes out as (z, x, y) of the cross
        // product, and the last shuffle puts it in order: (1, 0, 0) and (0, 1, 0) give (1, 0, 0)
        // first and (0, 0, 1) in the end.
        pshufd(result, u, 0xc9);
        mulps(result, t);
        pshufd(t, t, 0xc9);
        mulps(t, u);
        subps(result, t);
        pshufd(result, result, 0xc9);
        break;
    case kOpDp3:
        EmitDot(result, instruction, 3);
        break;
    case kOpDp4:
        EmitDot(result, instruction, 4);
        break;
    case kOpM4x4:
    case kOpM4x3:
    case kOpM3x4:
    case kOpM3x3:
    case kOpM3x2:
        EmitMatrix(result, instruction);
        break;
    case kOpRcp:
        FetchScalar(t, sources[0]);
        EmitReciprocal(result, t, isPartial);
        break;
    case kOpRsq:
        FetchScalar(t, sources[0]);
        EmitReciprocalSqrt(result, t, isPartial);
        break;
    case kOpNrm:
        FetchSource(t, sources[0]);
        EmitNormalized(result, t, isPartial);
        break;
    case kOpExp:
        FetchScalar(t, sources[0]);
        EmitExp2(result, t, isPartial);
        break;
    case kOpLog:
        FetchScalar(t, sources[0]);
        EmitLog2(result, t, isPartial);
        break;
    case kOpPow:
        FetchScalar(t, sources[0]);
        FetchScalar(u, sources[1]);
        EmitPow(result, t, u, isPartial);
        break;
    case kOpExpp:
        FetchScalar(t, sources[0]);
        if (isOld)
            EmitOldExp(result, t);
        else
            EmitExp2(result, t, false);
        break;
    case kOpLogp:
        FetchScalar(t, sources[0]);
        if (isOld)
            EmitOldLog(result, t);
        else
            EmitLog2(result, t, false);
        break;
    case kOpSinCos:
        // The cosine is the sine a quarter turn further on.
        FetchScalar(t, sources[0]);
        // Only lane x gets the quarter turn, and from pi on a full turn is taken off again. For an
        // angle of 3, 4.571 becomes -1.712, whose sine of -0.99 is the cosine of 3. Lane y isn't
        // reduced, so the angle should come in between -pi and pi.
        addps(t, Lanes<BitsOf(1.57079637f), 0, 0, 0>());
        movaps(u, t);
        cmpnltps(u, LanesOf<BitsOf(3.14159274f)>());
        andps(u, Lanes<BitsOf(6.28318548f), 0, 0, 0>());
        subps(t, u);
        EmitSine(result, t);
        break;
    case kOpLit:
        FetchSource(t, sources[0]);
        EmitLit(result, t);
        break;
    default:
        break;
    }
}

// Both forms leave the sum in all four lanes, so it is there for whichever components the mask
// selects.
void VertexShaderBuilder::EmitDot(AsmFloats& result, const ShaderInstruction& instruction, int terms)
{
    AsmFloats t(this);
    FetchSource(result, instruction.sources[0]);
    FetchSource(t, instruction.sources[1]);
    mulps(result, t);
    if (terms == 3) {
        // y + (z + x)
        AsmFloats sum(this);
        pshufd(sum, result, 0xaa);
        pshufd(t, result, 0x00);
        addps(sum, t);
        pshufd(result, result, 0x55);
        addps(result, sum);
        return;
    }
    // (x + z) + (y + w)
    pshufd(t, result, 0x4e);
    // The lanes are now (x + z, y + w, z + x, w + y), and adding the neighbour completes each sum.
    addps(result, t);
    pshufd(t, result, 0xb1);
    addps(result, t);
}

// Transposes the matrix, scales its columns with the components of the vector and adds them up, so
// that lane i is the dot product of the vector and row i. The rows come from consecutive
// registers, beginning with that of the second source.
void VertexShaderBuilder::EmitMatrix(AsmFloats& result, const ShaderInstruction& instruction)
{
    const int rowCount = MatrixRows(instruction.opcode);
    AsmFloats vector(this);
    AsmFloats rows[4];
    FetchSource(vector, instruction.sources[0]);
    for (int i = 0; i < 4; i++) {
        rows[i].SetAssembler(this);
        if (i < rowCount)
            FetchSource(rows[i], instruction.sources[1], i);
        else
            movaps(rows[i], LanesOf<0>());
    }
    AsmFloats t(this);
    AsmFloats columns[4];
    for (AsmFloats& column : columns)
        column.SetAssembler(this);
    // Rows 0 and 2 are interleaved, and so are 1 and 3. Interleaving the two halves again gives
    // (r0.x, r1.x, r2.x, r3.x) in columns[0], the y components in columns[1] and so on.
    movaps(columns[0], rows[0]);
    unpcklps(columns[0], rows[2]);
    movaps(t, rows[1]);
    unpcklps(t, rows[3]);
    movaps(columns[1], columns[0]);
    unpcklps(columns[0], t);
    unpckhps(columns[1], t);
    movaps(columns[2], rows[0]);
    unpckhps(columns[2], rows[2]);
    movaps(t, rows[1]);
    unpckhps(t, rows[3]);
    movaps(columns[3], columns[2]);
    unpcklps(columns[2], t);
    unpckhps(columns[3], t);

    // The three-component forms ignore the vector's w and the column that goes with it.
    const bool hasW = instruction.opcode == kOpM4x4 || instruction.opcode == kOpM4x3;
    for (int i = 0; i < (hasW ? 4 : 3); i++) {
        pshufd(t, vector, i * 0x55);
        mulps(columns[i], t);
    }
    if (hasW) {
        addps(columns[0], columns[1]);
        addps(columns[2], columns[3]);
        addps(columns[0], columns[2]);
    } else {
        addps(columns[1], columns[2]);
        addps(columns[0], columns[1]);
    }
    movaps(result, columns[0]);
}

// An estimate and one step of Newton's that doubles its digits. 0 and infinities give 0.
void VertexShaderBuilder::EmitReciprocal(AsmFloats& result, AsmFloats& value, bool isPartial)
{
    AsmFloats estimate(this);
    AsmFloats t(this);
    rcpps(estimate, value);
    if (!isPartial) {
        // The estimate e becomes 2e - v * e * e: v = 4 and e = 0.2501 give 0.5002 - 0.25020004 =
        // 0.24999996.
        movaps(t, value);
        mulps(t, estimate);
        mulps(t, estimate);
        addps(estimate, estimate);
        subps(estimate, t);
        // For 0 or an infinity the step multiplies 0 by infinity and yields NaN; such lanes are
        // set to 0. Partial precision skips this and keeps the plain estimate.
        movaps(t, value);
        cmpunordps(t, estimate);
        andnps(t, estimate);
        movaps(estimate, t);
    }
    movaps(result, estimate);
}

void VertexShaderBuilder::EmitReciprocalSqrt(AsmFloats& result, AsmFloats& value, bool isPartial)
{
    AsmFloats magnitude(this);
    AsmFloats estimate(this);
    AsmFloats t(this);
    // The sign is dropped, so -4 gives about 0.5 just as 4 does. The step below is e * (3 - m * e
    // * e) / 2.
    movaps(magnitude, value);
    andps(magnitude, LanesOf<kNoSignBit>());
    rsqrtps(estimate, magnitude);
    if (!isPartial) {
        mulps(magnitude, estimate);
        mulps(magnitude, estimate);
        movaps(t, LanesOf<BitsOf(3.0f)>());
        subps(t, magnitude);
        mulps(estimate, t);
        mulps(estimate, LanesOf<BitsOf(0.5f)>());
    }
    movaps(result, estimate);
}

void VertexShaderBuilder::EmitNormalized(AsmFloats& result, AsmFloats& value, bool isPartial)
{
    AsmFloats square(this);
    AsmFloats length(this);
    AsmFloats t(this);
    movaps(square, value);
    mulps(square, value);
    // Only x, y and z make up the length, but w is scaled as well: (3, 0, 4, 10) has the length 5
    // and becomes (0.6, 0, 0.8, 2).
    pshufd(length, square, 0xaa);
    pshufd(t, square, 0x00);
    addps(length, t);
    pshufd(t, square, 0x55);
    addps(length, t);
    movaps(result, value);
    if (isPartial) {
        rsqrtps(length, length);
        mulps(result, length);
    } else {
        sqrtps(length, length);
        divps(result, length);
    }
}

void VertexShaderBuilder::EmitFloor(AsmFloats& result, AsmFloats& value)
{
    // Works in temporaries because kOpMov passes the same variable as result and value. -1.25 has
    // the fraction 0.75, so its floor is -2.
    AsmFloats fraction(this);
    AsmFloats whole(this);
    EmitFraction(fraction, value);
    movaps(whole, value);
    subps(whole, fraction);
    movaps(result, whole);
}

// (2^floor(x), x - floor(x), 2^x, 1)
void VertexShaderBuilder::EmitOldExp(AsmFloats& result, AsmFloats& value)
{
    AsmFloats floor(this);
    AsmFloats power(this);
    EmitFloor(floor, value);
    EmitExp2(power, value, false);
    movaps(result, value);
    subps(result, floor);
    // Builds the power from its bits: the whole number plus 127 is the exponent field, which holds
    // for -126 to 127. For x = 2.5 that is 129 << 23, or 4.0, beside a fraction of 0.5.
    cvtps2dq(floor, floor);
    paddd(floor, LanesOf<127>());
    pslld(floor, 23);
    andps(floor, Lanes<kAllOnes, 0, 0, 0>());
    andps(result, Lanes<0, kAllOnes, 0, 0>());
    andps(power, Lanes<0, 0, kAllOnes, 0>());
    orps(result, floor);
    orps(result, power);
    orps(result, Lanes<0, 0, 0, kOne>());
}

// (the exponent of x, its mantissa, log2 x, 1)
void VertexShaderBuilder::EmitOldLog(AsmFloats& result, AsmFloats& value)
{
    AsmFloats exponent(this);
    AsmFloats logarithm(this);
    EmitLog2(logarithm, value, false);
    movaps(exponent, value);
    // Splits the number by its bits and drops the sign. 10 is 1.25 * 2^3: the field holds 130, and
    // 130 - 127 = 3. The mantissa bits under the exponent of 1.0 then give 1.25. A value of 0
    // yields -127 and 1.
    andps(exponent, LanesOf<0x7f800000>());
    psrld(exponent, 23);
    psubd(exponent, LanesOf<127>());
    cvtdq2ps(exponent, exponent);
    movaps(result, value);
    andps(result, LanesOf<0x7fffff>());
    orps(result, LanesOf<kOne>());
    andps(exponent, Lanes<kAllOnes, 0, 0, 0>());
    andps(result, Lanes<0, kAllOnes, 0, 0>());
    andps(logarithm, Lanes<0, 0, kAllOnes, 0>());
    orps(result, exponent);
    orps(result, logarithm);
    orps(result, Lanes<0, 0, 0, kOne>());
}

// (1, x, y^w, 1), where x and y are above 0; else 0 stands for what isn't.
void VertexShaderBuilder::EmitLit(AsmFloats& result, AsmFloats& value)
{
    // A program can contain more than one lit, and their labels must differ. The counter is shared
    // by all builders, and atomic so that threads can generate code at the same time.
    static std::atomic<int> LitLabelCounter;
    const int number = ++LitLabelCounter;
    char skipBoth[32];
    char skipPower[32];
    snprintf(skipBoth, sizeof skipBoth, "nolit1-%d", number);
    snprintf(skipPower, sizeof skipPower, "nolit2-%d", number);

    AsmFloats y(this);
    AsmFloats w(this);
    // The answer when x isn't above 0, so it has to be in place before the first jump.
    movaps(result, Lanes<kOne, 0, 0, kOne>());
    pshufd(w, value, 0xff);
    pshufd(y, value, 0x55);
    Hold(result);
    Hold(value);
    RegisterSnapshot before(this);
    SaveRegisters(before);
    // jbe is also taken for NaN, which thus counts as not above 0.
    comiss(value, ScalarOf<0>());
    jbe(AsmLabel { skipBoth });
    {
        AsmFloats x(this);
        pshufd(x, value, 0x00);
        andps(x, Lanes<0, kAllOnes, 0, 0>());
        orps(result, x);
    }
    Hold(y);
    {
        // A label needs the registers as they were at its jump, so the inner assignment is
        // restored before the outer one. (0.5, 0.25, 0, 2) passes both tests and gives (1, 0.5,
        // 0.0625, 1); with y = -1 the third component stays 0.
        RegisterSnapshot beforePower(this);
        SaveRegisters(beforePower);
        comiss(y, ScalarOf<0>());
        jbe(AsmLabel { skipPower });
        AsmFloats power(this);
        EmitPow(power, y, w, false);
        andps(power, Lanes<0, 0, kAllOnes, 0>());
        orps(result, power);
        RestoreRegisters(beforePower);
        DefineLabel(skipPower);
    }
    RestoreRegisters(before);
    DefineLabel(skipBoth);
}

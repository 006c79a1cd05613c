#include "swgen3d/PixelStageBuilder.h"

#include "swgen3d/LookupTables.h"

PixelStageBuilder::PixelStageBuilder(const RenderState& state)
    : ShaderRoutineBuilder(state, PixelFunctions())
    , m_record(this)
    , m_w(this)
    , m_predicate(this)
    , m_depthOutput(this)
{
    for (AsmFloats& value : m_rowValues)
        value.SetAssembler(this);
    const auto bind = [this](auto& registers) {
        for (VectorRegister& vector : registers)
            vector.SetAssembler(this);
    };
    bind(m_temps);
    bind(m_colours);
    bind(m_texCoords);
    bind(m_colourOutputs);
}

// Values that lie in perspective are interpolated divided by w.
void PixelStageBuilder::EmitInterpolate(AsmFloats& destination, AsmFloats& x, int plane, bool isPerspective)
{
    pshufd(destination, Mem128(m_record + m_state.PlaneOffset(plane)), kGradientX);
    mulps(destination, x);
    addps(destination, m_rowValues[plane]);
    if (isPerspective)
        mulps(destination, m_w);
}

// ---- conversions

void PixelStageBuilder::EmitFloatToFixed(AsmWords& result, AsmFloats& value, const Mem128& scale)
{
    AsmFloats t(this);
    movaps(t, value);
    mulps(t, scale);
    cvtps2dq(t, t);
    packssdw(t, t);
    movdq2q(result, t);
}

void PixelStageBuilder::EmitFloatToUnorm16(AsmWords& result, AsmFloats& value)
{
    AsmFloats t(this);
    movaps(t, value);
    mulps(t, LanesOf<BitsOf(65535.0f)>());
    cvtps2dq(t, t);
    pshuflw(t, t, 8);
    pshufhw(t, t, 8);
    pshufd(t, t, 8);
    movdq2q(result, t);
}

// 4094 is 1.
void PixelStageBuilder::EmitFixed12ToFloat(AsmFloats& result, AsmWords& value)
{
    WordsToFloats(result, value);
    mulps(result, LanesOf<0x31800f82>());
}

void PixelStageBuilder::EmitSnorm16ToFloat(AsmFloats& result, AsmWords& value)
{
    WordsToFloats(result, value);
    mulps(result, LanesOf<0x30000080>());
}

void PixelStageBuilder::EmitUnorm16ToFloat(AsmFloats& result, AsmWords& value)
{
    movq2dq(result, value);
    punpcklwd(result, LanesOf<0>());
    cvtdq2ps(result, result);
    mulps(result, LanesOf<0x37800080>());
}

void PixelStageBuilder::EmitTableLookup(ColourRecord& colour, const uint16_t* table)
{
    AsmInt index(this);
    for (int channel = 0; channel < 3; channel++) {
        for (int i = 0; i < 4; i++) {
            pextrw(index, colour[channel], i);
            pinsrw(colour[channel], Mem16(TableEntry(table, index, 2)), i);
        }
    }
}

void PixelStageBuilder::EmitLinearToSrgb16(ColourRecord& colour)
{
    for (int channel = 0; channel < 3; channel++)
        psrlw(colour[channel], 4);
    EmitTableLookup(colour, GetSrgbTables().fromLinear16);
}

void PixelStageBuilder::EmitSrgbToLinear12(ColourRecord& colour)
{
    for (int channel = 0; channel < 3; channel++)
        psrlw(colour[channel], 4);
    EmitTableLookup(colour, GetSrgbTables().toLinear12);
}

// ---- arithmetic

void PixelStageBuilder::EmitReciprocal(AsmFloats& result, AsmFloats& value, bool isPartial)
{
    AsmFloats t(this);
    if (isPartial) {
        rcpps(t, value);
    } else {
        movaps(t, LanesOf<BitsOf(1.0f)>());
        divps(t, value);
    }
    movaps(result, t);
}

void PixelStageBuilder::EmitReciprocalSqrt(AsmFloats& result, AsmFloats& value, bool isPartial)
{
    AsmFloats t(this);
    movaps(t, value);
    andps(t, LanesOf<kNoSignBit>());
    if (isPartial) {
        rsqrtps(t, t);
        movaps(result, t);
        return;
    }
    sqrtps(t, t);
    EmitReciprocal(result, t, false);
}

const ShaderFunctions& PixelStageBuilder::PixelFunctions()
{
    static const ShaderFunctions functions = {
        { LanesOf<0x3d9fcb52>(), LanesOf<0x3e677e26>(), LanesOf<0x3f322226>(), LanesOf<0x3f7ffb19>() },
        { LanesOf<0xbd0d0cc5>(), LanesOf<0x3ea2ecdd>(), LanesOf<0xbf9da2c9>(), LanesOf<0x4026537b>(),
            LanesOf<0xc054bfad>(), LanesOf<0x4047691a>() },
        {},
    };
    return functions;
}

void PixelStageBuilder::EmitTranspose4(AsmFloats& q0, AsmFloats& q1, AsmFloats& q2, AsmFloats& q3)
{
    AsmFloats t0(this);
    AsmFloats t1(this);
    movaps(t0, q0);
    movaps(t1, q2);
    unpckhps(t0, q1);
    unpckhps(t1, q3);
    unpcklps(q0, q1);
    unpcklps(q2, q3);
    movaps(q3, t0);
    movlhps(t0, t1);
    shufps(q3, t1, 0xee);
    movaps(q1, q0);
    movlhps(q0, q2);
    shufps(q1, q2, 0xee);
    movaps(q2, t0);
}

/*
 * Emits the code that fogs the colour of a quad, two pixels by two, and combines it with what the
 * target holds. Both jobs exist in 16-bit words, with 0xffff for 1, and in floats, with one
 * register per channel and the four pixels side by side. Modes and formats are chosen while
 * emitting, but scales, colours and pitches are read through addresses inside m_state when the
 * routine runs, so that state must stay in place. Blending reads the target itself, so its code
 * must precede the write of the pixels.
 */
#include "swgen3d/PixelStageBuilder.h"

#include <bit>

// From the program's colour to that of a target: fog and blending.

// ---- fog

// 1 where there is none, 0 where nothing else is seen.
void PixelStageBuilder::EmitFogFactor(AsmFloats& fog, AsmFloats& depth)
{
    // Depth is copied first, so its register comes through unchanged. In linear mode a scale of
    // -0.1 and an offset of 2 give 1 at depth 10, 0.5 at 15 and -0.5 at 25, which the clamp turns
    // into 0.
    movaps(fog, depth);
    switch (m_state.fogMode) {
    case FogMode::kNone:
        break;
    case FogMode::kLinear:
        mulps(fog, Mem128(m_state.fogLinearScale));
        addps(fog, Mem128(m_state.fogLinearOffset));
        break;
    case FogMode::kExponential:
        mulps(fog, Mem128(m_state.fogExponentialScale));
        EmitExp2(fog, fog, true);
        break;
    case FogMode::kExponentialSquared:
        // Squaring drops the sign, so the power of two grows with depth and its reciprocal is
        // taken: a product of 2 gives 4, then 16, then about 0.0625. rcpps is an approximation,
        // good to about 12 bits.
        mulps(fog, Mem128(m_state.fogSquaredScale));
        mulps(fog, fog);
        EmitExp2(fog, fog, true);
        rcpps(fog, fog);
        break;
    }
    // If an operand is not a number, minps returns its second one, so such a factor becomes 1 and
    // adds no fog.
    minps(fog, LanesOf<BitsOf(1.0f)>());
    maxps(fog, LanesOf<0>());
}

// Mixes colour * factor + fog * inverse in words, where pmulhuw keeps the upper half of each
// product. As factor and inverse add up to 0xffff, the sum cannot pass 0xffff and a wrapping add
// will do: with a factor of 0x8000, colour 0xffff gives 0x7fff and a fog word of 0x4000 gives
// 0x1fff, together 0x9ffe. Alpha is left alone.
void PixelStageBuilder::EmitFogFixedPoint(ColourRecord& colour, AsmFloats& fog, AsmFloats& depth)
{
    if (!m_state.FogUsed())
        return;
    // With kNone the factor is whatever the caller put into fog; otherwise it is worked out from
    // depth and overwrites fog.
    if (m_state.fogMode != FogMode::kNone)
        EmitFogFactor(fog, depth);
    AsmWords factor(this);
    AsmWords inverse(this);
    EmitFloatToUnorm16(factor, fog);
    fog.Free();
    movq(inverse, WordsOf<0xffff>());
    psubw(inverse, factor);
    for (int c = 0; c < 3; c++) {
        AsmWords part(this);
        movq(part, inverse);
        pmulhuw(part, Mem64(m_state.fogWords[c]));
        pmulhuw(colour[c], factor);
        paddw(colour[c], part);
    }
}

void PixelStageBuilder::EmitFogFloat(VectorRegister& colour, AsmFloats& fog, AsmFloats& depth)
{
    if (!m_state.FogUsed())
        return;
    if (m_state.fogMode != FogMode::kNone)
        EmitFogFactor(fog, depth);
    // Written as (colour - fog) * factor + fog, which needs one multiplication per channel: colour
    // 0.8, fog 0.2 and factor 0.25 give 0.35.
    for (int c = 0; c < 3; c++) {
        subps(colour[c], Mem128(m_state.fogColour[c]));
        mulps(colour[c], fog);
        addps(colour[c], Mem128(m_state.fogColour[c]));
    }
}

// ---- blending

static bool ReadsDest(const BlendSettings& blend)
{
    // A source factor made from dest needs the target loaded even when the dest factor is zero,
    // and minimum and maximum compare with dest whatever the factors are.
    switch (blend.source) {
    case BlendFactor::kDest:
    case BlendFactor::kInverseDest:
    case BlendFactor::kDestAlpha:
    case BlendFactor::kInverseDestAlpha:
    case BlendFactor::kSourceAlphaSaturated:
        return true;
    default:
        return blend.dest != BlendFactor::kZero || blend.operation == BlendOperation::kMinimum
            || blend.operation == BlendOperation::kMaximum;
    }
}

// What blending in words and in floats has in common: a factor for each channel.
template <class Variable, class Source, class Copy, class Invert, class Minimum>
static void MakeFactor(Variable& factor, BlendFactor code, int channel, Source& source, Source& dest,
    const RenderState& state, Copy copy, Invert invert, Minimum minimum)
{
    // kZero and kOne emit nothing and leave factor unset, which is why callers ask IsMultiplied
    // first.
    switch (code) {
    case BlendFactor::kZero:
    case BlendFactor::kOne:
        break;
    case BlendFactor::kSource:
        copy(factor, source[channel]);
        break;
    case BlendFactor::kInverseSource:
        invert(factor, source[channel]);
        break;
    case BlendFactor::kDest:
        copy(factor, dest[channel]);
        break;
    case BlendFactor::kInverseDest:
        invert(factor, dest[channel]);
        break;
    case BlendFactor::kSourceAlpha:
        copy(factor, source[3]);
        break;
    case BlendFactor::kInverseSourceAlpha:
        invert(factor, source[3]);
        break;
    case BlendFactor::kDestAlpha:
        copy(factor, dest[3]);
        break;
    case BlendFactor::kInverseDestAlpha:
        invert(factor, dest[3]);
        break;
    case BlendFactor::kSourceAlphaSaturated:
        // The smaller of source alpha and what dest alpha leaves free up to 1: source 0.75 over
        // dest 0.5 gives 0.5.
        invert(factor, dest[3]);
        minimum(factor, source[3]);
        break;
    case BlendFactor::kConstant:
    case BlendFactor::kInverseConstant: {
        const BlendConstant& constant = state.blendConstants[code == BlendFactor::kInverseConstant];
        if constexpr (std::is_same_v<Variable, AsmWords>)
            copy(factor, Mem64(constant.words[channel]));
        else
            copy(factor, Mem128(constant.floats[channel]));
        break;
    }
    }
}

// For alpha itself the saturated factor is 1.
static bool IsMultiplied(BlendFactor factor, int channel)
{
    // Skipping a factor of 1 also keeps the value exact: in words the upper half of 0xffff *
    // 0xffff is 0xfffe. A factor of 0 is skipped as well, so the operation has to leave that side
    // out, as kSource, kDest and kZero do.
    return factor != BlendFactor::kZero && factor != BlendFactor::kOne
        && (factor != BlendFactor::kSourceAlphaSaturated || channel < 3);
}

// A byte enters as the word that stands for the same part of 1.
void PixelStageBuilder::EmitReadFixedPoint(int target, AsmInt& row, AsmInt& x, ColourRecord& colour)
{
    const PixelFormat format = m_state.TargetFormat(target);
    const int size = BytesPerPixel(format);
    AsmInt lower(this);
    mov(lower, Mem32(&m_state.targetPitches[target]));
    add(lower, row);
    if (format == kA16B16G16R16) {
        for (int i = 0; i < 4; i++)
            movq(colour[i], Mem64((i < 2 ? row : lower) + x * 8 + i % 2 * 8));
        TransposeWords4(colour[0], colour[1], colour[2], colour[3]);
        return;
    }
    AsmWords upperPixels(this);
    AsmWords lowerPixels(this);
    AsmWords t(this);
    movq(upperPixels, Mem64(row + x * size));
    movq(lowerPixels, Mem64(lower + x * size));
    if (format == kG16R16) {
        movq(t, upperPixels);
        punpcklwd(upperPixels, lowerPixels); // pixels 0 and 2
        punpckhwd(t, lowerPixels);           // 1 and 3
        movq(colour[0], upperPixels);
        punpcklwd(colour[0], t);
        movq(colour[1], upperPixels);
        punpckhwd(colour[1], t);
        // Channels the format lacks read as 1.
        movq(colour[2], WordsOf<0xffff>());
        movq(colour[3], WordsOf<0xffff>());
        return;
    }
    movq(t, upperPixels);
    // After the first interleaving upperPixels holds the bytes B0 B2 G0 G2 R0 R2 A0 A2 and t the
    // same for pixels 1 and 3, so the second one puts the four bytes of a channel in pixel order.
    punpcklbw(upperPixels, lowerPixels);
    punpckhbw(t, lowerPixels);
    movq(lowerPixels, upperPixels);
    punpcklbw(upperPixels, t); // blue and green of all four
    punpckhbw(lowerPixels, t); // red and alpha
    movq(colour[2], upperPixels);
    movq(colour[1], upperPixels);
    movq(colour[0], lowerPixels);
    // Interleaving a register with itself multiplies each byte by 0x101: 0x80 becomes 0x8080 and
    // 0xff becomes exactly 0xffff.
    punpcklbw(colour[2], colour[2]);
    punpckhbw(colour[1], colour[1]);
    punpcklbw(colour[0], colour[0]);
    if (format == kA8R8G8B8) {
        movq(colour[3], lowerPixels);
        punpckhbw(colour[3], colour[3]);
    } else {
        movq(colour[3], WordsOf<0xffff>());
    }
}

void PixelStageBuilder::EmitBlend(int target, AsmInt& row, ColourRecord& colour, AsmInt& x)
{
    if (!m_state.BlendActive())
        return;
    const PixelFormat format = m_state.TargetFormat(target);
    // Without a stored alpha, or with its write mask bit off, channel 3 is not blended and keeps
    // the source's value.
    const bool hasAlpha = (format == kA8R8G8B8 || format == kA16B16G16R16) && m_state.writeMasks[target] & 8;
    const BlendSettings settings[] = { m_state.ColourBlend(), m_state.AlphaBlend() };
    ColourRecord dest(this);
    if (ReadsDest(settings[0]) || ReadsDest(settings[1]))
        EmitReadFixedPoint(target, row, x, dest);

    const auto copy = [this](AsmWords& to, const AsmOperand& from) { movq(to, from); };
    const auto invert = [this](AsmWords& to, AsmWords& from) {
        movq(to, WordsOf<0xffff>());
        psubw(to, from);
    };
    const auto minimum = [this](AsmWords& to, AsmWords& from) { MinUnsignedWords(to, from); };
    // All factors first: they are made of values that change below.
    AsmWords factors[4][2];
    for (int c = 0; c < (hasAlpha ? 4 : 3); c++) {
        const BlendSettings& blend = settings[c == 3];
        for (int i = 0; i < 2; i++) {
            factors[c][i].SetAssembler(this);
            const BlendFactor code = i ? blend.dest : blend.source;
            if (IsMultiplied(code, c))
                MakeFactor(factors[c][i], code, c, colour, dest, m_state, copy, invert, minimum);
        }
    }
    for (int c = 0; c < (hasAlpha ? 4 : 3); c++) {
        const BlendSettings& blend = settings[c == 3];
        if (IsMultiplied(blend.source, c))
            pmulhuw(colour[c], factors[c][0]);
        if (IsMultiplied(blend.dest, c))
            pmulhuw(dest[c], factors[c][1]);
        switch (blend.operation) {
        case BlendOperation::kAdd:
            // Saturation keeps the result between 0 and 1: 0xc000 + 0x8000 stays at 0xffff instead
            // of wrapping to 0x4000, and the subtractions stop at 0.
            paddusw(colour[c], dest[c]);
            break;
        case BlendOperation::kSubtract:
            psubusw(colour[c], dest[c]);
            break;
        case BlendOperation::kReverseSubtract:
            psubusw(dest[c], colour[c]);
            movq(colour[c], dest[c]);
            break;
        case BlendOperation::kMinimum:
            MinUnsignedWords(colour[c], dest[c]);
            break;
        case BlendOperation::kMaximum:
            MaxUnsignedWords(colour[c], dest[c]);
            break;
        case BlendOperation::kSource:
            break;
        case BlendOperation::kDest:
            movq(colour[c], dest[c]);
            break;
        case BlendOperation::kZero:
            movq(colour[c], WordsOf<0>());
            break;
        }
        dest[c].Free();
    }
}

void PixelStageBuilder::EmitReadFloat(int target, AsmInt& row, AsmInt& x, VectorRegister& colour)
{
    AsmInt upper(this);
    AsmInt lower(this);
    const PixelFormat format = m_state.TargetFormat(target);
    mov(upper, x);
    // An address can scale an index by 8 at most, so x is shifted by the logarithm of the pixel
    // size: 16 bytes give a shift of 4.
    shl(upper, std::countr_zero(unsigned(BytesPerPixel(format))));
    add(upper, row);
    mov(lower, Mem32(&m_state.targetPitches[target]));
    add(lower, upper);
    if (IsByteFormat(format)) {
        AsmFloats pixels(this);
        movq(pixels, Mem64(upper));
        movhps(pixels, Mem64(lower));
        for (int c = 0; c < (format == kA8R8G8B8 ? 4 : 3); c++) {
            // Bit positions of red, green, blue and alpha in a pixel: 0x80ff4020 gives 255, 64, 32
            // and 128.
            constexpr int kShifts[] = { 16, 8, 0, 24 };
            movaps(colour[c], pixels);
            if (kShifts[c])
                psrld(colour[c], kShifts[c]);
            // The shift by 24 leaves nothing but alpha, so only the other channels need the mask.
            if (c < 3)
                pand(colour[c], LanesOf<0xff>());
            cvtdq2ps(colour[c], colour[c]);
            mulps(colour[c], LanesOf<BitsOf(1 / 255.0f)>());
        }
        if (format == kX8R8G8B8)
            movaps(colour[3], LanesOf<BitsOf(1.0f)>());
        return;
    }
    if (format == kR32F) {
        movq(colour[0], Mem64(upper));
        movhps(colour[0], Mem64(lower));
    } else if (format == kG32R32F) {
        AsmFloats lowerPixels(this);
        // The registers hold R0 G0 R1 G1 and R2 G2 R3 G3; 0x88 picks lanes 0 and 2 of both, 0xdd
        // lanes 1 and 3. movaps needs addresses that are multiples of 16, so x must be even and
        // the rows aligned.
        movaps(colour[0], Mem128(upper));
        movaps(lowerPixels, Mem128(lower));
        movaps(colour[1], colour[0]);
        shufps(colour[0], lowerPixels, 0x88);
        shufps(colour[1], lowerPixels, 0xdd);
    } else {
        movaps(colour[0], Mem128(upper));
        movaps(colour[1], Mem128(upper + 16));
        movaps(colour[2], Mem128(lower));
        movaps(colour[3], Mem128(lower + 16));
        EmitTranspose4(colour[0], colour[1], colour[2], colour[3]);
    }
    for (int c = format == kR32F ? 1 : format == kG32R32F ? 2 : 4; c < 4; c++)
        movaps(colour[c], LanesOf<BitsOf(1.0f)>());
}

// Follows the order of EmitBlend, with three differences: the target is loaded whatever the
// factors, all four channels are blended whatever the write mask, and nothing is clamped, so a sum
// can pass 1 and a difference can fall below 0.
void PixelStageBuilder::EmitBlendFloat(int target, AsmInt& row, VectorRegister& colour, AsmInt& x)
{
    if (!m_state.BlendActive())
        return;
    const BlendSettings settings[] = { m_state.ColourBlend(), m_state.AlphaBlend() };
    VectorRegister dest(this);
    EmitReadFloat(target, row, x, dest);

    const auto copy = [this](AsmFloats& to, const AsmOperand& from) { movaps(to, from); };
    const auto invert = [this](AsmFloats& to, AsmFloats& from) {
        movaps(to, LanesOf<BitsOf(1.0f)>());
        subps(to, from);
    };
    const auto minimum = [this](AsmFloats& to, AsmFloats& from) { minps(to, from); };
    AsmFloats factors[4][2];
    for (int c = 0; c < 4; c++) {
        const BlendSettings& blend = settings[c == 3];
        for (int i = 0; i < 2; i++) {
            factors[c][i].SetAssembler(this);
            const BlendFactor code = i ? blend.dest : blend.source;
            if (IsMultiplied(code, c))
                MakeFactor(factors[c][i], code, c, colour, dest, m_state, copy, invert, minimum);
        }
    }
    for (int c = 0; c < 4; c++) {
        const BlendSettings& blend = settings[c == 3];
        if (IsMultiplied(blend.source, c))
            mulps(colour[c], factors[c][0]);
        if (IsMultiplied(blend.dest, c))
            mulps(dest[c], factors[c][1]);
        switch (blend.operation) {
        case BlendOperation::kAdd:
            addps(colour[c], dest[c]);
            break;
        case BlendOperation::kSubtract:
            subps(colour[c], dest[c]);
            break;
        case BlendOperation::kReverseSubtract:
            subps(dest[c], colour[c]);
            movaps(colour[c], dest[c]);
            break;
        case BlendOperation::kMinimum:
            minps(colour[c], dest[c]);
            break;
        case BlendOperation::kMaximum:
            maxps(colour[c], dest[c]);
            break;
        case BlendOperation::kSource:
            break;
        case BlendOperation::kDest:
            movaps(colour[c], dest[c]);
            break;
        case BlendOperation::kZero:
            movaps(colour[c], LanesOf<0>());
            break;
        }
        dest[c].Free();
    }
}

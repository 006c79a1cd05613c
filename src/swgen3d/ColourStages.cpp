#include "swgen3d/LookupTables.h"
#include "swgen3d/PixelStageBuilder.h"

#include <bit>

// From the program's colour to the pixels of a target: fog, blending, and the write that leaves
// pixels and channels alone that are not to change.

// ---- fog

// 1 where there is none, 0 where nothing else is seen.
void PixelStageBuilder::EmitFogFactor(AsmFloats& fog, AsmFloats& depth)
{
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
        mulps(fog, Mem128(m_state.fogSquaredScale));
        mulps(fog, fog);
        EmitExp2(fog, fog, true);
        rcpps(fog, fog);
        break;
    }
    minps(fog, LanesOf<BitsOf(1.0f)>());
    maxps(fog, LanesOf<0>());
}

void PixelStageBuilder::EmitFogFixedPoint(ColourRecord& colour, AsmFloats& fog, AsmFloats& depth)
{
    if (!m_state.FogUsed())
        return;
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
    for (int c = 0; c < 3; c++) {
        subps(colour[c], Mem128(m_state.fogColour[c]));
        mulps(colour[c], fog);
        addps(colour[c], Mem128(m_state.fogColour[c]));
    }
}

// ---- blending

static bool ReadsDest(const BlendSettings& blend)
{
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
        movq(colour[2], WordsOf<0xffff>());
        movq(colour[3], WordsOf<0xffff>());
        return;
    }
    movq(t, upperPixels);
    punpcklbw(upperPixels, lowerPixels);
    punpckhbw(t, lowerPixels);
    movq(lowerPixels, upperPixels);
    punpcklbw(upperPixels, t); // blue and green of all four
    punpckhbw(lowerPixels, t); // red and alpha
    movq(colour[2], upperPixels);
    movq(colour[1], upperPixels);
    movq(colour[0], lowerPixels);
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
    const bool hasAlpha = (format == kA8R8G8B8 || format == kA16B16G16R16) && m_state.writeMasks[target] & 8;
    const BlendSettings settings[] = { m_state.ColourBlend(), m_state.AlphaBlend() };
    ColourRecord dest(this);
    if (ReadsDest(settings[0]) || ReadsDest(settings[1]))
        EmitReadFixedPoint(target, row, x, dest);
    if (!hasAlpha)
        movq(dest[3], WordsOf<0xffff>());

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
    shl(upper, std::countr_zero(unsigned(BytesPerPixel(format))));
    add(upper, row);
    mov(lower, Mem32(&m_state.targetPitches[target]));
    add(lower, upper);
    if (IsByteFormat(format)) {
        AsmFloats pixels(this);
        movq(pixels, Mem64(upper));
        movhps(pixels, Mem64(lower));
        for (int c = 0; c < (format == kA8R8G8B8 ? 4 : 3); c++) {
            constexpr int kShifts[] = { 16, 8, 0, 24 };
            movaps(colour[c], pixels);
            if (kShifts[c])
                psrld(colour[c], kShifts[c]);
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

// ---- writing

void PixelStageBuilder::EmitWriteFixedPoint(int target, AsmInt& row, AsmInt& x, ColourRecord& colour, AsmInt& passMask)
{
    const int writeMask = m_state.ColourWriteMask(target);
    if (!writeMask)
        return;
    const LaneMasks& masks = GetLaneMasks();
    const PixelFormat format = m_state.TargetFormat(target);
    const bool isWide = format == kA16B16G16R16;
    const void* channelMask = masks.words[writeMask];
    bool writesAll = writeMask == 15;
    if (isWide) {
        TransposeWords4(colour[0], colour[1], colour[2], colour[3]);
    } else if (format == kG16R16) {
        channelMask = masks.words[(writeMask & 3) * 5];
        writesAll = (writeMask & 3) == 3;
        movq(colour[2], colour[0]);
        punpcklwd(colour[0], colour[1]);
        punpckhwd(colour[2], colour[1]);
    } else {
        // In memory blue comes first. The fourth byte of a format without alpha means nothing.
        const bool hasAlpha = format == kA8R8G8B8;
        channelMask = masks.bytes[(writeMask >> 2 & 1) | (writeMask & 1) << 2 | (writeMask & 10)];
        writesAll = writeMask == 15 || (!hasAlpha && (writeMask & 7) == 7);
        AsmWords t(this);
        for (int c = 0; c < (hasAlpha ? 4 : 3); c++) {
            // (v - v / 256 + 128) / 256 is v / 257, rounded.
            movq(t, colour[c]);
            psrlw(t, 8);
            psubusw(colour[c], t);
            paddusw(colour[c], WordsOf<0x0080>());
            psrlw(colour[c], 8);
        }
        packuswb(colour[2], colour[0]);
        packuswb(colour[1], hasAlpha ? colour[3] : colour[1]);
        movq(t, colour[2]);
        punpcklbw(t, colour[1]);
        punpckhbw(colour[2], colour[1]);
        movq(colour[0], t);
        punpcklwd(colour[0], colour[2]);
        punpckhwd(t, colour[2]);
        movq(colour[2], t);
    }

    AsmInt address(this);
    lea(address, Mem32(row + x * BytesPerPixel(format)));
    for (int i = 0; i < (isWide ? 4 : 2); i++) {
        if (i == (isWide ? 2 : 1))
            add(address, Mem32(&m_state.targetPitches[target]));
        AsmWords& value = colour[isWide ? i : i * 2];
        const Mem64 place(address + (isWide ? i % 2 * 8 : 0));
        AsmWords stored(this);
        AsmWords mask(this);
        movq(stored, place);
        movq(mask,
            Mem64(TableEntry(isWide ? static_cast<const void*>(masks.qwords[i])
                    : i             ? masks.highDwords
                                    : masks.dwords,
                passMask, 8)));
        if (!writesAll)
            pand(mask, Mem64(channelMask));
        pand(value, mask);
        pandn(mask, stored);
        por(value, mask);
        movq(place, value);
    }
}

// Of values from 0 to 1, and a little beyond.
void PixelStageBuilder::EmitWriteBytes(int target, AsmInt& row, AsmInt& x, VectorRegister& colour, AsmInt& passMask)
{
    const bool hasAlpha = m_state.TargetFormat(target) == kA8R8G8B8;
    const int writeMask = m_state.ColourWriteMask(target);
    for (int c = 0; c < (hasAlpha ? 4 : 3); c++) {
        mulps(colour[c], LanesOf<BitsOf(255.0f)>());
        cvtps2dq(colour[c], colour[c]);
    }
    AsmFloats& pixels = colour[2];
    AsmFloats high(this);
    packssdw(pixels, colour[0]);
    packssdw(colour[1], hasAlpha ? colour[3] : colour[1]);
    movaps(high, pixels);
    punpcklwd(pixels, colour[1]); // blue and green of all four pixels
    punpckhwd(high, colour[1]);   // red and alpha
    packuswb(pixels, high);
    pshufd(high, pixels, 0xee);
    punpcklwd(pixels, high);
    high.Free();
    colour[0].Free();
    colour[1].Free();
    colour[3].Free();
    AsmInt upper(this);
    AsmInt lower(this);
    AsmInt index(this);
    AsmFloats stored(this);
    AsmFloats mask(this);
    lea(upper, Mem32(row + x * 4));
    mov(lower, Mem32(&m_state.targetPitches[target]));
    add(lower, upper);
    mov(index, passMask);
    shl(index, 4);
    movq(stored, Mem64(upper));
    movhps(stored, Mem64(lower));
    movaps(mask, Mem128(TableEntry(GetLaneMasks().lanes, index, 1)));
    if (writeMask != 15 && (hasAlpha || (writeMask & 7) != 7))
        pand(mask, Mem128(GetLaneMasks().channels[writeMask]));
    pand(pixels, mask);
    pandn(mask, stored);
    por(pixels, mask);
    movlps(Mem64(upper), pixels);
    movhps(Mem64(lower), pixels);
}

void PixelStageBuilder::EmitWriteFloat(int target, AsmInt& row, AsmInt& x, VectorRegister& colour, AsmInt& passMask)
{
    const PixelFormat format = m_state.TargetFormat(target);
    const int writeMask = m_state.ColourWriteMask(target) & (format == kR32F ? 1 : format == kG32R32F ? 3 : 15);
    if (!writeMask)
        return;
    const LaneMasks& masks = GetLaneMasks();
    AsmInt address(this);
    AsmInt index(this);
    mov(index, passMask);
    shl(index, 4);
    mov(address, x);
    shl(address, format == kR32F ? 2 : format == kG32R32F ? 3 : 4);
    add(address, row);
    AsmFloats stored(this);
    AsmFloats mask(this);
    if (format == kR32F) {
        AsmInt lower(this);
        mov(lower, Mem32(&m_state.targetPitches[target]));
        add(lower, address);
        movq(stored, Mem64(address));
        movhps(stored, Mem64(lower));
        movaps(mask, Mem128(TableEntry(masks.lanes, index, 1)));
        andps(colour[0], mask);
        andnps(mask, stored);
        orps(colour[0], mask);
        movlps(Mem64(address), colour[0]);
        movhps(Mem64(lower), colour[0]);
        return;
    }
    const bool isWide = format == kA32B32G32R32F;
    if (isWide) {
        EmitTranspose4(colour[0], colour[1], colour[2], colour[3]);
    } else {
        movaps(colour[2], colour[0]);
        unpcklps(colour[0], colour[1]);
        unpckhps(colour[2], colour[1]);
    }
    for (int i = 0; i < (isWide ? 4 : 2); i++) {
        if (i == (isWide ? 2 : 1))
            add(address, Mem32(&m_state.targetPitches[target]));
        AsmFloats& value = colour[isWide ? i : i * 2];
        const Mem128 place(address + (isWide ? i % 2 * 16 : 0));
        movaps(stored, place);
        movaps(mask,
            Mem128(TableEntry(isWide ? static_cast<const void*>(masks.whole[i])
                    : i              ? masks.highPairs
                                     : masks.pairs,
                index, 1)));
        if (writeMask != (isWide ? 15 : 3))
            andps(mask, Mem128(masks.lanes[isWide ? writeMask : writeMask * 5]));
        andps(value, mask);
        andnps(mask, stored);
        orps(value, mask);
        movaps(place, value);
    }
}

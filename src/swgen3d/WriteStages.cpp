#include "swgen3d/LookupTables.h"
#include "swgen3d/PixelStageBuilder.h"

// The colours of a quad become pixels of a target. Those that don't change, and channels that aren't to be
// written, keep what is there.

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

/*
 * Emits the code that tests a quad's depth and stencil values and writes back what the tests
 * leave. Results travel as masks with one bit per pixel: EmitStencilTest fills stencilMask, while
 * EmitDepthTest clears bits of passMask and stores depth for the pixels that remain.
 * EmitStencilUpdate needs both masks, so its code must follow the two tests. With two-sided
 * stencil both faces are worked out for all four pixels, and masks in the record at m_record
 * choose between them.
 */
#include "swgen3d/LookupTables.h"
#include "swgen3d/PixelStageBuilder.h"

// The tests of a quad against the depth and stencil buffers, and what they leave there.

// ---- depth

void PixelStageBuilder::EmitDepthTest(AsmInt& depthRow, AsmInt& x, AsmFloats& depth, AsmInt& passMask)
{
    if (!m_state.DepthTestActive())
        return;
    const CompareMode mode = m_state.DepthCompareMode();
    const bool isWriting = m_state.DepthWriteActive() && mode != CompareMode::kNever;
    const bool isComparing = mode != CompareMode::kAlways && mode != CompareMode::kNever;

    AsmFloats z(this);
    AsmFloats stored(this);
    AsmFloats passed(this);
    AsmInt upper(this);
    AsmInt lower(this);
    // Depth held in m_depthOutput[0] replaces the depth passed in. z is a copy because merging for
    // the write destroys it.
    movaps(z, m_depthOutput[0].HasSlot() ? m_depthOutput[0] : depth);
    lea(upper, Mem32(depthRow + x * 4));
    mov(lower, Mem32(&m_state.depthPitch));
    add(lower, upper);
    // Writing needs the old values too, as pixels that fail get them back.
    if (isComparing || isWriting) {
        movq(stored, Mem64(upper));
        movhps(stored, Mem64(lower));
    }
    if (isComparing) {
        // The comparison overwrites its first operand, which is the stored depth, so each one is
        // turned round: z < stored is emitted as not (stored <= z), and 0.25 passes against 0.5.
        // The negated forms are also true when a value is not a number.
        movaps(passed, stored);
        switch (mode) {
        case CompareMode::kEqual:
            cmpeqps(passed, z);
            break;
        case CompareMode::kNotEqual:
            cmpneqps(passed, z);
            break;
        case CompareMode::kLess:
            cmpnleps(passed, z);
            break;
        case CompareMode::kLessEqual:
            cmpnltps(passed, z);
            break;
        case CompareMode::kGreater:
            cmpltps(passed, z);
            break;
        default:
            cmpleps(passed, z);
        }
        AsmInt mask(this);
        movmskps(mask, passed);
        // Bits are only cleared, so a pixel already out stays out.
        and_(passMask, mask);
    } else if (mode == CompareMode::kNever) {
        mov(passMask, 0);
    }
    if (!isWriting)
        return;
    AsmInt index(this);
    // Table entries are 16 bytes, more than an address can scale, so a copy of the mask is
    // shifted: mask 5 reads at byte 80.
    mov(index, passMask);
    shl(index, 4);
    movaps(passed, Mem128(TableEntry(GetLaneMasks().lanes, index, 1)));
    andps(z, passed);
    andnps(passed, stored);
    orps(z, passed);
    movlps(Mem64(upper), z);
    movhps(Mem64(lower), z);
}

// ---- stencil

// The four values of a quad follow each other.
void PixelStageBuilder::EmitStencilTest(AsmInt& stencilRow, AsmInt& x, AsmInt& stencilMask)
{
    if (!m_state.StencilTestActive())
        return;
    AsmWords value(this);
    // x must be even, so that x * 2 leads to the four bytes of its quad: x of 6 gives byte 12.
    movd(value, Mem32(stencilRow + x * 2));
    if (!m_state.StencilReadMaskFull())
        pand(value, Mem64(&m_state.stencilReadBytes));
    if (m_state.isTwoSided) {
        AsmWords back(this);
        movq(back, value);
        EmitStencilCompare(value, m_state.front.function);
        EmitStencilCompare(back, m_state.back.function);
        pand(value, Mem64(m_record + int32_t(offsetof(SetupRecord, frontMask))));
        pand(back, Mem64(m_record + int32_t(offsetof(SetupRecord, backMask))));
        por(value, back);
    } else {
        EmitStencilCompare(value, m_state.front.function);
    }
    pmovmskb(stencilMask, value);
    // Only the lower four bytes belong to pixels; the upper ones can be set too, as with kAlways.
    and_(stencilMask, 15);
}

// There are only signed comparisons: both sides have their top bits inverted.
void PixelStageBuilder::EmitStencilCompare(AsmWords& value, CompareMode mode)
{
    // The reference is the left side of each comparison, so kLess passes pixels whose stored value
    // is above it. The bias is needed because 200 as a signed byte is -56 and would lie below 100;
    // with 0x80 added they become 72 and -28.
    const Mem64 reference(&m_state.stencilReferenceBytes);
    const Mem64 biased(&m_state.stencilBiasedBytes);
    switch (mode) {
    case CompareMode::kAlways:
        movq(value, WordsOf<0xffff>());
        break;
    case CompareMode::kNever:
        movq(value, WordsOf<0>());
        break;
    case CompareMode::kEqual:
        pcmpeqb(value, reference);
        break;
    case CompareMode::kNotEqual:
        pcmpeqb(value, reference);
        pxor(value, WordsOf<0xffff>());
        break;
    case CompareMode::kLess:
        paddb(value, WordsOf<0x8080>());
        pcmpgtb(value, biased);
        break;
    case CompareMode::kLessEqual: {
        AsmWords equal(this);
        movq(equal, value);
        pcmpeqb(equal, reference);
        paddb(value, WordsOf<0x8080>());
        pcmpgtb(value, biased);
        por(value, equal);
        break;
    }
    case CompareMode::kGreater: {
        AsmWords greater(this);
        movq(greater, biased);
        paddb(value, WordsOf<0x8080>());
        pcmpgtb(greater, value);
        movq(value, greater);
        break;
    }
    case CompareMode::kGreaterEqual:
        paddb(value, WordsOf<0x8080>());
        pcmpgtb(value, biased);
        pxor(value, WordsOf<0xffff>());
        break;
    }
}

void PixelStageBuilder::EmitStencilOperation(AsmWords& result, AsmWords& stored, StencilOperation operation)
{
    movq(result, stored);
    switch (operation) {
    case StencilOperation::kKeep:
        break;
    case StencilOperation::kZero:
        movq(result, WordsOf<0>());
        break;
    case StencilOperation::kReplace:
        movq(result, Mem64(&m_state.stencilReplacement));
        break;
    case StencilOperation::kIncrementClamped:
        // Stops at 255, where kIncrement wraps to 0.
        paddusb(result, WordsOf<0x0101>());
        break;
    case StencilOperation::kDecrementClamped:
        psubusb(result, WordsOf<0x0101>());
        break;
    case StencilOperation::kInvert:
        pxor(result, WordsOf<0xffff>());
        break;
    case StencilOperation::kIncrement:
        paddb(result, WordsOf<0x0101>());
        break;
    case StencilOperation::kDecrement:
        psubb(result, WordsOf<0x0101>());
        break;
    }
}

void PixelStageBuilder::EmitStencilOpMerge(
    AsmWords& result, AsmWords& stored, const StencilFace& face, AsmInt& passMask, AsmInt& stencilMask)
{
    AsmWords selected(this);
    const auto replaceOutside = [&](StencilOperation operation, AsmInt& mask) {
        AsmWords other(this);
        EmitStencilOperation(other, stored, operation);
        // Pixels in the mask keep result, the others take the operation's value. pandn inverts its
        // first operand, so selected is spent here and loaded afresh on each call.
        movq(selected, Mem64(TableEntry(GetLaneMasks().bytes, mask, 8)));
        pand(result, selected);
        pandn(selected, other);
        por(result, selected);
    };
    EmitStencilOperation(result, stored, face.pass);
    if (m_state.DepthTestActive() && face.depthFail != face.pass)
        replaceOutside(face.depthFail, passMask);
    // This comes last because pixels that fail the stencil test may just have been given the
    // depthFail value. For the same reason it is needed when fail equals pass but not depthFail.
    if (face.fail != face.pass || face.fail != face.depthFail)
        replaceOutside(face.fail, stencilMask);
}

void PixelStageBuilder::EmitStencilUpdate(
    AsmInt& stencilRow, AsmInt& x, AsmInt& stencilMask, AsmInt& passMask, AsmInt& coverage)
{
    if (!m_state.StencilTestActive() || !m_state.stencilWriteMask
        || (m_state.front.KeepsValues() && (!m_state.isTwoSided || m_state.back.KeepsValues())))
        return;
    AsmWords stored(this);
    AsmWords value(this);
    AsmWords other(this);
    movd(stored, Mem32(stencilRow + x * 2));
    EmitStencilOpMerge(value, stored, m_state.front, passMask, stencilMask);
    if (m_state.isTwoSided) {
        EmitStencilOpMerge(other, stored, m_state.back, passMask, stencilMask);
        pand(value, Mem64(m_record + int32_t(offsetof(SetupRecord, frontMask))));
        pand(other, Mem64(m_record + int32_t(offsetof(SetupRecord, backMask))));
        por(value, other);
    }
    if (m_state.stencilWriteMask != 0xff) {
        movq(other, stored);
        pand(value, Mem64(&m_state.stencilWriteBytes));
        pand(other, Mem64(&m_state.stencilKeepBytes));
        por(value, other);
    }
    // All four bytes are stored at once, so pixels outside coverage must get their old values
    // back.
    movq(other, Mem64(TableEntry(GetLaneMasks().bytes, coverage, 8)));
    pand(value, other);
    pandn(other, stored);
    por(value, other);
    movd(Mem32(stencilRow + x * 2), value);
}

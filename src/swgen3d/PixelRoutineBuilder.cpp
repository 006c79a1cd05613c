/*
 * Generates the part of a routine that tests, colours and writes four pixels at once, with one
 * mask bit for each. Conditions on m_state are decided during generation, so a feature that is off
 * leaves no instructions behind. The stencil test comes first, then the shader program and the
 * depth test in an order that depends on the program, then fog, blending and writing, and last the
 * stencil update. The coverage mask tells which pixels take part, passMask which of them may
 * change colour.
 */
#include "swgen3d/PixelRoutineBuilder.h"

// A target whose format is neither here nor in IsFloat gets no colour written by
// EmitColourOutputs.
static bool IsFixedPoint(PixelFormat format)
{
    return format == kX8R8G8B8 || format == kA8R8G8B8 || format == kG16R16 || format == kA16B16G16R16;
}

static bool IsFloat(PixelFormat format)
{
    return format == kR32F || format == kG32R32F || format == kA32B32G32R32F;
}

void PixelRoutineBuilder::EmitPixelBody(Rows& rows, AsmInt& coverage, AsmInt& x, AsmFloats& columns)
{
    AsmInt stencilMask(this);
    AsmInt passMask(this); // the pixels that will be changed
    AsmFloats depth(this);
    AsmFloats fog(this);
    EmitStencilTest(rows.stencil, x, stencilMask);
    // Fog may need the depth even when nothing is tested against it.
    if (m_state.DepthTestActive() || m_state.FogNeedsDepth())
        EmitInterpolate(depth, columns, kDepthPlane, false);

    const ShaderCode* const shader = m_state.pixelShader;
    const bool hasColours = m_state.PixelProcessingActive();
    // A program that takes no pixels away and leaves their depth alone need only run for those
    // that pass the tests.
    const bool testsFirst
        = !hasColours || !(shader->UsesTexKill() || shader->WritesDepth() || m_state.AlphaTestActive());
    // Emitted at most once: ahead of the tests if the program can affect them, otherwise behind
    // the branch, where it is skipped when no pixel passes.
    const auto emitColours = [&] {
        EmitInterpolants(columns, fog);
        TranslatePixelShader(coverage);
        m_w.Free();
        ClampColourOutputs();
        EmitAlphaTest(coverage);
    };
    if (!testsFirst)
        emitColours();
    // If the program has already run, coverage lacks the pixels that it or the alpha test took
    // away.
    mov(passMask, coverage);
    if (m_state.StencilTestActive())
        and_(passMask, stencilMask);
    EmitDepthTest(rows.depth, x, depth, passMask);
    if (hasColours) {
        Hold(passMask);
        // The label below is reached both by the jump and by running through, and the registers
        // must hold the same things either way. The snapshot is taken before the jump and restored
        // just before the label.
        RegisterSnapshot before(this);
        SaveRegisters(before);
        cmp(passMask, 0);
        je(AsmLabel { "depthFail" });
        if (testsFirst)
            emitColours();
        EmitColourOutputs(rows, x, depth, fog, passMask);
        for (VectorRegister& output : m_colourOutputs)
            output.Free();
        m_depthOutput.Free();
        depth.Free();
        fog.Free();
        RestoreRegisters(before);
        DefineLabel("depthFail");
    }
    // Stands behind the label because pixels that fail can change the stencil too. Having
    // coverage, stencilMask and passMask, it can tell a stencil failure from a depth failure.
    EmitStencilUpdate(rows.stencil, x, stencilMask, passMask, coverage);
}

void PixelRoutineBuilder::EmitInterpolants(AsmFloats& columns, AsmFloats& fog)
{
    // The planes hold 1/w, which is linear on the screen; m_w must be ready before the perspective
    // interpolations below.
    if (m_state.AnyPerspectiveInterpolant()) {
        AsmFloats reciprocal(this);
        EmitInterpolate(reciprocal, columns, kReciprocalWPlane, false);
        if (m_state.perspective == Perspective::kExact) {
            movaps(m_w, LanesOf<BitsOf(1.0f)>());
            divps(m_w, reciprocal);
        } else {
            rcpps(m_w, reciprocal);
        }
        // One Newton step, 2w - r * w * w, sharpens the estimate of rcpps. With r = 0.5 and the
        // estimate 1.99 it gives 3.98 - 1.98005 = 1.99995.
        if (m_state.perspective == Perspective::kNearlyExact) {
            mulps(reciprocal, m_w);
            mulps(reciprocal, m_w);
            addps(m_w, m_w);
            subps(m_w, reciprocal);
        }
    }
    for (int i = 0; i < 32; i++) {
        // Planes lie four to a coordinate: i = 13 is component 1 of coordinate 3.
        if (m_state.TexCoordComponentUsed(i / 4, i % 4))
            EmitInterpolate(m_texCoords[i / 4][i % 4], columns, kTexCoordPlanes + i, m_state.TexCoordsPerspective());
    }
    for (int i = 0; i < 8; i++) {
        if (m_state.ColourComponentUsed(i / 4, i % 4))
            EmitInterpolate(m_colours[i / 4][i % 4], columns, kColourPlanes + i, m_state.ColoursPerspective());
    }
    if (m_state.FogUsed())
        EmitInterpolate(fog, columns, kFogPlane, m_state.FogPerspective());
}

void PixelRoutineBuilder::ClampColourOutputs()
{
    for (int i = 0; i < 4; i++) {
        // The first target is needed for the alpha test even when none of its channels is written.
        if (!(m_state.ColourWriteMask(i) || (i == 0 && m_state.AlphaTestActive()))
            || !IsFixedPoint(m_state.TargetFormat(i)))
            continue;
        // Bytes are saturated when they are written.
        if (!IsByteFormat(m_state.TargetFormat(i)) || m_state.EncodesSrgb(i))
            std::fill_n(m_colourOutputs[i].isUnit, 4, false);
        // Clamp skips components marked isUnit, so clearing the marks above forces the clamp for
        // 16-bit and sRGB targets.
        Clamp(m_colourOutputs[i]);
    }
}

void PixelRoutineBuilder::Clamp(VectorRegister& colour)
{
    for (int c = 0; c < 4; c++) {
        if (!colour[c].HasSlot() || colour.isUnit[c])
            continue;
        // maxps returns its second operand when one is NaN, so NaN becomes 0 here.
        maxps(colour[c], LanesOf<0>());
        minps(colour[c], LanesOf<BitsOf(1.0f)>());
        colour.isUnit[c] = true;
    }
}

// The reference is 16 times a number up to 255.
void PixelRoutineBuilder::EmitAlphaTest(AsmInt& coverage)
{
    if (!m_state.AlphaTestActive())
        return;
    AsmWords alpha(this);
    AsmWords t(this);
    AsmFloats& output = m_colourOutputs[0][3];
    // A program that writes no alpha is tested as 0.
    if (!output.HasSlot())
        movaps(output, LanesOf<0>());
    // 4080 is 255 * 16, so alpha keeps four bits below a byte step: 0.5 becomes 2040 and is less
    // than reference 128, which is 2048. Both stay positive in the signed comparisons below.
    EmitFloatToFixed(alpha, output, LanesOf<BitsOf(4080.0f)>());
    const Mem64 reference(m_state.alphaReferenceWords);
    switch (m_state.alphaFunction) {
    case CompareMode::kAlways:
        break;
    case CompareMode::kNever:
        movq(alpha, WordsOf<0>());
        break;
    case CompareMode::kEqual:
        pcmpeqw(alpha, reference);
        break;
    case CompareMode::kNotEqual:
        pcmpeqw(alpha, reference);
        pxor(alpha, WordsOf<0xffff>());
        break;
    // pcmpgtw only knows greater and overwrites its first operand, so less is asked as reference
    // greater than alpha, in a copy. The cases with equality invert the opposite test.
    case CompareMode::kLess:
        movq(t, reference);
        pcmpgtw(t, alpha);
        movq(alpha, t);
        break;
    case CompareMode::kLessEqual:
        pcmpgtw(alpha, reference);
        pxor(alpha, WordsOf<0xffff>());
        break;
    case CompareMode::kGreater:
        pcmpgtw(alpha, reference);
        break;
    case CompareMode::kGreaterEqual:
        movq(t, reference);
        pcmpgtw(t, alpha);
        movq(alpha, t);
        pxor(alpha, WordsOf<0xffff>());
        break;
    }
    AsmInt mask(this);
    // Shrinks each word of ones to a byte of ones, with zeros above, so that pmovmskb yields one
    // bit per pixel: pass, fail, pass, pass gives binary 1101.
    packsswb(alpha, WordsOf<0>());
    pmovmskb(mask, alpha);
    and_(coverage, mask);
}

void PixelRoutineBuilder::EmitColourOutputs(Rows& rows, AsmInt& x, AsmFloats& depth, AsmFloats& fog, AsmInt& passMask)
{
    for (int i = 0; i < 4; i++) {
        const PixelFormat format = m_state.TargetFormat(i);
        if (!m_state.ColourWriteMask(i) || !(IsFixedPoint(format) || IsFloat(format)))
            continue;
        VectorRegister& output = m_colourOutputs[i];
        for (AsmFloats& component : output.components) {
            // Components that the program left unwritten go out as 0.
            if (!component.HasSlot())
                movaps(component, LanesOf<0>());
        }
        // Plain byte targets are blended as floats, like float targets; the other fixed-point ones
        // go through 16-bit words.
        const bool isByte = IsByteFormat(format) && !m_state.EncodesSrgb(i);
        if (IsFloat(format) || isByte) {
            if (i == 0)
                EmitFogFloat(output, fog, depth);
            EmitBlendFloat(i, rows.colour[i], output, x);
            // Fog and blending can leave the range 0 to 1, so the marks are cleared and Clamp
            // works again. Without either, components already marked cost nothing.
            if (m_state.BlendActive() || m_state.FogUsed())
                std::fill_n(output.isUnit, 4, false);
            if (!isByte) {
                EmitWriteFloat(i, rows.colour[i], x, output, passMask);
                continue;
            }
            Clamp(output);
            EmitWriteBytes(i, rows.colour[i], x, output, passMask);
            continue;
        }
        ColourRecord colour(this);
        for (int c = 0; c < 4; c++) {
            EmitFloatToUnorm16(colour[c], output[c]);
            // Each float register is released as soon as its words exist, which leaves room for
            // the next component.
            output[c].Free();
        }
        // Fog and blending below therefore receive colours that are already encoded.
        if (m_state.EncodesSrgb(i))
            EmitLinearToSrgb16(colour);
        if (i == 0)
            EmitFogFixedPoint(colour, fog, depth);
        EmitBlend(i, rows.colour[i], colour, x);
        EmitWriteFixedPoint(i, rows.colour[i], x, colour, passMask);
    }
}

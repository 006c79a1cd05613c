/*
 * Extends the SSE compiler with integer operations, comparisons, rounding, texture sampling and
 * output for groups of fewer than four pixels, and creates the sets of runners. EmitPacked leaves
 * its result in XMM0 for the base class to store, whereas sampling writes several components and
 * stores them itself. Sampling first works out the addresses of four pixels and then unpacks them
 * by the kind of the image, or calls a function for bilinear filtering. What a method declines
 * goes on to the base class, so it must decline before it emits anything.
 */
#include "raster/shader/ShaderJitSSE2.h"

#include "raster/shader/ShaderFastMath.h"
#include "raster/shader/ShaderSampling.h"
#include "raster/shader/WriteMask.h"

#include <algorithm>

using Code = RunnerCode;

ShaderJitSSE2::ShaderJitSSE2(const ShaderOp* ops, const ShaderImage* images)
    : ShaderJitSSE(ops, images)
{
    // The emitted code reads these as memory operands, one value for each lane.
    std::fill_n(m_integerOne, 4, 1);
    std::fill_n(m_byteMask, 4, 0xff);
}

void ShaderJitSSE2::BeginRun()
{
    constexpr uint32_t kDenormalsAreZero = 0x40;
    // Image 0 is the output; textures start at 1.
    for (int k = 1; k < m_boundImages; k++) {
        // The places hold 16-bit numbers, so they are filled only for images that pass IsSmall.
        // EmitSample makes the same test before it uses them.
        if (IsFetched(k) || !IsSmall(m_images[k]))
            continue;
        const ShaderImage& image = m_images[k];
        Places& places = m_places[k];
        std::fill_n(places.xOffset, 4, m_inputs[k].xOffset);
        std::fill_n(places.yOffset, 4, m_inputs[k].yOffset);
        // Four limits for columns, then four for rows, the order in which the packed coordinates
        // lie.
        std::fill_n(places.last, 4, int16_t(image.width - 1));
        std::fill_n(places.last + 4, 4, int16_t(image.height - 1));
        // Pairs of factors for x and y, in units of four bytes. For a byte image with a stride of
        // 8 they are 1 and 2, so pixel (1, 1) has index 1 + 2 = 3.
        for (int i = 0; i < 8; i += 2) {
            places.steps[i] = int16_t(image.PixelSize() / 4);
            places.steps[i + 1] = int16_t(image.stride / 4);
        }
    }
    ShaderJitSSE::BeginRun();
    // Only after the base class has saved the register; otherwise EndRun would restore a value
    // with this bit set.
    _mm_setcsr(_mm_getcsr() | kDenormalsAreZero);
}

void ShaderJitSSE2::EmitOp(const ShaderOp& op)
{
    // Packed sampling fills all four lanes, so within an if the base class takes over.
    if (op.code != ShaderOp::kSample || !IsWholeGroup() || !EmitSample(op))
        ShaderJitSSE::EmitOp(op);
}

// ---- Arithmetic

bool ShaderJitSSE2::EmitPacked(const ShaderOp& op)
{
    switch (op.code) {
    case ShaderOp::kAbs:
        Load(0, op.a);
        // Shifting left and back again drops the sign bit and leaves the others as they were.
        m_code.ShiftLanes(Code::kShiftLeft, 0, 1);
        m_code.ShiftLanes(Code::kShiftRight, 0, 1);
        return true;
    case ShaderOp::kFloatToInt:
        Load(0, op.a);
        // Rounds by the current mode instead of cutting off the fraction.
        m_code.Put(Code::kCvtps2dq, 0, 0);
        return true;
    case ShaderOp::kIntToFloat:
        Load(0, op.a);
        m_code.Put(Code::kCvtdq2ps, 0, 0);
        return true;
    case ShaderOp::kIntAdd:
        return EmitBinary(op.b, Code::kPaddd, op.a);
    case ShaderOp::kIntSubtract:
        return EmitBinary(op.b, Code::kPsubd, op.a);
    case ShaderOp::kOr:
        return EmitBinary(op.b, Code::kOrps, op.a);
    case ShaderOp::kAnd:
        return EmitBinary(op.b, Code::kAndps, op.a);
    case ShaderOp::kXor:
        return EmitBinary(op.b, Code::kXorps, op.a);
    case ShaderOp::kNot:
        Load(1, op.a);
        // A register compared with itself gives all ones, and XOR with those inverts every bit.
        m_code.Put(Code::kPcmpeqd, 0, 0);
        m_code.Put(Code::kXorps, 0, 1);
        return true;
    default:
        return EmitComparison(op) || EmitRounding(op) || ShaderJitSSE::EmitPacked(op);
    }
}

bool ShaderJitSSE2::EmitComparison(const ShaderOp& op)
{
    // All bits where it holds become 1, or the complement does.
    const auto finish = [&](Code::Op last, const auto& one) {
        // The comparison left all ones or all zeros in each lane. ANDPS turns ones into the
        // constant; ANDNPS inverts the mask first, so the constant appears where the comparison
        // failed.
        m_code.Put(last, 0, Field(one));
        return true;
    };
    const auto floats = [&](Code::Condition condition) {
        Load(0, op.b);
        Load(1, op.a);
        m_code.Compare(condition, 0, 1);
        return finish(Code::kAndps, m_integerOne);
    };
    switch (op.code) {
    case ShaderOp::kStep:
        Load(0, op.b);
        Load(1, op.a);
        // The step is 1 unless op.b is less than op.a. Written as the inverse of less, it gives 1
        // for NaN as well.
        m_code.Compare(Code::kIsLess, 0, 1);
        return finish(Code::kAndnps, m_constants[k1]);
    case ShaderOp::kEqual:
        return floats(Code::kIsEqual);
    case ShaderOp::kNotEqual:
        return floats(Code::kIsNotEqual);
    case ShaderOp::kLessThan:
        return floats(Code::kIsLess);
    case ShaderOp::kLessThanEqual:
        return floats(Code::kIsLessEqual);
    case ShaderOp::kIntEqual:
        EmitBinary(op.b, Code::kPcmpeqd, op.a);
        return finish(Code::kAndps, m_integerOne);
    case ShaderOp::kIntNotEqual:
        EmitBinary(op.b, Code::kPcmpeqd, op.a);
        return finish(Code::kAndnps, m_integerOne);
    case ShaderOp::kIntLessThan:
        // SSE2 can only test integers for greater, so op.b < op.a is asked as op.a > op.b, and the
        // case of less or equal is the inverse of op.b > op.a.
        EmitBinary(op.a, Code::kPcmpgtd, op.b);
        return finish(Code::kAndps, m_integerOne);
    case ShaderOp::kIntLessThanEqual:
        EmitBinary(op.b, Code::kPcmpgtd, op.a);
        return finish(Code::kAndnps, m_integerOne);
    case ShaderOp::kClearIfZero:
        m_code.Put(Code::kXorps, 0, 0);
        // Ones where op.a is 0; the inverted mask then lets the old value of op.dst through
        // everywhere else.
        Apply(Code::kPcmpeqd, 0, op.a);
        Apply(Code::kAndnps, 0, op.dst);
        return true;
    case ShaderOp::kSelect:
        Load(0, op.a);
        // Only exactly 1 selects op.b. A condition of 3 selects op.c, just as 0 does.
        m_code.Put(Code::kPcmpeqd, 0, Field(m_integerOne));
        // The second copy of the mask is for op.c, since the AND destroys the first.
        m_code.Put(Code::kMovaps, 1, 0);
        Apply(Code::kAndps, 0, op.b);
        Apply(Code::kAndnps, 1, op.c);
        m_code.Put(Code::kOrps, 0, 1);
        return true;
    default:
        return false;
    }
}

bool ShaderJitSSE2::EmitRounding(const ShaderOp& op)
{
    // Replaces XMM0 by the register minus XMM0. The register is loaded again because a call came
    // before: fract of -0.25 is -0.25 - (-1) = 0.75.
    const auto subtractFrom = [&](int reg) {
        m_code.Put(Code::kMovaps, 1, 0);
        Load(0, reg);
        m_code.Put(Code::kSubps, 0, 1);
        return true;
    };
    switch (op.code) {
    case ShaderOp::kFloor:
    case ShaderOp::kFract:
        Load(0, op.a);
        Call(Sse2Floor4);
        return op.code == ShaderOp::kFloor || subtractFrom(op.a);
    case ShaderOp::kCeil:
        Load(0, op.a);
        Call(Sse2Ceil4);
        return true;
    case ShaderOp::kMod:
        // Computes op.b - op.a * floor(op.b / op.a), so the result takes the sign of the divisor:
        // for -1 and 3 the floor is -1, and -1 + 3 = 2.
        EmitBinary(op.b, Code::kDivps, op.a);
        Call(Sse2Floor4);
        Apply(Code::kMulps, 0, op.a);
        return subtractFrom(op.b);
    default:
        return false;
    }
}

// ---- Sampling

bool ShaderJitSSE2::EmitSample(const ShaderOp& op)
{
    Texels texels;
    // Fetched inputs come first, as they need no coordinates; BeginRun fills no places for them.
    if (IsFetched(op.input)) {
        EmitFetchedTexels(op, texels);
    } else if (!op.flag && IsSmall(m_images[op.input])) {
        EmitNearestTexels(op, texels);
    } else if (op.flag && m_images[op.input].kind == ShaderImage::kBytes) {
        // The six integer arguments in the registers of the System V calling convention. The
        // function writes the components into the shader's registers in memory, so it matters that
        // Call forgets the kept copies.
        m_code.LoadAddress(Code::kEdi, Field(m_images[op.input]));
        m_code.LoadAddress(Code::kEsi, Field(m_inputs[op.input].xOffset));
        m_code.LoadAddress(Code::kEdx, Lane(op.a, 0));
        m_code.LoadAddress(Code::kEcx, Lane(op.b, 0));
        m_code.LoadImmediate(Code::kR8, op.mask);
        m_code.LoadAddress(Code::kR9, Lane(op.dst, 0));
        Call(SampleBilinear8Sse2);
        return true;
    } else {
        return false;
    }
    if (m_images[op.input].kind == ShaderImage::kBytes)
        EmitUnpackBytes(op, texels);
    else
        EmitUnpackTexels(op, texels);
    return true;
}

void ShaderJitSSE2::EmitFetchedTexels(const ShaderOp& op, Texels& texels)
{
    m_code.Put(Code::kLoadWide, Code::kEax, Field(m_inputs[op.input].pixel));
    // Behind the lanes in use the row may end.
    for (int lane = 0; lane < 4; lane++)
        texels[lane] = { Code::kEax, lane < m_laneCount ? lane * m_inputs[op.input].pixelStep : 0 };
}

void ShaderJitSSE2::EmitNearestTexels(const ShaderOp& op, Texels& texels)
{
    const Places& places = m_places[op.input];
    // Gives whole pixels by way of fixed point with 8 bits of fraction. A sum of 1.5 becomes 384
    // and then 1. The signed shift rounds down, so -0.25 becomes -64 and then -1, not 0.
    const auto whole = [&](int xmm, int reg, const float(&offset)[4]) {
        Load(xmm, reg);
        m_code.Put(Code::kAddps, xmm, Field(offset));
        m_code.Put(Code::kAddps, xmm, Field(m_constants[kHalf]));
        m_code.Put(Code::kMulps, xmm, Field(m_constants[k256]));
        m_code.Put(Code::kCvtps2dq, xmm, xmm);
        m_code.ShiftLanes(Code::kShiftRightSigned, xmm, 8);
    };
    whole(0, op.a, places.xOffset);
    whole(1, op.b, places.yOffset);
    // Saturated words stay beyond the edge where they were.
    m_code.Put(Code::kPackssdw, 0, 1);
    m_code.Put(Code::kXorps, 1, 1);
    // Together with the minimum below, this holds columns and rows within the image, so the
    // addresses never leave it.
    m_code.Put(Code::kPmaxsw, 0, 1);
    m_code.Put(Code::kPminsw, 0, Field(places.last));
    // Brings the rows down from the upper half. Interleaved with the columns they form pairs x, y,
    // and PMADDWD multiplies each pair by its steps and adds the products up to one index.
    m_code.Shuffle(1, 0, 0xee);
    m_code.Put(Code::kPunpcklwd, 0, 1);
    m_code.Put(Code::kPmaddwd, 0, Field(places.steps));

    m_code.Put(Code::kLoadWide, Code::kEsi, Field(m_images[op.input].pixels));
    m_code.Shuffle(1, 0, 0xee);
    // Each general register receives two 32-bit indices at once, without a detour through memory.
    m_code.Put(Code::kMovqToGeneral, 0, Code::kEax);
    m_code.Put(Code::kMovqToGeneral, 1, Code::kEcx);
    // The lower index must be taken before the shift below discards it. Both ways extend the sign
    // to 64 bits.
    m_code.Put(Code::kLoadSigned, Code::kEdx, Code::kEax);
    m_code.Put(Code::kLoadSigned, Code::kR8, Code::kEcx);
    m_code.ShiftImmediate(Code::kShiftRightSigned, Code::kEax, 32, true);
    m_code.ShiftImmediate(Code::kShiftRightSigned, Code::kEcx, 32, true);
    // In the order of the lanes: the lower index of each register precedes the upper one.
    const int8_t indices[4] = { Code::kEdx, Code::kEax, Code::kR8, Code::kEcx };
    for (int lane = 0; lane < 4; lane++)
        texels[lane] = { Code::kEsi, 0, indices[lane] };
}

void ShaderJitSSE2::EmitUnpackBytes(const ShaderOp& op, const Texels& texels)
{
    // Gathers four pixels of 4 bytes in XMM0, which stays as it is while each component is cut out
    // in XMM1.
    for (int lane = 0; lane < 4; lane++)
        m_code.Put(Code::kMovd, lane, texels[lane]);
    m_code.Put(Code::kUnpcklps, 0, 1);
    m_code.Put(Code::kUnpcklps, 2, 3);
    m_code.Put(Code::kMovlhps, 0, 2);
    for (int component = 0; component < 4; component++) {
        if (!(op.mask & 8 >> component))
            continue;
        // A pixel reads as alpha, red, green, blue from the top byte down. Red of 0xffff0000 is
        // shifted by 16 to 0xffff, masked to 255 and scaled to 1.
        const int shift = component == 3 ? 24 : 16 - 8 * component;
        m_code.Put(Code::kMovaps, 1, 0);
        if (shift)
            m_code.ShiftLanes(Code::kShiftRight, 1, uint8_t(shift));
        // Alpha is the top byte, so nothing is left above it after the shift.
        if (component != 3)
            m_code.Put(Code::kAndps, 1, Field(m_byteMask));
        m_code.Put(Code::kCvtdq2ps, 1, 1);
        m_code.Put(Code::kMulps, 1, Field(m_constants[kByteScale]));
        Store(1, op.dst + component);
    }
}

void ShaderJitSSE2::EmitUnpackTexels(const ShaderOp& op, const Texels& texels)
{
    const ShaderImage& image = m_images[op.input];
    const bool isFloat = image.kind == ShaderImage::kFloats;
    // Zero for widening words to 32 bits. XMM0 to XMM3 take one pixel each.
    m_code.Put(Code::kXorps, 6, 6);
    for (int lane = 0; lane < 4; lane++) {
        const Address& texel = texels[lane];
        if (!isFloat) {
            m_code.Put(Code::kMovq, lane, texel);
            m_code.Put(Code::kPunpcklwd, lane, 6);
            m_code.Put(Code::kCvtdq2ps, lane, lane);
            m_code.Put(Code::kMulps, lane, Field(m_constants[kByteScale]));
        } else if (image.channels == 4) {
            m_code.Put(Code::kMovups, lane, texel);
        } else {
            // Loads no more than the pixel has, as reading 16 bytes could run past the end of the
            // image. The third of three channels is fetched on its own.
            m_code.Put(image.channels == 1 ? Code::kMovss : Code::kMovq, lane, texel);
            if (image.channels == 3) {
                m_code.Put(Code::kMovss, 7, { texel.base, texel.offset + 8, texel.index });
                m_code.Put(Code::kMovlhps, lane, 7);
            }
        }
    }
    // Serves the other way round here: four pixels become four channels.
    EmitTranspose();
    if (isFloat) {
        // Channels go to the components of the mask in order, and the shorter of the two ends it.
        // Two channels with mask 15 set x and y and leave z and w unchanged.
        for (int k = 0; k < std::min<int>(image.channels, MaskBitCount(op.mask)); k++)
            Store(k, op.dst + MaskBitIndex(k, op.mask));
        return;
    }
    // Words lie as blue, green, red, alpha, so x takes red from XMM2 and z takes blue from XMM0.
    constexpr int kValueOfComponent[4] = { 2, 1, 0, 3 };
    for (int component = 0; component < 4; component++) {
        if (op.mask & 8 >> component)
            Store(kValueOfComponent[component], op.dst + component);
    }
}

// ---- Output

bool ShaderJitSSE2::EmitOutput(const ShaderOp& op)
{
    const ShaderImage& image = m_images[0];
    // Bytes are written here for any number of lanes, but words only for four.
    if (image.kind == ShaderImage::kFloats || (image.kind == ShaderImage::kWords && m_laneCount != 4))
        return ShaderJitSSE::EmitOutput(op);

    // XMM0 to XMM3 are blue, green, red and the alpha, which no colour exceeds.
    m_code.Put(Code::kXorps, 4, 4);
    m_code.Put(Code::kMovaps, 3, Field(m_constants[k1]));
    if (op.mask & 1) {
        Load(5, op.dst + 3);
        m_code.Put(Code::kMaxps, 5, 4);
        // Alpha is now between 0 and 1, NaN having become 0 in the line above.
        m_code.Put(Code::kMinps, 3, 5);
    }
    for (int k = 0; k < 3; k++) {
        const int component = 2 - k;
        if (op.mask & 8 >> component) {
            Load(k, op.dst + component);
            m_code.Put(Code::kMaxps, k, 4);
            m_code.Put(Code::kMinps, k, 3);
        } else {
            // A colour missing from the mask is written as 0.
            m_code.Put(Code::kXorps, k, k);
        }
    }
    for (int k = 0; k < 4; k++) {
        m_code.Put(Code::kMulps, k, Field(m_constants[k255]));
        m_code.Put(Code::kCvtps2dq, k, k);
    }

    const int bits = image.kind == ShaderImage::kWords ? 16 : 8;
    // Green moves above blue and alpha above red. The values are at most 255, so OR can join them
    // without overlap.
    m_code.ShiftLanes(Code::kShiftLeft, 1, uint8_t(bits));
    m_code.ShiftLanes(Code::kShiftLeft, 3, uint8_t(bits));
    m_code.Put(Code::kOrps, 0, 1);
    m_code.Put(Code::kOrps, 2, 3);
    if (image.kind == ShaderImage::kWords) {
        m_code.Put(Code::kMovaps, 1, 0);
        // Interleaving blue and green with red and alpha completes the pixels, two of 8 bytes in
        // each register.
        m_code.Put(Code::kUnpcklps, 0, 2);
        m_code.Put(Code::kUnpckhps, 1, 2);
        m_code.Put(Code::kMovupsTo, 0, { Code::kR15, 0 });
        m_code.Put(Code::kMovupsTo, 1, { Code::kR15, 16 });
    } else {
        m_code.ShiftLanes(Code::kShiftLeft, 2, 16);
        m_code.Put(Code::kOrps, 0, 2);
        if (m_laneCount == 4)
            m_code.Put(Code::kMovupsTo, 0, { Code::kR15, 0 });
        // Writes one pixel at a time, so that three lanes touch 12 bytes and not the 4 behind
        // them. The shuffle rotates the next pixel into the lowest place.
        for (int lane = 0; lane < m_laneCount && m_laneCount < 4; lane++) {
            m_code.Put(Code::kMovdTo, 0, { Code::kR15, 4 * lane });
            m_code.Shuffle(0, 0, 0x39); // the next one
        }
    }
    m_code.AddImmediate(Code::kR15, m_laneCount * image.PixelSize(), true);
    return true;
}

// ---- Sets of runners

ShaderProgram* CreateShaderRunners(const ShaderOp* ops, const ShaderImage* images, bool parallel)
{
    // The first runner stands for the set and holds the others from index 1 on. Without parallel
    // it is the only one. DestroyShaderRunners takes this pointer to release them.
    ShaderProgram* const first = ShaderInterpreter::New<ShaderJitSSE2>(ops, images);
    for (int k = 1; parallel && k < ShaderProgram::kMaxRunners; k++)
        first->m_runners[k] = ShaderInterpreter::New<ShaderJitSSE2>(ops, images);
    return first;
}

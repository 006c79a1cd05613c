/*
 * Emits the parts that vertex routines share: reading stream elements into x, y, z and w,
 * adjusting the position, computing clip flags and writing the results. MakeOutputKey decides
 * which outputs exist, and ForEachOutput walks that same set for stores and copies. With
 * targets[0] set, a vertex goes into a cache entry and from there to the output; without it,
 * straight to the output streams. Formats are settled while code is generated, but addresses and
 * strides are read from the state at run time, so the state must outlive the code.
 */
#include "swgen3d/VertexRoutineBuilder.h"

static constexpr uint32_t kOne = BitsOf(1.0f);

VertexRoutineBuilder::VertexRoutineBuilder(const RenderState& state)
    : ShaderRoutineBuilder(state, VertexFunctions())
    , m_outputs(MakeOutputKey(state))
    , m_output(this)
    , m_index(this)
    , m_cache(this)
    , m_position(this)
    , m_fog(this)
    , m_pointSize(this)
    , m_clipFlags(this)
{
    for (AsmFloats& texCoord : m_texCoords)
        texCoord.SetAssembler(this);
    for (AsmFloats& colour : m_colours)
        colour.SetAssembler(this);
}

// Pre-transformed vertices take precedence over a program, as in EmitVertexBody. Their outputs
// follow from the streams that are set, those of a program from the registers its instructions
// write.
uint32_t VertexRoutineBuilder::MakeOutputKey(const RenderState& state)
{
    uint32_t key = kOutAlways;
    if (state.PreTransformedPosition()) {
        for (int i = 0; i < 2; i++) {
            if (state.inputs[kUsageColour][i].IsPresent())
                key |= kOutColour0 << i;
        }
        // A texture coordinate brings those before it along.
        for (int i = 0; i < 8; i++) {
            // For i = 2 the factor is (2 << 2) - 1 = 7, the bits of coordinates 0, 1 and 2.
            if (state.inputs[kUsageTexCoord][i].IsPresent())
                key |= ((2u << i) - 1) * kOutTexCoord0;
        }
        if (state.inputs[kUsageFog][0].IsPresent())
            key |= kOutFog;
        if (state.inputs[kUsagePointSize][0].IsPresent())
            key |= kOutPointSize;
    } else if (state.vertexShader) {
        static constexpr uint32_t kRasterOutputs[] = { kOutPosition, kOutFog, kOutPointSize };
        for (const ShaderInstruction& instruction : state.vertexShader->Instructions()) {
            const ShaderOperand& destination = instruction.destination;
            if (destination.type == kRasterOutRegister)
                key |= kRasterOutputs[destination.number];
            else if (destination.type == kColourOutRegister)
                key |= kOutColour0 << destination.number;
            else if (destination.type == kTexCoordOutRegister)
                key |= kOutTexCoord0 << destination.number;
        }
    }
    return state.IsPointDraw(true) ? key | kOutPointSize : key;
}

template <class Action> void VertexRoutineBuilder::ForEachOutput(Action action)
{
    for (int i = 0; i < 2; i++) {
        if (m_outputs & kOutColour0 << i)
            action(m_colours[i], offsetof(ProcessedVertex, colours) + sizeof(float[4]) * size_t(i));
    }
    for (int i = 0; i < 8; i++) {
        if (m_outputs & kOutTexCoord0 << i)
            action(m_texCoords[i], offsetof(ProcessedVertex, texCoords) + sizeof(float[4]) * size_t(i));
    }
    if (m_outputs & kOutFog)
        action(m_fog, offsetof(ProcessedVertex, fog));
    if (m_outputs & kOutPointSize)
        action(m_pointSize, offsetof(ProcessedVertex, pointSize));
}

static bool IsSingleNumber(size_t offset)
{
    // Relies on fog and pointSize lying behind the colours and texture coordinates in
    // ProcessedVertex. A four-float output placed behind fog would be stored as one float.
    return offset >= offsetof(ProcessedVertex, fog);
}

// ---- inputs

// Numbers in a stream: how many, how large, whether signed, and what they are multiplied with.
struct StreamType {
    int8_t count;
    int8_t bits;
    bool isSigned;
    // 0 for floats, which need no scaling. Among the other sizes it marks half floats, so 32 bits
    // has to be tested first.
    float scale;
};

static constexpr StreamType kStreamTypes[] = {
    {},
    { 1, 32 },
    { 2, 32 },
    { 3, 32 },
    { 4, 32 },
    { 4, 8, false, 1 / 255.0f }, // a colour: blue, green, red, alpha
    { 4, 8, false, 1 },
    { 2, 16, true, 1 },
    { 4, 16, true, 1 },
    { 4, 8, false, 1 / 255.0f },
    { 2, 16, true, 1 / 32767.0f },
    { 4, 16, true, 1 / 32767.0f },
    { 2, 16, false, 1 / 65535.0f },
    { 4, 16, false, 1 / 65535.0f },
    { 3, 10, false, 1 },
    { 3, 10, true, 1 / 511.0f },
    { 2, 16, true, 0 }, // half floats
    { 4, 16, true, 0 },
};
static constexpr uint32_t kColourType = 5;

// None of the loads reaches beyond the element.
void VertexRoutineBuilder::FetchInput(AsmFloats& destination, const VertexStreamElement& element)
{
    // A variable that already has a value is left alone. This way a program input is loaded once,
    // and a caller that wants to replace a value has to free it first.
    if (destination.HasSlot())
        return;
    if (!element.IsPresent() || element.type >= std::size(kStreamTypes)) {
        movaps(destination, Lanes<0, 0, 0, kOne>());
        return;
    }
    const StreamType& type = kStreamTypes[element.type];
    AsmInt address(this);
    AsmFloats part(this);
    mov(address, m_index);
    imul(address, Mem32(&element.stride));
    add(address, Mem32(&element.address));
    if (type.bits == 32) {
        // Loads of 4 and 8 bytes clear the lanes above them, which the OR at the end needs to put
        // 1 into w. Three floats are joined from 8 + 4 bytes.
        if (type.count == 1) {
            movss(destination, Mem32(address));
        } else if (type.count == 4) {
            movups(destination, Mem128(address));
        } else {
            movq(destination, Mem64(address));
        }
        if (type.count == 3) {
            movss(part, Mem32(address + 8));
            movlhps(destination, part);
        }
    } else if (!type.scale) {
        FetchHalfFloats(destination, address, type.count);
    } else if (type.bits == 10) {
        movd(destination, Mem32(address));
        pshufd(destination, destination, 0);
        // Each field keeps its place within its own lane: x in bits 0 to 9, y in 10 to 19, z in 20
        // to 29. The factors after the conversion undo the shift: y = 5 sits there as 5120, and
        // 5120 / 1024 = 5.
        pand(destination, Lanes<0x3ff, 0xffc00, 0x3ff00000, 0>());
        if (type.isSigned) {
            // Extends the sign within the field: x = 0x3ff becomes 0x1ff, and 0x1ff - 0x200 = -1.
            pxor(destination, Lanes<0x200, 0x80000, 0x20000000, 0>());
            psubd(destination, Lanes<0x200, 0x80000, 0x20000000, 0>());
        }
        cvtdq2ps(destination, destination);
        mulps(destination, Lanes<kOne, BitsOf(1 / 1024.0f), BitsOf(1 / 1048576.0f), 0>());
    } else {
        if (type.bits * type.count == 64)
            movq(destination, Mem64(address));
        else
            movd(destination, Mem32(address));
        if (type.bits == 8)
            punpcklbw(destination, LanesOf<0>());
        if (type.isSigned) {
            // With the word in both halves, the arithmetic shift leaves it sign-extended: 0xfffe
            // becomes 0xfffefffe and then -2.
            punpcklwd(destination, destination);
            psrad(destination, 16);
        } else {
            punpcklwd(destination, LanesOf<0>());
        }
        cvtdq2ps(destination, destination);
        // Memory holds blue first; 0xc6 swaps lanes 0 and 2, so that red ends up in x.
        if (element.type == kColourType)
            pshufd(destination, destination, 0xc6);
    }
    if (type.scale == 1 / 255.0f)
        mulps(destination, LanesOf<BitsOf(1 / 255.0f)>());
    else if (type.scale == 1 / 32767.0f)
        mulps(destination, LanesOf<BitsOf(1 / 32767.0f)>());
    else if (type.scale == 1 / 65535.0f)
        mulps(destination, LanesOf<BitsOf(1 / 65535.0f)>());
    else if (type.scale == 1 / 511.0f)
        mulps(destination, LanesOf<BitsOf(1 / 511.0f)>());
    if (type.count < 4)
        orps(destination, Lanes<0, 0, 0, kOne>());
}

void VertexRoutineBuilder::FetchHalfFloats(AsmFloats& destination, AsmInt& address, int count)
{
    AsmInt half(this);
    // Runs from the last component to the first and moves what is there one lane up each time. For
    // two, y is loaded, shifted to lane 1, and x merged into lane 0.
    for (int i = count - 1; i >= 0; i--) {
        AsmFloats number(this);
        movzx(half, Mem16(address + i * 2));
        movss(number, Mem32(TableEntry(HalfFloatTable(), half, 4)));
        if (i == count - 1) {
            movaps(destination, number);
        } else {
            pslldq(destination, 4);
            orps(destination, number);
        }
    }
}

// ---- the position

void VertexRoutineBuilder::AdjustPosition()
{
    // z becomes 2z - w, which maps 0 to w onto -w to w: with w = 4, z = 0 gives -4 and z = 4 gives
    // 4.
    if (!m_state.targets[0] && m_state.doublesDepth) {
        AsmFloats w(this);
        pshufd(w, m_position, 0xff);
        andps(w, Lanes<0, 0, kAllOnes, 0>());
        mulps(m_position, Lanes<kOne, kOne, BitsOf(2.0f), kOne>());
        subps(m_position, w);
    }
    if (m_state.movesPosition && !m_state.PreTransformedPosition()) {
        AsmFloats offset(this);
        // The offset is multiplied by w because the division by w is still to come: x = 2, w = 4,
        // scale 2 and offset 0.5 give 4 + 2 = 6, and 6 / 4 = 1.5 is 0.5 * 2 + 0.5.
        pshufd(offset, m_position, 0xff);
        mulps(offset, Mem128(m_state.positionOffset));
        mulps(m_position, Mem128(m_state.positionScale));
        addps(m_position, offset);
    }
}

// Bits 0 to 2 say that x, y or z is above w; bits 3 to 5 that x or y is below -w, or z below 0.
// For (-5, 0, 1, 4), x is below -4, so bit 3 is set.
void VertexRoutineBuilder::EmitClipCode()
{
    if (!m_state.targets[0])
        return;
    AsmFloats w(this);
    AsmFloats above(this);
    AsmFloats below(this);
    AsmInt mask(this);
    if (m_state.PreTransformedPosition()) {
        // From pixels and 1/w back to where the vertex was before the division.
        pshufd(w, m_position, 0xff);
        // Lane by lane this works out (position - centre) / (1/w * pixelScale), with 1 as the
        // numerator in the lane of w.
        mulps(w, Mem128(m_state.pixelScale));
        subps(m_position, Mem128(m_state.centre));
        andps(m_position, Lanes<kAllOnes, kAllOnes, kAllOnes, 0>());
        orps(m_position, Lanes<0, 0, 0, kOne>());
        divps(m_position, w);
    }
    pshufd(w, m_position, 0xff);
    movaps(above, w);
    cmpltps(above, m_position);
    movaps(below, w);
    // Makes (-w, -w, 0, w) to compare with. The test is "not less or equal", so a NaN coordinate
    // sets its bit too.
    xorps(below, Lanes<kSignBit, kSignBit, 0, 0>());
    andps(below, Lanes<kAllOnes, kAllOnes, 0, kAllOnes>());
    cmpnleps(below, m_position);
    movmskps(mask, below);
    movmskps(m_clipFlags, above);
    shl(mask, 3);
    or_(m_clipFlags, mask);

    static const struct FiniteFlags {
        FiniteFlags()
        {
            // Only x, y and z count; the bit of w is masked away. The table is static because the
            // generated code holds its address.
            for (int i = 0; i < 16; i++)
                flags[i] = (i & 7) == 7 ? uint32_t(kFinite) : 0;
        }
        uint32_t flags[16];
    } finite;
    movaps(above, m_position);
    andps(above, LanesOf<kNoSignBit>());
    // This is the largest finite float, so infinities and NaN fail the test.
    cmpleps(above, LanesOf<BitsOf(3.40282347e38f)>());
    movmskps(mask, above);
    or_(m_clipFlags, Mem32(TableEntry(finite.flags, mask, 4)));
    if (m_state.PreTransformedPosition())
        and_(m_clipFlags, ~int(kBeyondFar));
}

// ---- the ways out

void VertexRoutineBuilder::StoreCacheEntry(AsmInt& slot, AsmInt& entry)
{
    // Puts 1e-5 into a w of 0 before the position is stored. EmitClipCode has run by then, so the
    // flags come from the w before this change.
    AsmFloats isZero(this);
    movaps(isZero, m_position);
    cmpeqps(isZero, LanesOf<0>());
    andps(isZero, Lanes<0, 0, 0, BitsOf(1e-5f)>());
    orps(m_position, isZero);
    movaps(Mem128(entry), m_position);
    ForEachOutput([&](AsmFloats& value, size_t offset) {
        // maxps returns its second operand when the first is NaN, so the clamp turns NaN into 0.
        if (&value == &m_fog || &value == &m_colours[0] || &value == &m_colours[1]) {
            maxps(value, LanesOf<0>());
            minps(value, LanesOf<kOne>());
        }
        if (IsSingleNumber(offset))
            movss(Mem32(entry + int32_t(offset)), value);
        else
            movaps(Mem128(entry + int32_t(offset)), value);
        value.Free();
    });
    if (m_clipFlags.HasSlot())
        mov(Mem32(entry + int32_t(offsetof(ProcessedVertex, clipFlags))), m_clipFlags);
    // The tag makes the entry a hit for the next call with this index.
    mov(Mem32(m_cache + slot * 4 + int32_t(offsetof(VertexCache, tags))), m_index);
}

void VertexRoutineBuilder::EmitOutput(AsmInt& entry)
{
    if (m_state.targets[0])
        CopyToOutput(entry);
    else
        StreamOutput();
}

// Reads the vertex back from the entry, since after a cache hit no register holds it.
void VertexRoutineBuilder::CopyToOutput(AsmInt& entry)
{
    AsmFloats value(this);
    AsmInt flags(this);
    movaps(value, Mem128(entry));
    movaps(Mem128(m_output), value);
    ForEachOutput([&](AsmFloats&, size_t offset) {
        if (IsSingleNumber(offset)) {
            movss(value, Mem32(entry + int32_t(offset)));
            movss(Mem32(m_output + int32_t(offset)), value);
        } else {
            movaps(value, Mem128(entry + int32_t(offset)));
            movaps(Mem128(m_output + int32_t(offset)), value);
        }
    });
    constexpr int32_t kFlags = offsetof(ProcessedVertex, clipFlags);
    mov(flags, Mem32(entry + kFlags));
    mov(Mem32(m_output + kFlags), flags);
}

// The places in outputs are fixed: 0 position, 1 and 2 colours, 3 to 10 texture coordinates, 11
// fog, 12 point size.
void VertexRoutineBuilder::StreamOutput()
{
    StoreToStream(m_state.outputs[0], m_position);
    ForEachOutput([&](AsmFloats& value, size_t) {
        if (&value == &m_colours[0] || &value == &m_colours[1]) {
            maxps(value, LanesOf<0>());
            minps(value, LanesOf<kOne>());
            StoreToStream(m_state.outputs[1 + (&value - m_colours)], value);
        } else if (&value == &m_fog) {
            StoreToStream(m_state.outputs[11], value);
        } else if (&value == &m_pointSize) {
            StoreToStream(m_state.outputs[12], value);
        } else {
            StoreToStream(m_state.outputs[3 + (&value - m_texCoords)], value);
        }
    });
}

void VertexRoutineBuilder::StoreToStream(const VertexStreamElement& element, AsmFloats& value)
{
    // Only one float and four floats can be written; for other types, 0 included, no code is
    // emitted.
    if (element.type != 1 && element.type != 4)
        return;
    AsmInt address(this);
    mov(address, m_index);
    imul(address, Mem32(&element.stride));
    add(address, Mem32(&element.address));
    if (element.type == 1)
        movss(Mem32(address), value);
    else
        movups(Mem128(address), value);
}

/*
 * Generates the routine for one vertex, either by translating a vertex program or by passing on
 * streams that are already transformed. With targets[0] set, the vertex is first looked up by its
 * index in a direct-mapped cache, and the work is done on a miss. An instruction copies its
 * sources into temporaries, computes a separate result and then merges it into the destination
 * register. The output variables belong to the base class and are stored after the last
 * instruction.
 */
#include "swgen3d/VertexShaderBuilder.h"

#include <algorithm>

VertexShaderBuilder::VertexShaderBuilder(const RenderState& state)
    : VertexRoutineBuilder(state)
    , m_address(this)
    , m_predicate(this)
{
    for (AsmFloats& temp : m_temps)
        temp.SetAssembler(this);
    for (AsmFloats& input : m_inputs)
        input.SetAssembler(this);
}

void VertexShaderBuilder::BuildRoutine()
{
    BeginRoutine();
    // Argument 0, the state, isn't kept: the code addresses the state's fields directly, so a
    // routine belongs to the RenderState it was built with.
    mov(m_output, Argument(1));
    mov(m_index, Argument(2));
    mov(m_cache, Argument(3));
    for (int i = 0; i < 4; i++)
        Argument(i).Free();
    EmitVertexBody();
    EndRoutine();
}

void VertexShaderBuilder::EmitVertexBody()
{
    AsmInt slot(this);
    AsmInt entry(this);
    mov(slot, m_index);
    // Takes the low bits of the index, so kSize has to be a power of two. Indices that lie kSize
    // apart share a slot and displace each other.
    and_(slot, VertexCache::kSize - 1);
    mov(entry, slot);
    imul(entry, int32_t(sizeof(ProcessedVertex)));
    add(entry, m_cache);
    static_assert(offsetof(VertexCache, vertices) == 0);

    Hold(m_cache);
    Hold(slot);
    Hold(m_index);
    // The jump skips everything up to cacheHit. Both ways must reach that label with the same
    // variables in the same registers, so the assignment is noted here and brought back by
    // RestoreRegisters just before the label.
    RegisterSnapshot before(this);
    SaveRegisters(before);
    if (m_state.targets[0]) {
        cmp(m_index, Mem32(m_cache + slot * 4 + int32_t(offsetof(VertexCache, tags))));
        je(AsmLabel { "cacheHit" });
    }
    movaps(m_position, Lanes<0, 0, 0, BitsOf(1.0f)>());
    if (m_outputs & kOutPointSize)
        movss(m_pointSize, Mem32(&m_state.pointSize));
    if (m_state.PreTransformedPosition())
        PassTransformedVertex();
    else
        TranslateVertexShader();
    if (m_outputs & kOutPointSize) {
        maxss(m_pointSize, Mem32(&m_state.minPointSize));
        minss(m_pointSize, Mem32(&m_state.maxPointSize));
    }
    // The clip flags are taken from the adjusted position, so this order matters. Streaming reads
    // the variables and has to come before they are freed; the copy behind the label reads the
    // entry, which is filled after a hit and a miss alike.
    AdjustPosition();
    EmitClipCode();
    if (m_state.targets[0])
        StoreCacheEntry(slot, entry);
    else
        EmitOutput(entry);
    m_position.Free();
    m_clipFlags.Free();
    RestoreRegisters(before);
    DefineLabel("cacheHit");
    if (m_state.targets[0])
        EmitOutput(entry);
}

void VertexShaderBuilder::PassTransformedVertex()
{
    const auto fetch = [&](AsmFloats& output, VertexUsage usage, int index) {
        if (!m_state.inputs[usage][index].IsPresent())
            return;
        // The position and the point size may already hold a default, and FetchInput leaves a
        // variable with a value alone.
        output.Free();
        FetchInput(output, m_state.inputs[usage][index]);
    };
    fetch(m_position, kUsageTransformedPosition, 0);
    for (int i = 0; i < 2; i++)
        fetch(m_colours[i], kUsageColour, i);
    for (int i = 0; i < 8; i++)
        fetch(m_texCoords[i], kUsageTexCoord, i);
    fetch(m_fog, kUsageFog, 0);
    fetch(m_pointSize, kUsagePointSize, 0);
}

// ---- the program

void VertexShaderBuilder::TranslateVertexShader()
{
    // Entry n is what input register n reads as long as no dcl changes it.
    static constexpr InputUsage kDefaultUsages[kInputs]
        = { { kUsagePosition, 0 }, { kUsageBlendWeight, 0 }, { kUsageBlendIndices, 0 }, { kUsageNormal, 0 },
              { kUsagePointSize, 0 }, { kUsageColour, 0 }, { kUsageColour, 1 }, { kUsageTexCoord, 0 },
              { kUsageTexCoord, 1 }, { kUsageTexCoord, 2 }, { kUsageTexCoord, 3 }, { kUsageTexCoord, 4 },
              { kUsageTexCoord, 5 }, { kUsageTexCoord, 6 }, { kUsageTexCoord, 7 }, { kUsagePosition, 1 } };
    std::copy_n(kDefaultUsages, kInputs, m_inputUsages);

    // What a program writes only in part keeps these values in the rest.
    for (const ShaderInstruction& instruction : m_state.vertexShader->Instructions()) {
        const uint32_t type = instruction.destination.type;
        if (type != kRasterOutRegister && type != kColourOutRegister && type != kTexCoordOutRegister)
            continue;
        AsmFloats& output = *DestinationRegister(instruction.destination);
        if (!output.HasSlot())
            movaps(output, Lanes<0, 0, 0, BitsOf(1.0f)>());
    }
    for (const ShaderInstruction& instruction : m_state.vertexShader->Instructions())
        TranslateInstruction(instruction);
    for (AsmFloats& temp : m_temps)
        temp.Free();
    for (AsmFloats& input : m_inputs)
        input.Free();
    m_address.Free();
    m_predicate.Free();
}

void VertexShaderBuilder::TranslateInstruction(const ShaderInstruction& instruction)
{
    switch (instruction.opcode) {
    // These emit no code; the routine reads the literals of a def from vertexConstants.
    case kOpDef:
    case kOpDefI:
    case kOpDefB:
        return;
    case kOpDcl:
        DeclareInput(instruction);
        return;
    default:
        break;
    }
    // Kept apart from the destination, which may be a source as well: r0 = r0.yx has to see the
    // old r0 throughout.
    AsmFloats result(this);
    if (!DestinationRegister(instruction.destination))
        return;
    EmitOperation(instruction, result);
    // Without a slot, EmitOperation had no case for the opcode, and the destination keeps its
    // value.
    if (result.HasSlot())
        WriteDestination(instruction, result);
}

// Changes which stream LoadInput picks for the register. Declarations of other register types have
// no effect, and a usage outside the table is ignored because it would index past the state's
// inputs.
void VertexShaderBuilder::DeclareInput(const ShaderInstruction& instruction)
{
    const uint32_t number = instruction.destination.number;
    if (m_state.targets[0] && instruction.destination.type == kInputRegister && instruction.usage < kUsageCount)
        m_inputUsages[number] = { instruction.usage, instruction.usageIndex };
}

// Null for a register type without a variable to write; TranslateInstruction then drops the whole
// instruction.
AsmFloats* VertexShaderBuilder::DestinationRegister(const ShaderOperand& operand)
{
    switch (operand.type) {
    case kTempRegister:
        return &m_temps[operand.number];
    case kAddressRegister:
        return &m_address;
    case kRasterOutRegister:
        return operand.number == 0 ? &m_position : operand.number == 1 ? &m_fog : &m_pointSize;
    case kColourOutRegister:
        return &m_colours[operand.number];
    case kTexCoordOutRegister:
        return &m_texCoords[operand.number];
    case kPredicateRegister:
        return &m_predicate;
    default:
        return nullptr;
    }
}

// Entry m has the lanes set whose bits are set in m.
struct WriteMasks {
    WriteMasks()
    {
        // For m = 5 the lanes x and z are all ones. The rows are aligned because movaps reads them
        // from memory.
        for (unsigned m = 0; m < 16; m++) {
            for (int i = 0; i < 4; i++)
                lanes[m][i] = m >> i & 1 ? ~0u : 0;
        }
    }
    alignas(16) uint32_t lanes[16][4];
};

static const uint32_t* WriteMask(int mask)
{
    static const WriteMasks masks;
    return masks.lanes[mask];
}

void VertexShaderBuilder::WriteDestination(const ShaderInstruction& instruction, AsmFloats& value)
{
    const ShaderOperand& operand = instruction.destination;
    AsmFloats& destination = *DestinationRegister(operand);
    int mask = operand.mask;
    // These write the same components whatever the mask says.
    switch (instruction.opcode) {
    case kOpDst:
    case kOpM4x4:
    case kOpM3x4:
        mask = 15;
        break;
    case kOpM4x3:
    case kOpM3x3:
        mask = 7;
        break;
    case kOpM3x2:
    case kOpSinCos:
        mask = 3;
        break;
    default:
        break;
    }
    if (operand.isSaturated) {
        maxps(value, LanesOf<0>());
        minps(value, LanesOf<BitsOf(1.0f)>());
    }
    if (mask == 15 && !instruction.isPredicated) {
        movaps(destination, value);
        return;
    }
    // Blends without a branch: (value & lanes) | (destination & ~lanes). With mask 2, old (1, 2,
    // 3, 4) and new (9, 9, 9, 9) give (1, 9, 3, 4).
    AsmFloats lanes(this);
    movaps(lanes, Mem128(WriteMask(mask)));
    if (instruction.isPredicated) {
        AsmFloats predicate(this);
        // A predicate that was never set counts as false in all lanes, or as true if negated.
        if (m_predicate.HasSlot())
            movaps(predicate, m_predicate);
        else
            movaps(predicate, LanesOf<0>());
        if (instruction.isPredicateNegated)
            xorps(predicate, LanesOf<kAllOnes>());
        andps(lanes, predicate);
    }
    if (!destination.HasSlot())
        movaps(destination, LanesOf<0>());
    andps(value, lanes);
    andnps(lanes, destination);
    orps(value, lanes);
    movaps(destination, value);
}

// ---- sources

AsmFloats& VertexShaderBuilder::LoadInput(uint32_t number)
{
    // The first instruction that reads the register emits the load; later ones find the variable
    // filled and reuse it.
    const InputUsage& usage = m_inputUsages[number];
    FetchInput(m_inputs[number], m_state.inputs[usage.usage][usage.index]);
    return m_inputs[number];
}

// No index leads out of the constants: the one behind the last stands for all that are wrong.
void VertexShaderBuilder::FetchConstant(AsmFloats& result, const ShaderOperand& operand, int row)
{
    const int number = int(operand.number) + row;
    if (!operand.isRelative) {
        movaps(result, Mem128(m_state.vertexConstants[number]));
        return;
    }
    constexpr int kBehindLast = std::size(decltype(m_state.vertexConstants) {}) - 1;
    AsmInt index(this);
    AsmInt limit(this);
    AsmFloats component(this);
    // Multiplying by 0x55 repeats the two-bit selector for all four lanes: 2 becomes 0xaa.
    if (m_address.HasSlot())
        pshufd(component, m_address, operand.relativeComponent * 0x55);
    else
        movaps(component, LanesOf<0>());
    cvtss2si(index, component);
    add(index, number);
    mov(limit, kBehindLast);
    // The comparison is unsigned and so catches negative indices too: 5 with an address of -7
    // gives -2, which reads as 4294967294 and is replaced by kBehindLast. cmova takes no
    // immediate, hence the register for the limit.
    cmp(index, limit);
    cmova(index, limit);
    shl(index, 4);
    movaps(result, Mem128(TableEntry(m_state.vertexConstants, index, 1)));
}

void VertexShaderBuilder::FetchSource(AsmFloats& result, const ShaderOperand& operand, int row)
{
    // A temporary that nothing has written yet reads as 0, as does a register type not handled
    // here.
    const uint32_t number = operand.number + uint32_t(row);
    if (operand.type == kConstRegister)
        FetchConstant(result, operand, row);
    else if (operand.type == kInputRegister)
        movaps(result, LoadInput(number));
    else if (operand.type == kTempRegister && m_temps[number].HasSlot())
        movaps(result, m_temps[number]);
    else
        movaps(result, LanesOf<0>());
    ShuffleDwords(result, result, operand.mask);
    if (operand.modifier == kNegate)
        xorps(result, LanesOf<kSignBit>());
}

void VertexShaderBuilder::FetchScalar(AsmFloats& result, const ShaderOperand& operand)
{
    ShaderOperand first = operand;
    // A swizzle of 0x1b names w first: 0x1b & 3 = 3, and 3 * 0x55 = 0xff selects w for all lanes.
    first.mask = uint8_t((operand.mask & 3) * 0x55);
    FetchSource(result, first);
}

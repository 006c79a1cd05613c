/*
 * Reads Direct3D shader programs, up to major version 2, from their tokens. CountVertexShader and
 * CountPixelShader walk a program without keeping anything and refuse what can't be used;
 * ShaderCode then walks the same tokens again and keeps the decoded instructions. Both go through
 * TokenWalker and DecodeInstruction, so they see the same instructions. ShaderCode checks nothing
 * itself: it relies on the counting functions having accepted the program. Its later passes mark
 * where registers are used for the last time and, for pixel shaders, which input components are
 * read.
 */
#include "swgen3d/ShaderCode.h"

#include <algorithm>
#include <atomic>

static constexpr uint32_t kVertexToken = 0xfffe;
static constexpr uint32_t kPixelToken = 0xffff;
static constexpr uint32_t kEndToken = 0xffff;
static constexpr uint32_t kCommentOpcode = 0xfffe;
static constexpr uint32_t kTexldOpcodes[] = { 64, 66 }; // longer in version 1.4

// Parameters of an instruction before version 2; 255: there is no such instruction.
static constexpr uint8_t kOldLengths[]
    = { 0, 2, 3, 3, 4, 3, 2, 2, 3, 3, 3, 3, 3, 3, 2, 2, 2, 3, 4, 2, 3, 3, 3, 3, 3, 1, 2, 2, 0, 0, 1, 2, 3, 3, 4, 2, 2,
          4, 1, 0, 1, 2, 0, 0, 0, 2, 2, 2, 5, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255,
          1, 1, 1, 2, 2, 2, 2, 2, 2, 2, 2, 255, 3, 2, 2, 2, 4, 5, 2, 2, 2, 2, 2, 1, 4, 3, 4, 2, 2, 5, 3, 3, 2 };
// Opcodes 0 to 96 index the table directly, so one entry more or less would shift the lengths
// behind it.
static_assert(std::size(kOldLengths) == 97);

// The tokens of a program, one instruction after the other.
class TokenWalker {
public:
    // The version token is taken off here, so the rest starts at an instruction. Without tokens
    // the version stays 0 and the walk ends at once, not whole.
    explicit TokenWalker(std::span<const uint32_t> tokens)
        : m_rest(tokens)
    {
        if (!m_rest.empty()) {
            m_version = m_rest[0] & 0xffff;
            m_rest = m_rest.subspan(1);
        }
    }

    // Finds the next instruction behind comments. False at the end token and when the program
    // breaks off or is none.
    bool Next()
    {
        while (!m_rest.empty() && m_rest[0] != kEndToken) {
            const uint32_t token = m_rest[0];
            const uint32_t opcode = token & 0xffff;
            const size_t length = opcode == kCommentOpcode ? token >> 16 & 0x7fff : LengthOf(token);
            // The length leaves out the instruction's own token: with a length of 3, four tokens
            // must be left. An unknown opcode has the length SIZE_MAX and ends the walk here too.
            if (length >= m_rest.size())
                return false;
            m_instruction = m_rest.subspan(0, length + 1);
            m_rest = m_rest.subspan(length + 1);
            if (opcode != kCommentOpcode)
                return true;
        }
        // The loop ends at the end token or when nothing is left. Only the first leaves a token
        // behind.
        m_isWhole = !m_rest.empty();
        return false;
    }

    // Means something only after Next() has returned false.
    bool IsWhole() const { return m_isWhole; }
    uint32_t Version() const { return m_version; }
    // A view into the caller's tokens, which must outlive it.
    std::span<const uint32_t> Instruction() const { return m_instruction; } // its own token first

private:
    size_t LengthOf(uint32_t token) const
    {
        // From version 2 on, an instruction carries its own length in bits 24 to 27.
        if (m_version >= 0x200)
            return token >> 24 & 15;
        const uint32_t opcode = token & 0xffff;
        if (opcode >= std::size(kOldLengths) || kOldLengths[opcode] == 255)
            return SIZE_MAX;
        const bool isLonger = m_version == 0x104 && std::ranges::count(kTexldOpcodes, opcode);
        return size_t(kOldLengths[opcode]) + isLonger;
    }

    std::span<const uint32_t> m_rest;
    std::span<const uint32_t> m_instruction;
    uint32_t m_version = 0;
    bool m_isWhole = false;
};

// ---- decoding

static ShaderOperand DecodeOperand(uint32_t token)
{
    ShaderOperand operand;
    operand.number = token & 0x7ff;
    // The type is split: its lower three bits lie at bit 28, the upper two at bit 11. Type 10 is
    // stored as 2 at bit 28 and 1 at bit 11.
    operand.type = (token >> 28 & 7) | (token >> 8 & 0x18);
    operand.isRelative = token >> 13 & 1;
    return operand;
}

static ShaderOperand DecodeDestination(uint32_t token)
{
    ShaderOperand operand = DecodeOperand(token);
    operand.mask = token >> 16 & 15;
    operand.isSaturated = token >> 20 & 1;
    operand.isPartialPrecision = token >> 21 & 1;
    return operand;
}

static ShaderOperand DecodeSource(uint32_t token)
{
    ShaderOperand operand = DecodeOperand(token);
    // For a source, mask holds the swizzle, two bits a component from the lowest up: 0xe4 reads x,
    // y, z, w in order.
    operand.mask = uint8_t(token >> 16);
    operand.modifier = token >> 24 & 15;
    return operand;
}

static bool IsDefinition(uint32_t opcode)
{
    return opcode == kOpDef || opcode == kOpDefI || opcode == kOpDefB;
}

static ShaderInstruction DecodeInstruction(std::span<const uint32_t> tokens, bool isPixelShader, uint32_t version)
{
    ShaderInstruction instruction;
    const uint32_t first = tokens[0];
    instruction.opcode = first & 0xffff;
    instruction.control = first >> 16 & 0xff;
    instruction.isPredicated = first >> 28 & 1;
    size_t next = 1;
    // Gives 0 behind the last token, so an instruction that is too short is never read beyond its
    // end.
    const auto take = [&]() { return next < tokens.size() ? tokens[next++] : 0; };
    if (instruction.opcode == kOpDcl) {
        const uint32_t declaration = take();
        // A declaration has its own token before the register. The fields for samplers and for
        // other inputs are all taken from it, whichever of them applies.
        instruction.textureType = declaration >> 27 & 15;
        instruction.usage = declaration & 31;
        instruction.usageIndex = declaration >> 16 & 15;
        instruction.destination = DecodeDestination(take());
        return instruction;
    }
    // The first parameter counts as the destination even where the instruction only reads it, as
    // texkill does. FindInputUse allows for that.
    if (tokens.size() > 1)
        instruction.destination = DecodeDestination(take());
    // Literals are plain numbers. They must not get to the decoding of sources, which would take
    // their bits for registers.
    if (IsDefinition(instruction.opcode)) {
        for (uint32_t& literal : instruction.literals)
            literal = take();
        return instruction;
    }
    // The predicate's token stands between the destination and the sources, so it has to be taken
    // even though only its modifier is kept.
    if (instruction.isPredicated)
        instruction.isPredicateNegated = (take() >> 24 & 15) == kNot;
    for (ShaderOperand& source : instruction.sources) {
        if (next >= tokens.size())
            break;
        source = DecodeSource(take());
        // Here another token with the address register follows the source. If it weren't taken, it
        // would pass for the next source.
        if (source.isRelative && !isPixelShader && version >= 0x200) {
            const uint32_t address = take();
            source.relativeType = DecodeOperand(address).type;
            source.relativeComponent = address >> 16 & 3;
        }
    }
    return instruction;
}

// ---- what can be used

int MatrixRows(uint32_t opcode)
{
    // The count of registers that the second source covers, starting at its number. It is the last
    // digit of the name: m3x4 takes four registers and reads three components of each.
    switch (opcode) {
    case kOpM4x4:
    case kOpM3x4:
        return 4;
    case kOpM4x3:
    case kOpM3x3:
        return 3;
    case kOpM3x2:
        return 2;
    default:
        return 1;
    }
}

// Registers of this type have numbers below count. Types that a table doesn't list are refused.
struct RegisterCount {
    uint32_t type;
    uint32_t count;
};

static constexpr RegisterCount kVertexRegisters[] = { { kTempRegister, 32 }, { kInputRegister, 16 },
    { kConstRegister, 256 }, { kAddressRegister, 1 }, { kRasterOutRegister, 3 }, { kColourOutRegister, 2 },
    { kTexCoordOutRegister, 8 }, { 7, 16 }, { 14, 16 }, { kPredicateRegister, 1 } };
static constexpr RegisterCount kPixelRegisters[] = { { kTempRegister, 32 }, { kInputRegister, 2 },
    { kConstRegister, 32 }, { kTextureRegister, 8 }, { 7, 16 }, { kPixelColourRegister, 4 }, { kDepthOutRegister, 1 },
    { kSamplerRegister, 16 }, { 14, 16 }, { kPredicateRegister, 1 } };

static bool HasRegisters(std::span<const RegisterCount> counts, const ShaderOperand& operand, int rows)
{
    // An operand that the instruction doesn't have.
    if (operand.type == kNoRegister)
        return true;
    return std::ranges::any_of(counts, [&](const RegisterCount& entry) {
        // The last register of a matrix must exist as well: of 256 constants, four rows may start
        // at 252 but not at 253.
        return entry.type == operand.type && operand.number + uint32_t(rows) <= entry.count;
    });
}

static bool IsRefusedForVertices(uint32_t opcode)
{
    return (opcode >= 64 && opcode <= 77) || (opcode >= 82 && opcode <= 93) || opcode == 95;
}

static bool IsRefusedForPixels(uint32_t opcode)
{
    return (opcode >= 25 && opcode <= 30) || (opcode >= 38 && opcode <= 46) || opcode == 75 || opcode == 95
        || opcode == 96;
}

static int CountShader(std::span<const uint32_t> tokens, bool isPixelShader)
{
    // The upper half of the first token tells the kind of program, and the byte below it the major
    // version.
    if (tokens.empty() || tokens[0] >> 16 != (isPixelShader ? kPixelToken : kVertexToken) || (tokens[0] >> 8 & 255) > 2)
        return 0;
    const std::span<const RegisterCount> counts = isPixelShader ? std::span<const RegisterCount>(kPixelRegisters)
                                                                : std::span<const RegisterCount>(kVertexRegisters);
    TokenWalker walker(tokens);
    // The version and end tokens count as one each, so three instructions give 5. Comments aren't
    // counted. An accepted program has at least 2, which leaves 0 to mean refusal.
    int count = 2;
    for (; walker.Next(); count++) {
        const ShaderInstruction instruction = DecodeInstruction(walker.Instruction(), isPixelShader, walker.Version());
        if (isPixelShader ? IsRefusedForPixels(instruction.opcode) : IsRefusedForVertices(instruction.opcode))
            return 0;
        if (!HasRegisters(counts, instruction.destination, 1) || instruction.destination.isRelative)
            return 0;
        for (int i = 0; i < 4; i++) {
            const ShaderOperand& source = instruction.sources[i];
            if (!HasRegisters(counts, source, i == 1 ? MatrixRows(instruction.opcode) : 1))
                return 0;
            // Only constants of vertex shaders can be addressed relatively, and only through the
            // address register. MarkLastUses counts on both.
            if (source.isRelative
                && (isPixelShader || source.type != kConstRegister || source.relativeType != kAddressRegister))
                return 0;
        }
        // FindInputUse uses the second source's number as an index into the sampler types, so it
        // has to be a sampler.
        if (instruction.opcode == kOpTexLd
            && (instruction.sources[1].type != kSamplerRegister || instruction.sources[0].type == kSamplerRegister))
            return 0;
    }
    return walker.IsWhole() ? count : 0;
}

int CountVertexShader(std::span<const uint32_t> tokens)
{
    return CountShader(tokens, false);
}

int CountPixelShader(std::span<const uint32_t> tokens)
{
    return CountShader(tokens, true);
}

// ---- what a program does

ShaderCode::ShaderCode(std::span<const uint32_t> tokens)
    : m_isPixelShader(tokens[0] >> 16 == kPixelToken)
    , m_version(tokens[0] & 0xffff)
{
    // Shared by all programs and atomic, so programs made on several threads get different
    // numbers. The first is 1.
    static std::atomic<int> s_lastSerial;
    m_serial = ++s_lastSerial;
    TokenWalker walker(tokens);
    while (walker.Next())
        m_instructions.push_back(DecodeInstruction(walker.Instruction(), m_isPixelShader, m_version));
    MarkLastUses();
    if (m_isPixelShader)
        FindInputUse();
}

void ShaderCode::MarkLastUses()
{
    // Register numbers index this without a check; the tables of CountShader keep them below 256,
    // the rows of a matrix included.
    bool isSeen[4][256] = {}; // by type and number
    // Which constant a relative source reads is known only while the program runs, so no constant
    // may count as used up. The address register isn't among the sources and would be missed
    // otherwise.
    for (const ShaderInstruction& instruction : m_instructions) {
        for (const ShaderOperand& source : instruction.sources) {
            if (source.type == kConstRegister && source.isRelative) {
                std::ranges::fill(isSeen[kConstRegister], true);
                isSeen[kAddressRegister][0] = true;
            }
        }
    }
    const auto mark = [&](ShaderOperand& operand, int rows) {
        // Only the types with a row in isSeen are followed.
        if (operand.type > kTextureRegister)
            return;
        operand.isLastUse = !isSeen[operand.type][operand.number];
        // The other rows of a matrix stay until the end of the program.
        std::fill_n(&isSeen[operand.type][operand.number], rows, true);
    };
    // Backwards, so the first time that a register turns up is its last use.
    for (auto instruction = m_instructions.rbegin(); instruction != m_instructions.rend(); ++instruction) {
        if (instruction->opcode == kOpDcl || IsDefinition(instruction->opcode))
            continue;
        // An instruction writes after it has read, so going backwards its destination comes first:
        // in add r0, r0, r1 the written r0 can get the mark, the r0 that is read can't. Of two
        // equal sources, the first one gets it.
        mark(instruction->destination, 1);
        for (int i = 0; i < 4; i++)
            mark(instruction->sources[i], i == 1 ? MatrixRows(instruction->opcode) : 1);
    }
}

// The components that a swizzle reads where the mask is set.
static int ReadComponents(uint8_t swizzle, int mask)
{
    // With the swizzle y, x, z, w and a mask of 1, the result is 2: the first component comes from
    // y.
    int components = 0;
    for (int i = 0; i < 4; i++) {
        if (mask >> i & 1)
            components |= 1 << (swizzle >> i * 2 & 3);
    }
    return components;
}

void ShaderCode::MarkInput(const ShaderOperand& source, int offset, int components)
{
    // Four bits a register: x and y of texture register 2 set 0x300. The limits also keep the rows
    // of a matrix from being shifted out of the word.
    const uint32_t number = source.number + uint32_t(offset);
    if (source.type == kInputRegister && number < kColourInputs)
        m_colourUse |= uint32_t(components) << number * 4;
    else if (source.type == kTextureRegister && number < kTexCoords)
        m_texCoordUse |= uint32_t(components) << number * 4;
}

void ShaderCode::FindInputUse()
{
    static constexpr int kX = 1, kXY = 3, kXYZ = 7, kAll = 15;
    for (const ShaderInstruction& instruction : m_instructions) {
        const ShaderOperand& destination = instruction.destination;
        if (instruction.opcode == kOpDcl) {
            // Must be known before the first texld that uses the sampler, which the single walk
            // finds only if the declaration comes earlier.
            if (destination.type == kSamplerRegister)
                m_samplerTypes[destination.number] = instruction.textureType;
            continue;
        }
        if (IsDefinition(instruction.opcode))
            continue;
        m_writesDepth |= instruction.opcode == 84 || instruction.opcode == 87 || destination.type == kDepthOutRegister;
        m_usesTexKill |= instruction.opcode == kOpTexKill;
        // The destination of texkill is really its source. Below, a write with the mask 3 keeps z
        // and w and so reads 12; a predicated one may write nothing and so reads all four.
        if (instruction.opcode == kOpTexKill)
            MarkInput(destination, 0, m_version >= 0x200 ? kAll : kXYZ);
        // What an instruction keeps of an input, it reads.
        else if (instruction.isPredicated || destination.mask != kAll)
            MarkInput(destination, 0, kAll & ~(instruction.isPredicated ? 0 : destination.mask));
        for (int i = 0; i < 4; i++) {
            const ShaderOperand& source = instruction.sources[i];
            switch (instruction.opcode) {
            case kOpMov:
            case kOpAdd:
            case kOpSub:
            case kOpMad:
            case kOpMul:
            case kOpMin:
            case kOpMax:
            case kOpLrp:
            case kOpFrc:
            case kOpAbs:
            case 80:
            case kOpCmp:
            case kOpSetP:
                // These work component by component, so only what ends up in the destination is
                // read.
                MarkInput(source, 0, ReadComponents(source.mask, destination.mask));
                break;
            case kOpDp3:
                MarkInput(source, 0, ReadComponents(source.mask, kXYZ));
                break;
            case kOpNrm:
                // The length takes three components, whatever is written. A fourth is read only if
                // it is written.
                MarkInput(source, 0, ReadComponents(source.mask, destination.mask | kXYZ));
                break;
            case kOpDp2Add:
                // The third source is a single number, the component that its swizzle puts first:
                // with w in all places, only w is marked.
                MarkInput(source, 0, ReadComponents(source.mask, i == 2 ? kX : kXY));
                break;
            case kOpM4x4:
            case kOpM4x3:
            case kOpM3x4:
            case kOpM3x3:
            case kOpM3x2: {
                // Depends on the numbers of the opcodes: both with four columns must come before
                // those with three.
                const int columns = instruction.opcode <= kOpM4x3 ? kAll : kXYZ;
                for (int row = 0; row < (i == 1 ? MatrixRows(instruction.opcode) : 1); row++)
                    MarkInput(source, row, ReadComponents(source.mask, columns));
                break;
            }
            case kOpTexLd: {
                const uint32_t sampler = instruction.sources[1].number;
                const uint32_t type = m_samplerTypes[sampler];
                // The declared type decides how many coordinates there are. Projection and bias
                // take one more number from w, so a projected lookup of type 2 reads 3 | 8 = 11.
                int components = type == 1 ? kX : type == 2 ? kXY : kXYZ;
                if (instruction.control & (kTexProject | kTexBias))
                    components |= 8;
                MarkInput(source, 0, components);
                break;
            }
            default:
                // For opcodes that aren't listed, all that the swizzle names counts as read, which
                // may be too much but not too little.
                MarkInput(source, 0, ReadComponents(source.mask, kAll));
            }
        }
    }
}

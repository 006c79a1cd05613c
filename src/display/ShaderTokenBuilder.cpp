/*
 * Builds pixel shader programs as arrays of 32-bit tokens, and writes the program that turns a
 * video frame into colours. The register functions pack operands, the Append methods put an
 * instruction token in front of its operands, and MakeRoom lets the array grow.
 * BuildVideoConversionShader goes by ranges of the format number: it moves a constant, samples one
 * packed texture, or has ConvertPlanes combine luma and chroma. The version token must be pushed
 * before the first DefineConstant, which inserts right behind it.
 */
#include "display/ShaderTokenBuilder.h"

#include <cstring>
#include <initializer_list>

// ---- Operands

static uint32_t EncodeRegister(ShaderRegister reg)
{
    const uint32_t type = uint32_t(reg.type);
    // The type is split: its low three bits go to bits 28 to 30, the next two to bits 11 and 12. A
    // sampler, type 10, gives 0x20000000 and 0x800, so sampler 0 becomes 0xa0000800.
    return 0x80000000 | uint32_t(reg.number & 0x7ff) | (type & 0x18) << 8 | (type & 7) << 28;
}

uint32_t SourceRegister(ShaderRegister reg, int swizzle, int modifier)
{
    return EncodeRegister(reg) | uint32_t(swizzle) << 16 | uint32_t(modifier) << 24;
}

uint32_t DestinationRegister(ShaderRegister reg, int mask, int modifier, int shift)
{
    return EncodeRegister(reg) | uint32_t(mask) << 16 | uint32_t(modifier) << 20 | uint32_t(shift) << 24;
}

// ---- Tokens

void ShaderTokenBuilder::MakeRoom(int count)
{
    if (m_count + count <= m_capacity)
        return;
    // Both forms give more than is needed. A first Push allocates 16 tokens; the seventeenth makes
    // it (16 + 1 + 32) & ~31 = 32, and the thirty-third 64.
    const int capacity = m_capacity ? (m_capacity + count + 32) & ~31 : 16 + (count & ~15);
    auto* tokens = static_cast<uint32_t*>(FixedNewArray(size_t(capacity), sizeof(uint32_t)));
    // Before the first allocation there is no old array to copy from.
    if (m_count)
        std::memcpy(tokens, m_tokens, size_t(m_count) * sizeof(uint32_t));
    FixedFree(m_tokens);
    m_tokens = tokens;
    m_capacity = capacity;
}

void ShaderTokenBuilder::Push(uint32_t token)
{
    MakeRoom(1);
    m_tokens[m_count++] = token;
}

void ShaderTokenBuilder::AppendInstruction(int opcode, int length, int control)
{
    // Room for the operands is made here too, so pushing them does not reallocate again.
    MakeRoom(length + 2);
    // The opcode takes the low 16 bits and the length starts at bit 24: a mov with two operands is
    // 0x02000001.
    Push(uint32_t(opcode) | uint32_t(control) << 16 | uint32_t(length) << 24);
}

static void Append(ShaderTokenBuilder& out, int opcode, std::initializer_list<uint32_t> operands)
{
    out.AppendInstruction(opcode, int(operands.size()));
    for (uint32_t operand : operands)
        out.Push(operand);
}

void ShaderTokenBuilder::AppendMov(uint32_t destination, uint32_t source)
{
    Append(*this, kMov, { destination, source });
}
void ShaderTokenBuilder::AppendAdd(uint32_t destination, uint32_t a, uint32_t b)
{
    Append(*this, kAdd, { destination, a, b });
}
void ShaderTokenBuilder::AppendMul(uint32_t destination, uint32_t a, uint32_t b)
{
    Append(*this, kMul, { destination, a, b });
}
void ShaderTokenBuilder::AppendMad(uint32_t destination, uint32_t a, uint32_t b, uint32_t c)
{
    Append(*this, kMad, { destination, a, b, c });
}
void ShaderTokenBuilder::AppendTexld(uint32_t destination, uint32_t coordinates, int sampler)
{
    Append(*this, kTexld, { destination, coordinates, SourceRegister({ sampler, ShaderRegister::kSampler }) });
}

void ShaderTokenBuilder::AppendSamplerDcl(int textureType, uint32_t destination)
{
    // The texture type starts at bit 27, so a 2D texture gives 0x90000000 and an input, with type
    // 0, plain 0x80000000.
    Append(*this, kDcl, { 0x80000000 | uint32_t(textureType) << 27, destination });
}
void ShaderTokenBuilder::AppendInputDcl(uint32_t destination)
{
    AppendSamplerDcl(0, destination);
}
void ShaderTokenBuilder::DeclareSampler2D(int sampler)
{
    constexpr int kTexture2D = 2;
    AppendSamplerDcl(kTexture2D, DestinationRegister({ sampler, ShaderRegister::kSampler }));
}

// Inserts the definition at index 1, so that it precedes all instructions even when they were
// appended earlier. Of several definitions the latest comes first. Pointers from Tokens() may be
// stale afterwards.
int ShaderTokenBuilder::DefineConstant(float x, float y, float z, float w)
{
    constexpr int kTokens = 6;

    const float values[] = { x, y, z, w };
    MakeRoom(kTokens);
    // Moves everything behind the version up by six tokens. The version must be there already,
    // since an empty array would make m_count - 1 negative. MakeRoom comes first because it may
    // replace m_tokens.
    std::memmove(m_tokens + 1 + kTokens, m_tokens + 1, size_t(m_count - 1) * sizeof(uint32_t));
    // Five operands: the register and the bits of four floats.
    m_tokens[1] = kDef | 5 << 24;
    m_tokens[2] = DestinationRegister({ nextConstant, ShaderRegister::kConstant });
    std::memcpy(m_tokens + 3, values, sizeof values);
    m_count += kTokens;
    return nextConstant++;
}

// ---- Video

namespace {

// The order of the numbers matters, because the code compares ranges: up to 1 is plain RGB, 2 to 5
// are packed, and above 6 are planes. Format 7 has no name here and takes the path of three planes
// without alpha.
enum VideoFormat : int {
    kLastRgb = 1,
    kLastPacked = 5,
    kNoPicture = 6,
    kTwoPlanes = 8,
    kThreePlanesAndAlpha = 9,
    kTwoPlanesToo = 10,
};

constexpr ShaderRegister Temporary(int n)
{
    return { n, ShaderRegister::kTemporary };
}
constexpr ShaderRegister Constant(int n)
{
    return { n, ShaderRegister::kConstant };
}
constexpr ShaderRegister Texture(int n)
{
    return { n, ShaderRegister::kTexture };
}

bool HasTwoPlanes(int format)
{
    return format == kTwoPlanes || format == kTwoPlanesToo;
}

void Declare(ShaderTokenBuilder& out, int format)
{
    if (format <= kLastRgb)
        out.DeclareSampler2D(0);
    for (int i = 0; i < 2; i++)
        out.AppendInputDcl(DestinationRegister(Texture(i), kWriteXy));
    if (format <= kLastRgb)
        return;
    const bool isPacked = format <= kLastPacked;
    out.DeclareSampler2D(0);
    // Sampler 0 holds luma, 2 and 3 chroma, and 4 alpha. With two planes, sampler 2 delivers both
    // chroma values, so 3 is not needed.
    if (!isPacked)
        out.DeclareSampler2D(2);
    if (!isPacked && !HasTwoPlanes(format))
        out.DeclareSampler2D(3);
    if (format == kThreePlanesAndAlpha)
        out.DeclareSampler2D(4);
    out.AppendInputDcl(DestinationRegister({ 0, ShaderRegister::kInputColor }));
}

// Luma and chroma, from which c3 to c6 make the colour.
void ConvertPlanes(ShaderTokenBuilder& out, int format, bool isField, uint32_t coordinates, int constant)
{
    const bool twoPlanes = HasTwoPlanes(format);
    // The constant is (0.5, -0.0625, -0.5, 1). Its z centres chroma on zero, so that a sample of
    // 0.75 counts as 0.25.
    const uint32_t minusHalf = SourceRegister(Constant(constant), kReadZ);
    const uint32_t lumaOffset = SourceRegister(Constant(6), kReadW);

    uint32_t chroma = coordinates;
    if (isField) {
        // Three planes need r3 here: r2 receives the first chroma sample while the coordinates are
        // still wanted for the second.
        const ShaderRegister scaled = Temporary(twoPlanes ? 2 : 3);
        out.AppendMul(DestinationRegister(scaled), coordinates, SourceRegister(Constant(constant), kReadX));
        chroma = SourceRegister(scaled);
    }
    if (!twoPlanes)
        out.AppendTexld(DestinationRegister(Temporary(2)), chroma, 3);
    out.AppendTexld(DestinationRegister(Temporary(1)), chroma, 2);
    out.AppendTexld(DestinationRegister(Temporary(0)), coordinates, 0);

    const int sum = twoPlanes ? 2 : 1; // the register that collects the colour
    const int luma = twoPlanes ? 0 : 3;
    // This names a register, not a value: each instruction that uses it reads what the one before
    // has left there.
    const uint32_t partial = SourceRegister(Temporary(sum));
    if (twoPlanes) {
        out.AppendAdd(DestinationRegister(Temporary(1)), SourceRegister(Temporary(1)), minusHalf);
        out.AppendAdd(DestinationRegister(Temporary(0), kWriteX), SourceRegister(Temporary(0), kReadX), lumaOffset);
    } else {
        // With three planes the values move into w, because r1 also collects the colour: the
        // writes to its xyz leave the chroma in w alone. Luma goes to r3, whose scaled coordinates
        // are no longer needed.
        out.AppendAdd(DestinationRegister(Temporary(2), kWriteW), SourceRegister(Temporary(2), kReadX), minusHalf);
        out.AppendAdd(DestinationRegister(Temporary(1), kWriteW), SourceRegister(Temporary(1), kReadX), minusHalf);
        out.AppendAdd(DestinationRegister(Temporary(3), kWriteW), SourceRegister(Temporary(0), kReadX), lumaOffset);
    }
    // The sum is chroma 2 * c4 + luma * c3 + the other chroma * c5. The last step writes only xyz
    // of r0, so its w keeps the alpha sampled with luma.
    out.AppendMul(DestinationRegister(Temporary(sum), kWriteXyz),
        SourceRegister(Temporary(1), twoPlanes ? kReadX : kReadW), SourceRegister(Constant(4)));
    out.AppendMad(DestinationRegister(Temporary(sum), kWriteXyz),
        SourceRegister(Temporary(luma), twoPlanes ? kReadX : kReadW), SourceRegister(Constant(3)), partial);
    out.AppendMad(DestinationRegister(Temporary(0), kWriteXyz), SourceRegister(Temporary(twoPlanes ? 1 : 2), kReadW),
        SourceRegister(Constant(5)), partial);

    // Must follow the colour, as r1 holds the partial sum until then.
    if (format == kThreePlanesAndAlpha) {
        out.AppendTexld(DestinationRegister(Temporary(1)), coordinates, 4);
        out.AppendMov(DestinationRegister(Temporary(0), kWriteW), SourceRegister(Temporary(1), kReadW));
    }
}

} // namespace

void BuildVideoConversionShader(ShaderTokenBuilder& out, int format, bool isField, bool isDeclared)
{
    const uint32_t color = DestinationRegister(Temporary(0));
    // Without a picture the colour is c2 as it stands: nothing is declared or sampled, and the
    // input colour does not count.
    if (format == kNoPicture) {
        out.AppendMov(color, SourceRegister(Constant(2)));
        return;
    }
    const int constant = format > kLastRgb ? out.DefineConstant(0.5f, -0.0625f, -0.5f, 1) : 0;
    if (!isDeclared)
        Declare(out, format);
    const uint32_t coordinates = SourceRegister(Texture(isDeclared ? 1 : 0));
    if (format > kLastPacked) {
        ConvertPlanes(out, format, isField, coordinates, constant);
    } else {
        out.AppendTexld(color, coordinates, 0);
        // These formats have their sampled alpha replaced by the constant's w, which is 1.
        if (format == 2 || format == 4)
            out.AppendMov(DestinationRegister(Temporary(0), kWriteW), SourceRegister(Constant(constant), kReadW));
        // Swaps red and blue; w stays in place, so the alpha set for format 4 survives.
        if (format == 4 || format == 5)
            out.AppendMov(color, SourceRegister(Temporary(0), kReadBgra));
    }
    // Scales alpha as well as colour. Declare names the input colour for the same formats, so a
    // caller with its own declarations must include it.
    if (format > kLastRgb)
        out.AppendMul(color, SourceRegister(Temporary(0)), SourceRegister({ 0, ShaderRegister::kInputColor }));
}

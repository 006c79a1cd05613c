#include "gpu3d/ProgramRewriter.h"

#include "gpu3d/ProgramValidator.h"

#include <cstring>

static constexpr int kXyzw = 15;

static ProgramSource Source(uint8_t type, int number, uint8_t swizzle = kIdentitySwizzle)
{
    return { uint16_t(number), 0, swizzle, type, 0, 0, 0 };
}

static ProgramDestination Destination(uint8_t type, int number, int mask = kXyzw)
{
    return { uint16_t(number), uint8_t(mask), type };
}

static uint8_t Replicated(int component)
{
    return uint8_t(component * 0x55);
}

static bool IsReplicated(uint8_t swizzle)
{
    return swizzle == Replicated(swizzle & 3);
}

static bool IsSame(const ProgramDestination& destination, const ProgramSource& source, int rows = 1)
{
    return !source.IsIndirect() && destination.type == source.type && destination.number >= source.number
        && destination.number < source.number + rows;
}

namespace {

// One pass over a program. What it makes may need another one, with the next scratch register.
class RewritePass {
public:
    RewritePass(uint32_t flags, int scratch)
        : m_flags(flags)
        , m_scratch(Destination(kScratch, scratch))
        , m_fromScratch(Source(kScratch, scratch))
    {
    }

    std::vector<ProgramToken> Run(const std::vector<ProgramToken>& tokens)
    {
        for (const ProgramToken& token : tokens)
            Rewrite(token);
        return std::move(m_result);
    }

private:
    bool Has(RewriteFlag flag) const { return m_flags & flag; }
    void Emit(uint32_t opcode, const ProgramDestination& to, const ProgramSource& a, const ProgramSource& b = {})
    {
        m_result.push_back({ opcode, to, { a, b } });
    }
    void EmitWith(ProgramToken token, int number, const ProgramSource& source)
    {
        token.sources[number] = source;
        m_result.push_back(token);
    }
    // The instruction into the scratch register, then from there.
    void EmitThroughScratch(ProgramToken token, int mask)
    {
        const ProgramDestination to = token.destination;
        token.destination = m_scratch;
        token.destination.mask = uint8_t(mask);
        m_result.push_back(token);
        Emit(kOpcodeMov, to, m_fromScratch);
    }

    void Rewrite(const ProgramToken& token);
    bool LoadIndex(const ProgramToken& token);
    bool RewriteSources(const ProgramToken& token);
    bool SplitScalar(const ProgramToken& token);
    bool RewriteOpcode(const ProgramToken& token);
    bool RewriteMatrix(const ProgramToken& token);
    bool RewriteTex(const ProgramToken& token);

    const uint32_t m_flags;
    const ProgramDestination m_scratch;
    const ProgramSource m_fromScratch;
    std::optional<ProgramSource> m_loadedIndex;
    std::vector<ProgramToken> m_result;
};

void RewritePass::Rewrite(const ProgramToken& token)
{
    if (!LoadIndex(token) && !RewriteSources(token) && !SplitScalar(token) && !RewriteOpcode(token))
        m_result.push_back(token);
    // A written register needs to be loaded again.
    if (m_loadedIndex && token.destination.type == m_loadedIndex->indexType
        && token.destination.number == m_loadedIndex->number
        && token.destination.mask >> m_loadedIndex->indexComponent & 1)
        m_loadedIndex.reset();
}

bool RewritePass::LoadIndex(const ProgramToken& token)
{
    if (!Has(kLoadIndexes))
        return false;
    for (int i = 0; i < 2; i++) {
        const ProgramSource& source = token.sources[i];
        if (!source.IsIndirect() || source.indexType == kAddress)
            continue;
        if (!m_loadedIndex || m_loadedIndex->indexType != source.indexType || m_loadedIndex->number != source.number
            || m_loadedIndex->indexComponent != source.indexComponent)
            Emit(kOpcodeMov, Destination(kAddress, 0, 1),
                Source(source.indexType, source.number, Replicated(source.indexComponent)));
        m_loadedIndex = source;
        ProgramSource loaded = source;
        loaded.indexType = kAddress;
        loaded.number = 0;
        loaded.indexComponent = 0;
        EmitWith(token, i, loaded);
        return true;
    }
    return false;
}

bool RewritePass::RewriteSources(const ProgramToken& token)
{
    const ProgramSource& a = token.sources[0];
    const ProgramSource& b = token.sources[1];
    if (kProgramOpcodes[token.opcode].sources[1] && token.opcode != kOpcodeTex) {
        const auto areBoth
            = [&](uint8_t type) { return a.type == type && b.type == type && !a.IsIndirect() && !b.IsIndirect(); };
        if ((Has(kIndirectLast) && a.IsIndirect()) || (Has(kOneAttribute) && areBoth(kAttribute))
            || (Has(kOneVarying) && areBoth(kVarying))) {
            Emit(kOpcodeMov, m_scratch, a);
            EmitWith(token, 0, m_fromScratch);
            return true;
        }
    }
    const bool isPlainMove = token.opcode == kOpcodeMov && a.swizzle == kIdentitySwizzle;
    if (Has(kCopyOutput) && token.destination.type == kOutput && !isPlainMove) {
        EmitThroughScratch(token, kXyzw);
        return true;
    }
    return false;
}

// Functions of one number, a component at a time.
bool RewritePass::SplitScalar(const ProgramToken& token)
{
    switch (token.opcode) {
    case kOpcodeRcp:
    case kOpcodeSqt:
    case kOpcodeRsq:
    case kOpcodePow:
    case kOpcodeLog:
    case kOpcodeExp:
        break;
    default:
        return false;
    }
    const bool hasTwo = token.opcode == kOpcodePow;
    if (!Has(kSplitScalars)
        || (IsReplicated(token.sources[0].swizzle) && (!hasTwo || IsReplicated(token.sources[1].swizzle))))
        return false;
    // A register that is also a source must not change before all components are read.
    const bool isInPlace
        = IsSame(token.destination, token.sources[0]) || (hasTwo && IsSame(token.destination, token.sources[1]));
    ProgramToken part = token;
    if (isInPlace)
        part.destination = m_scratch;
    for (int c = 0; c < 4; c++) {
        if (!(token.destination.mask >> c & 1))
            continue;
        part.destination.mask = uint8_t(1 << c);
        for (int i = 0; i <= hasTwo; i++)
            part.sources[i].swizzle = Replicated(token.sources[i].swizzle >> c * 2 & 3);
        m_result.push_back(part);
    }
    if (isInPlace)
        Emit(kOpcodeMov, token.destination, m_fromScratch);
    return true;
}

bool RewritePass::RewriteOpcode(const ProgramToken& token)
{
    const ProgramDestination& to = token.destination;
    const ProgramSource& a = token.sources[0];
    const ProgramSource& b = token.sources[1];
    ProgramDestination scratchX = m_scratch;
    scratchX.mask = 1;
    ProgramSource fromScratchX = m_fromScratch;
    fromScratchX.swizzle = 0;
    switch (token.opcode) {
    case kOpcodeDiv:
        if (!Has(kExpandDiv))
            return false;
        Emit(kOpcodeRcp, m_scratch, b);
        Emit(kOpcodeMul, to, a, m_fromScratch);
        return true;
    case kOpcodeSqt: {
        if (!Has(kExpandSqt))
            return false;
        // In this order the root of 0 is 0.
        ProgramDestination part = m_scratch;
        part.mask = to.mask;
        Emit(kOpcodeRsq, part, a);
        Emit(kOpcodeRcp, to, m_fromScratch);
        return true;
    }
    case kOpcodeSat:
        if (!Has(kExpandSat))
            return false;
        Emit(kOpcodeMov, m_scratch, Source(kFixedConstant, 0, Replicated(1)));
        Emit(kOpcodeMin, m_scratch, a, m_fromScratch);
        Emit(kOpcodeMax, to, m_fromScratch, Source(kFixedConstant, 0, Replicated(0)));
        return true;
    case kOpcodeNrm:
        if (Has(kExpandNrm)) {
            Emit(kOpcodeDp3, scratchX, a, a);
            Emit(kOpcodeRsq, scratchX, fromScratchX);
            Emit(kOpcodeMul, to, fromScratchX, a);
            return true;
        }
        if (Has(kNrmInPlace) && IsSame(to, a)) {
            Emit(kOpcodeMov, m_scratch, a);
            EmitWith(token, 0, m_fromScratch);
            return true;
        }
        if (Has(kWholeNrm) && to.mask < 7) {
            EmitThroughScratch(token, 7);
            return true;
        }
        return false;
    case kOpcodePow:
        if (!Has(kPowInPlace) || !IsSame(to, b))
            return false;
        EmitThroughScratch(token, to.mask);
        return true;
    case kOpcodeCrs:
        for (int i = 0; Has(kPlainCrsSources) && i < 2; i++) {
            if (token.sources[i].swizzle == kIdentitySwizzle)
                continue;
            Emit(kOpcodeMov, m_scratch, token.sources[i]);
            EmitWith(token, i, m_fromScratch);
            return true;
        }
        if (!Has(kCrsInPlace) || !(IsSame(to, a) || IsSame(to, b)))
            return false;
        EmitThroughScratch(token, to.mask);
        return true;
    case kOpcodeKil:
        if (!Has(kCopyKil) || a.type == kScratch)
            return false;
        Emit(kOpcodeMov, m_scratch, a);
        EmitWith(token, 0, fromScratchX);
        return true;
    case kOpcodeTex:
        return RewriteTex(token);
    case kOpcodeM33:
    case kOpcodeM44:
    case kOpcodeM43:
        return RewriteMatrix(token);
    default:
        return false;
    }
}

bool RewritePass::RewriteTex(const ProgramToken& token)
{
    SamplerDescriptor sampler = token.Sampler();
    if (Has(kSpecialTex) && sampler.SpecialFlags() & 2 && token.destination.mask != 1) {
        sampler.wrap &= uint8_t(~2);
        ProgramToken plain = token;
        memcpy(&plain.sources[1], &sampler, sizeof sampler);
        plain.destination = m_scratch;
        m_result.push_back(plain);
        ProgramSource first = m_fromScratch;
        first.swizzle = 0;
        Emit(kOpcodeMov, token.destination, first);
        return true;
    }
    if (Has(kWholeTex) && token.destination.mask != kXyzw) {
        EmitThroughScratch(token, kXyzw);
        return true;
    }
    if (Has(kPlainTexSource) && token.sources[0].swizzle != kIdentitySwizzle) {
        Emit(kOpcodeMov, m_scratch, token.sources[0]);
        EmitWith(token, 0, m_fromScratch);
        return true;
    }
    return false;
}

bool RewritePass::RewriteMatrix(const ProgramToken& token)
{
    const int rows = token.opcode == kOpcodeM44 ? 4 : 3;
    const int rowMask = (1 << rows) - 1;
    const ProgramDestination& to = token.destination;
    if (!Has(kExpandMatrices) && !(Has(kWholeMatrices) && to.mask != rowMask)) {
        if (!Has(kMatrixInPlace) || !(IsSame(to, token.sources[0]) || IsSame(to, token.sources[1], rows)))
            return false;
        EmitThroughScratch(token, to.mask);
        return true;
    }
    for (int row = 0; row < rows; row++) {
        ProgramDestination part = m_scratch;
        part.mask = uint8_t(1 << row);
        ProgramSource b = token.sources[1];
        if (b.IsIndirect())
            b.offset = uint8_t(b.offset + row);
        else
            b.number = uint16_t(b.number + row);
        Emit(token.opcode == kOpcodeM33 ? kOpcodeDp3 : kOpcodeDp4, part, token.sources[0], b);
    }
    ProgramSource result = m_fromScratch;
    result.swizzle = rows == 4 ? kIdentitySwizzle : 0xa4;
    Emit(kOpcodeMov, to, result);
    return true;
}

} // namespace

std::optional<std::vector<uint8_t>> RewriteProgram(std::span<const uint8_t> program, uint32_t flags)
{
    std::vector<ProgramToken> tokens = ReadTokens(program);
    for (int scratch = 0; scratch <= kScratches; scratch++) {
        std::vector<ProgramToken> next = RewritePass(flags, scratch).Run(tokens);
        if (next != tokens && scratch == kScratches)
            break;
        if (next != tokens) {
            tokens = std::move(next);
            continue;
        }
        std::vector<uint8_t> result(program.begin(), program.begin() + kProgramHeaderSize);
        const auto* const bytes = reinterpret_cast<const uint8_t*>(tokens.data());
        result.insert(result.end(), bytes, bytes + tokens.size() * sizeof(ProgramToken));
        ProgramErrorReport report;
        if (!ValidateProgram(result, true, report, ""))
            return std::nullopt;
        return result;
    }
    return std::nullopt;
}

#include "gpu3d/ProgramTranslator.h"

#include "display/ShaderTokenBuilder.h"
#include "gpu3d/ProgramRewriter.h"

#include <bit>

static constexpr uint32_t kVertexVersion = 0xfffe0201;
static constexpr uint32_t kPixelVersion = 0xffff0201;
static constexpr uint32_t kEndToken = 0xffff;
static constexpr uint32_t kRelative = 1 << 13;
static constexpr uint32_t kPredicated = 1 << 28;
static constexpr int kNegated = 1;
static constexpr int kNot = 13;
static constexpr int kSaturated = 1;

// Types that the token builder doesn't name.
enum : int { kAddressType = 3, kRasterOutType = 4, kTexCoordOutType = 6, kPredicateType = 19 };

enum : int { kFirstScratch = 8, kPositionTemp = 16, kAngleTemp = 17, kSineTemp = 18 };

static constexpr float kFixedConstantValues[kFixedConstants][4] = {
    { 0, 1, 0, 0 }, { -1.5500992e-06f, -2.1701389e-05f, 0.0026041667f, 0.00026041668f }, // of the sine
    { -0.020833334f, -0.125f, 1, 0.5f }, { 0.15915494f, 0.5f, 6.2831855f, -3.1415927f }, // one turn
};

// Shader opcodes that an instruction becomes as it is; 0: none.
struct DirectOpcode {
    uint32_t program;
    int shader;
};
static constexpr DirectOpcode kDirectOpcodes[] = {
    { kOpcodeMov, 1 },
    { kOpcodeAdd, 2 },
    { kOpcodeMul, 5 },
    { kOpcodeRcp, 6 },
    { kOpcodeMin, 10 },
    { kOpcodeMax, 11 },
    { kOpcodeFrc, 19 },
    { kOpcodeRsq, 7 },
    { kOpcodePow, 32 },
    { kOpcodeLog, 15 },
    { kOpcodeExp, 14 },
    { kOpcodeNrm, 36 },
    { kOpcodeCrs, 33 },
    { kOpcodeDp3, 8 },
    { kOpcodeDp4, 9 },
    { kOpcodeAbs, 35 },
    { kOpcodeM33, 23 },
    { kOpcodeM44, 20 },
    { kOpcodeM43, 21 },
    { kOpcodeTex, 66 },
};
enum : int {
    kShaderSge = 13,
    kShaderSlt = 12,
    kShaderSinCos = 37,
    kShaderMova = 46,
    kShaderTexKill = 65,
    kShaderSetP = 94
};

namespace {

class Translator {
public:
    Translator(ShaderTokenBuilder& out, const ProgramInfo& info)
        : m_out(out)
        , m_info(info)
        , m_isVertex(info.type == ProgramType::kVertex)
    {
    }

    void Declare();
    bool Translate(const ProgramToken& token);
    void Finish();

private:
    ShaderRegister RegisterOf(uint8_t type, int number) const;
    uint32_t To(const ProgramDestination& destination, int modifier = 0) const
    {
        return DestinationRegister(RegisterOf(destination.type, destination.number), destination.mask, modifier);
    }
    uint32_t FixedConstant(int number, int component) const
    {
        return SourceRegister(RegisterOf(kFixedConstant, number), component * 0x55);
    }
    void PushSource(const ProgramSource& source, int modifier = 0);
    void EmitSine(const ProgramToken& token);
    void EmitComparison(const ProgramToken& token, int comparison);

    ShaderTokenBuilder& m_out;
    const ProgramInfo& m_info;
    const bool m_isVertex;
};

ShaderRegister Translator::RegisterOf(uint8_t type, int number) const
{
    switch (type) {
    case kAttribute:
        return { number, ShaderRegister::kInputColor };
    case kConstant:
        return { number, ShaderRegister::kConstant };
    case kFixedConstant:
        return { number + (m_isVertex ? kVertexConstants : kFragmentConstants), ShaderRegister::kConstant };
    case kScratch:
        return { kFirstScratch + number, ShaderRegister::kTemporary };
    case kOutput:
        // The position is moved once more at the end.
        return m_isVertex ? ShaderRegister { kPositionTemp, ShaderRegister::kTemporary }
                          : ShaderRegister { 0, ShaderRegister::kOutputColor };
    case kVarying:
        return { number, m_isVertex ? int(kTexCoordOutType) : int(ShaderRegister::kTexture) };
    case kSampler:
        return { number, ShaderRegister::kSampler };
    case kAddress:
        return { 0, kAddressType };
    default:
        return { number, ShaderRegister::kTemporary };
    }
}

void Translator::Declare()
{
    m_out.Push(m_isVertex ? kVertexVersion : kPixelVersion);
    if (m_isVertex) {
        for (int i = 0; i < kAttributes; i++) {
            if (!m_info.attributes[i])
                continue;
            m_out.AppendInstruction(ShaderTokenBuilder::kDcl, 2);
            m_out.Push(0x80000000 | 5 | uint32_t(i) << 16); // a texture coordinate
            m_out.Push(DestinationRegister({ i, ShaderRegister::kInputColor }));
        }
    } else {
        for (int i = 0; i < kVaryings; i++) {
            if (m_info.varyings[i])
                m_out.AppendInputDcl(DestinationRegister({ i, ShaderRegister::kTexture }));
        }
        for (int i = 0; i < kSamplers; i++) {
            if (m_info.samplers[i].IsUsed())
                m_out.AppendSamplerDcl(
                    m_info.samplers[i].IsCube() ? 3 : 2, DestinationRegister({ i, ShaderRegister::kSampler }));
        }
    }
    for (int i = 0; i < kFixedConstants; i++) {
        if (!m_info.fixedConstants[i] && !m_info.hasTrigonometry && !(i == 0 && m_info.hasComparisons))
            continue;
        m_out.AppendInstruction(ShaderTokenBuilder::kDef, 5);
        m_out.Push(DestinationRegister(RegisterOf(kFixedConstant, i)));
        for (float value : kFixedConstantValues[i])
            m_out.Push(std::bit_cast<uint32_t>(value));
    }
}

void Translator::PushSource(const ProgramSource& source, int modifier)
{
    if (!source.IsIndirect()) {
        m_out.Push(SourceRegister(RegisterOf(source.type, source.number), source.swizzle, modifier));
        return;
    }
    m_out.Push(SourceRegister(RegisterOf(kConstant, source.offset), source.swizzle, modifier) | kRelative);
    m_out.Push(SourceRegister(RegisterOf(kAddress, 0), 0));
}

// How many tokens the sources take.
static int LengthOf(const ProgramToken& token, int sources)
{
    int length = sources;
    for (int i = 0; i < sources; i++)
        length += token.sources[i].IsIndirect();
    return length;
}

bool Translator::Translate(const ProgramToken& token)
{
    const int sources = kProgramOpcodes[token.opcode].sources[1] ? 2 : 1;
    const auto emit = [&](int opcode, int modifier, int firstModifier, int secondModifier) {
        m_out.AppendInstruction(opcode, 1 + LengthOf(token, sources));
        m_out.Push(To(token.destination, modifier));
        PushSource(token.sources[0], firstModifier);
        if (token.opcode == kOpcodeTex)
            m_out.Push(SourceRegister({ token.Sampler().number, ShaderRegister::kSampler }));
        else if (sources == 2)
            PushSource(token.sources[1], secondModifier);
        return true;
    };
    switch (token.opcode) {
    case kOpcodeSub:
        return emit(ShaderTokenBuilder::kAdd, 0, 0, kNegated);
    case kOpcodeNeg:
        return emit(ShaderTokenBuilder::kMov, 0, kNegated, 0);
    case kOpcodeSat:
        return emit(ShaderTokenBuilder::kMov, kSaturated, 0, 0);
    case kOpcodeSin:
    case kOpcodeCos:
        EmitSine(token);
        return true;
    case kOpcodeKil:
        m_out.AppendInstruction(kShaderTexKill, 1);
        m_out.Push(DestinationRegister(RegisterOf(token.sources[0].type, token.sources[0].number)));
        return true;
    case kOpcodeSge:
        if (m_isVertex)
            return emit(kShaderSge, 0, 0, 0);
        EmitComparison(token, 3);
        return true;
    case kOpcodeSlt:
        if (m_isVertex)
            return emit(kShaderSlt, 0, 0, 0);
        EmitComparison(token, 4);
        return true;
    case kOpcodeSeq:
        EmitComparison(token, 2);
        return true;
    case kOpcodeSne:
        EmitComparison(token, 5);
        return true;
    default:
        break;
    }
    if (token.opcode == kOpcodeMov && token.destination.type == kAddress)
        return emit(kShaderMova, 0, 0, 0);
    for (const DirectOpcode& direct : kDirectOpcodes) {
        if (direct.program == token.opcode)
            return emit(direct.shader, 0, 0, 0);
    }
    return false;
}

// The angle is brought between -pi and pi first. Shaders compute one component at a time.
void Translator::EmitSine(const ProgramToken& token)
{
    const ShaderRegister angle { kAngleTemp, ShaderRegister::kTemporary };
    const ShaderRegister result { kSineTemp, ShaderRegister::kTemporary };
    const int mask = token.destination.mask;
    m_out.AppendInstruction(ShaderTokenBuilder::kMov, 1 + LengthOf(token, 1));
    m_out.Push(DestinationRegister(angle, mask));
    PushSource(token.sources[0]);
    m_out.AppendMad(DestinationRegister(angle, mask), SourceRegister(angle), FixedConstant(3, 0), FixedConstant(3, 1));
    m_out.AppendInstruction(19, 2); // the fraction of a turn
    m_out.Push(DestinationRegister(angle, mask));
    m_out.Push(SourceRegister(angle));
    m_out.AppendMad(DestinationRegister(angle, mask), SourceRegister(angle), FixedConstant(3, 2), FixedConstant(3, 3));
    const int component = token.opcode == kOpcodeSin ? 1 : 0;
    for (int c = 0; c < 4; c++) {
        if (!(mask >> c & 1))
            continue;
        m_out.AppendInstruction(kShaderSinCos, 4);
        m_out.Push(DestinationRegister(result, 1 << component));
        m_out.Push(SourceRegister(angle, c * 0x55));
        m_out.Push(SourceRegister(RegisterOf(kFixedConstant, 1)));
        m_out.Push(SourceRegister(RegisterOf(kFixedConstant, 2)));
        m_out.AppendMov(DestinationRegister(RegisterOf(token.destination.type, token.destination.number), 1 << c),
            SourceRegister(result, component * 0x55));
    }
}

void Translator::EmitComparison(const ProgramToken& token, int comparison)
{
    const ShaderRegister predicate { 0, kPredicateType };
    m_out.AppendInstruction(kShaderSetP, 1 + LengthOf(token, 2), comparison);
    m_out.Push(DestinationRegister(predicate));
    PushSource(token.sources[0]);
    PushSource(token.sources[1]);
    for (int isTrue = 0; isTrue < 2; isTrue++) {
        m_out.Push(uint32_t(ShaderTokenBuilder::kMov) | 3 << 24 | kPredicated);
        m_out.Push(To(token.destination));
        m_out.Push(SourceRegister(predicate, kReadAll, isTrue ? 0 : kNot));
        m_out.Push(FixedConstant(0, isTrue));
    }
}

void Translator::Finish()
{
    if (m_isVertex) {
        const ShaderRegister position { kPositionTemp, ShaderRegister::kTemporary };
        m_out.AppendMad(DestinationRegister({ 0, kRasterOutType }), SourceRegister(position, kReadW),
            SourceRegister({ kHalfPixelConstant, ShaderRegister::kConstant }), SourceRegister(position));
    }
    m_out.Push(kEndToken);
}

} // namespace

bool TranslateProgram(std::span<const uint8_t> program, ShaderTokenBuilder& tokens, ProgramInfo& info)
{
    const std::optional<std::vector<uint8_t>> rewritten
        = RewriteProgram(program, info.type == ProgramType::kVertex ? kVertexRewrites : kFragmentRewrites);
    if (!rewritten)
        return false;
    info = AnalyzeProgram(*rewritten);
    Translator translator(tokens, info);
    translator.Declare();
    for (const ProgramToken& token : ReadTokens(*rewritten)) {
        if (!translator.Translate(token))
            return false;
    }
    translator.Finish();
    return true;
}

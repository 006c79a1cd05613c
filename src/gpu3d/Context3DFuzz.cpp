#include "gpu3d/SoftwareBackedContext3D.h"
#include "gpu3d/TestBytecode.h"
#include "memory/PageHeap.h"
#include "tools/testkit/Fuzz.h"

#include <algorithm>
#include <array>

// Programs as content may upload them: what the validation lets through is drawn.

namespace {

class Input {
public:
    Input(const uint8_t* data, size_t size)
        : m_data(data, size)
    {
    }
    bool IsAtEnd() const { return m_place >= m_data.size(); }
    uint8_t Next() { return IsAtEnd() ? 0 : m_data[m_place++]; }
    int Next(int limit) { return Next() % limit; }
    float Number() { return float(int(Next()) - 100) / float(1 + Next(30)); }
    std::span<const uint8_t> Rest() const { return m_data.subspan(std::min(m_place, m_data.size())); }

private:
    std::span<const uint8_t> m_data;
    size_t m_place = 0;
};

// Registers that are written first, so that most programs are valid.
TestBytecode StartProgram(ProgramType type)
{
    TestBytecode program(type);
    const bool isVertex = type == ProgramType::kVertex;
    for (int i = 0; i < kTemporaries; i++)
        program.Add(kOpcodeMov, Write(kTemporary, i), Read(isVertex ? kAttribute : kVarying, i % 2));
    return program;
}

ProgramSource RandomSource(Input& input, ProgramType type)
{
    const bool isVertex = type == ProgramType::kVertex;
    const int swizzle = input.Next();
    switch (input.Next(8)) {
    case 0:
        return Read(kConstant, input.Next(isVertex ? kVertexConstants : kFragmentConstants), swizzle);
    case 1:
        return Read(isVertex ? kAttribute : kVarying, input.Next(2), swizzle);
    case 2:
        if (isVertex)
            return ReadIndirect(kTemporary, input.Next(kTemporaries), input.Next(4), input.Next());
        [[fallthrough]];
    default:
        return Read(kTemporary, input.Next(kTemporaries), swizzle);
    }
}

void AddRandom(TestBytecode& program, Input& input, ProgramType type)
{
    const auto opcode = uint32_t(input.Next(kOpcodeCount));
    const OpcodeFacts& facts = kProgramOpcodes[opcode];
    if (facts.flags == kReserved || (facts.Has(kFragmentOnly) && type == ProgramType::kVertex))
        return;
    ProgramDestination to {};
    if (!facts.Has(kNoDestination))
        to = Write(kTemporary, input.Next(kTemporaries), facts.Has(kWritesXyz) ? 7 : 1 + input.Next(15));
    ProgramSource sources[2] {};
    for (int i = 0; i < 2; i++) {
        if (!facts.sources[i])
            continue;
        sources[i] = RandomSource(input, type);
        const bool isOnlyConstant = i ? sources[0].type == kConstant : !facts.sources[1] && opcode != kOpcodeMov;
        if (sources[i].type == kConstant && isOnlyConstant)
            sources[i] = Read(kTemporary, input.Next(kTemporaries), sources[i].swizzle);
        if (facts.sources[i] & kTakesSampler)
            sources[i] = ReadTexture(input.Next(2), 0, input.Next(2), 0, input.Next(2));
        else if (facts.sources[i] & kReplicated)
            sources[i].swizzle = uint8_t((sources[i].swizzle & 3) * 0x55);
        else if (facts.Has(kMatrix) && i == 1)
            sources[i] = Read(kTemporary, input.Next(kTemporaries - 3));
    }
    program.Add(opcode, to, sources[0], sources[1]);
}

std::vector<uint8_t> RandomProgram(Input& input, ProgramType type)
{
    TestBytecode program = StartProgram(type);
    for (int i = input.Next(24); i > 0; i--)
        AddRandom(program, input, type);
    if (type == ProgramType::kVertex) {
        program.Add(kOpcodeMov, Write(kVarying, 0), Read(kTemporary, 1));
        program.Add(kOpcodeMov, Write(kVarying, 1), Read(kTemporary, 2));
    }
    program.Add(kOpcodeMov, Write(kOutput, 0), Read(kTemporary, 0));
    return program.bytes;
}

void Draw(SoftwareBackedContext3D& context, Input& input, TextureResource* const (&textures)[2],
    std::span<const uint8_t> vertexProgram, std::span<const uint8_t> fragmentProgram)
{
    ProgramResource* const program = context.CreateProgram();
    if (program->UploadChecked(vertexProgram, fragmentProgram, nullptr)) {
        context.SetProgram(program);
        for (int i = 0; i < 8; i++) {
            const float values[] = { input.Number(), input.Number(), input.Number(), input.Number() };
            context.SetProgramConstants(ProgramType::kVertex, uint32_t(i * 16), values, 1, nullptr);
            context.SetProgramConstants(ProgramType::kFragment, uint32_t(i * 3), values, 1, nullptr);
        }
        VertexBufferResource* const vertices = context.CreateVertexBuffer(4, 8);
        std::array<double, 32> numbers;
        std::ranges::generate(numbers, [&] { return input.Number(); });
        vertices->UploadFromNumbers(numbers.data(), 0, 4);
        // Only what the program reads may be there.
        for (uint32_t i = 0; i < 2; i++) {
            if (program->Vertex().attributes[i])
                context.SetVertexBufferAt(i, vertices, uint32_t(input.Next(5)), kFloat4, nullptr);
            if (program->Sampler(int(i)).IsUsed())
                context.SetTextureAt(i, textures[i], nullptr);
        }
        IndexBufferResource* const indexes = context.CreateIndexBuffer(6);
        std::array<uint32_t, 6> corners;
        std::ranges::generate(corners, [&] {
            const uint32_t byte = input.Next();
            return byte > 250 ? 4 : byte % 4; // the last isn't there
        });
        indexes->UploadFromNumbers(corners.data(), 0, 6);
        constexpr float kBlack[4] = {};
        context.Clear(kBlack, 1, 0, kClearAll, true);
        context.DrawTriangles(indexes, 0, -1, true);
        context.SetProgram(nullptr);
        for (uint32_t i = 0; i < 2; i++) {
            context.SetVertexBufferAt(i, nullptr, 0, kNoVertexFormat, nullptr);
            context.SetTextureAt(i, nullptr, nullptr);
        }
        vertices->Release();
        indexes->Release();
    }
    program->Release();
}

} // namespace

FUZZ_TARGET(Context3D)
{
    static const bool hasHeap = PageHeap::Create();
    if (!hasHeap)
        return;
    SoftwareBackedContext3D context(nullptr);
    if (!context.InitDevice() || !context.ConfigureBackBuffer(32, 32, 0, true))
        return;
    Input input(data, size);
    uint8_t pixels[64];
    std::ranges::generate(pixels, [&] { return input.Next(); });
    TextureResource* const textures[]
        = { context.CreateTexture(4, 4, kBgra, false), context.CreateTexture(2, 8, kBgra, false) };
    textures[0]->UploadLevel(0, 0, pixels, 16, kBgra, 4, 4, false);
    textures[1]->UploadLevel(0, 0, pixels, 8, kBgra, 2, 8, false);
    const std::vector<uint8_t> fragment = RandomProgram(input, ProgramType::kFragment);
    // Now and then one that is all foreign.
    if (input.Next(8) == 0)
        Draw(context, input, textures, input.Rest(), fragment);
    else
        Draw(context, input, textures, RandomProgram(input, ProgramType::kVertex), fragment);
    for (TextureResource* texture : textures)
        texture->Release();
}

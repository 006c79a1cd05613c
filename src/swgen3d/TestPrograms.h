#pragma once

#include "display/ShaderTokenBuilder.h"
#include "swgen3d/ShaderCode.h"

#include <initializer_list>
#include <memory>
#include <vector>

// Programs for tests, an instruction a line:
//
//   TestProgram program(kVertexProgram);
//   program.Add(kOpMov, Out(kRasterOutRegister, 0), { In(kInputRegister, 0) });

constexpr uint32_t kVertexProgram = 0xfffe0201;
constexpr uint32_t kPixelProgram = 0xffff0201;

inline uint32_t Out(int type, int number, int mask = 15)
{
    return DestinationRegister({ number, type }, mask);
}
inline uint32_t In(int type, int number, int swizzle = 0xe4, int modifier = 0)
{
    return SourceRegister({ number, type }, swizzle, modifier);
}

class TestProgram {
public:
    explicit TestProgram(uint32_t version)
        : m_tokens { version }
    {
    }

    TestProgram& Add(uint32_t opcode, uint32_t destination, std::initializer_list<uint32_t> sources, int control = 0)
    {
        m_tokens.push_back(opcode | uint32_t(sources.size() + 1) << 24 | uint32_t(control) << 16);
        m_tokens.push_back(destination);
        m_tokens.insert(m_tokens.end(), sources);
        return *this;
    }
    // Positions, colours and the rest of the inputs, by usage.
    TestProgram& DeclareInput(int usage, int index, int number)
    {
        m_tokens.insert(m_tokens.end(),
            { uint32_t(kOpDcl) | 2 << 24, 0x80000000u | uint32_t(usage) | uint32_t(index) << 16,
                Out(kInputRegister, number) });
        return *this;
    }
    TestProgram& DeclareSampler(int number, int textureType)
    {
        m_tokens.insert(m_tokens.end(),
            { uint32_t(kOpDcl) | 2 << 24, 0x80000000u | uint32_t(textureType) << 27, Out(kSamplerRegister, number) });
        return *this;
    }

    std::vector<uint32_t> Tokens() const
    {
        std::vector<uint32_t> tokens = m_tokens;
        tokens.push_back(0xffff);
        return tokens;
    }
    std::unique_ptr<ShaderCode> Make() const
    {
        const std::vector<uint32_t> tokens = Tokens();
        const bool isPixelProgram = tokens[0] >> 16 == 0xffff;
        if (!(isPixelProgram ? CountPixelShader(tokens) : CountVertexShader(tokens)))
            return nullptr;
        return std::make_unique<ShaderCode>(tokens);
    }

private:
    std::vector<uint32_t> m_tokens;
};

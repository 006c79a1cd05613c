#include "gpu3d/GpuProgramBuilder.h"

#include "gpu3d/ProgramTranslator.h"

void ShaderPair::BindShaders()
{
    m_device->SetPixelShader(m_pixelShader.Get());
    m_device->SetVertexShader(m_vertexShader.Get());
}

bool ShaderPair::CreateShaders()
{
    const auto tokensOf = [this](ProgramType type) {
        const ShaderTokenBuilder* const tokens = m_tokens[int(type)].get();
        return tokens ? std::span<const uint32_t>(tokens->Tokens(), size_t(tokens->Count()))
                      : std::span<const uint32_t>();
    };
    DeviceShader* pixelShader = nullptr;
    DeviceShader* vertexShader = nullptr;
    const bool isMade = m_device->CreatePixelShader(tokensOf(ProgramType::kFragment), pixelShader) == DeviceResult::kOk
        && m_device->CreateVertexShader(tokensOf(ProgramType::kVertex), vertexShader) == DeviceResult::kOk;
    m_pixelShader.Adopt(pixelShader);
    m_vertexShader.Adopt(vertexShader);
    return isMade;
}

bool GpuProgramBuilder::TranslateProgram(std::span<const uint8_t> program, ProgramInfo& info)
{
    std::unique_ptr<ShaderTokenBuilder>& tokens = m_pair->m_tokens[int(info.type)];
    tokens = std::make_unique<ShaderTokenBuilder>();
    return ::TranslateProgram(program, *tokens, info);
}

std::unique_ptr<ShaderPair> GpuProgramBuilder::CreateShaders()
{
    return m_pair->CreateShaders() ? std::move(m_pair) : nullptr;
}

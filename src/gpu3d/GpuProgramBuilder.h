#pragma once

#include "display/ShaderTokenBuilder.h"
#include "gpu3d/ProgramValidator.h"
#include "gpu3d/SoftwareDevice3D.h"

#include <memory>

// The two programs of a draw, ready for their device.
class ShaderPair : public FixedObject {
public:
    explicit ShaderPair(SoftwareDevice3D* device) { m_device.Set(device); }

    void BindShaders();

private:
    friend class GpuProgramBuilder;

    bool CreateShaders();

    std::unique_ptr<ShaderTokenBuilder> m_tokens[2]; // by ProgramType
    DeviceRef<DeviceShader> m_vertexShader;
    DeviceRef<DeviceShader> m_pixelShader;
    DeviceRef<SoftwareDevice3D> m_device;
};

// Makes a pair: translate a program of each type, then create.
class GpuProgramBuilder {
public:
    explicit GpuProgramBuilder(SoftwareDevice3D* device)
        : m_pair(new ShaderPair(device))
    {
    }

    // The info is that of the valid program, and becomes that of its translation.
    bool TranslateProgram(std::span<const uint8_t> program, ProgramInfo& info);
    std::unique_ptr<ShaderPair> CreateShaders(); // null when the device refuses them

private:
    std::unique_ptr<ShaderPair> m_pair;
};

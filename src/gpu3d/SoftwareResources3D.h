/*
 * Declares the textures, buffers and programs of the software context. Each wraps a counted device
 * object or, for programs, a ShaderPair that it owns alone. Drawing code reaches these through
 * Texture(), Buffer() or Shaders(), which add no reference. A constructor has no result, so its
 * caller learns of a failure from IsValid.
 */
#pragma once

#include "gpu3d/Context3DResources.h"
#include "gpu3d/GpuProgramBuilder.h"

class SoftwareBackedContext3D;

// The resources of a context that draws on the software device.

// What 2D and cube textures do with their device texture.
template <class Base> class SoftwareTextureOf : public Base {
public:
    SoftwareTextureOf(SoftwareBackedContext3D* context, uint32_t width, uint32_t height, int format);
    void Detach() override;
    bool IsValid() const override { return Base::IsValid() && m_texture; }
    bool UploadLevel(int face, int level, const uint8_t* pixels, int rowBytes, int format, uint32_t width,
        uint32_t height, bool isReversed) override;

    // Null after Detach or a failed construction. Whoever keeps it longer than this resource needs
    // a reference.
    DeviceTexture* Texture() const { return m_texture.Get(); }

private:
    // The device may hold further references, so the pixels can outlive Detach.
    DeviceRef<DeviceTexture> m_texture;
};

using SoftwareTexture3D = SoftwareTextureOf<TextureResource>;
using SoftwareCubeTexture3D = SoftwareTextureOf<CubeTextureResource>;

DeviceTexture* DeviceTextureOf(const TextureBase3D& texture);

// Each smaller level from the one before.
void GenerateMips(DeviceTexture& texture, int face);

class SoftwareVertexBuffer3D : public VertexBufferResource {
public:
    SoftwareVertexBuffer3D(SoftwareBackedContext3D* context, uint32_t count, uint32_t wordsPerVertex);
    void Detach() override;
    bool IsValid() const override { return VertexBufferResource::IsValid() && m_buffer; }
    bool UploadFromBytes(const uint8_t* data, uint32_t stride, uint32_t start, uint32_t count) override;
    bool UploadFromNumbers(const double* values, uint32_t start, uint32_t count) override;

    DeviceBuffer* Buffer() const { return m_buffer.Get(); }

private:
    float* BeginUpload(uint32_t start, uint32_t count); // null: impossible

    DeviceRef<DeviceBuffer> m_buffer;
};

class SoftwareIndexBuffer3D : public IndexBufferResource {
public:
    SoftwareIndexBuffer3D(SoftwareBackedContext3D* context, uint32_t count);
    void Detach() override;
    bool IsValid() const override { return IndexBufferResource::IsValid() && m_buffer; }
    bool UploadFromBytes(const uint8_t* data, uint32_t start, uint32_t count) override;
    bool UploadFromNumbers(const uint32_t* values, uint32_t start, uint32_t count) override;

    DeviceBuffer* Buffer() const { return m_buffer.Get(); }

private:
    // Null if the range doesn't fit. The indexes count as uploaded on return, so the caller has to
    // write them at once.
    uint16_t* BeginUpload(uint32_t start, uint32_t count);

    DeviceRef<DeviceBuffer> m_buffer;
};

class SoftwareProgram3D : public ProgramResource {
public:
    explicit SoftwareProgram3D(SoftwareBackedContext3D* context);
    void Detach() override;
    // Doesn't ask the base class: a program is valid from a successful Upload until Detach or the
    // next Upload drops its shaders.
    bool IsValid() const override { return m_shaders != nullptr; }
    bool Upload(
        std::span<const uint8_t> vertex, std::span<const uint8_t> fragment, ProgramErrorReport& report) override;

    // Only while IsValid: without shaders this would follow a null pointer.
    ShaderPair& Shaders() const { return *m_shaders; }

private:
    std::unique_ptr<ShaderPair> m_shaders;
};

#pragma once

#include "memory/FixedSizeHeap.h"
#include "swgen3d/SoftRenderer.h"
#include "swgen3d/SoftSurface.h"

#include <atomic>
#include <memory>
#include <span>
#include <vector>

class WorkerPool;

// A graphics device in software: objects with pixels, vertices and programs, a state, and draws.
// One thread at a time uses it.

enum class DeviceResult : int { kOk, kBadArgument, kNoMemory };

// Belongs to its maker and to all that use it.
class DeviceObject : public FixedObject {
public:
    DeviceObject() = default;
    DeviceObject(const DeviceObject&) = delete;
    DeviceObject& operator=(const DeviceObject&) = delete;

    void AddReference() { m_references++; }
    void Release()
    {
        if (!--m_references)
            delete this;
    }

protected:
    virtual ~DeviceObject() = default;

private:
    std::atomic<int> m_references { 1 };
};

// A counted reference.
template <class Object> class DeviceRef {
public:
    DeviceRef() = default;
    ~DeviceRef() { Adopt(nullptr); }
    DeviceRef(const DeviceRef&) = delete;
    DeviceRef& operator=(const DeviceRef&) = delete;

    void Set(Object* object)
    {
        if (object)
            object->AddReference();
        Adopt(object);
    }
    void Adopt(Object* object) // with the maker's reference
    {
        Object* const old = m_object;
        m_object = object;
        if (old)
            old->Release();
    }
    Object* Get() const { return m_object; }
    Object* operator->() const { return m_object; }
    explicit operator bool() const { return m_object; }

private:
    Object* m_object = nullptr;
};

class DeviceSurface : public DeviceObject {
public:
    DeviceSurface(int width, int height, PixelFormat format, SoftSurface::Use use)
        : pixels(width, height, 1, format, use)
    {
    }
    int Width() const { return pixels.Internal().width; }
    int Height() const { return pixels.Internal().height; }

    SoftSurface pixels;
};

class DeviceTexture : public DeviceObject {
public:
    static constexpr int kMaxLevels = SamplerRecord::kMaxLevels;

    // Null when there is no memory.
    static DeviceTexture* Create(int width, int height, int levels, PixelFormat format, bool isCube);

    bool IsCube() const { return m_isCube; }
    int Levels() const { return m_levels; }
    SoftSurface& Level(int face, int level) { return m_surfaces[face][level]->pixels; }

    // After its pixels were changed.
    void MarkChanged() { m_version++; }
    int Version() const { return m_version; }

private:
    bool m_isCube = false;
    int m_levels = 0;
    int m_version = 0;
    DeviceRef<DeviceSurface> m_surfaces[6][kMaxLevels];
};

// Vertices or indexes. Behind them lie zeros, for an index one too large.
class DeviceBuffer : public DeviceObject {
public:
    static constexpr uint32_t kPadding = 272;

    static DeviceBuffer* Create(uint32_t size);

    uint8_t* Data() const { return m_data; }
    uint32_t Size() const { return m_size; }

private:
    ~DeviceBuffer() override { FixedFree(m_data); }

    uint8_t* m_data = nullptr;
    uint32_t m_size = 0;
};

class DeviceShader : public DeviceObject {
public:
    explicit DeviceShader(std::span<const uint32_t> tokens)
        : code(tokens)
    {
    }

    const ShaderCode code;
};

struct VertexElement {
    int stream;
    uint32_t offset;
    uint32_t type; // VertexStreamElement's
    VertexUsage usage;
    int usageIndex;

    bool operator==(const VertexElement&) const = default;
};

struct DeviceRect {
    int left, top, right, bottom;
};

class SoftwareDevice3D : public DeviceObject {
public:
    static constexpr int kSamplers = ShaderCode::kSamplers;
    static constexpr int kStreams = 16;
    static constexpr int kTargets = 4;

    explicit SoftwareDevice3D(WorkerPool* pool); // null: one thread draws

    // What is made comes with one reference.
    DeviceResult CreateTexture(int width, int height, int levels, PixelFormat format, DeviceTexture*& out);
    DeviceResult CreateCubeTexture(int edge, int levels, PixelFormat format, DeviceTexture*& out);
    DeviceResult CreateRenderTarget(int width, int height, PixelFormat format, DeviceSurface*& out);
    DeviceResult CreateDepthStencilSurface(int width, int height, PixelFormat format, DeviceSurface*& out);
    DeviceResult CreateVertexBuffer(uint32_t size, DeviceBuffer*& out);
    DeviceResult CreateIndexBuffer(uint32_t size, DeviceBuffer*& out); // of 16-bit indexes
    DeviceResult CreateVertexShader(std::span<const uint32_t> tokens, DeviceShader*& out);
    DeviceResult CreatePixelShader(std::span<const uint32_t> tokens, DeviceShader*& out);

    // Target 0 also resets the viewport and the scissor rectangle.
    DeviceResult SetRenderTarget(int target, DeviceSurface* surface);
    void SetDepthStencilSurface(DeviceSurface* surface);
    DeviceResult SetTexture(int sampler, DeviceTexture* texture);
    void SetStreamSource(int stream, DeviceBuffer* buffer, uint32_t offset, uint32_t stride);
    void SetIndices(DeviceBuffer* buffer) { m_indexes.Set(buffer); }
    void SetVertexDeclaration(std::span<const VertexElement> elements);
    void SetVertexShader(DeviceShader* shader);
    void SetPixelShader(DeviceShader* shader);
    void SetViewport(const SoftRenderer::Viewport& viewport) { m_viewport = viewport; }
    void SetScissorRect(const DeviceRect& rect) { m_scissor = rect; }
    void SetScissorEnable(bool isEnabled) { m_hasScissor = isEnabled; }
    // Registers that don't exist are left out.
    void SetPixelShaderConstantF(int first, const float* values, int count);
    void SetVertexShaderConstantF(int first, const float* values, int count);
    SoftRenderer& Renderer() { return *m_renderer; } // for all other states

    // Draws are done together. Comes before anybody else uses the pixels of what this device draws or reads.
    void Finish() { m_renderer->Finish(); }

    enum ClearFlag : int { kClearDepth = 1, kClearStencil = 2, kClearColor = 4 };
    // Without rectangles: the viewport. The scissor rectangle cuts.
    DeviceResult Clear(std::span<const DeviceRect> rects, int flags, uint32_t argb, float depth, uint8_t stencil);
    // Triangles by index. No vertex is read behind the given number of them.
    DeviceResult DrawIndexedPrimitive(int baseVertex, uint32_t vertexCount, uint32_t firstIndex, uint32_t triangles);

private:
    struct Stream {
        DeviceRef<DeviceBuffer> buffer;
        uint32_t offset = 0;
        uint32_t stride = 0;
    };
    struct Sampler {
        DeviceRef<DeviceTexture> texture;
        const DeviceTexture* bound = nullptr; // in the renderer
        int boundVersion = 0;
    };

    bool PrepareViewport();
    bool PrepareStreams(int baseVertex);
    void PrepareTextures();

    const std::unique_ptr<SoftRenderer> m_renderer;
    DeviceRef<DeviceSurface> m_targets[kTargets];
    DeviceRef<DeviceSurface> m_depthStencil;
    Sampler m_samplers[kSamplers];
    Stream m_streams[kStreams];
    DeviceRef<DeviceBuffer> m_indexes;
    std::vector<VertexElement> m_declaration;
    DeviceRef<DeviceShader> m_vertexShader;
    DeviceRef<DeviceShader> m_pixelShader;
    SoftRenderer::Viewport m_viewport {};
    DeviceRect m_scissor {};
    bool m_hasScissor = false;
};

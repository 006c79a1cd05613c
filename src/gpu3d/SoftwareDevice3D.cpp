/*
 * Makes the device's counted objects, keeps the state for draws and hands both to the renderer.
 * Targets, shaders and constants go there as they are set. Viewport, scissor rectangle, streams
 * and textures wait until DrawIndexedPrimitive passes them on through the Prepare methods. The
 * renderer gets plain pointers while the references here keep the objects alive, so it has to let
 * go of an object before the reference is released. Clear writes the surfaces itself, after
 * Finish.
 */
#include "gpu3d/SoftwareDevice3D.h"

#include "memory/Address.h"

#include <algorithm>
#include <bit>

// ---- objects

DeviceTexture* DeviceTexture::Create(int width, int height, int levels, PixelFormat format, bool isCube)
{
    DeviceRef<DeviceTexture> texture;
    texture.Adopt(new (kMayFail) DeviceTexture);
    if (!texture)
        return nullptr;
    // The length of a full chain down to one pixel: 256 by 64 gives bit_width(256) = 9 levels,
    // with edges 256, 128 and so on to 1.
    const int all = int(std::bit_width(unsigned(std::max(width, height))));
    texture->m_isCube = isCube;
    // Zero or fewer levels ask for the full chain. A chain longer than the size allows is cut, and
    // kMaxLevels limits both.
    texture->m_levels = std::min(levels > 0 ? std::min(levels, all) : all, int(kMaxLevels));
    for (int face = 0; face < (isCube ? 6 : 1); face++) {
        for (int level = 0; level < texture->m_levels; level++) {
            // The shorter edge reaches zero first: at level 7 of 256 by 64, 64 >> 7 is 0, so the
            // surface becomes 2 by 1.
            auto* const surface = new (kMayFail) DeviceSurface(
                std::max(width >> level, 1), std::max(height >> level, 1), format, SoftSurface::Use::kTexture);
            texture->m_surfaces[face][level].Adopt(surface);
            if (!surface || !surface->pixels.Allocate())
                return nullptr;
        }
    }
    // The count goes to 2, and the local reference takes it back to 1 as it ends; that one is the
    // caller's. On the early returns above, the same reference frees the texture with the surfaces
    // made so far.
    texture->AddReference();
    return texture.Get();
}

DeviceBuffer* DeviceBuffer::Create(uint32_t size)
{
    DeviceRef<DeviceBuffer> buffer;
    buffer.Adopt(new (kMayFail) DeviceBuffer);
    if (!buffer || size > UINT32_MAX - kPadding)
        return nullptr;
    // The check above keeps this sum from wrapping to a small block. The padding isn't counted in
    // m_size, so range checks against Size() stop at what was asked for.
    buffer->m_data = static_cast<uint8_t*>(FixedAlloc(size + kPadding, kMayFail | kZeroFill));
    buffer->m_size = size;
    if (!buffer->m_data)
        return nullptr;
    buffer->AddReference();
    return buffer.Get();
}

template <class Object> static DeviceResult Give(Object* object, Object*& out)
{
    out = object;
    return object ? DeviceResult::kOk : DeviceResult::kNoMemory;
}

DeviceResult SoftwareDevice3D::CreateTexture(int width, int height, int levels, PixelFormat format, DeviceTexture*& out)
{
    out = nullptr;
    if (width <= 0 || height <= 0)
        return DeviceResult::kBadArgument;
    return Give(DeviceTexture::Create(width, height, levels, format, false), out);
}

DeviceResult SoftwareDevice3D::CreateCubeTexture(int edge, int levels, PixelFormat format, DeviceTexture*& out)
{
    out = nullptr;
    if (edge <= 0)
        return DeviceResult::kBadArgument;
    return Give(DeviceTexture::Create(edge, edge, levels, format, true), out);
}

DeviceResult SoftwareDevice3D::CreateRenderTarget(int width, int height, PixelFormat format, DeviceSurface*& out)
{
    out = nullptr;
    if (width <= 0 || height <= 0 || width > kMaxTargetRows || height > kMaxTargetRows)
        return DeviceResult::kBadArgument;
    DeviceRef<DeviceSurface> surface;
    surface.Adopt(new (kMayFail) DeviceSurface(width, height, format, SoftSurface::Use::kTarget));
    if (!surface || !surface->pixels.Allocate())
        return DeviceResult::kNoMemory;
    surface->AddReference();
    return Give(surface.Get(), out);
}

DeviceResult SoftwareDevice3D::CreateDepthStencilSurface(int width, int height, PixelFormat format, DeviceSurface*& out)
{
    return CreateRenderTarget(width, height, format, out);
}

DeviceResult SoftwareDevice3D::CreateVertexBuffer(uint32_t size, DeviceBuffer*& out)
{
    return Give(DeviceBuffer::Create(size), out);
}

DeviceResult SoftwareDevice3D::CreateIndexBuffer(uint32_t size, DeviceBuffer*& out)
{
    return Give(DeviceBuffer::Create(size), out);
}

DeviceResult SoftwareDevice3D::CreateVertexShader(std::span<const uint32_t> tokens, DeviceShader*& out)
{
    out = nullptr;
    if (!CountVertexShader(tokens))
        return DeviceResult::kBadArgument;
    return Give(new (kMayFail) DeviceShader(tokens), out);
}

DeviceResult SoftwareDevice3D::CreatePixelShader(std::span<const uint32_t> tokens, DeviceShader*& out)
{
    out = nullptr;
    if (!CountPixelShader(tokens))
        return DeviceResult::kBadArgument;
    return Give(new (kMayFail) DeviceShader(tokens), out);
}

// ---- the state

SoftwareDevice3D::SoftwareDevice3D(WorkerPool* pool)
    : m_renderer(std::make_unique<SoftRenderer>(pool))
{
    m_renderer->SetDepthFunc(CompareMode::kLessEqual);
    m_renderer->SetCullMode(CullMode::kKeepNegative);
    for (int i = 0; i < kSamplers; i++)
        m_renderer->SetTextureFilter(i, TextureFilter::kPoint);
}

DeviceResult SoftwareDevice3D::SetRenderTarget(int target, DeviceSurface* surface)
{
    if (unsigned(target) >= kTargets)
        return DeviceResult::kBadArgument;
    // The renderer changes over while m_targets still holds the old surface. The other way round,
    // Set could free pixels that the renderer still points to.
    m_renderer->SetRenderTarget(target, surface ? &surface->pixels : nullptr);
    m_targets[target].Set(surface);
    // Without a surface there is no size to take, so both rectangles stay. A caller with a
    // viewport or scissor rectangle of its own sets it after target 0.
    if (target == 0 && surface) {
        m_viewport = { 0, 0, float(surface->Width()), float(surface->Height()), 0, 1 };
        m_scissor = { 0, 0, surface->Width(), surface->Height() };
    }
    return DeviceResult::kOk;
}

void SoftwareDevice3D::SetDepthStencilSurface(DeviceSurface* surface)
{
    m_renderer->SetDepthStencil(surface ? &surface->pixels : nullptr);
    m_depthStencil.Set(surface);
}

DeviceResult SoftwareDevice3D::SetTexture(int sampler, DeviceTexture* texture)
{
    if (unsigned(sampler) >= kSamplers)
        return DeviceResult::kBadArgument;
    if (m_samplers[sampler].texture.Get() == texture)
        return DeviceResult::kOk;
    // The renderer must not keep pixels that go with the old texture.
    if (m_samplers[sampler].bound) {
        for (int level = 0; level < DeviceTexture::kMaxLevels; level++)
            m_renderer->SetTexture2D(sampler, level, nullptr);
    }
    // With bound empty, PrepareTextures passes on the new texture at the next draw, even if it
    // lies at the old one's address and has the same version.
    m_samplers[sampler].bound = nullptr;
    m_samplers[sampler].texture.Set(texture);
    return DeviceResult::kOk;
}

void SoftwareDevice3D::SetStreamSource(int stream, DeviceBuffer* buffer, uint32_t offset, uint32_t stride)
{
    if (unsigned(stream) >= kStreams)
        return;
    m_streams[stream].buffer.Set(buffer);
    m_streams[stream].offset = offset;
    m_streams[stream].stride = stride;
}

void SoftwareDevice3D::SetVertexDeclaration(std::span<const VertexElement> elements)
{
    if (std::ranges::equal(elements, m_declaration))
        return;
    m_declaration.assign(elements.begin(), elements.end());
    // PrepareStreams sets just the inputs that the declaration names, so those of the old one
    // would otherwise stay in the renderer.
    m_renderer->ClearStreams();
}

void SoftwareDevice3D::SetVertexShader(DeviceShader* shader)
{
    if (shader == m_vertexShader.Get())
        return;
    m_renderer->SetVertexShader(shader ? &shader->code : nullptr);
    m_vertexShader.Set(shader);
}

void SoftwareDevice3D::SetPixelShader(DeviceShader* shader)
{
    if (shader == m_pixelShader.Get())
        return;
    m_renderer->SetPixelShader(shader ? &shader->code : nullptr);
    m_pixelShader.Set(shader);
}

void SoftwareDevice3D::SetPixelShaderConstantF(int first, const float* values, int count)
{
    m_renderer->SetPixelShaderConstantsF(first, values, count);
}

void SoftwareDevice3D::SetVertexShaderConstantF(int first, const float* values, int count)
{
    m_renderer->SetVertexShaderConstantsF(first, values, count);
}

// ---- drawing

static DeviceRect Intersect(const DeviceRect& a, const DeviceRect& b)
{
    return { std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
        std::min(a.bottom, b.bottom) };
}

static bool IsEmpty(const DeviceRect& rect)
{
    return rect.left >= rect.right || rect.top >= rect.bottom;
}

static DeviceRect RectOf(const SoftRenderer::Viewport& viewport)
{
    // Added before the fraction is cut: x 0.5 and width 10.5 end at 11, not at 10.
    return { int(viewport.x), int(viewport.y), int(viewport.x + viewport.width), int(viewport.y + viewport.height) };
}

DeviceResult SoftwareDevice3D::Clear(
    std::span<const DeviceRect> rects, int flags, uint32_t argb, float depth, uint8_t stencil)
{
    if (flags & (kClearDepth | kClearStencil) && !m_depthStencil)
        return DeviceResult::kBadArgument;
    // Earlier draws may still wait in the renderer. They have to reach the pixels before the
    // clear, or they would draw over it.
    Finish();
    const DeviceRect whole = RectOf(m_viewport);
    if (rects.empty())
        rects = { &whole, 1 };
    for (const DeviceRect& wanted : rects) {
        // With a viewport of 0, 0, 100, 100 and a scissor rectangle of 20, 30, 60, 150, a clear
        // without rectangles touches 20, 30, 60, 100: 40 pixels by 70.
        const DeviceRect rect = Intersect(Intersect(wanted, whole), m_hasScissor ? m_scissor : whole);
        if (IsEmpty(rect))
            continue;
        const int width = rect.right - rect.left;
        const int height = rect.bottom - rect.top;
        if (flags & kClearStencil)
            m_depthStencil->pixels.ClearStencil(stencil, rect.left, rect.top, width, height);
        for (DeviceRef<DeviceSurface>& target : m_targets) {
            if (flags & kClearColor && target)
                target->pixels.ClearColor(argb, rect.left, rect.top, width, height);
        }
        if (flags & kClearDepth)
            m_depthStencil->pixels.ClearDepth(std::clamp(depth, 0.0f, 1.0f), rect.left, rect.top, width, height);
    }
    return DeviceResult::kOk;
}

// A scissor rectangle becomes the viewport, and vertices are moved so that they stay where they were.
bool SoftwareDevice3D::PrepareViewport()
{
    const SoftRenderer::Viewport& whole = m_viewport;
    // Written with a negation so that NaN is refused too.
    if (!(whole.width > 0) || !(whole.height > 0))
        return false;
    m_renderer->SetScissorTransform(m_hasScissor);
    if (!m_hasScissor) {
        m_renderer->SetViewport(whole);
        return true;
    }
    const DeviceRect rect = Intersect(m_scissor, RectOf(whole));
    if (IsEmpty(rect))
        return false;
    const auto width = float(rect.right - rect.left);
    const auto height = float(rect.bottom - rect.top);
    // The smaller viewport would shrink the picture, and the scale undoes that. For a viewport 100
    // wide and a scissor rectangle from 20 to 60 it is 100 / 40 = 2.5.
    const float scaleX = whole.width / width;
    const float scaleY = whole.height / height;
    // How far the middle of the cut lies from that of the viewport, in clip units, with the sign
    // turned: 1 - 0.2 - 0.6 = 0.2 in the example. Times 2.5 that is 0.5, so the left edge at clip
    // x -0.6 lands on -0.6 * 2.5 + 0.5 = -1.
    const auto offset = [](float size, float start, float end, float first) {
        return 1 - (start - first) / size - (end - first) / size;
    };
    m_renderer->SetViewport({ float(rect.left), float(rect.top), width, height, whole.minZ, whole.maxZ });
    m_renderer->SetScissorScale(scaleX, scaleY);
    // Rows count downwards but clip y upwards, hence the minus for the second value.
    m_renderer->SetScissorOffset(offset(whole.width, float(rect.left), float(rect.right), whole.x) * scaleX,
        -offset(whole.height, float(rect.top), float(rect.bottom), whole.y) * scaleY);
    return true;
}

bool SoftwareDevice3D::PrepareStreams(int baseVertex)
{
    if (m_declaration.empty() || !m_vertexShader)
        return false;
    for (const VertexElement& element : m_declaration) {
        const Stream& stream = m_streams[element.stream];
        if (!stream.buffer)
            return false;
        // Unsigned arithmetic wraps, so a negative base vertex steps back: -2 with a stride of 16
        // takes 32 bytes off the address. As the base is in the address, the indexes go to the
        // renderer unchanged.
        const uint32_t first = ToWord(stream.buffer->Data()) + stream.offset + uint32_t(baseVertex) * stream.stride;
        m_renderer->SetStream(
            element.usage, element.usageIndex, { first + element.offset, stream.stride, element.type });
    }
    return true;
}

// Levels that a texture doesn't have repeat its last one.
void SoftwareDevice3D::PrepareTextures()
{
    for (int i = 0; i < kSamplers; i++) {
        Sampler& sampler = m_samplers[i];
        DeviceTexture* const texture = sampler.texture.Get();
        // A texture that is already bound is passed over until MarkChanged raises its version.
        if (!texture || (sampler.bound == texture && sampler.boundVersion == texture->Version()))
            continue;
        // Every level is set, so none of an earlier texture stays. A texture with 4 levels gives
        // its level 3 for each number from 3 up.
        for (int level = 0; level < DeviceTexture::kMaxLevels; level++) {
            const int existing = std::min(level, texture->Levels() - 1);
            if (!texture->IsCube())
                m_renderer->SetTexture2D(i, level, &texture->Level(0, existing));
            for (int face = 0; texture->IsCube() && face < 6; face++)
                m_renderer->SetTextureCube(i, face, level, &texture->Level(face, existing));
        }
        sampler.bound = texture;
        sampler.boundVersion = texture->Version();
    }
}

DeviceResult SoftwareDevice3D::DrawIndexedPrimitive(
    int baseVertex, uint32_t vertexCount, uint32_t firstIndex, uint32_t triangles)
{
    // Counted in 64 bits, as triangles * 3 can wrap: 0x55555556 * 3 leaves 2 in 32 bits. A buffer
    // of 600 bytes holds 300 indexes, so 10 triangles from index 270 just fit and 11 don't.
    if (!m_indexes || (uint64_t(firstIndex) + uint64_t(triangles) * 3) * sizeof(uint16_t) > m_indexes->Size())
        return DeviceResult::kBadArgument;
    // A draw that can show nothing, or that lacks a buffer, declaration or vertex shader, counts
    // as done and not as an error.
    if (!triangles || !PrepareViewport() || !PrepareStreams(baseVertex))
        return DeviceResult::kOk;
    PrepareTextures();
    m_renderer->Draw(
        m_indexes->Data() + firstIndex * sizeof(uint16_t), DrawType::kTriangles16, int(triangles), vertexCount);
    return DeviceResult::kOk;
}

#include "gpu3d/SoftwareBackedContext3D.h"

#include "gpu3d/ProgramTranslator.h"
#include "jit/JitCompiler.h"
#include "raster/BitmapSurface.h"

#include <algorithm>
#include <cstring>

// The renderer's values for the numbers of the API.
static constexpr BlendFactor kBlendFactors[] = { BlendFactor::kZero, BlendFactor::kOne, BlendFactor::kSource,
    BlendFactor::kSourceAlpha, BlendFactor::kInverseSourceAlpha, BlendFactor::kInverseSource, BlendFactor::kDest,
    BlendFactor::kDestAlpha, BlendFactor::kInverseDestAlpha, BlendFactor::kInverseDest };
static constexpr CompareMode kCompareModes[]
    = { CompareMode::kAlways, CompareMode::kNever, CompareMode::kLess, CompareMode::kLessEqual, CompareMode::kEqual,
          CompareMode::kGreaterEqual, CompareMode::kGreater, CompareMode::kNotEqual };
static constexpr StencilOperation kStencilActions[] = { StencilOperation::kKeep, StencilOperation::kZero,
    StencilOperation::kIncrementClamped, StencilOperation::kDecrementClamped, StencilOperation::kInvert,
    StencilOperation::kIncrement, StencilOperation::kDecrement, StencilOperation::kReplace };
static constexpr CullMode kCullModes[]
    = { CullMode::kNone, CullMode::kKeepPositive, CullMode::kKeepNegative, CullMode::kNone };
static constexpr MipFilter kMipFilters[] = { MipFilter::kNone, MipFilter::kNearest, MipFilter::kLinear };

template <class Value, size_t count> static Value ValueOf(const Value (&values)[count], uint32_t number)
{
    return values[std::min(size_t(number), count - 1)];
}

SoftwareBackedContext3D::SoftwareBackedContext3D(WorkerPool* pool)
{
    m_device.Adopt(new SoftwareDevice3D(pool));
}

bool SoftwareBackedContext3D::InitDevice()
{
    if (!GetJitCompiler()) // the system lets no program make code, and the renderer draws by nothing else
        return false;
    m_device->Renderer().SetStopFlag(&IsStopped());
    StartWorker();
    return true;
}

TextureResource* SoftwareBackedContext3D::CreateTexture(uint32_t width, uint32_t height, int format, bool)
{
    return new SoftwareTexture3D(this, width, height, format);
}

CubeTextureResource* SoftwareBackedContext3D::CreateCubeTexture(uint32_t size, int format, bool)
{
    return new SoftwareCubeTexture3D(this, size, size, format);
}

ProgramResource* SoftwareBackedContext3D::CreateProgram()
{
    return new SoftwareProgram3D(this);
}

IndexBufferResource* SoftwareBackedContext3D::CreateIndexBuffer(uint32_t count)
{
    return new SoftwareIndexBuffer3D(this, count);
}

VertexBufferResource* SoftwareBackedContext3D::CreateVertexBuffer(uint32_t count, uint32_t wordsPerVertex)
{
    return new SoftwareVertexBuffer3D(this, count, wordsPerVertex);
}

// ---- commands

bool SoftwareBackedContext3D::ExecuteCommand(const Context3DRenderState& state)
{
    if (!ValidateDrawState(state, nullptr))
        return false;
    if (NothingToExecute(state))
        return true;
    return BindTarget(state) && (state.isClear ? ExecuteClear(state) : ExecuteDraw(state));
}

// Surfaces stay while they are large enough.
bool SoftwareBackedContext3D::TargetSet::Ensure(SoftwareDevice3D& device, const RenderTarget3D& target)
{
    const auto holds = [&](const DeviceRef<DeviceSurface>& surface) {
        return surface && surface->Width() >= int(target.width) && surface->Height() >= int(target.height);
    };
    if (!holds(colour)) {
        DeviceSurface* surface = nullptr;
        device.CreateRenderTarget(int(target.width), int(target.height), kA8R8G8B8, surface);
        colour.Adopt(surface);
        depth.Adopt(nullptr);
    }
    if (target.hasDepthAndStencil && !holds(depth)) {
        DeviceSurface* surface = nullptr;
        device.CreateDepthStencilSurface(int(target.width), int(target.height), kDepthStencil, surface);
        depth.Adopt(surface);
    }
    return colour && (depth || !target.hasDepthAndStencil);
}

bool SoftwareBackedContext3D::BindTarget(const Context3DRenderState& state)
{
    DeviceTexture* const texture = state.textureTarget ? DeviceTextureOf(*state.textureTarget) : nullptr;
    if (m_drawnTexture && (m_drawnTexture.Get() != texture || m_drawnFace != state.targetFace))
        LeaveTextureTarget();
    const RenderTarget3D& target = state.target;
    TargetSet& set = state.textureTarget ? m_textureTarget : m_backBuffer;
    if ((state.textureTarget && !texture) || !set.Ensure(*m_device.Get(), target))
        return false;
    if (texture) {
        m_drawnTexture.Set(texture);
        m_drawnFace = state.targetFace;
        m_drawnWidth = target.width;
        m_drawnHeight = target.height;
    }
    m_device->SetRenderTarget(0, set.colour.Get());
    m_device->SetDepthStencilSurface(target.hasDepthAndStencil ? set.depth.Get() : nullptr);
    m_device->SetViewport({ 0, 0, float(target.width), float(target.height), 0, 1 });
    const float halfPixel[] = { -1 / float(target.width), 1 / float(target.height), 0, 0 };
    m_device->SetVertexShaderConstantF(kHalfPixelConstant, halfPixel, 1);
    return true;
}

void SoftwareBackedContext3D::LeaveTextureTarget()
{
    if (!m_drawnTexture)
        return;
    m_device->Finish();
    SoftSurface& from = m_textureTarget.colour->pixels;
    SoftSurface& to = m_drawnTexture->Level(m_drawnFace, 0);
    for (int y = 0; y < int(m_drawnHeight); y++) {
        memcpy(to.LockInternal(0, y, 0, SurfaceLock::kWrite), from.LockInternal(0, y, 0, SurfaceLock::kRead),
            size_t(m_drawnWidth) * 4);
    }
    from.UnlockInternal();
    to.UnlockInternal();
    GenerateMips(*m_drawnTexture.Get(), m_drawnFace);
    m_drawnTexture->MarkChanged();
    m_drawnTexture.Adopt(nullptr);
}

bool SoftwareBackedContext3D::ExecuteClear(const Context3DRenderState& state)
{
    int flags = state.clearMask & ::kClearColour ? SoftwareDevice3D::kClearColor : 0;
    if (state.target.hasDepthAndStencil) {
        flags |= state.clearMask & ::kClearDepth ? SoftwareDevice3D::kClearDepth : 0;
        flags |= state.clearMask & ::kClearStencil ? SoftwareDevice3D::kClearStencil : 0;
    }
    const auto byte = [&](int channel) { return uint32_t(state.clearColour[channel] * 255); };
    m_device->SetScissorEnable(false);
    m_device->Clear(
        {}, flags, byte(3) << 24 | byte(0) << 16 | byte(1) << 8 | byte(2), state.clearDepth, state.clearStencil);
    RecordClear(state);
    return true;
}

bool SoftwareBackedContext3D::ExecuteDraw(const Context3DRenderState& state)
{
    static_cast<SoftwareProgram3D*>(state.program)->Shaders().BindShaders();
    SetBlendAndDepth(state);
    SetStencil(state);
    SetTextures(state);
    SetConstants(state);
    const auto [x, y, width, height] = state.scissor;
    const bool hasScissor = width > 0 && height > 0;
    m_device->SetScissorEnable(hasScissor);
    if (hasScissor)
        m_device->SetScissorRect({ x, y, int(std::min<int64_t>(int64_t(x) + width, INT32_MAX)),
            int(std::min<int64_t>(int64_t(y) + height, INT32_MAX)) });
    const uint32_t vertices = SetStreams(state);
    m_device->SetIndices(static_cast<SoftwareIndexBuffer3D*>(state.indexBuffer)->Buffer());
    // An index may equal the number of vertices: there is room for one more.
    m_device->DrawIndexedPrimitive(0, vertices + 1, state.firstIndex, state.triangles);
    return true;
}

void SoftwareBackedContext3D::SetBlendAndDepth(const Context3DRenderState& state)
{
    SoftRenderer& renderer = m_device->Renderer();
    const BlendFactor source = ValueOf(kBlendFactors, state.sourceBlend);
    const BlendFactor dest = ValueOf(kBlendFactors, state.destBlend);
    renderer.SetBlendEnable(source != BlendFactor::kOne || dest != BlendFactor::kZero);
    renderer.SetSourceBlend(source);
    renderer.SetDestBlend(dest);
    renderer.SetCullMode(ValueOf(kCullModes, state.culling));
    renderer.SetColorWriteMask(0, int(state.writeMask & 15));
    const CompareMode depthMode = ValueOf(kCompareModes, state.depthCompareMode);
    const bool writesDepth = state.writeMask & 16;
    renderer.SetDepthEnable(state.target.hasDepthAndStencil && (depthMode != CompareMode::kAlways || writesDepth));
    renderer.SetDepthFunc(depthMode);
    renderer.SetDepthWrite(writesDepth);
}

void SoftwareBackedContext3D::SetStencil(const Context3DRenderState& state)
{
    SoftRenderer& renderer = m_device->Renderer();
    const StencilMode mode = StencilModeOf(state);
    renderer.SetStencilEnable(mode != StencilMode::kNone);
    renderer.SetTwoSidedStencil(mode == StencilMode::kTwoSided);
    if (mode == StencilMode::kNone)
        return;
    renderer.SetStencilReference(int(state.stencilReference));
    renderer.SetStencilReadMask(int(state.stencilReadMask));
    renderer.SetStencilWriteMask(int(state.stencilWriteMask));
    const StencilActions3D& front = mode == StencilMode::kBackForAll ? state.backStencil : state.frontStencil;
    renderer.SetStencilFunc(ValueOf(kCompareModes, front.compareMode));
    renderer.SetStencilFailOp(ValueOf(kStencilActions, front.stencilFail));
    renderer.SetStencilDepthFailOp(ValueOf(kStencilActions, front.depthFail));
    renderer.SetStencilPassOp(ValueOf(kStencilActions, front.pass));
    renderer.SetCcwStencilFunc(ValueOf(kCompareModes, state.backStencil.compareMode));
    renderer.SetCcwStencilFailOp(ValueOf(kStencilActions, state.backStencil.stencilFail));
    renderer.SetCcwStencilDepthFailOp(ValueOf(kStencilActions, state.backStencil.depthFail));
    renderer.SetCcwStencilPassOp(ValueOf(kStencilActions, state.backStencil.pass));
}

void SoftwareBackedContext3D::SetTextures(const Context3DRenderState& state)
{
    SoftRenderer& renderer = m_device->Renderer();
    for (int i = 0; i < kSamplers; i++) {
        const TextureBase3D* const texture = state.textures[i];
        m_device->SetTexture(i, texture ? DeviceTextureOf(*texture) : nullptr);
        if (!texture)
            continue;
        const SamplerDescriptor& sampler = state.program->Sampler(i);
        renderer.SetTextureFilter(i, sampler.IsLinear() ? TextureFilter::kLinear : TextureFilter::kPoint);
        renderer.SetMipFilter(i, ValueOf(kMipFilters, uint32_t(sampler.MipMode())));
        renderer.SetMipLodBias(i, float(sampler.lodBias) / 8);
        for (int axis = 0; axis < 2; axis++)
            renderer.SetAddressMode(i, axis, sampler.IsWrapped() ? AddressMode::kWrap : AddressMode::kClamp);
    }
}

void SoftwareBackedContext3D::SetConstants(const Context3DRenderState& state)
{
    const auto set = [](const ProgramInfo& info, auto setter) {
        for (int i = 0; i < info.rangeCount; i++)
            setter(info.ranges[i].first, info.ranges[i].count);
    };
    set(state.program->Fragment(),
        [&](int first, int count) { m_device->SetPixelShaderConstantF(first, state.fragmentConstants[first], count); });
    set(state.program->Vertex(),
        [&](int first, int count) { m_device->SetVertexShaderConstantF(first, state.vertexConstants[first], count); });
}

// Attributes that follow each other in one buffer share a stream.
uint32_t SoftwareBackedContext3D::SetStreams(const Context3DRenderState& state)
{
    VertexElement elements[kAttributes];
    size_t count = 0;
    int stream = -1;
    uint32_t vertices = UINT32_MAX - 1;
    const VertexBufferResource* last = nullptr;
    for (int i = 0; i < kAttributes; i++) {
        const Context3DRenderState::VertexStream& attribute = state.streams[i];
        if (!attribute.buffer || attribute.format == kNoVertexFormat)
            continue;
        if (attribute.buffer != last) {
            last = attribute.buffer;
            vertices = std::min(vertices, last->Count());
            m_device->SetStreamSource(
                ++stream, static_cast<const SoftwareVertexBuffer3D*>(last)->Buffer(), 0, last->WordsPerVertex() * 4);
        }
        constexpr uint32_t kNormalizedBytes = 9;
        const uint32_t type = attribute.format == kBytes4 ? kNormalizedBytes : attribute.format / 16;
        elements[count++] = { stream, attribute.offset, type, kUsageTexCoord, i };
    }
    m_device->SetVertexDeclaration({ elements, count });
    return vertices;
}

// ---- the picture

bool SoftwareBackedContext3D::ReadBackBuffer(BitmapSurface& surface)
{
    if (!m_backBuffer.colour || SurfaceBytesPerPixel(surface) != 4 || !surface.Lock())
        return false;
    SoftSurface& from = m_backBuffer.colour->pixels;
    const int width = std::min(surface.GetWidth(), std::min(int(BackBuffer().width), from.Internal().width));
    const int height = std::min(surface.GetHeight(), std::min(int(BackBuffer().height), from.Internal().height));
    for (int y = 0; y < height; y++) {
        int rowStep;
        auto* const to = reinterpret_cast<uint32_t*>(SurfacePixelAddress(surface, { 0, width, y, y + 1 }, rowStep));
        memcpy(to, from.LockInternal(0, y, 0, SurfaceLock::kRead), size_t(width) * 4);
        for (int x = 0; surface.GetFormat() == kSurfaceRgb32 && x < width; x++)
            to[x] |= 0xff000000;
    }
    from.UnlockInternal();
    surface.Unlock();
    return true;
}

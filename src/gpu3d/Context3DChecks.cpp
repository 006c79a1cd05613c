#include "gpu3d/Context3D.h"

// Whether a state can be drawn, and with which error it can't.

bool Context3D::NothingToExecute(const Context3DRenderState& state)
{
    if (state.isClear)
        return !state.clearMask;
    return state.culling == kFaceFrontAndBack || !state.triangles
        || (!state.writeMask && StencilModeOf(state) == StencilMode::kNone);
}

Context3D::StencilMode Context3D::StencilModeOf(const Context3DRenderState& state)
{
    const StencilActions3D& back = state.backStencil;
    const StencilActions3D& front = state.frontStencil;
    if (!state.target.hasDepthAndStencil)
        return StencilMode::kNone;
    if (back == front || state.culling == kFaceFront)
        return back.IsZero() ? StencilMode::kNone : StencilMode::kBackForAll;
    if (state.culling == kFaceBack)
        return front.IsZero() ? StencilMode::kNone : StencilMode::kFrontForAll;
    return StencilMode::kTwoSided;
}

static bool IsRangeError(ScriptError id)
{
    return id == ScriptError::OutsideIndexBuffer || id == ScriptError::VertexStreamTooShort
        || id == ScriptError::OutsideVertex;
}

bool Context3D::ValidateDrawState(const Context3DRenderState& state, Context3DErrorHooks* script) const
{
    const ScriptError id = FindError(state);
    if (id != ScriptError::None && script) {
        if (IsRangeError(id))
            script->ThrowRangeError(id);
        else
            script->ThrowError(id, {});
    }
    return id == ScriptError::None;
}

bool Context3D::CheckReadyForDrawToBitmap(Context3DErrorHooks* script)
{
    Finish();
    const ScriptError id = FindTargetError(m_state);
    if (id != ScriptError::None && script)
        script->ThrowError(id, {});
    return id == ScriptError::None;
}

ScriptError Context3D::FindError(const Context3DRenderState& state) const
{
    if (!state.backBuffer.width || !state.backBuffer.height)
        return ScriptError::NoBackBuffer;
    if (state.isClear)
        return ScriptError::None;
    if (const ScriptError id = FindTargetError(state); id != ScriptError::None)
        return id;
    if (!state.program || state.program->Context() != this || !state.program->IsValid())
        return ScriptError::NoProgram;
    if (const ScriptError id = FindIndexError(state); id != ScriptError::None)
        return id;
    if (const ScriptError id = FindTextureError(state); id != ScriptError::None)
        return id;
    if (const ScriptError id = FindStreamError(state); id != ScriptError::None)
        return id;
    const auto [x, y, width, height] = state.scissor;
    if (width > 0 && height > 0
        && (int64_t(x) + width <= 0 || x >= int64_t(state.target.width) || int64_t(y) + height <= 0
            || y >= int64_t(state.target.height)))
        return ScriptError::ScissorOutsideTarget;
    return ScriptError::None;
}

ScriptError Context3D::FindTargetError(const Context3DRenderState& state) const
{
    if (!state.backBuffer.width || !state.backBuffer.height)
        return ScriptError::NoBackBuffer;
    const int needed = state.target.hasDepthAndStencil ? kClearAll : kClearColour;
    const int cleared = state.textureTarget ? m_textureClears : m_backBufferClears;
    return needed & ~cleared ? ScriptError::TargetNotCleared : ScriptError::None;
}

ScriptError Context3D::FindIndexError(const Context3DRenderState& state) const
{
    constexpr uint32_t kMaxNumber = 0xffffff;

    const IndexBufferResource* const buffer = state.indexBuffer;
    if (!buffer || buffer->Context() != this || !buffer->IsValid())
        return ScriptError::NoIndexBuffer;
    if (state.triangles > kMaxNumber || state.firstIndex > kMaxNumber)
        return ScriptError::TooManyTriangles;
    if (!buffer->IsComplete())
        return ScriptError::NoIndexBuffer;
    return state.firstIndex + 3 * state.triangles > buffer->Count() ? ScriptError::OutsideIndexBuffer
                                                                    : ScriptError::None;
}

bool Context3D::CheckSamplerTexture(const SamplerDescriptor& sampler, const TextureBase3D* texture) const
{
    if (!sampler.IsUsed())
        return true;
    if (!texture || texture->Context() != this || sampler.IsCube() != (texture->Kind() == ResourceKind::kCubeTexture))
        return false;
    const int flags = sampler.SpecialFlags();
    switch (texture->Format()) {
    case kLuminance:
    case kRedFloat:
        return flags & 2;
    case kDepthTexture:
        return flags & 4;
    default:
        return !(flags & 4);
    }
}

static bool HaveSameReading(const SamplerDescriptor& a, const SamplerDescriptor& b)
{
    return a.free == b.free && a.type == b.type && a.dimension == b.dimension && a.wrap == b.wrap
        && a.filter == b.filter;
}

ScriptError Context3D::FindTextureError(const Context3DRenderState& state) const
{
    for (const TextureBase3D* texture : state.textures) {
        if (texture && texture == state.textureTarget)
            return ScriptError::TextureIsTarget;
    }
    for (int i = 0; i < kSamplers; i++) {
        if (!state.textures[i])
            continue;
        if (state.textures[i]->Context() != this)
            return ScriptError::TextureOfOtherContext;
        if (!state.program->Sampler(i).IsUsed())
            return ScriptError::TextureNotRead;
    }
    for (int i = 0; i < kSamplers; i++) {
        const TextureBase3D* const texture = state.textures[i];
        const SamplerDescriptor& sampler = state.program->Sampler(i);
        if (!CheckSamplerTexture(sampler, texture))
            return texture ? ScriptError::TextureUnlikeSampler : ScriptError::TextureMissing;
        const bool readsLevelZeroOnly = !sampler.MipMode() && !sampler.lodBias && !sampler.IsCube();
        if (texture && !texture->IsReadyForSampling(readsLevelZeroOnly))
            return ScriptError::TextureIncomplete;
        for (int other = 0; other < i; other++) {
            if (texture && texture == state.textures[other] && !HaveSameReading(sampler, state.program->Sampler(other)))
                return ScriptError::TextureReadInTwoWays;
        }
    }
    return ScriptError::None;
}

static uint32_t SizeOfFormat(uint32_t format)
{
    return format == kBytes4 ? 4 : format / 4;
}

ScriptError Context3D::FindStreamError(const Context3DRenderState& state) const
{
    for (int i = 0; i < kAttributes; i++) {
        const Context3DRenderState::VertexStream& stream = state.streams[i];
        const bool isRead = state.program->Vertex().attributes[i];
        if (!stream.buffer) {
            if (isRead)
                return ScriptError::VertexStreamMissing;
            continue;
        }
        if (!isRead)
            return ScriptError::VertexStreamNotRead;
        if (stream.buffer->Context() != this)
            return ScriptError::VertexStreamNotUsable;
        if (stream.buffer->Count() < state.indexBuffer->LargestIndex())
            return ScriptError::VertexStreamTooShort;
        if (!stream.buffer->IsComplete())
            return ScriptError::VertexStreamNotUsable;
        if (uint64_t(stream.offset) + SizeOfFormat(stream.format) > uint64_t(stream.buffer->WordsPerVertex()) * 4)
            return ScriptError::OutsideVertex;
    }
    return ScriptError::None;
}

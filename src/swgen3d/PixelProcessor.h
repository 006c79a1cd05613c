/*
 * Offers the setters for pixel state and, to a derived class, the steps of a draw. That class
 * implements FinishDraws, calls UpdatePixelRoutine, runs CurrentPixelRoutine if the result was
 * true, and then calls UnlockTargets. Change and Replace decide what a new value costs: the first
 * clears the routine pointer, the second keeps it, and both finish pending draws while the old
 * value is still in place.
 */
#pragma once

#include "swgen3d/PixelRoutineBuilder.h"
#include "swgen3d/RoutineCache.h"

#include <cstring>

// The pixel half of the renderer's state, and the routine for it. Nothing may be set while
// something is drawn.
class PixelProcessor {
public:
    // Keeps a reference, so the state must outlive this object.
    explicit PixelProcessor(RenderState& state)
        : m_pixelState(state)
    {
    }
    // A copy would write to the same RenderState but hold its own routine pointer, which changes
    // made through the other object would not clear.
    PixelProcessor(const PixelProcessor&) = delete;
    PixelProcessor& operator=(const PixelProcessor&) = delete;

    // Surfaces belong to the caller and stay until they are replaced. Null: none.
    void SetRenderTarget(int target, SoftSurface* surface);
    void SetDepthStencil(SoftSurface* surface);

    // Constants that the program defines are set with it.
    void SetPixelShader(const ShaderCode* shader);
    // Registers out of range are skipped, and values equal to the present ones do not interrupt
    // drawing.
    void SetPixelShaderConstantsF(int first, const float* values, int count); // four floats each

    void SetDepthEnable(bool value) { Change(m_pixelState.depthEnable, value); }
    void SetDepthFunc(CompareMode value) { Change(m_pixelState.depthFunction, value); }
    void SetDepthWrite(bool value) { Change(m_pixelState.depthWrite, value); }
    // The biases are not part of the key, so new ones leave the routine alone.
    void SetDepthBias(float value) { m_pixelState.depthBias = value; }
    void SetSlopeScaleDepthBias(float value) { m_pixelState.slopeDepthBias = value; }

    void SetAlphaTestEnable(bool value) { Change(m_pixelState.alphaTestEnable, value); }
    void SetAlphaFunc(CompareMode value) { Change(m_pixelState.alphaFunction, value); }
    void SetAlphaReference(int value); // 0 to 255

    void SetStencilEnable(bool value) { Change(m_pixelState.stencilEnable, value); }
    void SetTwoSidedStencil(bool value) { Change(m_pixelState.isTwoSided, value); }
    void SetStencilFunc(CompareMode value) { Change(m_pixelState.front.function, value); }
    void SetStencilFailOp(StencilOperation value) { Change(m_pixelState.front.fail, value); }
    void SetStencilPassOp(StencilOperation value) { Change(m_pixelState.front.pass, value); }
    void SetStencilDepthFailOp(StencilOperation value) { Change(m_pixelState.front.depthFail, value); }
    // The Ccw setters write the back face, those above the front. While the stencil test is active
    // both faces are in the key, even if the stencil is not two-sided, so a change here can still
    // lead to another routine.
    void SetCcwStencilFunc(CompareMode value) { Change(m_pixelState.back.function, value); }
    void SetCcwStencilFailOp(StencilOperation value) { Change(m_pixelState.back.fail, value); }
    void SetCcwStencilPassOp(StencilOperation value) { Change(m_pixelState.back.pass, value); }
    void SetCcwStencilDepthFailOp(StencilOperation value) { Change(m_pixelState.back.depthFail, value); }
    void SetStencilReference(int value);
    // The routine is dropped only when the mask becomes full or stops being full.
    void SetStencilReadMask(int value); // the low byte
    // The routine is dropped only when the mask moves between zero, partial and full.
    void SetStencilWriteMask(int value);

    void SetBlendEnable(bool value) { Change(m_pixelState.blendEnable, value); }
    void SetSourceBlend(BlendFactor value) { Change(m_pixelState.colourBlend.source, value); }
    void SetDestBlend(BlendFactor value) { Change(m_pixelState.colourBlend.dest, value); }
    void SetBlendOp(BlendOperation value) { Change(m_pixelState.colourBlend.operation, value); }
    void SetSeparateAlphaBlend(bool value) { Change(m_pixelState.separateAlphaBlend, value); }
    void SetSourceBlendAlpha(BlendFactor value) { Change(m_pixelState.alphaBlend.source, value); }
    void SetDestBlendAlpha(BlendFactor value) { Change(m_pixelState.alphaBlend.dest, value); }
    void SetBlendOpAlpha(BlendOperation value) { Change(m_pixelState.alphaBlend.operation, value); }
    void SetBlendConstant(const float rgba[4]);
    // The target is used as an index without a check and must be 0 to 3. Only the low four bits of
    // the mask count: 0x1f is stored as 15.
    void SetColorWriteMask(int target, int mask) { Change(m_pixelState.writeMasks[target], mask & 15); }
    void SetSRGBWrite(bool value) { Change(m_pixelState.writesSrgb, value); }

    // Culling is not in the key, so the routine stays.
    void SetCullMode(CullMode value) { m_pixelState.cullMode = value; }
    void SetFillMode(FillMode value) { Change(m_pixelState.fillMode, value); }
    void SetShadeMode(bool isGouraud) { Change(m_pixelState.hasGouraudColours, isGouraud); }
    void SetInterpolationLevel(Perspective value) { Change(m_pixelState.perspective, value); }

    void SetFogEnable(bool value) { Change(m_pixelState.fogEnable, value); }
    void SetFogTableMode(FogMode value) { Change(m_pixelState.fogMode, value); }
    void SetFogColor(float red, float green, float blue);
    void SetFogStart(float value);
    void SetFogEnd(float value);
    void SetFogDensity(float value);

    // Samplers 0 to 15, levels 0 to 15. All faces of a cube have one size.
    void SetTexture2D(int sampler, int level, SoftSurface* surface);
    void SetTextureCube(int sampler, int face, int level, SoftSurface* surface);
    void SetTextureVolume(int sampler, int level, SoftSurface* surface);
    void SetTextureFilter(int sampler, TextureFilter value);
    void SetMipFilter(int sampler, MipFilter value);
    void SetAddressMode(int sampler, int axis, AddressMode value);
    void SetBorderColor(int sampler, const float rgba[4]);
    void SetMipLodBias(int sampler, float value);
    void SetSRGBRead(int sampler, bool value);
    void SetTextureFilterLimit(TextureFilter value); // for all samplers, now and later
    void SetMipFilterLimit(MipFilter value);

protected:
    ~PixelProcessor() = default;

    // Before anything changes that pixels are made of.
    virtual void FinishDraws() = 0;

    // False when there is nothing to draw with.
    bool UpdatePixelRoutine();
    // Null after a change that drops the routine, until UpdatePixelRoutine succeeds again.
    RasterRoutine CurrentPixelRoutine() const { return m_pixelRoutine; }
    // The order matters: pending draws are finished before the pointer to their routine is
    // cleared.
    void InvalidatePixelRoutine()
    {
        FinishDraws();
        m_pixelRoutine = nullptr;
    }
    // Releases what UpdatePixelRoutine locked; call it once the routine has run.
    void UnlockTargets();

private:
    using Key = RoutineKey<40>;

    // For settings that decide what code is generated. An equal value costs nothing. Both
    // arguments must have exactly the same type, or the template does not compile.
    template <class Value> void Change(Value& current, Value value)
    {
        if (current != value)
            InvalidatePixelRoutine();
        current = value;
    }
    // For what routines read while they run.
    template <class Value> void Replace(Value& current, const Value& value)
    {
        // Compares and copies bytes because whole arrays are passed here, which cannot be
        // assigned. By bytes, 0.0 and -0.0 differ, which merely finishes the draws once more.
        if (memcmp(&current, &value, sizeof value) == 0)
            return;
        FinishDraws();
        memcpy(&current, &value, sizeof value);
    }
    void BindLevel(int sampler, int level, int face, TextureType type, SoftSurface* surface);
    bool LockTargets();
    Key MakeKey() const;
    void ReplaceStencilMask(uint8_t& current, uint8_t mask, bool needsRoutine);
    void UpdateStencilValues();
    void UpdateFog();

    // Shared with the builder, whose code takes addresses inside it, such as that of
    // alphaReferenceWords. The object must therefore stay where it is.
    RenderState& m_pixelState;
    // Keeps routines across changes, so returning to an earlier state can be a lookup instead of a
    // new build.
    RoutineCache<Key> m_pixelRoutines;
    // Null means that the state has to be looked up again.
    RasterRoutine m_pixelRoutine = nullptr;
    TextureFilter m_filterLimit = TextureFilter::kLinear;
    MipFilter m_mipFilterLimit = MipFilter::kLinear;
};

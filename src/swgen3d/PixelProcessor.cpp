/*
 * Writes state calls into the shared RenderState, then finds or generates the machine code that
 * draws with that state. Settings that shape the code go through Change, which drops the current
 * routine; numbers that the code loads while it runs just have the pending draws finished before
 * they are overwritten. UpdatePixelRoutine locks the targets, packs the settings into a key and
 * looks in the cache before it has a routine built. The locks stay until UnlockTargets.
 */
#include "swgen3d/PixelProcessor.h"

#include "memory/Address.h"
#include "swgen3d/SoftSurface.h"

#include <algorithm>
#include <cmath>

// Rounds to the nearest word, so 0.5 gives 32767.5 + 0.5 = 32768. The clamp comes before the cast
// because converting a float outside the range of uint16_t is undefined.
static uint16_t ToWord16(float value)
{
    return uint16_t(std::clamp(std::floor(value * 65535 + 0.5f), 0.0f, 65535.0f));
}

// ---- targets

void PixelProcessor::SetRenderTarget(int target, SoftSurface* surface)
{
    // A new surface drops the routine even if its format is the same. The key holds the format and
    // not the surface, so the next update can find the earlier routine in the cache.
    Change(m_pixelState.targets[target], surface);
}

void PixelProcessor::SetDepthStencil(SoftSurface* surface)
{
    Change(m_pixelState.depthStencil, surface);
}

// Stores the addresses and pitches directly, without Change, because they are not part of the key:
// a surface may lie elsewhere after each lock while the routine stays the same.
bool PixelProcessor::LockTargets()
{
    RenderState& state = m_pixelState;
    for (int i = 0; i < 4; i++) {
        SoftSurface* const target = state.targets[i];
        if (!target)
            continue;
        const uint8_t* const pixels = target->LockInternal(0, 0, 0, SurfaceLock::kReadWrite);
        if (!pixels)
            return false;
        state.targetRows[i] = ToWord(pixels);
        state.targetPitches[i] = uint32_t(target->Internal().rowBytes);
    }
    // Depth and stencil are locked separately, and both must give an address; a null from either
    // one makes the whole update fail.
    if (state.depthStencil) {
        const uint8_t* const depths = state.depthStencil->LockInternal(0, 0, 0, SurfaceLock::kReadWrite);
        const uint8_t* const stencil = state.depthStencil->LockStencil();
        if (!depths || !stencil)
            return false;
        state.depthRows = ToWord(depths);
        state.depthPitch = uint32_t(state.depthStencil->Internal().rowBytes);
        state.stencilRows = ToWord(stencil);
        state.stencilPitch = uint32_t(state.depthStencil->Stencil().rowBytes);
    }
    return true;
}

// Goes by the surfaces that are bound now, so it has to run before any of the locked ones is
// replaced.
void PixelProcessor::UnlockTargets()
{
    for (SoftSurface* target : m_pixelState.targets) {
        if (target)
            target->UnlockInternal();
    }
    if (m_pixelState.depthStencil) {
        m_pixelState.depthStencil->UnlockInternal();
        m_pixelState.depthStencil->UnlockStencil();
    }
}

// ---- the program

void PixelProcessor::SetPixelShader(const ShaderCode* shader)
{
    // Setting the same shader again keeps the routine but still writes its defined constants,
    // which undoes what the caller has put in those registers since. With null the constants stay
    // as they are.
    Change(m_pixelState.pixelShader, shader);
    if (!shader)
        return;
    for (const ShaderInstruction& instruction : shader->Instructions()) {
        float values[4];
        static_assert(sizeof values == sizeof instruction.literals);
        // Takes over the bits of the literals unchanged; an assignment could convert them.
        memcpy(values, instruction.literals, sizeof values);
        if (instruction.opcode == kOpDef)
            SetPixelShaderConstantsF(int(instruction.destination.number), values, 1);
    }
}

void PixelProcessor::SetPixelShaderConstantsF(int first, const float* values, int count)
{
    constexpr int kCount = std::size(decltype(m_pixelState.pixelConstants) {});
    // Registers outside the array are skipped while the values stay aligned: first -2 with count 4
    // writes registers 0 and 1 from values[8] on. The sum is made in 64 bits so that a large count
    // cannot overflow.
    for (int i = std::max(first, 0); i < std::min(int64_t(first) + count, int64_t(kCount)); i++) {
        float constant[4][4];
        // Each component is repeated four times, once for each pixel that the routine works on
        // together.
        for (int c = 0; c < 4; c++)
            std::fill_n(constant[c], 4, values[(i - first) * 4 + c]);
        Replace(m_pixelState.pixelConstants[i], constant);
    }
}

// ---- numbers that routines load ready-made

void PixelProcessor::SetAlphaReference(int value)
{
    // Change finishes the draws that still use the old words, so it must come before they are
    // overwritten. The factor 16 matches the scale of alpha in EmitAlphaTest: 128 becomes 2048.
    Change(m_pixelState.alphaReference, value);
    std::fill_n(m_pixelState.alphaReferenceWords, 4, uint16_t(value * 16));
}

// The multiplication copies the byte into all eight: 0x80 gives 0x8080808080808080. Masking first
// keeps higher bits from spilling into the neighbouring bytes.
static uint64_t Repeated(int byte)
{
    return uint64_t(byte & 0xff) * 0x0101010101010101;
}

// Derives everything that depends on the reference and the two masks. It finishes no draws itself,
// so callers must do that before a value changes.
void PixelProcessor::UpdateStencilValues()
{
    RenderState& state = m_pixelState;
    state.stencilReadBytes = Repeated(state.stencilReadMask);
    state.stencilWriteBytes = Repeated(state.stencilWriteMask);
    state.stencilKeepBytes = ~state.stencilWriteBytes;
    // The comparison sees the reference through the read mask, but replacement stores it whole:
    // reference 0x35 with mask 0x0f compares as 0x05 and is written as 0x35.
    state.stencilReferenceBytes = Repeated(state.stencilReference) & state.stencilReadBytes;
    // SIMD byte comparisons are signed. Flipping the top bit keeps the unsigned order: 0x7f
    // becomes 0xff, which is -1, and 0x80 becomes 0, still the larger.
    state.stencilBiasedBytes = state.stencilReferenceBytes ^ Repeated(0x80);
    state.stencilReplacement = Repeated(state.stencilReference);
}

void PixelProcessor::SetStencilReference(int value)
{
    if (m_pixelState.stencilReference == value)
        return;
    // The reference is not in the key, so the routine can stay; only draws that need the old value
    // must end.
    FinishDraws();
    m_pixelState.stencilReference = value;
    UpdateStencilValues();
}

void PixelProcessor::SetStencilReadMask(int value)
{
    // The key only knows whether the mask is full. Going from 0x0f to 0xf0 keeps the routine, from
    // 0xff to 0x0f drops it.
    const bool wasFull = m_pixelState.StencilReadMaskFull();
    const auto mask = uint8_t(value);
    ReplaceStencilMask(m_pixelState.stencilReadMask, mask, wasFull != (mask == 0xff));
}

// Whether nothing, something or all is written needs different routines.
static int WriteKind(uint8_t mask)
{
    return mask == 0 ? 0 : mask == 0xff ? 2 : 1;
}

void PixelProcessor::SetStencilWriteMask(int value)
{
    const auto mask = uint8_t(value);
    ReplaceStencilMask(
        m_pixelState.stencilWriteMask, mask, WriteKind(m_pixelState.stencilWriteMask) != WriteKind(mask));
}

void PixelProcessor::ReplaceStencilMask(uint8_t& current, uint8_t mask, bool needsRoutine)
{
    // Must come before the mask is replaced, so that pending draws end with the old one.
    if (needsRoutine)
        InvalidatePixelRoutine();
    Replace(current, mask);
    UpdateStencilValues();
}

void PixelProcessor::SetBlendConstant(const float rgba[4])
{
    // The first entry is the constant, the second is 1 less it. For 0.25 the words are 16384 and
    // 49151. Words are clamped but floats are not: 1.5 gives the floats 1.5 and -0.5, and the
    // words 65535 and 0.
    BlendConstant constants[2];
    for (int i = 0; i < 2; i++) {
        for (int c = 0; c < 4; c++) {
            const float value = i ? 1 - rgba[c] : rgba[c];
            std::fill_n(constants[i].words[c], 4, ToWord16(value));
            std::fill_n(constants[i].floats[c], 4, value);
        }
    }
    Replace(m_pixelState.blendConstants, constants);
}

void PixelProcessor::SetFogColor(float red, float green, float blue)
{
    const float colour[] = { red, green, blue };
    FinishDraws();
    for (int c = 0; c < 3; c++) {
        // The words are clamped and cut off, not rounded, so 0.5 gives 32767; the floats keep the
        // colour as given.
        std::fill_n(m_pixelState.fogWords[c], 4, uint16_t(std::clamp(colour[c], 0.0f, 1.0f) * 65535));
        std::fill_n(m_pixelState.fogColour[c], 4, colour[c]);
    }
}

// Brings (end - z) / (end - start) into the form z * scale + offset. Start 10 and end 30 give
// scale -0.05 and offset 1.5, hence 1 at z = 10 and 0 at z = 30. If start and end are both 0, the
// divisor is 0.001 instead of 0.
void PixelProcessor::UpdateFog()
{
    FinishDraws();
    const float start = m_pixelState.fogStart;
    const float end = m_pixelState.fogEnd != start ? m_pixelState.fogEnd : m_pixelState.fogEnd + 0.001f;
    const float scale = -1 / (end - start);
    std::fill_n(m_pixelState.fogLinearScale, 4, scale);
    std::fill_n(m_pixelState.fogLinearOffset, 4, -end * scale);
}

void PixelProcessor::SetFogStart(float value)
{
    m_pixelState.fogStart = value;
    UpdateFog();
}

void PixelProcessor::SetFogEnd(float value)
{
    m_pixelState.fogEnd = value;
    UpdateFog();
}

void PixelProcessor::SetFogDensity(float value)
{
    FinishDraws();
    // 1.442695 is the binary logarithm of e and 1.201122 is its square root, so that powers of e
    // can be had as powers of two. The second scale carries no minus because squaring would lose
    // it.
    std::fill_n(m_pixelState.fogExponentialScale, 4, -value * 1.442695f);
    std::fill_n(m_pixelState.fogSquaredScale, 4, value * 1.201122f);
}

// ---- samplers

void PixelProcessor::BindLevel(int sampler, int level, int face, TextureType type, SoftSurface* surface)
{
    // The casts turn negative numbers into huge ones, so one comparison checks both ends. Calls
    // out of range are ignored.
    if (unsigned(sampler) >= ShaderCode::kSamplers || unsigned(level) >= SamplerRecord::kMaxLevels
        || unsigned(face) > 5)
        return;
    // Happens even when the same surface is bound again, and before the record changes.
    InvalidatePixelRoutine();
    m_pixelState.samplers[sampler].BindLevel(level, face, type, surface);
}

void PixelProcessor::SetTexture2D(int sampler, int level, SoftSurface* surface)
{
    BindLevel(sampler, level, 0, TextureType::k2D, surface);
}

void PixelProcessor::SetTextureCube(int sampler, int face, int level, SoftSurface* surface)
{
    BindLevel(sampler, level, face, TextureType::kCube, surface);
}

void PixelProcessor::SetTextureVolume(int sampler, int level, SoftSurface* surface)
{
    BindLevel(sampler, level, 0, TextureType::kVolume, surface);
}

void PixelProcessor::SetTextureFilter(int sampler, TextureFilter value)
{
    // std::min relies on the enumerators rising with quality. The record keeps the limited value,
    // not the one that was asked for.
    if (unsigned(sampler) < ShaderCode::kSamplers)
        Change(m_pixelState.samplers[sampler].filter, std::min(value, m_filterLimit));
}

void PixelProcessor::SetMipFilter(int sampler, MipFilter value)
{
    if (unsigned(sampler) < ShaderCode::kSamplers)
        Change(m_pixelState.samplers[sampler].mipFilter, std::min(value, m_mipFilterLimit));
}

void PixelProcessor::SetAddressMode(int sampler, int axis, AddressMode value)
{
    if (unsigned(sampler) < ShaderCode::kSamplers && unsigned(axis) < 3)
        Change(m_pixelState.samplers[sampler].addressModes[axis], value);
}

void PixelProcessor::SetBorderColor(int sampler, const float rgba[4])
{
    if (unsigned(sampler) >= ShaderCode::kSamplers)
        return;
    uint16_t border[4][4];
    for (int c = 0; c < 4; c++)
        std::fill_n(border[c], 4, ToWord16(rgba[c]));
    Replace(m_pixelState.samplers[sampler].border, border);
}

void PixelProcessor::SetMipLodBias(int sampler, float value)
{
    if (unsigned(sampler) >= ShaderCode::kSamplers)
        return;
    // The bias counts levels, so it becomes a power of two: 1 gives 2 and -1 gives 0.5. The scale
    // is not in the key, and the routine stays.
    const float scale = std::exp2(value);
    if (m_pixelState.samplers[sampler].lodScale == scale)
        return;
    FinishDraws();
    m_pixelState.samplers[sampler].SetLodScale(scale);
}

void PixelProcessor::SetSRGBRead(int sampler, bool value)
{
    if (unsigned(sampler) < ShaderCode::kSamplers)
        Change(m_pixelState.samplers[sampler].readsSrgb, value);
}

void PixelProcessor::SetTextureFilterLimit(TextureFilter value)
{
    m_filterLimit = value;
    // Sets each filter to itself so that the new limit takes hold; samplers already within it
    // change nothing.
    for (int i = 0; i < ShaderCode::kSamplers; i++)
        SetTextureFilter(i, m_pixelState.samplers[i].filter);
}

void PixelProcessor::SetMipFilterLimit(MipFilter value)
{
    m_mipFilterLimit = value;
    for (int i = 0; i < ShaderCode::kSamplers; i++)
        SetMipFilter(i, m_pixelState.samplers[i].mipFilter);
}

// ---- the routine

// All that the pixel builders read.
PixelProcessor::Key PixelProcessor::MakeKey() const
{
    // A setting that the builders read but that is missing here would let the cache return a
    // routine made for another state. Each value must fit its width: six bits for a format reach
    // 63, and the last format is 50. The shader must not be null.
    const RenderState& state = m_pixelState;
    Key key;
    key.Add(state.pixelShader->Serial(), 32);
    key.Add(state.clusters, 5);
    for (int i = 0; i < 4; i++) {
        key.Add(state.TargetFormat(i), 6);
        key.Add(state.EncodesSrgb(i), 1);
        key.Add(state.ColourWriteMask(i), 4);
        key.Add(state.writeMasks[i], 4);
    }
    key.Add(state.AlphaTestActive(), 1);
    key.Add(state.alphaFunction, 3);
    key.Add(state.DepthTestActive(), 1);
    key.Add(state.DepthWriteActive(), 1);
    key.Add(state.DepthCompareMode(), 3);
    key.Add(state.StencilTestActive(), 1);
    // Details are added only while the test is active, so states that differ in unused settings
    // share a routine. The flag before them keeps short and long keys apart.
    if (state.StencilTestActive()) {
        key.Add(state.isTwoSided, 1);
        key.Add(state.StencilReadMaskFull(), 1);
        key.Add(WriteKind(state.stencilWriteMask), 2);
        for (const StencilFace* face : { &state.front, &state.back }) {
            key.Add(face->function, 3);
            key.Add(face->fail, 3);
            key.Add(face->pass, 3);
            key.Add(face->depthFail, 3);
        }
    }
    key.Add(state.BlendActive(), 1);
    if (state.BlendActive()) {
        for (const BlendSettings& blend : { state.ColourBlend(), state.AlphaBlend() }) {
            key.Add(blend.source, 4);
            key.Add(blend.dest, 4);
            key.Add(blend.operation, 3);
        }
    }
    key.Add(state.UsedTexCoords(), 32);
    key.Add(state.UsedColours(), 8);
    key.Add(state.TexCoordsPerspective(), 1);
    key.Add(state.ColoursPerspective(), 1);
    key.Add(state.FogPerspective(), 1);
    key.Add(state.perspective, 2);
    key.Add(state.FogUsed(), 1);
    key.Add(state.fogMode, 2);
    for (const SamplerRecord& sampler : state.samplers) {
        key.Add(sampler.isBound, 1);
        // An unbound sampler takes one bit, whatever its leftover settings are.
        if (!sampler.isBound)
            continue;
        key.Add(sampler.format, 6);
        key.Add(sampler.DecodesSrgb(), 1);
        key.Add(sampler.NeedsScaledAddressing(), 1);
        key.Add(sampler.type, 2);
        key.Add(sampler.filter, 2);
        key.Add(sampler.mipFilter, 2);
        for (AddressMode mode : sampler.addressModes)
            key.Add(mode, 3);
    }
    key.Finish();
    return key;
}

static bool IsUsable(const ShaderCode* shader)
{
    // Accepts 0x105 to 0x201, so 0x104 is refused while 0x200 and 0x201 pass.
    return shader && shader->Version() > 0x104 && shader->Version() <= 0x201;
}

bool PixelProcessor::UpdatePixelRoutine()
{
    // Locking comes last, so nothing is locked without a first target and a usable shader. It
    // comes before the shortcut below because the addresses must be fresh even when the routine is
    // kept.
    if (!m_pixelState.targets[0] || !IsUsable(m_pixelState.pixelShader) || !LockTargets())
        return false;
    if (m_pixelRoutine)
        return true;
    const Key key = MakeKey();
    const Routine* routine = m_pixelRoutines.Find(key);
    if (!routine) {
        Routine made {};
        {
            PixelRoutineBuilder builder(m_pixelState);
            builder.Generate();
            made.code = builder.Code();
        }
        // A failure is not cached, so the next call tries again.
        if (!made.code)
            return false;
        routine = m_pixelRoutines.Insert(key, made);
    }
    m_pixelRoutine = reinterpret_cast<RasterRoutine>(routine->code);
    return true;
}

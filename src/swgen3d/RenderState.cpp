/*
 * Works out from the raw settings of a state what a routine has to do. The queries build on one
 * another: blending is simplified first, the write masks follow from what is left of it, then
 * whether pixels are processed, and from that which interpolants and planes a triangle's record
 * holds. No answer is stored, so each one reflects the fields as they stand at the call.
 */
#include "swgen3d/RenderState.h"

#include "memory/Address.h"
#include "swgen3d/SoftSurface.h"

#include <cstring>

// What an input without a stream reads.
alignas(16) static const float s_noVertex[4] = {};

void VertexStreamElement::Clear()
{
    // With a stride of 0 every vertex index lands on the same sixteen zero bytes.
    address = ToWord(&s_noVertex[0]);
    stride = 0;
    type = 0;
}

RenderState::RenderState()
{
    // Has to come first, as it would wipe anything set earlier. Zero already means kAlways for the
    // alpha test, kSolid for filling and kNone for fog.
    memset(static_cast<void*>(this), 0, sizeof *this);
    for (auto& usage : inputs) {
        for (VertexStreamElement& element : usage)
            element.Clear();
    }
    for (VertexStreamElement& element : outputs)
        element.Clear();
    for (SamplerRecord& sampler : samplers)
        sampler.Reset();
    clusters = 1;
    drawType = DrawType::kTriangles16;
    cullMode = CullMode::kKeepPositive;
    hasGouraudColours = true;
    perspective = Perspective::kNearlyExact;
    depthEnable = true;
    depthWrite = true;
    depthFunction = CompareMode::kLess;
    stencilReadMask = 0xff;
    stencilWriteMask = 0xff;
    // The byte forms of the two masks above; stencilKeepBytes, the complement, is already right at
    // 0.
    stencilReadBytes = ~uint64_t(0);
    stencilWriteBytes = ~uint64_t(0);
    // One and zero reduce to the plain source, so switching blending on alone does not make
    // BlendActive() true.
    colourBlend = { BlendFactor::kOne, BlendFactor::kZero, BlendOperation::kAdd };
    alphaBlend = colourBlend;
    for (int& mask : writeMasks)
        mask = 15;
    fogEnd = 1;
    pointSize = minPointSize = maxPointSize = 1;
}

// ---- targets

PixelFormat RenderState::TargetFormat(int target) const
{
    return targets[target] ? targets[target]->Internal().format : kNoFormat;
}

bool RenderState::EncodesSrgb(int target) const
{
    return writesSrgb && targets[target] && IsSrgbWriteFormat(targets[target]->External().format);
}

static bool KeepsDest(const BlendSettings& blend)
{
    return blend.operation == BlendOperation::kDest && blend.dest == BlendFactor::kOne;
}

static bool IsPureSource(const BlendSettings& blend)
{
    return blend.operation == BlendOperation::kSource && blend.source == BlendFactor::kOne;
}

int RenderState::ColourWriteMask(int target) const
{
    // A blend that leaves the target as it was counts as no write. Factors kZero and kOne with
    // kAdd become kDest with kOne, and the mask is 0 whatever writeMasks says.
    if (!targets[target] || (KeepsDest(ColourBlend()) && (!separateAlphaBlend || KeepsDest(AlphaBlend()))))
        return 0;
    return writeMasks[target];
}

bool RenderState::AlphaTestActive() const
{
    return alphaTestEnable && alphaFunction != CompareMode::kAlways
        && !(alphaFunction == CompareMode::kGreaterEqual && alphaReference == 0);
}

bool RenderState::PixelProcessingActive() const
{
    // One target that takes colour is enough. Without any, pixels matter only through the alpha
    // test or through a program that affects depth or stencil.
    for (int i = 0; i < 4; i++) {
        if (ColourWriteMask(i))
            return true;
    }
    // A program may decide which pixels exist, and how deep they lie.
    return AlphaTestActive()
        || (pixelShader && (pixelShader->UsesTexKill() || pixelShader->WritesDepth())
            && (DepthWriteActive() || StencilTestActive()));
}

// ---- blending

// A factor of zero leaves less to do.
static BlendSettings Simplify(bool isEnabled, const BlendSettings& settings)
{
    // The same result as factors one and zero, so callers need not ask whether blending is on.
    if (!isEnabled)
        return { BlendFactor::kOne, BlendFactor::kZero, BlendOperation::kSource };
    // These two ignore their factors. Setting both to one keeps a zero factor from being taken for
    // a missing operand.
    if (settings.operation == BlendOperation::kMinimum || settings.operation == BlendOperation::kMaximum)
        return { BlendFactor::kOne, BlendFactor::kOne, settings.operation };
    // From here on at least one factor is zero. Source kZero, dest kOne and kSubtract give kZero,
    // as nothing minus the target clamps to 0; with kReverseSubtract they give kDest.
    const bool hasSource = settings.source != BlendFactor::kZero;
    const bool hasDest = settings.dest != BlendFactor::kZero;
    if (hasSource && hasDest)
        return settings;
    // A difference from nothing is nothing.
    const bool keepsSource = hasSource && settings.operation != BlendOperation::kReverseSubtract;
    const bool keepsDest = hasDest && settings.operation != BlendOperation::kSubtract;
    return { settings.source, settings.dest,
        keepsSource     ? BlendOperation::kSource
            : keepsDest ? BlendOperation::kDest
                        : BlendOperation::kZero };
}

BlendSettings RenderState::ColourBlend() const
{
    return Simplify(blendEnable, colourBlend);
}

BlendSettings RenderState::AlphaBlend() const
{
    return separateAlphaBlend ? Simplify(blendEnable, alphaBlend) : ColourBlend();
}

bool RenderState::BlendActive() const
{
    // A pure source never needs the old pixel, so the target is not read for it.
    return blendEnable && PixelProcessingActive()
        && !(IsPureSource(ColourBlend()) && (!separateAlphaBlend || IsPureSource(AlphaBlend())));
}

// ---- what is interpolated

uint32_t RenderState::UsedTexCoords() const
{
    return pixelShader && PixelProcessingActive() ? pixelShader->ReadTexCoords() : 0;
}

uint32_t RenderState::UsedColours() const
{
    // Four bits for each colour. With only kOutColour0 given, a program that reads 0xff is left
    // with 0x0f, and the second colour gets no plane.
    const uint32_t provided = (vertexOutputs & kOutColour0 ? 0x0f : 0) | (vertexOutputs & kOutColour1 ? 0xf0 : 0);
    return provided && pixelShader && PixelProcessingActive() ? pixelShader->ReadColours() & provided : 0;
}

bool RenderState::ColoursPerspective() const
{
    // Flat colours do not vary over the triangle and need no division by w.
    return perspective != Perspective::kNone && hasGouraudColours && !IsPointDraw(true) && UsedColours();
}

bool RenderState::IsPointDraw(bool withFillMode) const
{
    // The remainder drops the index size: kPoints32 is 12, and 12 % 6 is kPoints again.
    return int(drawType) % 6 == int(DrawType::kPoints)
        || (IsTriangleDraw() && withFillMode && fillMode == FillMode::kPoint);
}

bool RenderState::UsesPlane(int plane) const
{
    // Depth writing needs no question of its own, as it is active only when the depth test is.
    if (plane == kDepthPlane)
        return DepthTestActive() || FogNeedsDepth();
    if (plane == kReciprocalWPlane)
        return AnyPerspectiveInterpolant();
    if (plane == kFogPlane)
        return FogUsed();
    // One plane for each component: component 1 of texture set 2 is bit 9, plane kTexCoordPlanes +
    // 9. The single planes must be dealt with before this, as whatever is left is taken for a
    // component.
    return plane < kColourPlanes ? UsedTexCoords() >> (plane - kTexCoordPlanes) & 1
                                 : UsedColours() >> (plane - kColourPlanes) & 1;
}

int32_t RenderState::PlaneOffset(int plane) const
{
    // Unused planes take no room: if only planes 0 and 2 are used, plane 2 follows the header and
    // one InterpolationPlane. An unused plane gets the offset of the next used one, so ask
    // UsesPlane() first. Whoever writes and reads a record must do so under the same answers.
    auto offset = int32_t(sizeof(SetupRecord));
    for (int i = 0; i < plane; i++)
        offset += UsesPlane(i) ? int32_t(sizeof(InterpolationPlane)) : 0;
    return offset;
}

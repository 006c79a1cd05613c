#pragma once

#include "memory/FixedSizeHeap.h"
#include "swgen3d/SamplerRecord.h"
#include "swgen3d/SetupRecord.h"
#include "swgen3d/ShaderCode.h"

class SoftSurface;

// Everything that decides how the software renderer draws.
//
// Routines are made for a state: builders ask the queries below. What may change without a new
// routine lies ready in the form that the routine loads it in.

enum class CompareMode : int { kAlways, kNever, kEqual, kNotEqual, kLess, kLessEqual, kGreater, kGreaterEqual };
enum class StencilOperation : int {
    kKeep,
    kZero,
    kReplace,
    kIncrementClamped,
    kDecrementClamped,
    kInvert,
    kIncrement,
    kDecrement
};
enum class BlendFactor : int {
    kZero,
    kOne,
    kSource,
    kInverseSource,
    kDest,
    kInverseDest,
    kSourceAlpha,
    kInverseSourceAlpha,
    kDestAlpha,
    kInverseDestAlpha,
    kSourceAlphaSaturated,
    kConstant,
    kInverseConstant
};
enum class BlendOperation : int {
    kAdd,
    kSubtract,
    kReverseSubtract,
    kMinimum,
    kMaximum,
    kSource, // what is left of the others when a factor is zero
    kDest,
    kZero
};
enum class CullMode : int { kNone, kKeepPositive, kKeepNegative }; // by the sign of the triangle's area
enum class FillMode : int { kSolid = 0, kPoint = 2 };
enum class Perspective : int { kNone, kRough, kNearlyExact, kExact }; // how the division by w is done
enum class FogMode : int { kNone, kLinear, kExponential, kExponentialSquared };

// Six primitives in order, with 16-bit indices, and with 32-bit ones.
enum class DrawType : int {
    kPoints,
    kLines,
    kLineStrip,
    kTriangles,
    kTriangleStrip,
    kTriangleFan,
    kPoints16,
    kLines16,
    kLineStrip16,
    kTriangles16,
    kTriangleStrip16,
    kTriangleFan16,
    kPoints32,
    kLines32,
    kLineStrip32,
    kTriangles32,
    kTriangleStrip32,
    kTriangleFan32,
};

// Where vertices come from. The types are those of a Direct3D 9 declaration plus one; 0: nothing.
struct VertexStreamElement {
    uint32_t address; // of vertex 0
    uint32_t stride;
    uint32_t type;

    void Clear();
    bool IsPresent() const { return type != 0; }
};

enum VertexUsage {
    kUsagePosition = 0,
    kUsageBlendWeight = 1,
    kUsageBlendIndices = 2,
    kUsageNormal = 3,
    kUsagePointSize = 4,
    kUsageTexCoord = 5,
    kUsageTransformedPosition = 9,
    kUsageColour = 10,
    kUsageFog = 11,
    kUsageCount = 14
};

// What a vertex routine gives on.
enum VertexOutput : uint32_t {
    kOutPosition = 1,
    kOutAlways = 2,
    kOutPointSize = 1 << 3,
    kOutColour0 = 1 << 4,
    kOutColour1 = 1 << 5,
    kOutTexCoord0 = 1 << 6, // and seven more
    kOutFog = 1 << 16
};

struct StencilFace {
    CompareMode function;
    StencilOperation fail;
    StencilOperation pass;
    StencilOperation depthFail;

    bool KeepsValues() const
    {
        return fail == StencilOperation::kKeep && pass == StencilOperation::kKeep
            && depthFail == StencilOperation::kKeep;
    }
};

struct BlendSettings {
    BlendFactor source;
    BlendFactor dest;
    BlendOperation operation;
};

// A constant colour in all forms that blending reads, and one minus it.
struct alignas(16) BlendConstant {
    uint16_t words[4][4];
    float floats[4][4];
};

struct alignas(16) RenderState {
    RenderState();

    // ---- read by routines while they run
    float vertexConstants[257][4];  // the last one stays 0, for every wrong index
    float pixelConstants[32][4][4]; // each component four times
    VertexStreamElement inputs[kUsageCount][16];
    // Without a target vertices are only written out: position, colours, texture coordinates, fog
    // and point size.
    VertexStreamElement outputs[13];
    uint32_t targetRows[4]; // the first row's address
    uint32_t targetPitches[4];
    uint32_t depthRows;
    uint32_t depthPitch;
    uint32_t stencilRows;
    uint32_t stencilPitch;
    BlendConstant blendConstants[2]; // and its inverse
    uint16_t alphaReferenceWords[4];
    uint64_t stencilReferenceBytes; // under the read mask
    uint64_t stencilBiasedBytes;    // the same for signed comparisons
    uint64_t stencilReplacement;
    uint64_t stencilReadBytes;
    uint64_t stencilWriteBytes;
    uint64_t stencilKeepBytes; // the complement
    uint16_t fogWords[3][4];
    float fogColour[3][4];
    float fogLinearScale[4];
    float fogLinearOffset[4];
    float fogExponentialScale[4];
    float fogSquaredScale[4];
    // The picture in 1/16 pixels around its middle, and what is between.
    float scaleX;
    float scaleY;
    float depthScale;
    float depthOffset;
    float centre[4]; // in pixels
    float pixelScale[4];
    float positionScale[4]; // moves the cut of a scissor rectangle to the edges of the picture
    float positionOffset[4];
    float pointSize;
    float minPointSize;
    float maxPointSize;
    float depthBias;
    float slopeDepthBias;
    SamplerRecord samplers[ShaderCode::kSamplers];

    // ---- read by builders
    const ShaderCode* vertexShader;
    const ShaderCode* pixelShader;
    SoftSurface* targets[4];
    SoftSurface* depthStencil;
    int clusters; // rows are dealt out to so many, in bands
    DrawType drawType;
    FillMode fillMode;
    CullMode cullMode;
    bool hasGouraudColours;
    uint32_t vertexOutputs; // of the current vertex routine
    Perspective perspective;
    bool movesPosition;
    bool doublesDepth; // z from -w to w, for written out vertices

    bool alphaTestEnable;
    CompareMode alphaFunction;
    int alphaReference;
    bool depthEnable;
    bool depthWrite;
    CompareMode depthFunction;
    bool stencilEnable;
    bool isTwoSided;
    StencilFace front;
    StencilFace back;
    int stencilReference;
    uint8_t stencilReadMask;
    uint8_t stencilWriteMask;
    bool blendEnable;
    bool separateAlphaBlend;
    BlendSettings colourBlend;
    BlendSettings alphaBlend;
    int writeMasks[4]; // bits: red, green, blue, alpha
    bool writesSrgb;
    bool fogEnable;
    FogMode fogMode;
    float fogStart;
    float fogEnd;
    uint8_t wrapMasks[8]; // components of texture coordinates that go round

    // ---- what follows from that
    PixelFormat TargetFormat(int target) const;
    bool EncodesSrgb(int target) const;
    int ColourWriteMask(int target) const;
    bool AlphaTestActive() const;
    bool PixelProcessingActive() const;
    bool DepthTestActive() const { return depthStencil && depthEnable; }
    bool DepthWriteActive() const { return DepthTestActive() && depthWrite; }
    CompareMode DepthCompareMode() const { return DepthTestActive() ? depthFunction : CompareMode::kAlways; }
    bool StencilTestActive() const { return depthStencil && stencilEnable; }
    bool StencilReadMaskFull() const { return stencilReadMask == 0xff; }

    bool BlendActive() const;
    BlendSettings ColourBlend() const; // with the operation that is left
    BlendSettings AlphaBlend() const;

    // A bit for each component of each input.
    uint32_t UsedTexCoords() const;
    uint32_t UsedColours() const;
    bool TexCoordComponentUsed(int set, int component) const { return UsedTexCoords() >> (set * 4 + component) & 1; }
    bool ColourComponentUsed(int colour, int component) const { return UsedColours() >> (colour * 4 + component) & 1; }
    bool FogUsed() const { return PixelProcessingActive() && fogEnable; }
    bool FogNeedsDepth() const { return FogUsed() && fogMode != FogMode::kNone; }
    bool TexCoordsPerspective() const
    {
        return perspective != Perspective::kNone && !IsPointDraw(true) && UsedTexCoords();
    }
    bool ColoursPerspective() const;
    bool FogPerspective() const { return perspective != Perspective::kNone && !IsPointDraw(true) && FogUsed(); }
    bool AnyPerspectiveInterpolant() const
    {
        return TexCoordsPerspective() || ColoursPerspective() || FogPerspective();
    }

    // A triangle's record holds the planes that are used, in the order of their numbers.
    bool UsesPlane(int plane) const;
    int32_t PlaneOffset(int plane) const;
    int32_t SetupRecordSize() const { return PlaneOffset(kPlaneCount); }

    bool IsPointDraw(bool withFillMode) const;
    bool IsTriangleDraw() const { return int(drawType) % 6 >= int(DrawType::kTriangles); }
    bool PreTransformedPosition() const { return inputs[kUsageTransformedPosition][0].IsPresent(); }
};

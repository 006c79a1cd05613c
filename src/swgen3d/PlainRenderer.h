/*
 * Sets out one draw as plain data: geometry, programs, constants, textures and output state in one
 * struct, the surfaces to draw into in another. Both draw functions take the scene as const and
 * get a target to change, so one scene can go to each with a target of its own and the results be
 * compared. Textures and programs are shared pointers, so a copied scene still refers to the same
 * surfaces and programs.
 */
#pragma once

#include "swgen3d/RenderState.h"
#include "swgen3d/SoftRenderer.h"
#include "swgen3d/SoftSurface.h"

#include <array>
#include <memory>
#include <vector>

// The renderer's plain twin, for tests: one pixel after the other, by the rules alone.

using Float4 = std::array<float, 4>;

struct SceneVertex {
    Float4 position;
    Float4 colours[2];
    Float4 texCoords[2];
};

struct SceneTexture {
    std::shared_ptr<SoftSurface> levels[6][SamplerRecord::kMaxLevels]; // by face; null: no more levels
    TextureType type = TextureType::k2D;
    TextureFilter filter = TextureFilter::kLinear;
    MipFilter mipFilter = MipFilter::kNone;
    AddressMode addressModes[3] = {};
    Float4 border = {};
    float lodBias = 0;
};

// All that a draw needs, for either renderer.
struct Scene {
    std::vector<SceneVertex> vertices;
    // Sixteen bits reach vertices 0 to 65535.
    std::vector<uint16_t> indexes;
    std::shared_ptr<ShaderCode> vertexProgram;
    std::shared_ptr<ShaderCode> pixelProgram;
    Float4 vertexConstants[16] = {};
    Float4 pixelConstants[16] = {};
    SceneTexture textures[2];

    CullMode cullMode = CullMode::kNone;
    bool depthEnable = false;
    bool depthWrite = true;
    CompareMode depthFunction = CompareMode::kLess;
    bool stencilEnable = false;
    bool isTwoSided = false;
    StencilFace front {};
    StencilFace back {};
    int stencilReference = 0;
    // Both masks start with all of the eight low bits set, so that they hold none of these back.
    int stencilReadMask = 0xff;
    int stencilWriteMask = 0xff;
    bool alphaTest = false;
    CompareMode alphaFunction = CompareMode::kAlways;
    int alphaReference = 0;
    bool blend = false;
    bool separateAlpha = false;
    BlendSettings colourBlend {};
    BlendSettings alphaBlend {};
    Float4 blendConstant = {};
    int writeMask = 15;
    bool fog = false;
    FogMode fogMode = FogMode::kLinear;
    Float4 fogColour = {};
};

struct SceneTarget {
    // The memory, if any, is the caller's.
    SceneTarget(int width, int height, PixelFormat format, uint8_t* colours = nullptr, uint8_t* depths = nullptr);

    SoftSurface colour;
    SoftSurface depth;
};

void DrawWithRenderer(SoftRenderer& renderer, const Scene& scene, SceneTarget& target);
void DrawPlainly(const Scene& scene, SceneTarget& target);

/*
 * Makes random scenes from a seeded generator, draws each through the renderer under test and
 * again through a plain twin, and counts the pixels where the two pictures part in colour, depth
 * or stencil. Vertices, texels and constants come from the generator that the caller passes in, so
 * the seed and the order of calls fix a scene. The fixture owns the renderer for the length of a
 * test and gives both drawings fresh targets of one size and format, which the comparison relies
 * on. Tests add their own programs, textures and states before they draw.
 */
#pragma once

#include "memory/WorkerPool.h"
#include "swgen3d/PlainRenderer.h"
#include "swgen3d/TestPrograms.h"
#include "tools/testkit/HeapTest.h"

#include <cmath>
#include <random>

// What tests of the renderer have in common: random scenes, and how two pictures differ.

using Random = std::mt19937;

// Both ends can come up, in steps of a ten-thousandth of the range: a remainder of 2500 between
// -0.4 and 1.6 gives 0.1.
inline float Between(Random& random, float low, float high)
{
    return low + (high - low) * float(random() % 10001) / 10000;
}

template <class Value> Value OneOf(Random& random, std::initializer_list<Value> values)
{
    // The list must not be empty, or this would be a remainder by zero.
    return values.begin()[random() % values.size()];
}

// Positions, colours and texture coordinates as they come.
inline TestProgram PassingProgram()
{
    TestProgram program(kVertexProgram);
    program.DeclareInput(kUsagePosition, 0, 0).DeclareInput(kUsageColour, 0, 1).DeclareInput(kUsageColour, 1, 2);
    program.DeclareInput(kUsageTexCoord, 0, 3).DeclareInput(kUsageTexCoord, 1, 4);
    program.Add(kOpMov, Out(kRasterOutRegister, 0), { In(kInputRegister, 0) });
    for (int i = 0; i < 2; i++) {
        program.Add(kOpMov, Out(kColourOutRegister, i), { In(kInputRegister, 1 + i) });
        program.Add(kOpMov, Out(kTexCoordOutRegister, i), { In(kInputRegister, 3 + i) });
    }
    // Returned before it is made, so that a test can add instructions that write over an output
    // passed on here.
    return program;
}

inline SceneVertex RandomVertex(Random& random)
{
    SceneVertex vertex;
    const float w = Between(random, 0.5f, 3);
    // Scaling by w keeps the point inside the view once it is divided by w again: with w = 2, an x
    // of 0.5 is stored as 1.
    vertex.position = { Between(random, -0.99f, 0.99f) * w, Between(random, -0.99f, 0.99f) * w,
        Between(random, 0.01f, 0.99f) * w, w };
    for (Float4& colour : vertex.colours)
        colour = { Between(random, 0, 1), Between(random, 0, 1), Between(random, 0, 1), Between(random, 0, 1) };
    // The fourth coordinate stays at 0.5 or above, so a projected lookup can divide by it.
    for (Float4& texCoord : vertex.texCoords)
        texCoord = { Between(random, -0.4f, 1.6f), Between(random, -0.4f, 1.6f), Between(random, 0.2f, 1),
            Between(random, 0.5f, 2) };
    return vertex;
}

inline Scene RandomMesh(Random& random, int triangles)
{
    Scene scene;
    scene.vertexProgram = PassingProgram().Make();
    for (int i = 0; i < triangles + 2; i++)
        scene.vertices.push_back(RandomVertex(random));
    // Neighbours share two vertices, as in a strip: two triangles use 0 1 2 and 1 2 3.
    for (int i = 0; i < triangles; i++) {
        for (int k = 0; k < 3; k++)
            scene.indexes.push_back(uint16_t(i + k));
    }
    for (Float4& constant : scene.vertexConstants)
        constant = { Between(random, 0.1f, 1), Between(random, 0.1f, 1), Between(random, 0.1f, 1),
            Between(random, 0.1f, 1) };
    std::copy_n(scene.vertexConstants, 16, scene.pixelConstants);
    return scene;
}

// Rounding may decide otherwise about a pixel here and there, so a few may differ.
struct Difference {
    int pixels = 0;
    std::string first;
};

inline Difference Compare(SceneTarget& ours, SceneTarget& plain, float tolerance)
{
    Difference difference;
    const SurfaceBuffer& buffer = ours.colour.Internal();
    for (int y = 0; y < buffer.height; y++) {
        for (int x = 0; x < buffer.width; x++) {
            Float4 a, b, c, d;
            const auto read = [&](SoftSurface& surface, Float4& rgba) {
                ReadPixel(surface.Internal().format, surface.LockInternal(x, y, 0, SurfaceLock::kRead), rgba.data());
            };
            read(ours.colour, a);
            read(plain.colour, b);
            read(ours.depth, c);
            read(plain.depth, d);
            // Stencil bytes lie quad by quad, four to a quad. With 44 pixels to a row, x = 5 and y
            // = 3 give 88 + 2 + 8 + 1 = 99.
            const int quad = (y & ~1) * ours.depth.Stencil().rowPixels + (y & 1) * 2 + (x & ~1) * 2 + (x & 1);
            bool isSame
                = std::abs(c[1] - d[1]) < 1e-4f && ours.depth.LockStencil()[quad] == plain.depth.LockStencil()[quad];
            // The tolerance is absolute up to 1 and relative above it: 0.004 allows 0.04 at a
            // value of 10. A NaN fails the comparison, even where both pictures have one.
            for (size_t i = 0; i < 4; i++)
                isSame &= std::abs(a[i] - b[i]) <= tolerance * std::max(1.0f, std::abs(b[i]));
            if (isSame)
                continue;
            if (!difference.pixels++)
                difference.first = "(" + std::to_string(x) + ", " + std::to_string(y)
                    + "): " + testing::PrintToString(a) + " for " + testing::PrintToString(b) + ", depth "
                    + std::to_string(c[1]) + " for " + std::to_string(d[1]) + ", stencil "
                    + std::to_string(ours.depth.LockStencil()[quad]) + " for "
                    + std::to_string(plain.depth.LockStencil()[quad]);
        }
    }
    return difference;
}

class SoftRenderers : public HeapTest {
protected:
    static constexpr int kWidth = 43; // odd sizes have half quads at the edges
    static constexpr int kHeight = 37;

    SoftRenderers()
        : renderer(std::make_unique<SoftRenderer>(nullptr))
    {
    }

    Difference Draw(const Scene& scene, PixelFormat format, float tolerance)
    {
        SceneTarget ours(kWidth, kHeight, format);
        SceneTarget plain(kWidth, kHeight, format);
        DrawWithRenderer(*renderer, scene, ours);
        DrawPlainly(scene, plain);
        return Compare(ours, plain, tolerance);
    }

    std::unique_ptr<SoftRenderer> renderer;
};

constexpr int kFewPixels = 8;

inline std::shared_ptr<SoftSurface> RandomTexture(Random& random, int width, int height, int depth, PixelFormat format)
{
    auto texture = std::make_shared<SoftSurface>(width, height, depth, format, SoftSurface::Use::kTexture);
    const SurfaceBuffer& buffer = texture->Internal();
    uint8_t* const pixels = texture->LockInternal(0, 0, 0, SurfaceLock::kWrite);
    // Counting straight through works because rows of a kTexture surface have no padding, unlike
    // those of a target.
    for (int i = 0; i < width * height * depth; i++) {
        float rgba[4];
        for (float& c : rgba)
            c = Between(random, buffer.format == kA32B32G32R32F ? -2 : 0, 1);
        WritePixel(buffer.format, pixels + i * buffer.bytesPerPixel, rgba);
    }
    texture->UnlockInternal();
    return texture;
}

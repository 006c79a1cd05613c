#include "swgen3d/SoftRenderer.h"

#include "memory/WorkerPool.h"
#include "swgen3d/PlainRenderer.h"
#include "swgen3d/TestPrograms.h"
#include "tools/testkit/HeapTest.h"

#include <cmath>
#include <random>

namespace {

using Random = std::mt19937;

float Between(Random& random, float low, float high)
{
    return low + (high - low) * float(random() % 10001) / 10000;
}

template <class Value> Value OneOf(Random& random, std::initializer_list<Value> values)
{
    return values.begin()[random() % values.size()];
}

// Positions, colours and texture coordinates as they come.
TestProgram PassingProgram()
{
    TestProgram program(kVertexProgram);
    program.DeclareInput(kUsagePosition, 0, 0).DeclareInput(kUsageColour, 0, 1).DeclareInput(kUsageColour, 1, 2);
    program.DeclareInput(kUsageTexCoord, 0, 3).DeclareInput(kUsageTexCoord, 1, 4);
    program.Add(kOpMov, Out(kRasterOutRegister, 0), { In(kInputRegister, 0) });
    for (int i = 0; i < 2; i++) {
        program.Add(kOpMov, Out(kColourOutRegister, i), { In(kInputRegister, 1 + i) });
        program.Add(kOpMov, Out(kTexCoordOutRegister, i), { In(kInputRegister, 3 + i) });
    }
    return program;
}

SceneVertex RandomVertex(Random& random)
{
    SceneVertex vertex;
    const float w = Between(random, 0.5f, 3);
    vertex.position = { Between(random, -0.99f, 0.99f) * w, Between(random, -0.99f, 0.99f) * w,
        Between(random, 0.01f, 0.99f) * w, w };
    for (Float4& colour : vertex.colours)
        colour = { Between(random, 0, 1), Between(random, 0, 1), Between(random, 0, 1), Between(random, 0, 1) };
    for (Float4& texCoord : vertex.texCoords)
        texCoord = { Between(random, -0.4f, 1.6f), Between(random, -0.4f, 1.6f), Between(random, 0.2f, 1),
            Between(random, 0.5f, 2) };
    return vertex;
}

Scene RandomMesh(Random& random, int triangles)
{
    Scene scene;
    scene.vertexProgram = PassingProgram().Make();
    for (int i = 0; i < triangles + 2; i++)
        scene.vertices.push_back(RandomVertex(random));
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

Difference Compare(SceneTarget& ours, SceneTarget& plain, float tolerance)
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
            const int quad = (y & ~1) * ours.depth.Stencil().rowPixels + (y & 1) * 2 + (x & ~1) * 2 + (x & 1);
            bool isSame
                = std::abs(c[1] - d[1]) < 1e-4f && ours.depth.LockStencil()[quad] == plain.depth.LockStencil()[quad];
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

} // namespace

TEST_F(SoftRenderers, RunEveryInstructionOfPixelPrograms)
{
    const struct {
        uint32_t opcode;
        int sources;
        int mask = 15;
        int control = 0;
    } cases[] = { { kOpMov, 1 }, { kOpAdd, 2, 11 }, { kOpSub, 2 }, { kOpMul, 2, 6 }, { kOpMad, 3 }, { kOpMin, 2 },
        { kOpMax, 2 }, { kOpLrp, 3 }, { kOpFrc, 1 }, { kOpAbs, 1 }, { kOpCmp, 3 }, { kOpRcp, 1 }, { kOpRsq, 1 },
        { kOpExp, 1 }, { kOpLog, 1 }, { kOpPow, 2 }, { kOpDp3, 2 }, { kOpDp4, 2, 5 }, { kOpDp2Add, 3 }, { kOpNrm, 1 },
        { kOpCrs, 2, 7 }, { kOpSinCos, 1, 3 }, { kOpM4x4, 2 }, { kOpM4x3, 2, 7 }, { kOpM3x4, 2 }, { kOpM3x3, 2, 7 },
        { kOpM3x2, 2, 3 } };
    Random random(1);
    for (const auto& c : cases) {
        for (int i = 0; i < 6; i++) {
            SCOPED_TRACE(testing::Message() << "opcode " << c.opcode << ", " << i);
            Scene scene = RandomMesh(random, 2);
            TestProgram program(kPixelProgram);
            const bool isMatrix = MatrixRows(c.opcode) > 1;
            std::vector<uint32_t> sources;
            for (int source = 0; source < c.sources; source++) {
                const int swizzle = isMatrix || c.opcode == kOpCrs ? 0xe4 : int(random() & 255);
                const int modifier = i & 1 && source == 0 ? int(kNegate) : 0;
                if (source == 1)
                    sources.push_back(In(kConstRegister, int(random() % 8), swizzle));
                else
                    sources.push_back(In(kInputRegister, source / 2, swizzle, modifier));
            }
            program.Add(kOpMov, Out(kTempRegister, 0), { In(kInputRegister, 1) });
            switch (c.sources) {
            case 1:
                program.Add(c.opcode, Out(kTempRegister, 0, c.mask), { sources[0] });
                break;
            case 2:
                program.Add(c.opcode, Out(kTempRegister, 0, c.mask), { sources[0], sources[1] });
                break;
            default:
                program.Add(c.opcode, Out(kTempRegister, 0, c.mask), { sources[0], sources[1], sources[2] });
            }
            program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kTempRegister, 0) });
            scene.pixelProgram = program.Make();
            ASSERT_TRUE(scene.pixelProgram);
            const Difference difference = Draw(scene, kA32B32G32R32F, 0.004f);
            EXPECT_LE(difference.pixels, kFewPixels) << difference.first;
        }
    }
}

TEST_F(SoftRenderers, RunEveryInstructionOfVertexPrograms)
{
    const struct {
        uint32_t opcode;
        int sources;
        int mask = 15;
    } cases[] = { { kOpMov, 1 }, { kOpAdd, 2, 11 }, { kOpSub, 2 }, { kOpMul, 2, 6 }, { kOpMad, 3 }, { kOpMin, 2 },
        { kOpMax, 2 }, { kOpSlt, 2 }, { kOpSge, 2 }, { kOpLrp, 3 }, { kOpFrc, 1 }, { kOpAbs, 1 }, { kOpSgn, 1 },
        { kOpRcp, 1 }, { kOpRsq, 1 }, { kOpExp, 1 }, { kOpLog, 1 }, { kOpPow, 2 }, { kOpDp3, 2 }, { kOpDp4, 2, 5 },
        { kOpNrm, 1 }, { kOpCrs, 2, 7 }, { kOpSinCos, 1, 3 }, { kOpLit, 1 }, { kOpDst, 2 }, { kOpM4x4, 2 },
        { kOpM4x3, 2, 7 }, { kOpM3x4, 2 }, { kOpM3x3, 2, 7 }, { kOpM3x2, 2, 3 }, { kOpExpp, 1 }, { kOpLogp, 1 } };
    Random random(2);
    TestProgram pixel(kPixelProgram);
    pixel.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kTextureRegister, 0) });
    const std::shared_ptr<ShaderCode> pixelProgram = pixel.Make();
    for (const auto& c : cases) {
        for (int i = 0; i < 4; i++) {
            SCOPED_TRACE(testing::Message() << "opcode " << c.opcode << ", " << i);
            Scene scene = RandomMesh(random, 2);
            scene.pixelProgram = pixelProgram;
            const bool isPlain = MatrixRows(c.opcode) > 1 || c.opcode == kOpCrs || c.opcode == kOpLit;
            const auto swizzle = [&] { return isPlain ? 0xe4 : int(random() & 255); };
            const uint32_t a = In(kInputRegister, 1, swizzle(), i & 1 ? int(kNegate) : 0);
            const uint32_t b = In(kConstRegister, int(random() % 8), swizzle());
            const uint32_t d = In(kInputRegister, 2, swizzle());
            TestProgram program = PassingProgram();
            const uint32_t target = Out(kTexCoordOutRegister, 0, c.mask);
            if (c.sources == 1)
                program.Add(c.opcode, target, { a });
            else if (c.sources == 2)
                program.Add(c.opcode, target, { a, b });
            else
                program.Add(c.opcode, target, { a, b, d });
            scene.vertexProgram = program.Make();
            ASSERT_TRUE(scene.vertexProgram);
            const Difference difference = Draw(scene, kA32B32G32R32F, 0.004f);
            EXPECT_LE(difference.pixels, kFewPixels) << difference.first;
        }
    }
}

TEST_F(SoftRenderers, ReadNoConstantsBehindTheLast)
{
    TestProgram pixel(kPixelProgram);
    pixel.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kTextureRegister, 0) });
    const std::shared_ptr<ShaderCode> pixelProgram = pixel.Make();
    const float indexes[] = { 0, 3, 4.6f, 255, 256, 1e9f, -1, -1e9f, NAN, INFINITY };
    for (float index : indexes) {
        for (uint32_t opcode : { kOpMov, kOpM4x4 }) {
            SCOPED_TRACE(index);
            Random random(3);
            Scene scene = RandomMesh(random, 1);
            scene.vertexConstants[15] = { 0, index, 0, 0 };
            scene.pixelProgram = pixelProgram;
            TestProgram program = PassingProgram();
            program.Add(kOpMova, Out(kAddressRegister, 0), { In(kConstRegister, 15) });
            const uint32_t constant = In(kConstRegister, 2) | 1 << 13;
            const uint32_t address = In(kAddressRegister, 0, 0x55);
            if (opcode == kOpMov)
                program.Add(opcode, Out(kTexCoordOutRegister, 0), { constant, address });
            else
                program.Add(opcode, Out(kTexCoordOutRegister, 0), { In(kInputRegister, 1), constant, address });
            scene.vertexProgram = program.Make();
            ASSERT_TRUE(scene.vertexProgram);
            SceneTarget ours(kWidth, kHeight, kA32B32G32R32F);
            DrawWithRenderer(*renderer, scene, ours);
            if (!(index >= -2 && index < 10))
                scene.vertexConstants[15] = { 0, 100, 0, 0 }; // the twin has only 16, the others are 0
            SceneTarget plain(kWidth, kHeight, kA32B32G32R32F);
            DrawPlainly(scene, plain);
            const Difference difference = Compare(ours, plain, 0.004f);
            EXPECT_LE(difference.pixels, kFewPixels) << difference.first;
        }
    }
}

// ---- textures

static std::shared_ptr<SoftSurface> RandomTexture(Random& random, int width, int height, int depth, PixelFormat format)
{
    auto texture = std::make_shared<SoftSurface>(width, height, depth, format, SoftSurface::Use::kTexture);
    const SurfaceBuffer& buffer = texture->Internal();
    uint8_t* const pixels = texture->LockInternal(0, 0, 0, SurfaceLock::kWrite);
    for (int i = 0; i < width * height * depth; i++) {
        float rgba[4];
        for (float& c : rgba)
            c = Between(random, buffer.format == kA32B32G32R32F ? -2 : 0, 1);
        WritePixel(buffer.format, pixels + i * buffer.bytesPerPixel, rgba);
    }
    texture->UnlockInternal();
    return texture;
}

TEST_F(SoftRenderers, SampleTexturesOfEveryKind)
{
    Random random(4);
    const PixelFormat formats[] = { kA8R8G8B8, kX8R8G8B8, kA8, kL8, kG16R16, kA16B16G16R16, kR32F, kG32R32F,
        kA32B32G32R32F, kV8U8, kQ8W8V8U8, kX8L8V8U8, kV16U16, kQ16W16V16U16, kL16, kA8L8 };
    for (PixelFormat format : formats) {
        for (int i = 0; i < 12; i++) {
            Scene scene = RandomMesh(random, 2);
            SceneTexture& texture = scene.textures[1];
            texture.type = i % 4 == 3 ? TextureType::kVolume : i % 4 == 2 ? TextureType::kCube : TextureType::k2D;
            texture.filter = OneOf(random, { TextureFilter::kPoint, TextureFilter::kLinear });
            for (AddressMode& mode : texture.addressModes)
                mode = OneOf(random, { AddressMode::kWrap, AddressMode::kClamp });
            const int width = i & 1 ? 8 : 5;
            const int height = i & 1 ? 4 : 5;
            for (int face = 0; face < (texture.type == TextureType::kCube ? 6 : 1); face++)
                texture.levels[face][0] = RandomTexture(random, texture.type == TextureType::kCube ? height : width,
                    height, texture.type == TextureType::kVolume ? 3 : 1, format);
            const int control = i % 3 == 0 && texture.type != TextureType::kCube ? int(kTexProject) : 0;
            TestProgram program(kPixelProgram);
            program.DeclareSampler(1,
                texture.type == TextureType::kVolume     ? 4
                    : texture.type == TextureType::kCube ? 3
                                                         : 2);
            program.Add(kOpTexLd, Out(kTempRegister, 0), { In(kTextureRegister, 1), In(kSamplerRegister, 1) }, control);
            program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kTempRegister, 0) });
            scene.pixelProgram = program.Make();
            SCOPED_TRACE(testing::Message() << "format " << format << ", type " << int(texture.type) << ", filter "
                                            << int(texture.filter) << ", modes " << int(texture.addressModes[0])
                                            << int(texture.addressModes[1]) << ", control " << control);
            // Where texels are not mixed, those next to each other may change places at their border.
            const bool isPoint = texture.filter == TextureFilter::kPoint;
            const Difference difference = Draw(scene, kA32B32G32R32F, 0.012f);
            EXPECT_LE(difference.pixels, isPoint ? 3 * kFewPixels : kFewPixels) << difference.first;
        }
    }
}

// ---- states

TEST_F(SoftRenderers, DrawRandomStatesAsThePlainTwinDoes)
{
    Random random(5);
    TestProgram plain(kPixelProgram);
    plain.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    TestProgram killing(kPixelProgram);
    killing.Add(kOpSub, Out(kTempRegister, 0), { In(kInputRegister, 0), In(kConstRegister, 0) });
    killing.Add(kOpTexKill, Out(kTempRegister, 0), {});
    killing.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 1) });
    TestProgram deepening(kPixelProgram);
    deepening.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    deepening.Add(kOpMov, Out(kDepthOutRegister, 0), { In(kInputRegister, 1, 0) });
    const std::shared_ptr<ShaderCode> programs[] = { plain.Make(), plain.Make(), killing.Make(), deepening.Make() };

    const auto compareMode = [&] { return CompareMode(random() % 8); };
    const auto factor = [&] { return BlendFactor(random() % 13); };
    const auto face = [&] {
        return StencilFace { compareMode(), StencilOperation(random() % 8), StencilOperation(random() % 8),
            StencilOperation(random() % 8) };
    };
    for (int i = 0; i < 250; i++) {
        Scene scene = RandomMesh(random, 6);
        scene.pixelProgram = programs[random() % 4];
        scene.cullMode = CullMode(random() % 3);
        scene.depthEnable = random() & 1;
        scene.depthWrite = random() & 1;
        scene.depthFunction = compareMode();
        scene.stencilEnable = random() % 3 == 0;
        scene.isTwoSided = random() & 1;
        scene.front = face();
        scene.back = face();
        scene.stencilReference = int(random() % 8);
        scene.stencilReadMask = OneOf(random, { 0xff, 0x0f, 0x80 });
        scene.stencilWriteMask = OneOf(random, { 0xff, 0x0f, 0 });
        scene.alphaTest = random() % 3 == 0;
        scene.alphaFunction = compareMode();
        scene.alphaReference = int(random() % 256);
        scene.blend = random() & 1;
        scene.separateAlpha = random() & 1;
        scene.colourBlend = { factor(), factor(), BlendOperation(random() % 5) };
        scene.alphaBlend = { factor(), factor(), BlendOperation(random() % 5) };
        scene.blendConstant
            = { Between(random, 0, 1), Between(random, 0, 1), Between(random, 0, 1), Between(random, 0, 1) };
        scene.writeMask = random() % 3 == 0 ? int(random() % 16) : 15;
        scene.fog = random() % 4 == 0;
        scene.fogMode = FogMode(1 + random() % 3);
        scene.fogColour = { Between(random, 0, 1), Between(random, 0, 1), Between(random, 0, 1), 0 };
        const PixelFormat format
            = OneOf(random, { kA8R8G8B8, kX8R8G8B8, kG16R16, kA16B16G16R16, kR32F, kG32R32F, kA32B32G32R32F });
        SCOPED_TRACE(testing::Message() << "case " << i << ", format " << format << ", depth " << scene.depthEnable
                                        << int(scene.depthFunction) << scene.depthWrite << ", stencil "
                                        << scene.stencilEnable << ", alpha " << scene.alphaTest << ", blend "
                                        << scene.blend << scene.separateAlpha << " " << int(scene.colourBlend.source)
                                        << "," << int(scene.colourBlend.dest) << "," << int(scene.colourBlend.operation)
                                        << ", mask " << scene.writeMask << ", fog " << scene.fog);
        const Difference difference = Draw(scene, format, 0.013f);
        ASSERT_LE(difference.pixels, kFewPixels) << difference.first;
    }
}

// ---- draws

TEST_F(SoftRenderers, DrawTheSameWithSeveralThreads)
{
    SpinLockWord word;
    WorkerPool pool(3, &word);
    const auto threaded = std::make_unique<SoftRenderer>(&pool);
    TestProgram program(kPixelProgram);
    program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    const std::shared_ptr<ShaderCode> pixelProgram = program.Make();
    Random random(6);
    for (int triangles : { 1, 40, 64, 65, 700, 2100 }) {
        Scene scene = RandomMesh(random, triangles);
        scene.pixelProgram = pixelProgram;
        scene.blend = true; // so the order counts
        scene.colourBlend = { BlendFactor::kSourceAlpha, BlendFactor::kInverseSourceAlpha, BlendOperation::kAdd };
        SceneTarget one(333, 222, kA8R8G8B8);
        SceneTarget several(333, 222, kA8R8G8B8);
        DrawWithRenderer(*renderer, scene, one);
        DrawWithRenderer(*threaded, scene, several);
        EXPECT_EQ(Compare(several, one, 0).pixels, 0) << triangles;
    }
}

// Small draws may wait for others, but not for changes of what they are made of.
TEST_F(SoftRenderers, DrawEachTriangleWithTheStateOfItsTime)
{
    TestProgram program(kPixelProgram);
    program.DeclareSampler(0, 2);
    program.Add(kOpTexLd, Out(kTempRegister, 0), { In(kTextureRegister, 0), In(kSamplerRegister, 0) });
    program.Add(
        kOpMad, Out(kPixelColourRegister, 0), { In(kTempRegister, 0), In(kConstRegister, 0), In(kInputRegister, 0) });
    Random random(10);
    Scene scene = RandomMesh(random, 12);
    scene.pixelProgram = program.Make();
    scene.depthEnable = scene.stencilEnable = scene.blend = true;
    scene.front.pass = StencilOperation::kReplace;
    scene.colourBlend = { BlendFactor::kOne, BlendFactor::kConstant, BlendOperation::kAdd };
    const std::shared_ptr<SoftSurface> textures[]
        = { RandomTexture(random, 8, 8, 1, kA8R8G8B8), RandomTexture(random, 5, 5, 1, kA8R8G8B8) };
    const std::vector<uint16_t> indexes = scene.indexes;
    scene.indexes.clear();
    auto* const vertices = static_cast<SceneVertex*>(FixedAlloc(scene.vertices.size() * sizeof(SceneVertex)));
    std::copy(scene.vertices.begin(), scene.vertices.end(), vertices);

    const auto change = [&](int which) {
        const float numbers[] = { Between(random, 0, 1), Between(random, 0, 1), Between(random, 0, 1), 1 };
        switch (which) {
        case 0:
            return renderer->SetPixelShaderConstantsF(0, numbers, 1);
        case 1:
            return renderer->SetBlendConstant(numbers);
        case 2:
            return renderer->SetStencilReference(int(random() % 256));
        case 3:
            return renderer->SetTexture2D(0, 0, textures[random() % 2].get());
        case 4:
            return renderer->SetColorWriteMask(0, int(random() % 16));
        case 5:
            return renderer->SetDepthFunc(CompareMode(random() % 8));
        case 6:
            return renderer->SetCullMode(CullMode(random() % 3));
        case 7:
            return renderer->SetDepthBias(numbers[0] / 8);
        }
    };
    const auto draw = [&](SceneTarget& target, unsigned seed, bool isPatient) {
        random.seed(seed);
        DrawWithRenderer(*renderer, scene, target); // only sets the states
        renderer->SetDepthBias(0);
        renderer->SetTexture2D(0, 0, textures[0].get());
        renderer->SetStream(kUsagePosition, 0, { ToWord(vertices->position.data()), sizeof(SceneVertex), 4 });
        renderer->SetStream(kUsageColour, 0, { ToWord(vertices->colours[0].data()), sizeof(SceneVertex), 4 });
        renderer->SetStream(kUsageTexCoord, 0, { ToWord(vertices->texCoords[0].data()), sizeof(SceneVertex), 4 });
        for (size_t i = 0; i < indexes.size(); i += 3) {
            change(int(random() % 10));
            renderer->Draw(&indexes[i], DrawType::kTriangles16, 1, uint32_t(scene.vertices.size()));
            if (!isPatient)
                renderer->Finish();
        }
        renderer->Finish();
    };
    for (unsigned seed = 0; seed < 40; seed++) {
        SceneTarget one(kWidth, kHeight, kA8R8G8B8);
        SceneTarget together(kWidth, kHeight, kA8R8G8B8);
        draw(one, seed, false);
        draw(together, seed, true);
        const Difference difference = Compare(together, one, 0);
        ASSERT_EQ(difference.pixels, 0) << "case " << seed << ": " << difference.first;
    }
    renderer->SetTexture2D(0, 0, nullptr);
    FixedFree(vertices);
}

TEST_F(SoftRenderers, DrawStripsAndFans)
{
    TestProgram program(kPixelProgram);
    program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    Random random(7);
    Scene scene = RandomMesh(random, 8);
    scene.pixelProgram = program.Make();
    const struct {
        DrawType type;
        std::vector<uint16_t> list; // the same as single triangles
    } cases[] = {
        { DrawType::kTriangles16, { 0, 1, 2, 3, 4, 5 } },
        { DrawType::kTriangleStrip16, { 0, 1, 2, 1, 3, 2, 2, 3, 4 } },
        { DrawType::kTriangleFan16, { 1, 2, 0, 2, 3, 0, 3, 4, 0 } },
    };
    const uint16_t indexes[] = { 0, 1, 2, 3, 4, 5 };
    const uint32_t wideIndexes[] = { 0, 1, 2, 3, 4, 5 };
    for (const auto& c : cases) {
        SCOPED_TRACE(int(c.type));
        const auto count = int(c.list.size() / 3);
        for (int width = 0; width < 3; width++) {
            SceneTarget ours(kWidth, kHeight, kA8R8G8B8);
            SceneTarget expected(kWidth, kHeight, kA8R8G8B8);
            // Sets all states without drawing anything.
            scene.indexes.clear();
            scene.cullMode = CullMode::kKeepPositive;
            auto* const vertices = static_cast<SceneVertex*>(FixedAlloc(scene.vertices.size() * sizeof(SceneVertex)));
            memcpy(static_cast<void*>(vertices), scene.vertices.data(), scene.vertices.size() * sizeof(SceneVertex));
            DrawWithRenderer(*renderer, scene, ours);
            renderer->SetStream(kUsagePosition, 0, { ToWord(vertices->position.data()), sizeof(SceneVertex), 4 });
            renderer->SetStream(kUsageColour, 0, { ToWord(vertices->colours[0].data()), sizeof(SceneVertex), 4 });
            const void* const data = width == 0 ? nullptr
                : width == 1                    ? static_cast<const void*>(indexes)
                                                : wideIndexes;
            renderer->Draw(data, DrawType(int(c.type) % 6 + width * 6), count, 6);
            renderer->Finish();
            FixedFree(vertices);
            scene.indexes = c.list;
            DrawPlainly(scene, expected);
            const Difference difference = Compare(ours, expected, 0.013f);
            EXPECT_LE(difference.pixels, kFewPixels) << difference.first;
        }
    }
}

TEST_F(SoftRenderers, DrawPointsAndLines)
{
    TestProgram program(kPixelProgram);
    program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    Scene scene;
    scene.vertexProgram = PassingProgram().Make();
    scene.pixelProgram = program.Make();
    // Two corners of a square of 8 pixels in the middle, and one behind the viewer. From red to blue.
    const Float4 places[] = { { -0.5f, 0.5f, 0.5f, 1 }, { 1, -1, 1, 2 }, { 0.5f, 0.5f, -1, -1 } };
    for (const Float4& place : places) {
        const float blue = scene.vertices.empty() ? 0 : 1;
        scene.vertices.push_back({ place, { { 1 - blue, 0, blue, 1 } } });
    }
    auto* const vertices = static_cast<SceneVertex*>(FixedAlloc(sizeof(SceneVertex[3])));
    std::copy_n(scene.vertices.data(), 3, vertices);
    constexpr int kSide = 16;
    const struct {
        const char* name;
        DrawType type;
        FillMode fillMode;
        int count;
        int pixels;
        std::pair<int, int> red, blue;
    } cases[] = {
        { "points", DrawType::kPoints, FillMode::kSolid, 2, 2, { 4, 4 }, { 12, 12 } },
        { "corners", DrawType::kTriangles, FillMode::kPoint, 1, 2, { 4, 4 }, { 12, 12 } },
        { "a line", DrawType::kLines, FillMode::kSolid, 1, 8, { 4, 4 }, { 11, 11 } },
    };
    for (const auto& c : cases) {
        for (const CullMode cull : { CullMode::kNone, CullMode::kKeepPositive, CullMode::kKeepNegative }) {
            SCOPED_TRACE(testing::Message() << c.name << ", culling " << int(cull));
            SceneTarget target(kSide, kSide, kA8R8G8B8);
            scene.cullMode = cull;
            DrawWithRenderer(*renderer, scene, target); // only sets the states
            renderer->SetFillMode(c.fillMode);
            renderer->SetStream(kUsagePosition, 0, { ToWord(vertices->position.data()), sizeof(SceneVertex), 4 });
            renderer->SetStream(kUsageColour, 0, { ToWord(vertices->colours[0].data()), sizeof(SceneVertex), 4 });
            renderer->Draw(nullptr, c.type, c.count, 3);
            renderer->Finish();
            renderer->SetFillMode(FillMode::kSolid);
            const auto at = [&](int x, int y) {
                Float4 rgba;
                ReadPixel(kA8R8G8B8, target.colour.LockInternal(x, y, 0, SurfaceLock::kRead), rgba.data());
                return rgba;
            };
            int drawn = 0;
            for (int i = 0; i < kSide * kSide; i++)
                drawn += at(i % kSide, i / kSide)[1] < 0.1f;
            EXPECT_EQ(drawn, c.pixels);
            EXPECT_GT(at(c.red.first, c.red.second)[0], 0.8f);
            EXPECT_GT(at(c.blue.first, c.blue.second)[2], 0.6f);
        }
    }
    FixedFree(vertices);
}

TEST_F(SoftRenderers, TakeTheLastVertexForAnyBehindIt)
{
    TestProgram program(kPixelProgram);
    program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    Random random(9);
    Scene scene = RandomMesh(random, 3);
    scene.pixelProgram = program.Make();
    SceneTarget ours(kWidth, kHeight, kA8R8G8B8);
    SceneTarget expected(kWidth, kHeight, kA8R8G8B8);
    SceneTarget untouched(kWidth, kHeight, kA8R8G8B8);
    scene.indexes = { 0, 1, 5, 2, 3, 65535 }; // there are 5
    DrawWithRenderer(*renderer, scene, ours);
    scene.indexes = { 0, 1, 4, 2, 3, 4 };
    DrawPlainly(scene, expected);
    EXPECT_GT(Compare(expected, untouched, 0).pixels, 50);
    EXPECT_LE(Compare(ours, expected, 0.013f).pixels, kFewPixels);
}

TEST_F(SoftRenderers, DrawNothingOutsideOfTheirTarget)
{
    TestProgram program(kPixelProgram);
    program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    Random random(8);
    Scene scene = RandomMesh(random, 2);
    scene.pixelProgram = program.Make();
    SceneTarget target(kWidth, kHeight, kA8R8G8B8);
    SceneTarget untouched(kWidth, kHeight, kA8R8G8B8);
    scene.indexes.clear();
    DrawWithRenderer(*renderer, scene, target);
    const SoftRenderer::Viewport viewports[] = { { 0, 0, kWidth + 1, kHeight, 0, 1 }, { 1, 0, kWidth, kHeight, 0, 1 },
        { -1, 0, 10, 10, 0, 1 }, { 0, 0, 0, 10, 0, 1 }, { 0, 0, NAN, 10, 0, 1 } };
    for (const SoftRenderer::Viewport& viewport : viewports) {
        renderer->SetViewport(viewport);
        renderer->Draw(nullptr, DrawType::kTriangles, 1, 3);
        renderer->Finish();
    }
    EXPECT_EQ(Compare(target, untouched, 0).pixels, 0);
}

/*
 * Holds the renderer to its plain twin: random scenes are drawn by both, and no more than a few
 * pixels may differ. Two tests walk through tables of instructions, one for pixel and one for
 * vertex programs, and another drives relative constant addressing past both ends. The last two
 * cover texture formats with their kinds and filters, and random mixtures of depth, stencil,
 * blending, alpha test and fog. Generators have fixed seeds, so a failing case comes back on the
 * next run, and the traces say which one it was.
 */
#include "swgen3d/SoftRendererFixture.h"

// Programs, textures and states.

TEST_F(SoftRenderers, RunEveryInstructionOfPixelPrograms)
{
    const struct {
        uint32_t opcode;
        int sources;
        // One bit for each component, the lowest for the first: 11 is 8 + 2 + 1 and leaves out the
        // third. Cross products and matrices with three rows use 7, those with two rows 3.
        int mask = 15;
        int control = 0;
    } cases[] = { { kOpMov, 1 }, { kOpAdd, 2, 11 }, { kOpSub, 2 }, { kOpMul, 2, 6 }, { kOpMad, 3 }, { kOpMin, 2 },
        { kOpMax, 2 }, { kOpLrp, 3 }, { kOpFrc, 1 }, { kOpAbs, 1 }, { kOpCmp, 3 }, { kOpRcp, 1 }, { kOpRsq, 1 },
        { kOpExp, 1 }, { kOpLog, 1 }, { kOpPow, 2 }, { kOpDp3, 2 }, { kOpDp4, 2, 5 }, { kOpDp2Add, 3 }, { kOpNrm, 1 },
        { kOpCrs, 2, 7 }, { kOpSinCos, 1, 3 }, { kOpM4x4, 2 }, { kOpM4x3, 2, 7 }, { kOpM3x4, 2 }, { kOpM3x3, 2, 7 },
        { kOpM3x2, 2, 3 } };
    // One generator serves the whole table, so a case put in the middle changes the scenes of
    // those after it.
    Random random(1);
    for (const auto& c : cases) {
        for (int i = 0; i < 6; i++) {
            SCOPED_TRACE(testing::Message() << "opcode " << c.opcode << ", " << i);
            Scene scene = RandomMesh(random, 2);
            TestProgram program(kPixelProgram);
            const bool isMatrix = MatrixRows(c.opcode) > 1;
            std::vector<uint32_t> sources;
            for (int source = 0; source < c.sources; source++) {
                // 0xe4 is 11 10 01 00 in binary, which leaves each component in its place. Matrix
                // and cross products keep to that; the others get one of the 256 possible orders.
                const int swizzle = isMatrix || c.opcode == kOpCrs ? 0xe4 : int(random() & 255);
                // Odd rounds negate the first source. Colours lie between 0 and 1, so this is how
                // logarithms, roots and powers get to see negative input.
                const int modifier = i & 1 && source == 0 ? int(kNegate) : 0;
                // The second source is a constant, the first and third are the input registers 0
                // and 1. A matrix takes its rows from consecutive constants; starting at 7 at
                // most, four rows end at 10, within the 16 that are filled.
                if (source == 1)
                    sources.push_back(In(kConstRegister, int(random() % 8), swizzle));
                else
                    sources.push_back(In(kInputRegister, source / 2, swizzle, modifier));
            }
            // Components outside the mask keep this value. Without it they would reach the picture
            // without having been written.
            program.Add(kOpMov, Out(kTempRegister, 0), { In(kInputRegister, 1) });
            // A braced list has a fixed length, so each number of sources needs a call of its own.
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
            // A float target keeps results outside 0 to 1, which an 8-bit one would cut off. The
            // tolerance is about one step of 255.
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
    // Shows texture coordinate 0, the output that the instruction under test writes, so a wrong
    // vertex result becomes a wrong colour.
    pixel.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kTextureRegister, 0) });
    const std::shared_ptr<ShaderCode> pixelProgram = pixel.Make();
    for (const auto& c : cases) {
        for (int i = 0; i < 4; i++) {
            SCOPED_TRACE(testing::Message() << "opcode " << c.opcode << ", " << i);
            Scene scene = RandomMesh(random, 2);
            scene.pixelProgram = pixelProgram;
            const bool isPlain = MatrixRows(c.opcode) > 1 || c.opcode == kOpCrs || c.opcode == kOpLit;
            // Called once for each source, so that their orders differ from one another.
            const auto swizzle = [&] { return isPlain ? 0xe4 : int(random() & 255); };
            const uint32_t a = In(kInputRegister, 1, swizzle(), i & 1 ? int(kNegate) : 0);
            const uint32_t b = In(kConstRegister, int(random() % 8), swizzle());
            const uint32_t d = In(kInputRegister, 2, swizzle());
            // The passing program has already written texture coordinate 0, so components that the
            // mask leaves out hold the vertex's own coordinate.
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
    // These are added to constant 2. 0, 3 and -1 stay among the 16 constants, and 4.6 shows
    // whether both sides round alike. The others lie far outside or, like NaN, are no number to go
    // by.
    const float indexes[] = { 0, 3, 4.6f, 255, 256, 1e9f, -1, -1e9f, NAN, INFINITY };
    for (float index : indexes) {
        for (uint32_t opcode : { kOpMov, kOpM4x4 }) {
            SCOPED_TRACE(index);
            // Seeded anew each time, so that the index and the opcode are the only things that
            // change between pictures.
            Random random(3);
            Scene scene = RandomMesh(random, 1);
            // The address is read through 0x55, which is 01 four times over and picks the second
            // component, so the index goes there.
            scene.vertexConstants[15] = { 0, index, 0, 0 };
            scene.pixelProgram = pixelProgram;
            TestProgram program = PassingProgram();
            program.Add(kOpMova, Out(kAddressRegister, 0), { In(kConstRegister, 15) });
            // Bit 13 makes the constant relative; the address register then has to follow as the
            // next source.
            const uint32_t constant = In(kConstRegister, 2) | 1 << 13;
            const uint32_t address = In(kAddressRegister, 0, 0x55);
            if (opcode == kOpMov)
                program.Add(opcode, Out(kTexCoordOutRegister, 0), { constant, address });
            else
                program.Add(opcode, Out(kTexCoordOutRegister, 0), { In(kInputRegister, 1), constant, address });
            scene.vertexProgram = program.Make();
            ASSERT_TRUE(scene.vertexProgram);
            // Drawn by hand instead of through Draw, because the constants may have to change
            // between the two pictures.
            SceneTarget ours(kWidth, kHeight, kA32B32G32R32F);
            DrawWithRenderer(*renderer, scene, ours);
            // Put as a negation so that NaN, for which both comparisons are false, is caught too.
            // From -2 up to 10 the sum with 2 stays inside the twin's constants. Otherwise 2 + 100
            // makes the twin read 0, and that is what the renderer's picture, already drawn, is
            // held to.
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

TEST_F(SoftRenderers, SampleTexturesOfEveryKind)
{
    Random random(4);
    const PixelFormat formats[] = { kA8R8G8B8, kX8R8G8B8, kA8, kL8, kG16R16, kA16B16G16R16, kR32F, kG32R32F,
        kA32B32G32R32F, kV8U8, kQ8W8V8U8, kX8L8V8U8, kV16U16, kQ16W16V16U16, kL16, kA8L8 };
    for (PixelFormat format : formats) {
        // Twelve rounds let the cycles of four and three meet: rounds 2, 6 and 10 are cubes and 3,
        // 7 and 11 volumes. Projection falls on rounds 0, 3 and 9; round 6 would be next but is a
        // cube.
        for (int i = 0; i < 12; i++) {
            Scene scene = RandomMesh(random, 2);
            SceneTexture& texture = scene.textures[1];
            texture.type = i % 4 == 3 ? TextureType::kVolume : i % 4 == 2 ? TextureType::kCube : TextureType::k2D;
            texture.filter = OneOf(random, { TextureFilter::kPoint, TextureFilter::kLinear });
            for (AddressMode& mode : texture.addressModes)
                mode = OneOf(random, { AddressMode::kWrap, AddressMode::kClamp });
            // Odd rounds have powers of two, even ones don't. Cubes come in even rounds, so their
            // faces are 5 by 5, while volumes come in odd ones and are 8 by 4 by 3.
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
            // Coordinates run from -0.4 to 1.6, and projected ones from -0.8 to 3.2 after division
            // by 0.5 at the least, so wrapping and clamping both get work.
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
    // Kills a pixel where the first colour is below constant 0 in one of the tested components.
    // The kill instruction names its register as the target, hence its empty list of sources.
    killing.Add(kOpSub, Out(kTempRegister, 0), { In(kInputRegister, 0), In(kConstRegister, 0) });
    killing.Add(kOpTexKill, Out(kTempRegister, 0), {});
    killing.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 1) });
    TestProgram deepening(kPixelProgram);
    deepening.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    // A swizzle of 0 repeats the first component, so depth comes from the red of the second colour
    // and stays between 0 and 1.
    deepening.Add(kOpMov, Out(kDepthOutRegister, 0), { In(kInputRegister, 1, 0) });
    // The plain program is listed twice to get half of the draws.
    const std::shared_ptr<ShaderCode> programs[] = { plain.Make(), plain.Make(), killing.Make(), deepening.Make() };

    const auto compareMode = [&] { return CompareMode(random() % 8); };
    const auto factor = [&] { return BlendFactor(random() % 13); };
    // Elements in braces are evaluated from left to right, so the generator is used in a fixed
    // order.
    const auto face = [&] {
        return StencilFace { compareMode(), StencilOperation(random() % 8), StencilOperation(random() % 8),
            StencilOperation(random() % 8) };
    };
    for (int i = 0; i < 250; i++) {
        // Six triangles rather than two, so that they overlap and later ones meet the depth,
        // stencil and colour of earlier ones.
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
        // Small references and masks make equal values frequent. Under a read mask of 0x80 a
        // reference of up to 7 becomes 0, and a write mask of 0 keeps the stencil as it was.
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
        // Starts at 1, so mode 0 isn't drawn even when fog is on.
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
        // A little over three steps of 255, as blending and fog add up rounding over several
        // triangles.
        const Difference difference = Draw(scene, format, 0.013f);
        // Stops at the first bad case, where the other tests go on through their tables.
        ASSERT_LE(difference.pixels, kFewPixels) << difference.first;
    }
}

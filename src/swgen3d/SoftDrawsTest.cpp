/*
 * Draws scenes with SoftRenderer and compares the pixels with those of another run, of a plain
 * drawer, of an untouched target or with known positions. Scene holds programs, vertices, indexes
 * and states; DrawWithRenderer passes them on and draws the indexes. Where a test calls Draw
 * itself, it empties the indexes first, so that DrawWithRenderer only sets the states. Vertices
 * that a test puts into streams itself come from FixedAlloc and may be freed only after Finish, as
 * draws may still be waiting.
 */
#include "swgen3d/SoftRendererFixture.h"

TEST_F(SoftRenderers, DrawTheSameWithSeveralThreads)
{
    // The pool uses the word and the renderer uses the pool, so they are declared in this order
    // and end in reverse.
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
        // No tolerance: blended triangles in a wrong order may differ by very little.
        EXPECT_EQ(Compare(several, one, 0).pixels, 0) << triangles;
    }
}

// Small draws may wait for others, but not for changes of what they are made of.
TEST_F(SoftRenderers, DrawEachTriangleWithTheStateOfItsTime)
{
    TestProgram program(kPixelProgram);
    program.DeclareSampler(0, 2);
    program.Add(kOpTexLd, Out(kTempRegister, 0), { In(kTextureRegister, 0), In(kSamplerRegister, 0) });
    // Texture, constant and vertex colour all go into the pixel, so a draw that takes a later
    // texture or constant shows.
    program.Add(
        kOpMad, Out(kPixelColourRegister, 0), { In(kTempRegister, 0), In(kConstRegister, 0), In(kInputRegister, 0) });
    Random random(10);
    Scene scene = RandomMesh(random, 12);
    scene.pixelProgram = program.Make();
    scene.depthEnable = scene.stencilEnable = scene.blend = true;
    // Gives the stencil reference an effect, as the factor below does for the blend constant.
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
        // The run before may have left a bias and the other texture, but both runs must begin
        // alike.
        renderer->SetDepthBias(0);
        renderer->SetTexture2D(0, 0, textures[0].get());
        renderer->SetStream(kUsagePosition, 0, { ToWord(vertices->position.data()), sizeof(SceneVertex), 4 });
        renderer->SetStream(kUsageColour, 0, { ToWord(vertices->colours[0].data()), sizeof(SceneVertex), 4 });
        renderer->SetStream(kUsageTexCoord, 0, { ToWord(vertices->texCoords[0].data()), sizeof(SceneVertex), 4 });
        for (size_t i = 0; i < indexes.size(); i += 3) {
            // 8 and 9 change nothing, so some triangles follow each other with equal states and
            // can be drawn together. Both runs get the same changes from the same seed.
            change(int(random() % 10));
            renderer->Draw(&indexes[i], DrawType::kTriangles16, 1, uint32_t(scene.vertices.size()));
            // Finishing each triangle before the next change keeps the states apart, so this run
            // is the measure for the one that lets draws wait.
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
    // The textures end with this test, so the renderer has to let go of them first.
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
        // Every second triangle of a strip turns the other way, so two of its corners change
        // places: 1, 3, 2 and not 1, 2, 3. The triangles of a fan share vertex 0, named last here,
        // which keeps their direction.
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
        // 0 is without indexes, 1 with 16 bits and 2 with 32 bits. As the indexes count up from 0,
        // all three must draw the same.
        for (int width = 0; width < 3; width++) {
            SceneTarget ours(kWidth, kHeight, kA8R8G8B8);
            SceneTarget expected(kWidth, kHeight, kA8R8G8B8);
            // Sets all states without drawing anything.
            scene.indexes.clear();
            // Culling makes a wrong order of corners visible: such a triangle vanishes.
            scene.cullMode = CullMode::kKeepPositive;
            auto* const vertices = static_cast<SceneVertex*>(FixedAlloc(scene.vertices.size() * sizeof(SceneVertex)));
            memcpy(static_cast<void*>(vertices), scene.vertices.data(), scene.vertices.size() * sizeof(SceneVertex));
            DrawWithRenderer(*renderer, scene, ours);
            renderer->SetStream(kUsagePosition, 0, { ToWord(vertices->position.data()), sizeof(SceneVertex), 4 });
            renderer->SetStream(kUsageColour, 0, { ToWord(vertices->colours[0].data()), sizeof(SceneVertex), 4 });
            const void* const data = width == 0 ? nullptr
                : width == 1                    ? static_cast<const void*>(indexes)
                                                : wideIndexes;
            // The draw types come in three groups of six, by the width of their indexes. The
            // remainder is the place within the group, and width chooses the group.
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
    constexpr int kPointSize = 2;
    scene.vertexProgram
        = PassingProgram().Add(kOpMov, Out(kRasterOutRegister, kPointSize), { In(kConstRegister, 0) }).Make();
    scene.vertexConstants[0] = { 1, 1, 1, 1 };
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
        // Where the red and the blue end are looked for. A line leaves out its last pixel, so it
        // covers 4 to 11 and isn't quite blue at its end.
        std::pair<int, int> red, blue;
    } cases[] = {
        { "points", DrawType::kPoints, FillMode::kSolid, 2, 2, { 4, 4 }, { 12, 12 } },
        { "corners", DrawType::kTriangles, FillMode::kPoint, 1, 2, { 4, 4 }, { 12, 12 } },
        { "a line", DrawType::kLines, FillMode::kSolid, 1, 8, { 4, 4 }, { 11, 11 } },
    };
    for (const auto& c : cases) {
        // The expected pixels are the same for each mode: culling must not take away points, lines
        // or these corners.
        for (const CullMode cull : { CullMode::kNone, CullMode::kKeepPositive, CullMode::kKeepNegative }) {
            SCOPED_TRACE(testing::Message() << c.name << ", culling " << int(cull));
            SceneTarget target(kSide, kSide, kA8R8G8B8);
            scene.cullMode = cull;
            DrawWithRenderer(*renderer, scene, target); // only sets the states
            renderer->SetFillMode(c.fillMode);
            renderer->SetStream(kUsagePosition, 0, { ToWord(vertices->position.data()), sizeof(SceneVertex), 4 });
            renderer->SetStream(kUsageColour, 0, { ToWord(vertices->colours[0].data()), sizeof(SceneVertex), 4 });
            // A draw that fails leaves nothing behind that was made for triangles.
            renderer->Draw(nullptr, DrawType::kTriangles, 1, 1);
            // The next draw fails for want of a vertex program. The same one must work as soon as
            // the program is back.
            renderer->SetVertexShader(nullptr);
            renderer->Draw(nullptr, c.type, c.count, 3);
            renderer->SetVertexShader(scene.vertexProgram.get());
            renderer->Draw(nullptr, c.type, c.count, 3);
            renderer->Finish();
            renderer->SetFillMode(FillMode::kSolid);
            const auto at = [&](int x, int y) {
                Float4 rgba;
                ReadPixel(kA8R8G8B8, target.colour.LockInternal(x, y, 0, SurfaceLock::kRead), rgba.data());
                return rgba;
            };
            // No vertex has any green, so pixels with hardly any are the drawn ones. This needs a
            // background with more.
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

TEST_F(SoftRenderers, GiveBackWhatLargeTrianglesNeeded)
{
    constexpr uint32_t kFewPages = 40;
    TestProgram program(kPixelProgram);
    program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    Scene scene;
    scene.vertexProgram = PassingProgram().Make();
    scene.pixelProgram = program.Make();
    for (const Float4& place : { Float4 { -1, -1, 0.5f, 1 }, Float4 { -1, 1, 0.5f, 1 }, Float4 { 1, 1, 0.5f, 1 } })
        scene.vertices.push_back({ place });
    SceneTarget target(2, 5000, kA8R8G8B8);
    scene.indexes = { 0, 1, 2 };
    // One triangle first, so that what the renderer keeps after any such draw is already in the
    // count.
    DrawWithRenderer(*renderer, scene, target);
    const uint32_t before = PageHeap::Get()->PagesInUse();
    // Copies of the same triangle, each as high as the target, up to the most that a batch takes.
    // Memory kept for each of them would add up.
    while (scene.indexes.size() < TriangleBatch::kMaxTriangles * 3)
        scene.indexes.insert(scene.indexes.end(), { 0, 1, 2 });
    DrawWithRenderer(*renderer, scene, target);
    EXPECT_LT(PageHeap::Get()->PagesInUse(), before + kFewPages);
}

// The first triangle itself sets the flag: it lies in the picture.
TEST_F(SoftRenderers, StopBehindALargeTriangle)
{
    TestProgram program(kPixelProgram);
    program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    Scene scene;
    scene.vertexProgram = PassingProgram().Make();
    scene.pixelProgram = program.Make();
    // A blue of 1/255 is stored as the byte 1; the second triangle, in the same place, would make
    // it 0 again.
    const Float4 blues[] = { { 0, 0, 1 / 255.0f, 0 }, { 0, 0, 0, 0 } };
    for (const Float4& blue : blues) {
        for (const Float4& place : { Float4 { -1, -1, 0.5f, 1 }, Float4 { -1, 1, 0.5f, 1 }, Float4 { 1, 1, 0.5f, 1 } })
            scene.vertices.push_back({ place, { blue, blue }, {} });
    }
    scene.indexes = { 0, 1, 2, 3, 4, 5 };
    SceneTarget target(200, 200, kA8R8G8B8);
    target.colour.ClearColor(0, 0, 0, 0, 0);
    // Blue is the first byte of a pixel in this format, so the flag turns true once the first
    // triangle is drawn. Both triangles cover the upper left half, and the pixel lies there: 20 +
    // 20 is less than 200.
    const uint8_t* const pixel = target.colour.LockInternal(20, 20, 0, SurfaceLock::kRead);
    target.colour.UnlockInternal();
    renderer->SetStopFlag(reinterpret_cast<const std::atomic<bool>*>(pixel));
    DrawWithRenderer(*renderer, scene, target);
    // The flag lies in the target, which ends with this test.
    renderer->SetStopFlag(nullptr);
    // 1 shows both that the first triangle was drawn and that the second was not.
    EXPECT_EQ(*pixel, 1);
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
    // The vertices are 0 to 4, so 5 and 65535, the largest index of 16 bits, must both act as 4.
    // The second list names 4 outright.
    scene.indexes = { 0, 1, 5, 2, 3, 65535 }; // there are 5
    DrawWithRenderer(*renderer, scene, ours);
    scene.indexes = { 0, 1, 4, 2, 3, 4 };
    DrawPlainly(scene, expected);
    // Two empty pictures would be equal as well, so the triangles must cover something.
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
    // One column too wide, moved out by one, begun at -1, without width, and with a width that
    // isn't a number. NaN fails every ordered comparison, so asking only whether a width is too
    // large would let it through.
    const SoftRenderer::Viewport viewports[] = { { 0, 0, kWidth + 1, kHeight, 0, 1 }, { 1, 0, kWidth, kHeight, 0, 1 },
        { -1, 0, 10, 10, 0, 1 }, { 0, 0, 0, 10, 0, 1 }, { 0, 0, NAN, 10, 0, 1 } };
    for (const SoftRenderer::Viewport& viewport : viewports) {
        renderer->SetViewport(viewport);
        renderer->Draw(nullptr, DrawType::kTriangles, 1, 3);
        renderer->Finish();
    }
    // Such draws are dropped as a whole and not cut to the target: the first three viewports
    // overlap it.
    EXPECT_EQ(Compare(target, untouched, 0).pixels, 0);
}

// From left to right each triangle goes away from the eye, by more than what is seen.
TEST_F(SoftRenderers, DrawNothingTooNearOrTooFar)
{
    TestProgram program(kPixelProgram);
    program.Add(kOpMov, Out(kPixelColourRegister, 0), { In(kInputRegister, 0) });
    Random random(9);
    Scene scene = RandomMesh(random, 1);
    scene.pixelProgram = program.Make();
    const struct {
        float nearest, farthest;
        // How many columns lie at depths from 0 to 1. From -1 to 2 the depth grows by 3 over the
        // width, so 0 is reached after a third and 1 after two thirds, which leaves a third.
        int columns;
    } cases[]
        = { { 0, 1, kWidth }, { 0, 2, kWidth / 2 }, { -1, 1, kWidth / 2 }, { -1, 2, kWidth / 3 }, { 1.1f, 2, 0 } };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.columns);
        const float step = c.farthest - c.nearest;
        // The triangle reaches twice as far as the picture to the right and upwards, so it covers
        // all of it. The right corner is therefore two steps away: for -1 and 2 it lies at -1 + 2
        // * 3 = 5, and the right edge of the picture, half way there, at 2.
        scene.vertices[0].position = { -1, -1, c.nearest, 1 };
        scene.vertices[1].position = { -1, 3, c.nearest, 1 };
        scene.vertices[2].position = { 3, -1, c.nearest + 2 * step, 1 };
        SceneTarget target(kWidth, kHeight, kA8R8G8B8);
        SceneTarget untouched(kWidth, kHeight, kA8R8G8B8);
        DrawWithRenderer(*renderer, scene, target);
        // One column more or less is allowed where the depth crosses a limit.
        EXPECT_NEAR(Compare(target, untouched, 0).pixels, c.columns * kHeight, kHeight);
    }
}

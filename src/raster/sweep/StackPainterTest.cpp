#include "memory/PageHeap.h"
#include "raster/Gradient.h"
#include "raster/TestScene.h"
#include "tools/testkit/HeapTest.h"
#include "tools/testkit/MemorySurface.h"

#include <random>

// Blend groups, seen in the middle of a small picture.

namespace {

class BlendGroupTest : public HeapTest {
protected:
    BlendGroupTest()
        : surface(4, 4)
        , rasterizer(&player)
    {
        square.AddRect(0, 0, 4, 4);
        rasterizer.Attach(&surface, nullptr, 4);
    }

    // Adds a square and answers the id of its group, for others that join it.
    void Add(TestScene& scene, uint32_t argb, const LayerList* layers = nullptr)
    {
        RFillStyle& fill = scene.Add(square, REdgeKind::kWinding, nullptr, layers);
        fill.SetSolidColor(nullptr, int(argb >> 16 & 0xff), int(argb >> 8 & 0xff), int(argb & 0xff), int(argb >> 24));
    }
    uint32_t Paint(TestScene& scene, uint32_t background)
    {
        scene.Paint(background);
        return surface.At(1, 1);
    }

    RasterPlayer player;
    MemorySurface surface;
    RRasterizer rasterizer;
    TestPath square;
};

} // namespace

TEST_F(BlendGroupTest, BlendsAFillWithWhatLiesBelow)
{
    LayerList multiply;
    multiply.Push(kBlendMultiply);
    TestScene scene(rasterizer);
    Add(scene, 0xffff8000, &multiply);
    EXPECT_EQ(Paint(scene, 0x808080), 0xff804000);
}

// Two objects of one group are composed by themselves first; of two groups, each on its own.
TEST_F(BlendGroupTest, ComposesAGroupBeforeItIsBlended)
{
    for (bool together : { true, false }) {
        LayerList group;
        group.Push(kBlendMultiply);
        rasterizer.ResetPaint();
        rasterizer.AssignLayerId(&group);
        group.Push(kBlendNormal); // each object has a level of its own there
        TestScene scene(rasterizer);
        Add(scene, 0xff808080, &group);
        if (!together) {
            group = LayerList();
            group.Push(kBlendMultiply);
        }
        Add(scene, 0xff808080, &group);
        EXPECT_EQ(Paint(scene, 0xffffff), together ? 0xff808080 : 0xff404040);
    }
}

TEST_F(BlendGroupTest, AppliesTheColoursOfAGroupToTheWhole)
{
    ColorTransformData half;
    half.aMul = 128;
    half.UpdateFlags();
    LayerList group;
    group.Push(kBlendLayer, &half);
    rasterizer.AssignLayerId(&group);
    group.Push(kBlendNormal);
    TestScene scene(rasterizer);
    Add(scene, 0xff000000, &group);
    Add(scene, 0xffff0000, &group); // covers the other, which then does not show through
    EXPECT_EQ(Paint(scene, 0xffffff), 0xffff8080);
}

TEST_F(BlendGroupTest, ErasesInLayersOnly)
{
    const auto paint = [&](bool inLayer, bool targetIsLayer) {
        LayerList layers;
        if (inLayer) {
            layers.Push(kBlendLayer);
            rasterizer.AssignLayerId(&layers);
        }
        LayerList normal = layers;
        LayerList eraser = layers;
        if (inLayer)
            normal.Push(kBlendNormal);
        eraser.Push(kBlendErase);
        TestScene scene(rasterizer);
        Add(scene, 0xffff0000, inLayer ? &normal : nullptr);
        Add(scene, 0xff000000, &eraser);
        rasterizer.SetTargetIsLayer(targetIsLayer);
        return Paint(scene, 0x0000ff);
    };
    EXPECT_EQ(paint(false, false), 0xffff0000); // nothing of its own to cut into
    EXPECT_EQ(paint(false, true), 0x00000000);
    EXPECT_EQ(paint(true, false), 0xff0000ff); // the layer is empty there
}

TEST_F(BlendGroupTest, TakesLittleMemoryForManyFillsInDeepGroups)
{
    ColorTransformData half;
    half.aMul = 128;
    half.UpdateFlags();
    LayerList layers;
    while (!layers.IsFull())
        layers.Push(kBlendMultiply, &half);
    TestScene scene(rasterizer);
    for (int i = 0; i < 1000; i++)
        Add(scene, 0xffff8000, &layers);
    rasterizer.ResetPaint();
    const uint32_t before = PageHeap::Get()->PagesInUse();
    scene.AddObjects();
    EXPECT_LT(PageHeap::Get()->PagesInUse() - before, 1000u);
}

// An eraser that is alone in its layer removes nothing, and above all paints nothing.
TEST_F(BlendGroupTest, AnEraserAloneIsInvisible)
{
    LayerList layers;
    layers.Push(kBlendLayer);
    layers.Push(kBlendErase);
    TestScene scene(rasterizer);
    Add(scene, 0xff123456, &layers);
    EXPECT_EQ(Paint(scene, 0x0000ff), 0xff0000ff);
}

// While the target's pixels are kept, samples of a group hold them already: they must not be
// laid over them again.
TEST_F(BlendGroupTest, BlendsEdgesOverTheTargetOnce)
{
    surface.Fill(0xff808080);
    rasterizer.SetKeepTarget(true);
    TestPath half;
    half.AddRect(0, 0, 1.5, 4);
    LayerList screen;
    screen.Push(kBlendScreen);
    TestScene scene(rasterizer);
    RFillStyle& fill = scene.Add(half, REdgeKind::kWinding, nullptr, &screen);
    fill.SetSolidColor(nullptr, 255, 255, 255, 255);
    rasterizer.ResetPaint();
    scene.AddObjects();
    rasterizer.PaintBits();
    EXPECT_EQ(surface.At(0, 1), 0xffffffff);
    EXPECT_EQ(surface.At(1, 1), 0xffbfbfbf);
    EXPECT_EQ(surface.At(2, 1), 0xff808080);

    // In linear light, half white and half grey are lighter.
    RRasterizer linear(&player);
    linear.Attach(&surface, nullptr, 16);
    linear.SetLinearLight(true);
    linear.SetKeepTarget(true);
    surface.Fill(0xff808080);
    TestScene finest(linear);
    finest.Add(half, REdgeKind::kWinding, nullptr, &screen).SetSolidColor(nullptr, 255, 255, 255, 255);
    linear.ResetPaint();
    finest.AddObjects();
    linear.PaintBits();
    EXPECT_EQ(surface.At(1, 1), 0xffcdcdcd);
    EXPECT_EQ(surface.At(2, 1), 0xff808080);

    // The same with an eraser, which leaves half of the pixel.
    surface.Fill(0xff808080);
    rasterizer.SetTargetIsLayer(true);
    LayerList erase;
    erase.Push(kBlendErase);
    TestScene eraser(rasterizer);
    eraser.Add(half, REdgeKind::kWinding, nullptr, &erase).SetSolidColor(nullptr, 0, 0, 0, 255);
    rasterizer.ResetPaint();
    eraser.AddObjects();
    rasterizer.PaintBits();
    EXPECT_EQ(surface.At(0, 1), 0u);
    EXPECT_EQ(surface.At(1, 1), 0x7f404040);
}

// Plain colours are composed once where the pixels below are the same, and blended at once where they are alone in
// their group. Gradients keep them from both: as the ground, and as a transparent one in each group.
TEST_F(BlendGroupTest, ComposesPlainColoursOnceAsPixelByPixel)
{
    constexpr int kSize = 40;
    std::vector<uint32_t> pictures[2];
    for (const bool hasGradients : { false, true }) {
        std::mt19937 random(3);
        MemorySurface picture(kSize, kSize);
        rasterizer.Attach(&picture, nullptr, 4);
        TestPath all;
        all.AddRect(0, 0, kSize, kSize);
        const auto setColor = [](RFillStyle& fill, uint32_t argb, bool isGradient) {
            GradientRecord record;
            record.count = 1;
            record.colors[0] = argb;
            if (isGradient)
                fill.SetGradientFill(ColorTransformData(), true, kSpreadPad, 0, {}, record);
            else
                fill.SetSolidColor(
                    nullptr, int(argb >> 16 & 255), int(argb >> 8 & 255), int(argb & 255), int(argb >> 24));
        };
        for (int round = 0; round < 200; round++) {
            for (int i = 0; i < kSize * kSize; i++)
                picture.Set(i % kSize, i / kSize, i < kSize * kSize / 2 ? 0xff996633 : 0xff000000 | i * 0x030201);
            const bool keepsTarget = round % 2;
            TestScene scene(rasterizer);
            LayerList group;
            group.Push(kBlendScreen); // black changes nothing, but all is blended with the target then
            setColor(scene.Add(all, REdgeKind::kWinding, nullptr, keepsTarget ? &group : nullptr),
                keepsTarget ? 0xff000000 : 0xff336699, hasGradients);
            for (int i = 0; i < (keepsTarget ? 6 : 12); i++) {
                if (i % 3 == 0) {
                    ColorTransformData colors;
                    colors.aMul = int16_t(random() % 257);
                    colors.UpdateFlags();
                    group = LayerList();
                    // Also where it is transparent, overlay changes what lies below.
                    const uint32_t end = keepsTarget ? kBlendOverlay : kBlendShader;
                    group.Push(uint8_t(kBlendNormal + random() % (end - kBlendNormal)), &colors);
                    group.Innermost().groupId = uint32_t(i + 1000000);
                    group.Push(uint8_t(random() % 4 ? int(kBlendNormal) : int(kBlendMultiply)));
                }
                const LayerList* const layers = keepsTarget || random() % 4 ? &group : nullptr;
                if (hasGradients && keepsTarget)
                    setColor(scene.Add(all, REdgeKind::kWinding, nullptr, layers), 0, true);
                TestPath path;
                path.AddStar(random() % kSize, random() % kSize, 5 + random() % 30, random() % 100);
                setColor(scene.Add(path, REdgeKind::kWinding, nullptr, layers),
                    uint32_t(random()) | (random() % 2 ? 0xff000000 : 0), false);
            }
            rasterizer.ResetPaint();
            rasterizer.SetKeepTarget(keepsTarget);
            scene.AddObjects();
            rasterizer.PaintBits();
            for (int i = 0; i < kSize * kSize; i++)
                pictures[hasGradients].push_back(picture.At(i % kSize, i / kSize));
        }
    }
    const auto [once, byPixel] = std::mismatch(pictures[0].begin(), pictures[0].end(), pictures[1].begin());
    ASSERT_EQ(once, pictures[0].end()) << "picture " << (once - pictures[0].begin()) / (kSize * kSize) << std::hex
                                       << ": " << *once << ", " << *byPixel;
}

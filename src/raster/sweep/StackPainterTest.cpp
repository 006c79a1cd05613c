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

// Over a ground of one colour groups are composed once, and over a gradient pixel by pixel: also over one whose
// colours are the same.
TEST_F(BlendGroupTest, ComposesPlainColoursOnceAsPixelByPixel)
{
    constexpr int kSize = 40;
    std::vector<uint32_t> pictures[2];
    for (const bool isGradient : { false, true }) {
        std::mt19937 random(3);
        MemorySurface picture(kSize, kSize);
        rasterizer.Attach(&picture, nullptr, 4);
        for (int round = 0; round < 60; round++) {
            TestScene scene(rasterizer);
            TestPath all;
            all.AddRect(0, 0, kSize, kSize);
            RFillStyle& ground = scene.Add(all);
            GradientRecord record;
            record.count = 2;
            record.ratios[1] = 255;
            record.colors[0] = record.colors[1] = 0xff336699;
            if (isGradient)
                ground.SetGradientFill(ColorTransformData(), true, kSpreadPad, 0, { .a = 1 << 15 }, record);
            else
                ground.SetSolidColor(nullptr, 0x33, 0x66, 0x99, 255);
            LayerList group;
            for (int i = 0; i < 12; i++) {
                if (i % 3 == 0) {
                    ColorTransformData colors;
                    colors.aMul = int16_t(random() % 257);
                    colors.UpdateFlags();
                    group = LayerList();
                    group.Push(uint8_t(kBlendNormal + random() % (kBlendShader - kBlendNormal)), &colors);
                    group.Innermost().groupId = uint32_t(i + 1);
                    group.Push(kBlendNormal);
                }
                TestPath path;
                path.AddStar(random() % kSize, random() % kSize, 5 + random() % 30, random() % 100);
                scene.Add(path, REdgeKind::kWinding, nullptr, random() % 4 ? &group : nullptr)
                    .SetSolidColor(nullptr, int(random() % 256), int(random() % 256), int(random() % 256),
                        random() % 2 ? 255 : int(random() % 256));
            }
            scene.Paint();
            for (int i = 0; i < kSize * kSize; i++)
                pictures[isGradient].push_back(picture.At(i % kSize, i / kSize));
        }
    }
    const auto [once, byPixel] = std::mismatch(pictures[0].begin(), pictures[0].end(), pictures[1].begin());
    ASSERT_EQ(once, pictures[0].end()) << "picture " << (once - pictures[0].begin()) / (kSize * kSize) << std::hex
                                       << ": " << *once << ", " << *byPixel;
}

#include "display/ShownMovie.h"
#include "raster/DisplaySurface.h"
#include "tools/testkit/PictureTest.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Fixed(double value)
{
    const auto bits = uint32_t(int32_t(value * 65536));
    return { uint8_t(bits), uint8_t(bits >> 8), uint8_t(bits >> 16), uint8_t(bits >> 24) };
}

Bytes Shadow(double blur, double distance, int quality = 1)
{
    Bytes bytes = { 1, 0, 0, 0, 0, 200 };
    for (double value : { blur, blur, 0.785, distance }) {
        const Bytes fixed = Fixed(value);
        bytes.insert(bytes.end(), fixed.begin(), fixed.end());
    }
    bytes.insert(bytes.end(), { 0, 1, uint8_t(0x20 | quality) });
    return bytes;
}

void SetCached(SObject* node, bool on = true)
{
    node->SetCacheAsBitmap(ScriptValue::FromBoolean(on));
}

TEST(Pictures, ShowFiltersOfPlacements)
{
    SmallMovie movie;
    ShapeMaker star;
    star.Fill(star.Solid(0xffff8000)).MoveTo(500, 50).LineTo(750, 850).LineTo(50, 300).LineTo(950, 300);
    star.LineTo(250, 850).LineTo(500, 50);
    const int shape = movie.Shape(star);
    movie.Place({ .depth = 1, .character = shape, .matrix = TwipsMatrix::Move(100, 100), .filters = Shadow(4, 4) });
    movie.Place({ .depth = 2,
        .character = shape,
        .matrix = TwipsMatrix::Rotate(30, 1700, 100),
        .blendMode = 3,
        .filters = Shadow(8, 3, 3) });
    Bytes blur = { 1, 1 };
    for (int i = 0; i < 2; i++) {
        const Bytes fixed = Fixed(5);
        blur.insert(blur.end(), fixed.begin(), fixed.end());
    }
    blur.push_back(2 << 3);
    movie.Place({ .depth = 3, .character = shape, .matrix = TwipsMatrix::Move(1100, 800), .filters = blur });
    movie.Background(0xffffff).ShowFrame();
    ShownMovie shown(movie);
    EXPECT_PICTURE(shown.picture, "placed-filters");
}

// A cached clip looks like any other, wherever it goes, and only what changes is redrawn.
TEST(Pictures, FollowTheirContent)
{
    SmallMovie movie;
    const int square = movie.Square(200, 0xff0000);
    TimelineMaker inner(10);
    inner.Place(square, 1, 0, 0).Place(square, 2, 600, 400).ShowFrame();
    const int sprite = movie.Sprite(inner);
    movie.Background(0xffffff).Place(sprite, 1, 200, 200).ShowFrame();
    ShownMovie shown(movie);
    SObject* clip = shown.Child(1);
    SetCached(clip);
    EXPECT_EQ(shown.Update(), "10,10-51,41");
    EXPECT_TRUE(clip->IsCacheApplied());
    EXPECT_EQ(shown.picture.At(15, 15), 0xffff0000u);
    EXPECT_EQ(shown.picture.At(45, 35), 0xffff0000u);
    EXPECT_EQ(shown.picture.At(25, 15), 0xffffffffu);

    SObject* const first = clip->firstChild;
    const BitmapSurface* pixels = clip->PeekDisplaySurface()->GetPixels();
    clip->matrix.tx += 400;
    clip->SetDirty(SObject::kChanged);
    EXPECT_EQ(shown.Update(), "10,10-71,41");
    EXPECT_EQ(shown.picture.At(35, 15), 0xffff0000u);
    EXPECT_EQ(shown.picture.At(15, 15), 0xffffffffu);
    EXPECT_EQ(clip->PeekDisplaySurface()->GetPixels(), pixels);
    EXPECT_EQ(first->bounds, (IntRect { 0, 42, 0, 42 })); // in the picture

    first->matrix.tx = 100;
    first->SetDirty(SObject::kChanged);
    EXPECT_EQ(shown.Update(), "30,10-71,41"); // the picture begins elsewhere now
    EXPECT_EQ(shown.Hit(32, 15, SObject::kMouseTargets), nullptr);
    EXPECT_NE(shown.Hit(36, 15, SObject::kMouseTargets), nullptr);
    EXPECT_EQ(shown.picture.At(32, 15), 0xffffffffu);
    EXPECT_EQ(shown.picture.At(36, 15), 0xffff0000u);

    first->matrix.ty = 100; // now another one lies farthest up
    first->SetDirty(SObject::kChanged);
    shown.Update();
    first->matrix.tx = 200;
    first->SetDirty(SObject::kChanged);
    shown.Update();
    SetCached(clip, false);
    EXPECT_FALSE(shown.Update().empty());
    EXPECT_EQ(shown.picture.At(42, 17), 0xffff0000u);
    EXPECT_EQ(clip->PeekDisplaySurface()->GetPixels(), nullptr);
}

TEST(Pictures, AreClippedByScrollRectangles)
{
    SmallMovie movie;
    TimelineMaker inner(10);
    for (int i = 0; i < 4; i++)
        inner.Place(movie.Square(200, uint32_t(0x400000 * i)), i + 1, 200 * i, 100 * i);
    inner.ShowFrame();
    movie.Background(0xffffff).Place(movie.Sprite(inner), 1, 200, 200).ShowFrame();
    for (const bool isCached : { false, true }) {
        SCOPED_TRACE(isCached);
        ShownMovie shown(movie);
        SObject* clip = shown.Child(1);
        DisplaySurface& surface = clip->EnsureCacheSurface();
        surface.current.flags = CacheParams::kScrollRect | CacheParams::kOpaqueBackground
            | (isCached ? uint32_t(CacheParams::kCacheAsBitmap) : 0);
        surface.current.backgroundColor = 0x00ff00;
        surface.current.scrollX = 100;
        surface.current.scrollWidth = 400;
        surface.current.scrollHeight = 240;
        clip->SetDirty(SObject::kChanged);
        shown.Update();
        EXPECT_EQ(clip->PeekDisplaySurface()->HasOwnPicture(), isCached);
        EXPECT_EQ(shown.picture.At(12, 12), 0xff000000u);
        EXPECT_EQ(shown.picture.At(17, 12), 0xff00ff00u);
        EXPECT_EQ(shown.picture.At(17, 18), 0xff400000u);
        EXPECT_EQ(shown.picture.At(28, 21), 0xff800000u);
        EXPECT_EQ(shown.picture.At(28, 23), 0xffffffffu);
        EXPECT_EQ(shown.picture.At(31, 21), 0xffffffffu);
        EXPECT_NE(shown.Hit(12, 12, SObject::kMouseTargets), nullptr);
        EXPECT_EQ(shown.Hit(31, 21, SObject::kMouseTargets), nullptr);
    }
}

TEST(Pictures, MaskEachOtherByAlpha)
{
    SmallMovie movie;
    ShapeMaker fade;
    fade.Fill(fade.LinearGradient(
        TwipsMatrix::Scale(1000 / 32768.0, 1, 600, 400), { { 0, 0xff000000 }, { 255, 0x00000000 } }));
    fade.Rectangle(100, 0, 1000, 700);
    movie.Background(0xffffff).Place(movie.Square(1000, 0x0000ff), 1, 0, 0);
    movie.Place(movie.Shape(fade), 2, 0, 200).ShowFrame();
    ShownMovie shown(movie);
    SObject* square = shown.Child(1);
    SObject* mask = shown.Child(2);
    square->SetMask(mask);
    SetCached(square);
    SetCached(mask);
    shown.Update();
    EXPECT_EQ(shown.picture.At(2, 20), 0xffffffffu);
    EXPECT_EQ(shown.picture.At(20, 5), 0xffffffffu);
    const uint32_t middle = shown.picture.At(30, 20);
    EXPECT_NEAR(int(middle & 255), 255, 2);
    EXPECT_NEAR(int(middle >> 16 & 255), 127, 4);
    EXPECT_LT(shown.picture.At(8, 20) >> 16 & 255, 20u);

    mask->matrix.tx += 2000; // away from it
    mask->SetDirty(SObject::kChanged);
    shown.Update();
    EXPECT_EQ(shown.picture.At(30, 20), 0xffffffffu);
}

// Without memory for a picture the node is drawn like any other.
TEST(Pictures, MayBeRefused)
{
    SmallMovie movie;
    movie.Background(0xffffff).Place(movie.Square(400, 0xff0000), 1, 200, 200).ShowFrame();
    ShownMovie shown(movie);
    shown.surfaces.refuses = true;
    SetCached(shown.Child(1));
    shown.Update();
    EXPECT_FALSE(shown.Child(1)->PeekDisplaySurface()->HasOwnPicture());
    EXPECT_EQ(shown.picture.At(20, 20), 0xffff0000u);
}

} // namespace

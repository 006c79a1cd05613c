#include "display/ShownMovie.h"

#include <gtest/gtest.h>
#include <random>

// The outline of a shape goes along when the shape moves; all else is built anew.
TEST(RenderEdges, LookTheSameWhereverTheyHaveMoved)
{
    SmallMovie movie(10);
    ShapeMaker plain, lined, shaded;
    plain.Fill(plain.Solid(0xff2060c0)).Ellipse(300, 300, 270, 190);
    lined.Fill(lined.Solid(0x80c06020)).Line(lined.LineStyle(50, 0xff000000)).MoveTo(30, 40);
    lined.LineTo(600, 130).CurveTo(500, 500, 90, 410).LineTo(30, 40);
    const int gradient = shaded.LinearGradient(
        TwipsMatrix::Scale(600 / 32768.0, 1, 300, 300), { { 0, 0xffff0000 }, { 255, 0xff0000ff } });
    shaded.Fill(gradient).Ellipse(300, 300, 250, 250);
    int depth = 1;
    for (ShapeMaker* shape : { &plain, &lined, &shaded })
        movie.Place(movie.Shape(*shape), depth++);
    movie.Background(0xffffff).ShowFrame();
    ShownMovie shown(movie);

    std::mt19937 random(1);
    const auto pixels = [&] {
        std::vector<uint32_t> all;
        for (int i = 0; i < SmallMovie::kWidth * SmallMovie::kHeight; i++)
            all.push_back(shown.picture.At(i % SmallMovie::kWidth, i / SmallMovie::kWidth));
        return all;
    };
    const auto change = [&](uint32_t how) {
        for (int i = 1; i < depth; i++)
            shown.Child(i)->SetDirty(how);
        shown.Update();
        return pixels();
    };
    for (int round = 0; round < 60; round++) {
        for (int i = 1; i < depth; i++) {
            Matrix2D& matrix = shown.Child(i)->matrix;
            matrix.tx = int32_t(random() % 3000) - 500;
            matrix.ty = int32_t(random() % 2400) - 500;
            if (round % 4 == 0) { // by whole pixels, and far away
                matrix.tx = matrix.tx / 20 * 20;
                matrix.ty = round % 8 ? matrix.ty / 20 * 20 : 400000;
            }
        }
        const std::vector<uint32_t> moved = change(SObject::kMoved);
        ASSERT_EQ(moved, change(SObject::kChanged)) << "round " << round;
    }
}

#include "platform/kernel/Main.h"
#include "tools/moviemaker/FilterMaker.h"
#include "tools/moviemaker/MovieMaker.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

// Writes the demo movie: demomovie OUT.swf

namespace {

constexpr int kPixel = 20; // twips
constexpr int kWidth = 640, kHeight = 400;
constexpr int kFrames = 120;
constexpr double kTurn = 6.283185307179586;

TwipsMatrix Matrix(double scale, double angle, double x, double y)
{
    TwipsMatrix m;
    m.a = m.d = scale * std::cos(angle);
    m.b = scale * std::sin(angle);
    m.c = -m.b;
    m.tx = int(x * kPixel);
    m.ty = int(y * kPixel);
    return m;
}

// A gradient square reaches 16384 twips to each side.
TwipsMatrix GradientBox(double width, double height, double angle, double x, double y)
{
    TwipsMatrix m;
    const double sx = width * kPixel / 32768, sy = height * kPixel / 32768;
    m.a = sx * std::cos(angle);
    m.b = sx * std::sin(angle);
    m.c = -sy * std::sin(angle);
    m.d = sy * std::cos(angle);
    m.tx = int(x * kPixel);
    m.ty = int(y * kPixel);
    return m;
}

int Sky(MovieMaker& movie)
{
    ShapeMaker shape;
    const TwipsMatrix box = GradientBox(kHeight, kWidth, kTurn / 4, kWidth / 2, kHeight / 2);
    shape.Fill(shape.LinearGradient(
        box, { { 0, 0xff10183c }, { 140, 0xff5a3f8c }, { 225, 0xfff08a5d }, { 255, 0xffffd479 } }));
    shape.Rectangle(0, 0, kWidth * kPixel, kHeight * kPixel);
    return movie.Shape(shape);
}

int Sun(MovieMaker& movie)
{
    constexpr int kRadius = 70;
    ShapeMaker shape;
    shape.Fill(shape.RadialGradient(GradientBox(2 * kRadius, 2 * kRadius, 0, 0, 0),
        { { 0, 0xfffffbe0 }, { 110, 0xffffe08a }, { 170, 0x80ffb060 }, { 255, 0x00ff8040 } }));
    shape.Ellipse(0, 0, kRadius * kPixel, kRadius * kPixel);
    return movie.Shape(shape);
}

int Hills(MovieMaker& movie, uint32_t color, int top, int phase)
{
    ShapeMaker shape;
    shape.Fill(shape.Solid(color)).MoveTo(0, kHeight * kPixel).LineTo(0, top * kPixel);
    constexpr int kWaves = 4, kStep = kWidth / kWaves;
    for (int i = 0; i < kWaves; i++) {
        const int swing = ((i + phase) % 2 ? 1 : -1) * 36;
        shape.CurveTo((i * kStep + kStep / 2) * kPixel, (top + swing) * kPixel, (i + 1) * kStep * kPixel, top * kPixel);
    }
    shape.LineTo(kWidth * kPixel, kHeight * kPixel).LineTo(0, kHeight * kPixel);
    return movie.Shape(shape);
}

ShapeMaker Petals(int count, double radius, double depth, uint32_t color, uint32_t edge)
{
    ShapeMaker shape;
    shape.Fill(shape.Solid(color)).Line(shape.LineStyle(2 * kPixel, edge));
    const auto at = [&](double step, double r) {
        const double angle = kTurn * step / count;
        return std::pair(int(r * std::cos(angle) * kPixel), int(r * std::sin(angle) * kPixel));
    };
    const auto [startX, startY] = at(0, radius * depth);
    shape.MoveTo(startX, startY);
    for (int i = 0; i < count; i++) {
        const auto [cx, cy] = at(i + 0.5, radius * 1.6);
        const auto [x, y] = at(i + 1, radius * depth);
        shape.CurveTo(cx, cy, x, y);
    }
    return shape;
}

// Balls seen through a round hole, with the plate behind them.
int Porthole(MovieMaker& movie)
{
    ShapeMaker hole, plate, ball;
    hole.Fill(hole.Solid(0xff000000)).Ellipse(0, 0, 60 * kPixel, 60 * kPixel);
    plate.Fill(
        plate.LinearGradient(GradientBox(120, 120, kTurn / 8, 0, 0), { { 0, 0xff2bc0e4 }, { 255, 0xff134e5e } }));
    plate.Rectangle(-60 * kPixel, -60 * kPixel, 120 * kPixel, 120 * kPixel);
    ball.Fill(ball.FocalGradient(
        GradientBox(44, 44, 0, 0, 0), { { 0, 0xffffffff }, { 90, 0xffff5f6d }, { 255, 0xff7a1020 } }, -0.6));
    ball.Ellipse(0, 0, 22 * kPixel, 22 * kPixel);
    const int holeId = movie.Shape(hole), plateId = movie.Shape(plate, 4), ballId = movie.Shape(ball, 4);

    TimelineMaker clip(movie.version);
    Placement mask;
    mask.depth = 1;
    mask.character = holeId;
    mask.clipDepth = 10;
    clip.Place(mask).Place(plateId, 2).Place(ballId, 3).Place(ballId, 4);
    constexpr int kLoop = 60;
    for (int i = 0; i < kLoop; i++) {
        const double t = kTurn * i / kLoop;
        clip.Move(3, int(62 * std::cos(t) * kPixel), int(25 * std::sin(2 * t) * kPixel));
        clip.Move(4, int(-40 * std::sin(t) * kPixel), int(55 * std::cos(t) * kPixel));
        clip.ShowFrame();
    }
    return movie.Sprite(clip);
}

// A bitmap with craters, lit from the left.
int Moon(MovieMaker& movie)
{
    constexpr int kSize = 64;
    constexpr double kCraters[][3]
        = { { -0.3, -0.35, 0.22 }, { 0.25, 0.1, 0.3 }, { -0.35, 0.4, 0.16 }, { 0.4, -0.5, 0.14 } };
    std::vector<uint32_t> pixels;
    for (int i = 0; i < kSize * kSize; i++) {
        const double x = (i % kSize + 0.5) * 2 / kSize - 1, y = (i / kSize + 0.5) * 2 / kSize - 1;
        double light = 0.8 - 0.35 * x;
        for (const auto& [craterX, craterY, radius] : kCraters) {
            const double dx = x - craterX, dy = y - craterY;
            if (dx * dx + dy * dy < radius * radius)
                light -= 0.12 - 0.2 * dx;
        }
        const double alpha = std::clamp((1 - std::hypot(x, y)) * kSize / 2, 0.0, 1.0);
        const auto shade = uint32_t(std::clamp(light, 0.0, 1.0) * 235);
        pixels.push_back(uint32_t(alpha * 255) << 24 | shade << 16 | shade << 8 | uint32_t(shade * 0.9));
    }
    ShapeMaker shape;
    TwipsMatrix toCentre;
    toCentre.a = toCentre.d = kPixel;
    toCentre.tx = toCentre.ty = -kSize / 2 * kPixel;
    shape.Fill(shape.Bitmap(movie.Bitmap(kSize, kSize, pixels, true), toCentre));
    shape.Rectangle(toCentre.tx, toCentre.ty, kSize * kPixel, kSize * kPixel);
    return movie.Shape(shape);
}

// this.name += (_root.pointer - this.name) / 8
void Approach(ActionMaker& actions, const char* name, const char* pointer)
{
    constexpr int kSubtract = 0x0b, kDivide = 0x0d;
    const auto member = [&](const char* object, const char* property) {
        actions.Push(object).Code(kActionGetVariable).Push(property).Code(kActionGetMember);
    };
    actions.Push("this").Code(kActionGetVariable).Push(name);
    member("this", name);
    member("_root", pointer);
    member("this", name);
    actions.Code(kSubtract).Push(8).Code(kDivide).Code(kActionAdd2).Code(kActionSetMember);
}

// A light that flies after the mouse.
Placement Firefly(MovieMaker& movie, int depth)
{
    constexpr int kEnterFrame = 2, kRadius = 12;
    ShapeMaker shape;
    shape.Fill(shape.RadialGradient(GradientBox(2 * kRadius, 2 * kRadius, 0, 0, 0),
        { { 0, 0xffffffff }, { 60, 0xffeaff8a }, { 255, 0x00c0ff40 } }));
    shape.Ellipse(0, 0, kRadius * kPixel, kRadius * kPixel);
    TimelineMaker clip(movie.version);
    clip.Place(movie.Shape(shape), 1).ShowFrame();

    ActionMaker follow;
    Approach(follow, "_x", "_xmouse");
    Approach(follow, "_y", "_ymouse");
    Placement placement;
    placement.depth = depth;
    placement.character = movie.Sprite(clip);
    placement.matrix = Matrix(1, 0, 230, 330);
    placement.clipActions = { { kEnterFrame, follow } };
    return placement;
}

// A font of square dots with the letters that the caption needs, in ascending order.
int DotFont(MovieMaker& movie)
{
    constexpr int kRows = 7, kDot = 128, kAdvance = 6 * kDot;
    static constexpr struct {
        char letter;
        const char* rows[kRows];
    } kLetters[] = {
        { ' ', { "", "", "", "", "", "", "" } },
        { 'e', { "", "", " ###", "#   #", "#####", "#", " ###" } },
        { 'h', { "#", "#", "# ##", "##  #", "#   #", "#   #", "#   #" } },
        { 'i', { "  #", "", " ##", "  #", "  #", "  #", " ###" } },
        { 'l', { " ##", "  #", "  #", "  #", "  #", "  #", " ###" } },
        { 'o', { "", "", " ###", "#   #", "#   #", "#   #", " ###" } },
        { 'r', { "", "", "# ##", "##  #", "#", "#", "#" } },
        { 's', { "", "", " ####", "#", " ###", "    #", "####" } },
        { 't', { " #", " #", "###", " #", " #", " #  #", "  ##" } },
        { 'v', { "", "", "#   #", "#   #", "#   #", " # #", "  #" } },
    };
    std::vector<FontGlyph> glyphs;
    for (const auto& letter : kLetters) {
        ShapeMaker shape;
        shape.Fill(shape.Solid(0));
        for (int row = 0; row < kRows; row++) {
            for (int x = 0; letter.rows[row][x]; x++) {
                if (letter.rows[row][x] == '#')
                    shape.Rectangle(x * kDot, (row - kRows) * kDot, kDot, kDot);
            }
        }
        glyphs.push_back({ letter.letter, kAdvance, shape });
    }
    return movie.Font("Dots", glyphs);
}

int Caption(MovieMaker& movie)
{
    constexpr int kReadOnly = 0x8, kEmbeddedFonts = 0x100, kNoSelect = 0x1000, kCenter = 2;
    TextField field;
    field.flags = kReadOnly | kEmbeddedFonts | kNoSelect;
    field.font = DotFont(movie);
    field.height = 16 * kPixel;
    field.color = 0xffffd479;
    field.align = kCenter;
    field.text = "over the hills";
    return movie.EditText({ 0, kWidth * kPixel, (kHeight - 36) * kPixel, (kHeight - 8) * kPixel }, field);
}

Placement At(int depth, const TwipsMatrix& matrix)
{
    Placement placement;
    placement.depth = depth;
    placement.move = true;
    placement.matrix = matrix;
    return placement;
}

Placement First(int depth, int character, const TwipsMatrix& matrix)
{
    Placement placement = At(depth, matrix);
    placement.move = false;
    placement.character = character;
    return placement;
}

Bytes MakeDemo()
{
    enum Depth { kSky = 1, kMoon, kSun, kFarHills, kNearHills, kFlower, kHole, kFirstLight };
    enum BlendMode { kMultiply = 3, kScreen = 4, kOverlay = 13 };
    constexpr int kLights = 3;
    MovieMaker movie(8, kWidth, kHeight, 30);
    movie.Background(0x10183c);

    const int flower
        = movie.Morph(Petals(8, 46, 0.55, 0xfff7f1ff, 0xffc9b6e4), Petals(8, 46, 1.15, 0xffffc1cc, 0xffe0607e));
    ShapeMaker disc;
    disc.Fill(disc.Solid(0xffffffff)).Ellipse(0, 0, 48 * kPixel, 48 * kPixel);
    const int light = movie.Shape(disc);

    movie.Place(Sky(movie), kSky);
    movie.Place(First(kMoon, Moon(movie), Matrix(0.7, 0, 230, 50)));
    movie.Place(First(kSun, Sun(movie), Matrix(1, 0, 320, 250)));
    movie.Place(Hills(movie, 0xff3c2f63, 290, 0), kFarHills);
    movie.Place(Hills(movie, 0xff221b40, 335, 1), kNearHills);
    Placement bud = First(kFlower, flower, Matrix(1, 0, 130, 130));
    bud.filters = FilterMaker().Shadow({ .color = 0xb0000000, .blur = 10, .distance = 8, .passes = 2 }).Finish();
    movie.Place(bud);
    Placement hole = First(kHole, Porthole(movie), Matrix(1, 0, 515, 125));
    hole.filters = FilterMaker()
                       .Bevel({ .color = 0xffffffff, .blur = 5, .distance = 4, .passes = 2, .inner = true })
                       .Glow({ .color = 0xffffd479, .blur = 16, .strength = 1.5, .passes = 3 })
                       .Finish();
    movie.Place(hole);
    static constexpr uint32_t kColors[kLights] = { 0xff3b30, 0x34c759, 0x0a84ff };
    for (int i = 0; i < kLights; i++) {
        Placement placement = First(kFirstLight + i, light, Matrix(1, 0, 320, 110));
        placement.blendMode = kScreen;
        ColorChange tint;
        for (int channel = 0; channel < 3; channel++)
            tint.multiply[channel] = int(kColors[i] >> (16 - 8 * channel) & 255);
        placement.color = tint;
        movie.Place(placement);
    }
    movie.Place(Caption(movie), kFirstLight + kLights);
    movie.Place(Firefly(movie, kFirstLight + kLights + 1));

    for (int frame = 0; frame < kFrames; frame++) {
        const double t = kTurn * frame / kFrames;
        movie.Place(At(kSun, Matrix(1 + 0.08 * std::sin(2 * t), 0, 320 + 120 * std::sin(t), 235 + 25 * std::cos(t))));
        Placement bloom = At(kFlower, Matrix(1, t, 130, 130));
        bloom.ratio = int(32767.5 * (1 - std::cos(2 * t)));
        movie.Place(bloom);
        for (int i = 0; i < kLights; i++) {
            const double angle = t + kTurn * i / kLights;
            movie.Place(At(kFirstLight + i, Matrix(1, 0, 320 + 30 * std::cos(angle), 110 + 30 * std::sin(angle))));
        }
        movie.ShowFrame();
    }
    return movie.Finish(MovieMaker::Packing::zlib);
}

} // namespace

int PlatformMain(int argc, char** argv)
{
    if (argc != 2)
        return 2;
    const Bytes bytes = MakeDemo();
    FILE* file = fopen(argv[1], "wb");
    if (!file)
        return 1;
    const bool isWhole = fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size();
    return fclose(file) == 0 && isWhole ? 0 : 1;
}

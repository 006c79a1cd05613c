#include "display/Stroker.h"
#include "host/runtime/CpuInfo.h"
#include "memory/PageHeap.h"
#include "memory/WorkerPool.h"
#include "raster/BitmapImage.h"
#include "raster/TestScene.h"
#include "tools/testkit/MemorySurface.h"
#include "tools/testkit/TestPlayer.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cairo.h>
#include <functional>
#include <random>

// Pictures, each painted by this rasteriser and by a common 2D library. The counter "goal" is
// how many times faster than the library it has to be.

static constexpr int kWidth = 1920;
static constexpr int kHeight = 1080;
static constexpr IntPoint kDrawingSize = { 1024, 768 };

namespace {

struct Shape {
    TestPath path;
    uint32_t color;   // ARGB
    TestPath clip {}; // none when it is empty
};

std::vector<Shape> MakeStars(uint32_t alpha)
{
    std::mt19937 random(1);
    std::vector<Shape> shapes(1000);
    for (Shape& shape : shapes) {
        const double x = random() % kWidth;
        const double y = random() % kHeight;
        const double radius = 20 + random() % 131;
        shape.path.AddStar(x, y, radius, random() % 1000 * 0.006);
        shape.color = alpha << 24 | (random() & 0xffffff);
    }
    return shapes;
}

// Rings: as many curves as letters have.
std::vector<Shape> MakePage()
{
    std::vector<Shape> shapes(5000);
    for (int i = 0; i < 5000; i++) {
        const double x = 10 + i % 100 * 19;
        const double y = 10 + i / 100 * 21;
        shapes[i].path.AddCircle(x, y, 6 + i % 4);
        shapes[i].path.AddCircle(x, y, (6 + i % 4) * 0.6, true);
        shapes[i].color = 0xff000000;
    }
    return shapes;
}

constexpr int kBitmapSize = 512;

uint32_t BitmapPixel(int x, int y)
{
    return 0xff000000 | uint32_t(x / 2) << 16 | uint32_t(y / 2) << 8 | ((x ^ y) & 0xff);
}

void FillPicture(BitmapImage& image)
{
    image.Init(kBitmap32, kBitmapSize, kBitmapSize);
    for (int y = 0; y < kBitmapSize; y++) {
        for (int x = 0; x < kBitmapSize; x++)
            reinterpret_cast<uint32_t*>(image.pixels + y * image.rowBytes)[x] = BitmapPixel(x, y);
    }
}

cairo_surface_t* MakeReferencePicture(std::vector<uint32_t>& pixels)
{
    for (int y = 0; y < kBitmapSize; y++) {
        for (int x = 0; x < kBitmapSize; x++)
            pixels.push_back(BitmapPixel(x, y));
    }
    return cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(pixels.data()), CAIRO_FORMAT_ARGB32,
        kBitmapSize, kBitmapSize, kBitmapSize * 4);
}

GradientRecord Rainbow()
{
    GradientRecord record;
    record.count = 3;
    record.ratios[1] = 128;
    record.ratios[2] = 255;
    record.colors[0] = 0xffff0000;
    record.colors[1] = 0xff00ff00;
    record.colors[2] = 0xff0000ff;
    return record;
}

class PoolPlayer : public RasterPlayer {
public:
    WorkerPool* GetWorkerPool() override { return pool; }
    WorkerPool* pool = nullptr;
};

// What a benchmark paints with.
class Stage {
public:
    explicit Stage(bool threads = false, IntPoint size = { kWidth, kHeight })
        : surface(size.x, size.y, kSurfaceRgb32)
        , rasterizer(&player)
        , scene(rasterizer)
    {
        if (threads) {
            static WorkerPool pool(GetCpuCoreCount() - 1, &SurfaceLockWord);
            player.pool = &pool;
        }
        surface.Fill(0xffffffff);
        rasterizer.Attach(&surface, nullptr, 4);
        rasterizer.SetQualityFlags(RRasterizer::kSmoothBitmaps);
    }

    void Run(benchmark::State& state, double goal)
    {
        for (auto _ : state)
            scene.Paint();
        state.counters["goal"] = goal;
    }

    PoolPlayer player;
    MemorySurface surface;
    RRasterizer rasterizer;
    TestScene scene;
};

// The same on the other side.
class Reference {
public:
    explicit Reference(IntPoint size = { kWidth, kHeight })
        : surface(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, size.x, size.y))
        , context(cairo_create(surface))
    {
    }
    ~Reference()
    {
        cairo_destroy(context);
        cairo_surface_destroy(surface);
    }

    void SetColor(uint32_t argb)
    {
        cairo_set_source_rgba(context, (argb >> 16 & 0xff) / 255.0, (argb >> 8 & 0xff) / 255.0, (argb & 0xff) / 255.0,
            (argb >> 24) / 255.0);
    }
    void Clear()
    {
        SetColor(0xffffffff);
        cairo_paint(context);
    }

    cairo_path_t* MakePath(const TestPath& path)
    {
        cairo_new_path(context);
        for (const TestSegment& s : path.segments) {
            double x = -1;
            double y = -1;
            if (cairo_has_current_point(context))
                cairo_get_current_point(context, &x, &y);
            if (std::abs(x - s.from.x) > 0.01 || std::abs(y - s.from.y) > 0.01)
                cairo_move_to(context, s.from.x, s.from.y);
            if (s.straight) {
                cairo_line_to(context, s.to.x, s.to.y);
                continue;
            }
            const auto third = [](double a, double b) { return a + (b - a) * 2 / 3; };
            cairo_curve_to(context, third(s.from.x, s.control.x), third(s.from.y, s.control.y),
                third(s.to.x, s.control.x), third(s.to.y, s.control.y), s.to.x, s.to.y);
        }
        return cairo_copy_path(context);
    }

    void Run(benchmark::State& state, const std::function<void()>& paint)
    {
        for (auto _ : state) {
            paint();
            cairo_surface_flush(surface);
        }
    }
    void RunShapes(benchmark::State& state, const std::vector<Shape>& shapes)
    {
        std::vector<cairo_path_t*> paths, masks;
        for (const Shape& shape : shapes) {
            paths.push_back(MakePath(shape.path));
            masks.push_back(MakePath(shape.clip));
        }
        cairo_new_path(context);
        Run(state, [&] {
            cairo_set_operator(context, CAIRO_OPERATOR_OVER);
            Clear();
            cairo_set_operator(context, operation);
            for (size_t i = 0; i < shapes.size(); i++) {
                if (clips) {
                    cairo_append_path(context, masks[i]);
                    cairo_clip(context);
                }
                SetColor(shapes[i].color);
                cairo_append_path(context, paths[i]);
                cairo_fill(context);
                cairo_reset_clip(context);
            }
        });
        for (size_t i = 0; i < shapes.size(); i++) {
            cairo_path_destroy(paths[i]);
            cairo_path_destroy(masks[i]);
        }
    }

    cairo_surface_t* surface;
    cairo_t* context;
    cairo_operator_t operation = CAIRO_OPERATOR_OVER; // of shapes
    bool clips = false;                               // those that shapes have
};

void PaintShapes(benchmark::State& state, const std::vector<Shape>& shapes, double goal, bool threads = false,
    IntPoint size = { kWidth, kHeight })
{
    PageHeap::Create();
    Stage stage(threads, size);
    for (const Shape& shape : shapes) {
        RFillStyle* const clip = shape.clip.segments.empty() ? nullptr : &stage.scene.Add(shape.clip);
        if (clip)
            clip->SetKind(kFillClip);
        stage.scene.AddSolid(shape.path, shape.color, REdgeKind::kWinding, clip);
    }
    stage.Run(state, goal);
}

void PaintReferenceShapes(
    benchmark::State& state, const std::vector<Shape>& shapes, IntPoint size = { kWidth, kHeight })
{
    Reference(size).RunShapes(state, shapes);
}

// A gradient that fills the surface.
void PaintGradient(benchmark::State& state, bool linear, bool threads)
{
    PageHeap::Create();
    Stage stage(threads);
    TestPath path;
    path.AddRect(0, 0, kWidth, kHeight);
    RFillStyle& fill = stage.scene.Add(path);
    FillMatrix matrix; // device positions have 8 fraction bits
    if (linear) {
        // Along the diagonal.
        const double length = double(kWidth) * kWidth + double(kHeight) * kHeight;
        matrix.a = int32_t(double(1 << 23) / length * kWidth * 256);
        matrix.c = int32_t(double(1 << 23) / length * kHeight * 256);
        matrix.tx = -(1 << 22);
    } else {
        matrix.a = matrix.d = int32_t(double(1 << 22) / 900 * 256);
        matrix.tx = -int64_t(double(1 << 22) / 900 * kWidth / 2);
        matrix.ty = -int64_t(double(1 << 22) / 900 * kHeight / 2);
    }
    fill.SetGradientFill(ColorTransformData(), linear, kSpreadPad, 0, matrix, Rainbow());
    stage.Run(state, 10);
}

void PaintReferenceGradient(benchmark::State& state, bool linear)
{
    Reference reference;
    cairo_pattern_t* pattern = linear
        ? cairo_pattern_create_linear(0, 0, kWidth, kHeight)
        : cairo_pattern_create_radial(kWidth / 2, kHeight / 2, 0, kWidth / 2, kHeight / 2, 900);
    cairo_pattern_add_color_stop_rgb(pattern, 0, 1, 0, 0);
    cairo_pattern_add_color_stop_rgb(pattern, 0.5, 0, 1, 0);
    cairo_pattern_add_color_stop_rgb(pattern, 1, 0, 0, 1);
    reference.Run(state, [&] {
        cairo_set_source(reference.context, pattern);
        cairo_paint(reference.context);
    });
    cairo_pattern_destroy(pattern);
}

constexpr double kBitmapScale = 5;
constexpr double kBitmapTurn = 0.4;

void PaintBitmap(benchmark::State& state, bool threads)
{
    PageHeap::Create();
    Stage stage(threads);
    BitmapImage image;
    FillPicture(image);
    TestPath path;
    path.AddRect(0, 0, kWidth, kHeight);
    RFillStyle& fill = stage.scene.Add(path);
    const double c = std::cos(kBitmapTurn) / kBitmapScale * 65536;
    const double s = std::sin(kBitmapTurn) / kBitmapScale * 65536;
    FillMatrix matrix;
    matrix.a = matrix.d = int32_t(c);
    matrix.b = int32_t(-s);
    matrix.c = int32_t(s);
    matrix.tx = int64_t(kBitmapSize / 2 * 65536 - c * kWidth / 2 - s * kHeight / 2);
    matrix.ty = int64_t(kBitmapSize / 2 * 65536 + s * kWidth / 2 - c * kHeight / 2);
    fill.SetBitmapFill(ColorTransformData(), &image, matrix, true, true);
    stage.Run(state, threads ? 3 : 4.8);
    fill.ReleaseData();
}

void PaintReferenceBitmap(benchmark::State& state, cairo_filter_t filter)
{
    Reference reference;
    std::vector<uint32_t> pixels;
    cairo_surface_t* const bitmap = MakeReferencePicture(pixels);
    cairo_translate(reference.context, kWidth / 2, kHeight / 2);
    cairo_rotate(reference.context, kBitmapTurn);
    cairo_scale(reference.context, kBitmapScale, kBitmapScale);
    cairo_translate(reference.context, -kBitmapSize / 2, -kBitmapSize / 2);
    cairo_set_source_surface(reference.context, bitmap, 0, 0);
    cairo_pattern_set_filter(cairo_get_source(reference.context), filter);
    cairo_pattern_set_extend(cairo_get_source(reference.context), CAIRO_EXTEND_PAD);
    reference.Run(state, [&] { cairo_paint(reference.context); });
    cairo_surface_destroy(bitmap);
}

// One colour over what is there already.
void PaintVeil(benchmark::State& state, uint32_t color)
{
    PageHeap::Create();
    Stage stage;
    TestPath path;
    path.AddRect(0, 0, kWidth, kHeight);
    stage.scene.AddSolid(path, color);
    stage.rasterizer.SetKeepTarget(true);
    for (auto _ : state) {
        stage.rasterizer.ResetPaint();
        stage.scene.AddObjects();
        stage.rasterizer.PaintBits();
    }
    state.counters["goal"] = 2;
}

void PaintReferenceVeil(benchmark::State& state, uint32_t color)
{
    Reference reference;
    reference.SetColor(color);
    reference.Run(state, [&] { cairo_paint(reference.context); });
}

// ---- Drawings of lines

struct Line {
    TestPath path;
    double width; // pixels
    uint32_t color;
    uint32_t area = 0; // colour of what it encloses
};

class LineMaker {
public:
    TestPoint AnyPoint() { return { Any(0, kDrawingSize.x), Any(0, kDrawingSize.y) }; }
    double Any(double from, double to) { return from + (to - from) * (m_random() % 10000) / 10000; }
    uint32_t AnyColor(uint32_t alpha = 255) { return alpha << 24 | (m_random() & 0xffffff); }

private:
    std::mt19937 m_random { 1 };
};

std::vector<Line> MakeChart()
{
    LineMaker make;
    std::vector<Line> lines;
    for (int i = 0; i < 8; i++) {
        TestPath path;
        double y = make.Any(100, 668);
        path.Begin(0, y);
        for (int k = 1; k < 800; k++) {
            y = std::clamp(y + make.Any(-12, 12), 10.0, 758.0);
            path.LineTo(k * 1.28, y);
        }
        lines.push_back({ path, 2, make.AnyColor() });
    }
    return lines;
}

std::vector<Line> MakeHandwriting()
{
    LineMaker make;
    std::vector<Line> lines;
    for (int i = 0; i < 400; i++) {
        TestPath path;
        const TestPoint start = make.AnyPoint();
        path.Begin(start.x, start.y);
        const double wide = make.Any(4, 9), high = make.Any(6, 14);
        for (int k = 1; k < 40; k++)
            path.LineTo(start.x + k * 1.5 + wide * std::sin(k * 0.7), start.y + high * std::cos(k * 0.55));
        lines.push_back({ path, 3, make.AnyColor() });
    }
    return lines;
}

std::vector<Line> MakeMap()
{
    LineMaker make;
    std::vector<Line> lines;
    for (int i = 0; i < 300; i++) {
        TestPath path;
        const TestPoint middle = make.AnyPoint();
        const double radius = make.Any(20, 80);
        for (int k = 0; k < 200; k++) {
            const double angle = k * std::numbers::pi / 100, r = radius * make.Any(0.9, 1.1);
            const TestPoint p = { middle.x + r * std::cos(angle), middle.y + r * std::sin(angle) };
            k ? path.LineTo(p.x, p.y) : path.MoveTo(p.x, p.y);
        }
        path.Close();
        lines.push_back({ path, 1, make.AnyColor(178), make.AnyColor(178) });
    }
    return lines;
}

std::vector<Line> MakeCurves()
{
    LineMaker make;
    std::vector<Line> lines;
    for (int i = 0; i < 1500; i++) {
        TestPath path;
        const TestPoint from = make.AnyPoint(), bend = make.AnyPoint(), to = make.AnyPoint();
        path.Begin(from.x, from.y);
        path.CurveTo(bend.x, bend.y, to.x, to.y);
        lines.push_back({ path, double(1 + i % 4), make.AnyColor() });
    }
    return lines;
}

std::vector<Line> MakeThinLines()
{
    LineMaker make;
    std::vector<Line> lines;
    for (int i = 0; i < 3000; i++) {
        TestPath path;
        const TestPoint from = make.AnyPoint(), to = make.AnyPoint();
        path.Begin(from.x, from.y);
        path.LineTo(to.x, to.y);
        lines.push_back({ path, 1, make.AnyColor() });
    }
    return lines;
}

void PaintLines(benchmark::State& state, const std::vector<Line>& lines, double goal)
{
    TestPlayer player;
    Stage stage(false, kDrawingSize);
    std::vector<REdge*> outlines;
    for (const Line& line : lines) {
        if (line.area)
            stage.scene.AddSolid(line.path, line.area, REdgeKind::kEvenOdd);
        RFillStyle& fill = stage.scene.AddSolid(TestPath(), line.color);
        Stroker stroker;
        REdge*& edges = outlines.emplace_back();
        stroker.Init(player.player, player->mainDisplay, &edges, 0, 0);
        stroker.BeginPath(int(line.width * 4), &fill);
        const auto place = [](TestPoint p) { return IntPoint { int(p.x * 4), int(p.y * 4) }; };
        for (const TestSegment& s : line.path.segments) {
            Curve curve;
            s.straight ? curve.SetLine(place(s.from), place(s.to))
                       : curve.Set(place(s.from), place(s.control), place(s.to));
            stroker.AddCurve(curve);
        }
        stroker.EndPath();
        stage.scene.GetObjects().back()->outline = edges;
    }
    stage.Run(state, goal);
    for (REdge* edges : outlines) {
        while (edges)
            delete std::exchange(edges, edges->next);
    }
}

void PaintReferenceLines(benchmark::State& state, const std::vector<Line>& lines)
{
    Reference reference(kDrawingSize);
    std::vector<cairo_path_t*> paths;
    for (const Line& line : lines)
        paths.push_back(reference.MakePath(line.path));
    cairo_new_path(reference.context);
    cairo_set_line_cap(reference.context, CAIRO_LINE_CAP_ROUND);
    cairo_set_line_join(reference.context, CAIRO_LINE_JOIN_ROUND);
    reference.Run(state, [&] {
        reference.Clear();
        for (size_t i = 0; i < lines.size(); i++) {
            cairo_append_path(reference.context, paths[i]);
            if (lines[i].area) {
                reference.SetColor(lines[i].area);
                cairo_fill_preserve(reference.context);
            }
            reference.SetColor(lines[i].color);
            cairo_set_line_width(reference.context, lines[i].width);
            cairo_stroke(reference.context);
        }
    });
    for (cairo_path_t* path : paths)
        cairo_path_destroy(path);
}

// ---- Text

// Each line in a field of its own, which clips it, with the outlines of its letters.
std::vector<Shape> MakeTextPage()
{
    Reference reference(kDrawingSize);
    cairo_select_font_face(reference.context, "sans-serif", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(reference.context, 12);
    std::vector<Shape> lines(45);
    for (size_t i = 0; i < lines.size(); i++) {
        lines[i].color = 0xff000000;
        lines[i].clip.AddRect(4, 16 * double(i) + 6, kDrawingSize.x - 4, 16 * double(i) + 26);
        cairo_new_path(reference.context);
        cairo_move_to(reference.context, 8, 16 * double(i) + 20);
        cairo_text_path(reference.context,
            "All human beings are born free and equal in dignity and rights. They are endowed with reason and "
            "conscience and should act towards one another in a spirit of brotherhood.");
        cairo_path_t* const path = cairo_copy_path(reference.context);
        TestPath& to = lines[i].path;
        TestPoint pen = {};
        for (int k = 0; k < path->num_data; k += path->data[k].header.length) {
            const cairo_path_data_t* const data = path->data + k;
            const auto point = [&](int number) { return TestPoint { data[number].point.x, data[number].point.y }; };
            const auto control
                = [](double p0, double c0, double c1, double p1) { return (3 * (c0 + c1) - p0 - p1) / 4; };
            if (data->header.type == CAIRO_PATH_MOVE_TO)
                to.MoveTo(point(1).x, point(1).y);
            else if (data->header.type == CAIRO_PATH_LINE_TO)
                to.LineTo(point(1).x, point(1).y);
            else if (data->header.type == CAIRO_PATH_CURVE_TO)
                to.CurveTo(control(pen.x, point(1).x, point(2).x, point(3).x),
                    control(pen.y, point(1).y, point(2).y, point(3).y), point(3).x, point(3).y);
            if (data->header.type != CAIRO_PATH_CLOSE_PATH)
                pen = point(data->header.length - 1);
        }
        to.Close();
        cairo_path_destroy(path);
    }
    return lines;
}

// ---- Groups

constexpr int kGroups = 12;
constexpr int kCirclesEach = 10;

std::vector<Shape> MakeGroupedCircles()
{
    LineMaker make;
    std::vector<Shape> shapes(kGroups * kCirclesEach);
    for (size_t i = 0; i < shapes.size(); i++) {
        const double x = 130 + i / kCirclesEach % 4 * 250, y = 130 + i / kCirclesEach / 4 * 250;
        shapes[i].path.AddCircle(x + make.Any(-60, 60), y + make.Any(-60, 60), make.Any(40, 100));
        shapes[i].color = make.AnyColor();
    }
    return shapes;
}

void PaintGroups(benchmark::State& state, const std::vector<Shape>& shapes, double goal)
{
    PageHeap::Create();
    Stage stage(false, kDrawingSize);
    for (size_t i = 0; i < shapes.size(); i++) {
        ColorTransformData half;
        half.flags = ColorTransformData::kHasMultipliers;
        half.aMul = 128;
        LayerList layers;
        layers.Push(kBlendLayer, &half);
        layers.Innermost().groupId = uint32_t(i / kCirclesEach + 1);
        layers.Push(kBlendNormal);
        const uint32_t color = shapes[i].color;
        stage.scene.Add(shapes[i].path, REdgeKind::kWinding, nullptr, &layers)
            .SetSolidColor(nullptr, int(color >> 16 & 0xff), int(color >> 8 & 0xff), int(color & 0xff), 255);
    }
    stage.Run(state, goal);
}

void PaintReferenceGroups(benchmark::State& state, const std::vector<Shape>& shapes)
{
    Reference reference(kDrawingSize);
    std::vector<cairo_path_t*> paths;
    for (const Shape& shape : shapes)
        paths.push_back(reference.MakePath(shape.path));
    cairo_new_path(reference.context);
    reference.Run(state, [&] {
        reference.Clear();
        for (size_t i = 0; i < shapes.size(); i++) {
            if (i % kCirclesEach == 0)
                cairo_push_group(reference.context);
            reference.SetColor(shapes[i].color);
            cairo_append_path(reference.context, paths[i]);
            cairo_fill(reference.context);
            if (i % kCirclesEach == kCirclesEach - 1) {
                cairo_pop_group_to_source(reference.context);
                cairo_paint_with_alpha(reference.context, 0.5);
            }
        }
    });
    for (cairo_path_t* path : paths)
        cairo_path_destroy(path);
}

// ---- Blend modes and masks

std::vector<Shape> MakeCircles()
{
    LineMaker make;
    std::vector<Shape> shapes(300);
    for (Shape& shape : shapes) {
        const TestPoint middle = make.AnyPoint();
        const double radius = make.Any(20, 100);
        shape.path.AddCircle(middle.x, middle.y, radius);
        shape.clip.AddStar(middle.x, middle.y, radius * 1.2, make.Any(0, 1));
        shape.color = make.AnyColor();
    }
    return shapes;
}

void PaintMultiplied(benchmark::State& state, const std::vector<Shape>& shapes, double goal)
{
    PageHeap::Create();
    Stage stage(false, kDrawingSize);
    for (size_t i = 0; i < shapes.size(); i++) {
        LayerList layers;
        layers.Push(kBlendMultiply);
        layers.Innermost().groupId = uint32_t(i + 1);
        layers.Push(kBlendNormal);
        const uint32_t color = shapes[i].color;
        stage.scene.Add(shapes[i].path, REdgeKind::kWinding, nullptr, &layers)
            .SetSolidColor(nullptr, int(color >> 16 & 0xff), int(color >> 8 & 0xff), int(color & 0xff), 255);
    }
    stage.Run(state, goal);
}

void PaintReferenceMultiplied(benchmark::State& state, const std::vector<Shape>& shapes)
{
    Reference reference(kDrawingSize);
    reference.operation = CAIRO_OPERATOR_MULTIPLY;
    reference.RunShapes(state, shapes);
}

void PaintReferenceMasked(benchmark::State& state, const std::vector<Shape>& shapes)
{
    Reference reference(kDrawingSize);
    reference.clips = true;
    reference.RunShapes(state, shapes);
}

// ---- Triangles of a picture

constexpr IntPoint kMesh = { 16, 12 };

struct MeshTriangle {
    TestPoint corners[3];
    TestPoint texels[3];
};

std::vector<MeshTriangle> MakeMesh()
{
    LineMaker make;
    std::vector<TestPoint> places;
    for (int i = 0; i < (kMesh.x + 1) * (kMesh.y + 1); i++)
        places.push_back({ i % (kMesh.x + 1) * 64 + make.Any(-20, 20), i / (kMesh.x + 1) * 64 + make.Any(-20, 20) });
    std::vector<MeshTriangle> triangles;
    for (int y = 0; y < kMesh.y; y++) {
        for (int x = 0; x < kMesh.x; x++) {
            const auto add = [&](IntPoint a, IntPoint b, IntPoint c) {
                MeshTriangle& triangle = triangles.emplace_back();
                const IntPoint points[3] = { a, b, c };
                for (int i = 0; i < 3; i++) {
                    triangle.corners[i] = places[size_t(points[i].y * (kMesh.x + 1) + points[i].x)];
                    triangle.texels[i] = { points[i].x * 31.0, points[i].y * 42.0 };
                }
            };
            add({ x, y }, { x + 1, y }, { x, y + 1 });
            add({ x + 1, y }, { x + 1, y + 1 }, { x, y + 1 });
        }
    }
    return triangles;
}

// From places to texels.
cairo_matrix_t MappingOf(const MeshTriangle& triangle)
{
    const auto span = [](const TestPoint* p) {
        cairo_matrix_t matrix;
        cairo_matrix_init(&matrix, p[1].x - p[0].x, p[1].y - p[0].y, p[2].x - p[0].x, p[2].y - p[0].y, p[0].x, p[0].y);
        return matrix;
    };
    cairo_matrix_t places = span(triangle.corners), texels = span(triangle.texels);
    cairo_matrix_invert(&places);
    cairo_matrix_multiply(&places, &places, &texels);
    return places;
}

TestPath OutlineOf(const MeshTriangle& triangle)
{
    TestPath path;
    path.MoveTo(triangle.corners[0].x, triangle.corners[0].y);
    path.LineTo(triangle.corners[1].x, triangle.corners[1].y);
    path.LineTo(triangle.corners[2].x, triangle.corners[2].y);
    path.Close();
    return path;
}

void PaintMesh(benchmark::State& state, double goal)
{
    PageHeap::Create();
    Stage stage(false, kDrawingSize);
    BitmapImage image;
    FillPicture(image);
    for (const MeshTriangle& triangle : MakeMesh()) {
        RFillStyle& fill = stage.scene.Add(OutlineOf(triangle));
        fill.SetKind(kFillTriangles);
        TriangleFillData& data = *fill.GetTriangles();
        const cairo_matrix_t m = MappingOf(triangle);
        const auto fixed = [](double v) { return float(v * 65536); };
        data.image = &image;
        data.smooth = true;
        data.mapping = { fixed(m.xx), fixed(m.xy), fixed(m.x0), fixed(m.yx), fixed(m.yy), fixed(m.y0) };
        data.mapping.uLimit = data.mapping.vLimit = kBitmapSize * 65536 - 1;
    }
    stage.Run(state, goal);
}

void PaintReferenceMesh(benchmark::State& state)
{
    Reference reference(kDrawingSize);
    std::vector<uint32_t> pixels;
    cairo_surface_t* const bitmap = MakeReferencePicture(pixels);
    cairo_pattern_t* const pattern = cairo_pattern_create_for_surface(bitmap);
    cairo_pattern_set_filter(pattern, CAIRO_FILTER_BILINEAR);
    cairo_pattern_set_extend(pattern, CAIRO_EXTEND_PAD);
    const std::vector<MeshTriangle> triangles = MakeMesh();
    reference.Run(state, [&] {
        reference.Clear();
        for (const MeshTriangle& triangle : triangles) {
            const cairo_matrix_t mapping = MappingOf(triangle);
            cairo_pattern_set_matrix(pattern, &mapping);
            cairo_set_source(reference.context, pattern);
            cairo_move_to(reference.context, triangle.corners[0].x, triangle.corners[0].y);
            cairo_line_to(reference.context, triangle.corners[1].x, triangle.corners[1].y);
            cairo_line_to(reference.context, triangle.corners[2].x, triangle.corners[2].y);
            cairo_fill(reference.context);
        }
    });
    cairo_pattern_destroy(pattern);
    cairo_surface_destroy(bitmap);
}

} // namespace

#define BENCH(NAME, FUNCTION, ...)                                                                                     \
    BENCHMARK_CAPTURE(FUNCTION, NAME, __VA_ARGS__)->Name(NAME)->Unit(benchmark::kMillisecond)->UseRealTime()

BENCH("BM_Stars", PaintShapes, MakeStars(255), 3.6);
BENCH("BM_Stars/reference", PaintReferenceShapes, MakeStars(255));
BENCH("BM_StarsHalfTransparent", PaintShapes, MakeStars(128), 3.4);
BENCH("BM_StarsHalfTransparent/reference", PaintReferenceShapes, MakeStars(128));
BENCH("BM_GlyphPage", PaintShapes, MakePage(), 3.2);
BENCH("BM_GlyphPage/reference", PaintReferenceShapes, MakePage());
BENCH("BM_LinearGradient", PaintGradient, true, false);
BENCH("BM_LinearGradient/reference", PaintReferenceGradient, true);
BENCH("BM_RadialGradient", PaintGradient, false, false);
BENCH("BM_RadialGradient/reference", PaintReferenceGradient, false);
BENCH("BM_TurnedBitmap", PaintBitmap, false);
BENCH("BM_TurnedBitmap/reference", PaintReferenceBitmap, CAIRO_FILTER_BILINEAR);
// The large pictures once more: the worker pool's threads take part, and the reference is one
// thread alone. The goal is for eight free cores.
BENCH("BM_StarsInBands", PaintShapes, MakeStars(255), 3, true);
BENCH("BM_StarsInBands/reference", PaintShapes, MakeStars(255), 0);
BENCH("BM_StarsHalfTransparentInBands", PaintShapes, MakeStars(128), 3, true);
BENCH("BM_StarsHalfTransparentInBands/reference", PaintShapes, MakeStars(128), 0);
BENCH("BM_GlyphPageInBands", PaintShapes, MakePage(), 3, true);
BENCH("BM_GlyphPageInBands/reference", PaintShapes, MakePage(), 0);
BENCH("BM_TurnedBitmapInBands", PaintBitmap, true);
BENCH("BM_TurnedBitmapInBands/reference", PaintBitmap, false);
BENCH("BM_Chart", PaintLines, MakeChart(), 3);
BENCH("BM_Chart/reference", PaintReferenceLines, MakeChart());
BENCH("BM_Handwriting", PaintLines, MakeHandwriting(), 2.4);
BENCH("BM_Handwriting/reference", PaintReferenceLines, MakeHandwriting());
BENCH("BM_Map", PaintLines, MakeMap(), 5.3);
BENCH("BM_Map/reference", PaintReferenceLines, MakeMap());
BENCH("BM_Curves", PaintLines, MakeCurves(), 5.6);
BENCH("BM_Curves/reference", PaintReferenceLines, MakeCurves());
BENCH("BM_ThinLines", PaintLines, MakeThinLines(), 2.3);
BENCH("BM_ThinLines/reference", PaintReferenceLines, MakeThinLines());
BENCH("BM_TextPage", PaintShapes, MakeTextPage(), 7.5, false, kDrawingSize);
BENCH("BM_TextPage/reference", PaintReferenceShapes, MakeTextPage(), kDrawingSize);
BENCH("BM_Groups", PaintGroups, MakeGroupedCircles(), 10);
BENCH("BM_Groups/reference", PaintReferenceGroups, MakeGroupedCircles());
BENCH("BM_Multiply", PaintMultiplied, MakeCircles(), 12);
BENCH("BM_Multiply/reference", PaintReferenceMultiplied, MakeCircles());
BENCH("BM_Masks", PaintShapes, MakeCircles(), 1.5, false, kDrawingSize);
BENCH("BM_Masks/reference", PaintReferenceMasked, MakeCircles());
BENCH("BM_Mesh", PaintMesh, 1.2);
BENCHMARK(PaintReferenceMesh)->Name("BM_Mesh/reference")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCH("BM_FlatFill", PaintVeil, 0x80ff0000);
BENCH("BM_FlatFill/reference", PaintReferenceVeil, 0x80ff0000);

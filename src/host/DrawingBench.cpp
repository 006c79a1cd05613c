#include "host/SystemTextRenderer.h"
#include "memory/Instead.h"
#include "raster/TestScene.h"
#include "scriptapi/CompiledScripts.h"
#include "scriptapi/EquippedPlayer.h"
#include "tools/moviemaker/MovieMaker.h"
#include "tools/testkit/MemorySurface.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cairo.h>
#include <functional>
#include <random>

// Pictures as scripts draw them, into a bitmap or on the stage, and the same by a common 2D library. The counter "goal"
// is how many times faster than the library it has to be. All is done by one thread, unless the name says otherwise.

namespace {

constexpr int kWidth = 1024, kHeight = 768;

// ---- Drawings

// What follows one call of beginFill() or lineStyle(). Colours are ARGB, and 0 for none.
struct Piece {
    TestPath path;
    uint32_t area;
    uint32_t line = 0;
    double lineWidth = 0;
};

// A Sprite. In the mode "layer" each piece is a Shape of its own.
struct Clip {
    std::vector<Piece> pieces;
    std::string blendMode = "normal";
    double alpha = 1;
    TestPath mask {}; // empty: none
};

using Drawing = std::vector<Clip>;

// Calls moveTo(point), lineTo(point) and curveTo(bend, point).
template <class MoveTo, class LineTo, class CurveTo>
void Follow(const TestPath& path, MoveTo moveTo, LineTo lineTo, CurveTo curveTo)
{
    TestPoint pen = { NAN, NAN };
    for (const TestSegment& s : path.segments) {
        if (s.from.x != pen.x || s.from.y != pen.y)
            moveTo(s.from);
        s.straight ? lineTo(s.to) : curveTo(s.control, s.to);
        pen = s.to;
    }
}

// ---- In a movie

// Draws what `numbers` tells, and then the same picture in each frame.
constexpr char kProgram[] = R"(package {
    import zyrel.display.*;
    import zyrel.events.Event;
    import zyrel.geom.*;
    import zyrel.text.*;
    import zyrel.utils.*;

    public class Numbers extends ByteArray { }

    public class Main extends Sprite {
        private const numbers:ByteArray = new Numbers();
        private const picture:BitmapData = new BitmapData(WIDTH, HEIGHT, false);
        private const all:Sprite = new Sprite();
        private var paint:Function = function():void { picture.draw(all); };

        public function Main() {
            numbers.endian = Endian.LITTLE_ENDIAN;
            SCRIPT
            draw(null);
            if (!picture.getColorBoundsRect(0xffffff, 0xffffff, false).isEmpty())
                trace("drawn");
            addEventListener(Event.ENTER_FRAME, draw);
        }
        private function draw(event:Event):void {
            picture.fillRect(picture.rect, 0xffffffff);
            paint();
        }

        private function next():Number { return numbers.readFloat(); }

        private function addClips():void {
            while (numbers.bytesAvailable) {
                const clip:Sprite = new Sprite();
                all.addChild(clip);
                clip.blendMode = numbers.readUTF();
                clip.alpha = next();
                if (numbers.readBoolean()) {
                    const mask:Shape = new Shape();
                    all.addChild(mask);
                    drawPiece(mask.graphics);
                    clip.mask = mask;
                }
                for (var count:int = numbers.readInt(); count > 0; count--) {
                    const part:Shape = new Shape(); // of a group
                    if (clip.blendMode == BlendMode.LAYER)
                        clip.addChild(part);
                    drawPiece(part.parent ? part.graphics : clip.graphics);
                }
            }
        }
        private function drawPiece(graphics:Graphics):void {
            const area:uint = numbers.readUnsignedInt(), line:uint = numbers.readUnsignedInt(), width:Number = next();
            graphics.lineStyle(width || NaN, line & 0xffffff, (line >>> 24) / 255);
            if (area)
                graphics.beginFill(area & 0xffffff, (area >>> 24) / 255);
            for (;;) {
                switch (numbers.readByte()) {
                case 0: graphics.moveTo(next(), next()); break;
                case 1: graphics.lineTo(next(), next()); break;
                case 2: graphics.curveTo(next(), next(), next(), next()); break;
                default: graphics.endFill(); return;
                }
            }
        }
    }
})";

void WritePiece(TagWriter& out, const Piece& piece)
{
    const auto write = [&](int call, std::initializer_list<TestPoint> points) {
        out.U8(call);
        for (const TestPoint& point : points)
            out.Float(float(point.x)).Float(float(point.y));
    };
    out.U32(piece.area).U32(piece.line).Float(float(piece.lineWidth));
    Follow(
        piece.path, [&](TestPoint to) { write(0, { to }); }, [&](TestPoint to) { write(1, { to }); },
        [&](TestPoint bend, TestPoint to) {
            write(2, { bend, to });
        });
    out.U8(3);
}

Bytes NumbersOf(const Drawing& drawing)
{
    TagWriter out;
    for (const Clip& clip : drawing) {
        out.U16(int(clip.blendMode.size())).Data(Bytes(clip.blendMode.begin(), clip.blendMode.end()));
        out.Float(float(clip.alpha)).U8(!clip.mask.segments.empty());
        if (!clip.mask.segments.empty())
            WritePiece(out, { clip.mask, 0xff000000 });
        out.U32(uint32_t(clip.pieces.size()));
        for (const Piece& piece : clip.pieces)
            WritePiece(out, piece);
    }
    return out.bytes;
}

enum class Threads { one, all };

// The script fills the Sprite `all`, or says how to paint the picture.
class DrawingMovie : public EquippedPlayer {
public:
    DrawingMovie(benchmark::State& state, const std::string& script, double goal, Threads threads = Threads::one,
        const Bytes& numbers = {})
        : m_pool(globals.workerPool, threads == Threads::all ? globals.workerPool : nullptr)
    {
        std::string program = kProgram;
        const auto replace = [&](const std::string& name, const std::string& by) {
            program.replace(program.find(name), name.size(), by);
        };
        replace("WIDTH", std::to_string(kWidth));
        replace("HEIGHT", std::to_string(kHeight));
        replace("SCRIPT", script);
        player->deviceText = &m_text;
        MovieMaker movie(15, kWidth, kHeight);
        const int id = movie.Attributes(8).BinaryData(numbers);
        movie.Abc(CompileOrAbort(program.c_str())).SymbolClass({ { 0, "Main" }, { id, "Numbers" } }).ShowFrame();
        static bool s_isDrawn;
        s_isDrawn = false;
        SetTraceSink([](const char* line) { return s_isDrawn |= std::string_view(line).starts_with("TRACE: drawn"); });
        Load(movie.Finish());
        RunFrames(2);
        if (!s_isDrawn)
            state.SkipWithError("nothing is drawn");
        state.counters["goal"] = goal;
    }

private:
    SystemText m_text;
    const Instead<WorkerPool*> m_pool;
};

void RunScript(benchmark::State& state, const std::string& script, double goal, Threads threads = Threads::one,
    const Bytes& numbers = {})
{
    DrawingMovie movie(state, script, goal, threads, numbers);
    for (auto _ : state)
        movie.RunFrames(1);
}

void DrawInMovie(benchmark::State& state, const Drawing& drawing, double goal, Threads threads = Threads::one)
{
    RunScript(state, "addClips();", goal, threads, NumbersOf(drawing));
}

void DrawOnStage(benchmark::State& state, const Drawing& drawing, double goal)
{
    DrawingMovie movie(state, "addClips(); addChild(all);", goal, Threads::one, NumbersOf(drawing));
    DisplayContext& display = *movie.player->mainDisplay;
    display.stageWidth = kWidth;
    display.stageHeight = kHeight;
    display.RecalcStageLayout(DisplayContext::kLayoutSize);
    MemorySurface picture(kWidth, kHeight, kSurfaceRgb32);
    for (auto _ : state) {
        display.InvalidateStage();
        display.DrawPendingInvalid(&picture);
    }
}

// ---- By the library

class Reference {
public:
    Reference()
        : surface(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, kWidth, kHeight))
        , context(cairo_create(surface))
    {
        cairo_set_line_cap(context, CAIRO_LINE_CAP_ROUND);
        cairo_set_line_join(context, CAIRO_LINE_JOIN_ROUND);
    }
    ~Reference()
    {
        for (cairo_path_t* path : m_paths)
            cairo_path_destroy(path);
        cairo_destroy(context);
        cairo_surface_destroy(surface);
    }

    void SetColor(uint32_t argb)
    {
        cairo_set_source_rgba(context, (argb >> 16 & 0xff) / 255.0, (argb >> 8 & 0xff) / 255.0, (argb & 0xff) / 255.0,
            (argb >> 24) / 255.0);
    }
    cairo_path_t* MakePath(const TestPath& path)
    {
        cairo_new_path(context);
        Follow(
            path, [&](TestPoint to) { cairo_move_to(context, to.x, to.y); },
            [&](TestPoint to) { cairo_line_to(context, to.x, to.y); },
            [&](TestPoint bend, TestPoint to) {
                TestPoint from;
                cairo_get_current_point(context, &from.x, &from.y);
                const auto third = [](double a, double b) { return a + (b - a) * 2 / 3; };
                cairo_curve_to(context, third(from.x, bend.x), third(from.y, bend.y), third(to.x, bend.x),
                    third(to.y, bend.y), to.x, to.y);
            });
        m_paths.push_back(cairo_copy_path(context));
        cairo_new_path(context);
        return m_paths.back();
    }
    void Run(benchmark::State& state, const std::function<void()>& paint)
    {
        for (auto _ : state) {
            SetColor(0xffffffff);
            cairo_paint(context);
            paint();
            cairo_surface_flush(surface);
        }
    }

    cairo_surface_t* const surface;
    cairo_t* const context;

private:
    std::vector<cairo_path_t*> m_paths;
};

void DrawReference(benchmark::State& state, const Drawing& drawing)
{
    Reference reference;
    cairo_t* const context = reference.context;
    std::vector<cairo_path_t*> paths;
    for (const Clip& clip : drawing) {
        paths.push_back(reference.MakePath(clip.mask));
        for (const Piece& piece : clip.pieces)
            paths.push_back(reference.MakePath(piece.path));
    }
    reference.Run(state, [&] {
        auto path = paths.begin();
        for (const Clip& clip : drawing) {
            cairo_append_path(context, *path++);
            if (!clip.mask.segments.empty())
                cairo_clip(context);
            const bool isGroup = clip.blendMode == "layer";
            if (isGroup)
                cairo_push_group(context);
            cairo_set_operator(context, clip.blendMode == "multiply" ? CAIRO_OPERATOR_MULTIPLY : CAIRO_OPERATOR_OVER);
            for (const Piece& piece : clip.pieces) {
                cairo_append_path(context, *path++);
                if (piece.area) {
                    reference.SetColor(piece.area);
                    cairo_fill_preserve(context);
                }
                if (piece.line) {
                    reference.SetColor(piece.line);
                    cairo_set_line_width(context, piece.lineWidth);
                    cairo_stroke_preserve(context);
                }
                cairo_new_path(context);
            }
            if (isGroup) {
                cairo_pop_group_to_source(context);
                cairo_paint_with_alpha(context, clip.alpha);
            }
            cairo_set_operator(context, CAIRO_OPERATOR_OVER);
            cairo_reset_clip(context);
        }
    });
}

// ---- Scenes of lines and areas

class Dice {
public:
    double Any(double from, double to) { return from + (to - from) * (m_random() % 10000) / 10000; }
    TestPoint AnyPoint()
    {
        const double x = Any(0, kWidth);
        return { x, Any(0, kHeight) };
    }
    uint32_t AnyColor(uint32_t alpha = 255) { return alpha << 24 | (m_random() & 0xffffff); }

private:
    std::mt19937 m_random { 1 };
};

Drawing MakeChart()
{
    Dice dice;
    Clip clip;
    for (int i = 0; i < 8; i++) {
        TestPath path;
        double y = dice.Any(100, 668);
        path.Begin(0, y);
        for (int k = 1; k < 800; k++) {
            y = std::clamp(y + dice.Any(-12, 12), 10.0, 758.0);
            path.LineTo(k * 1.28, y);
        }
        clip.pieces.push_back({ path, 0, dice.AnyColor(), 2 });
    }
    return { clip };
}

Drawing MakeHandwriting()
{
    Dice dice;
    Clip clip;
    for (int i = 0; i < 400; i++) {
        TestPath path;
        const TestPoint start = dice.AnyPoint();
        path.Begin(start.x, start.y);
        const double wide = dice.Any(4, 9), high = dice.Any(6, 14);
        for (int k = 1; k < 40; k++)
            path.LineTo(start.x + k * 1.5 + wide * std::sin(k * 0.7), start.y + high * std::cos(k * 0.55));
        clip.pieces.push_back({ path, 0, dice.AnyColor(), 3 });
    }
    return { clip };
}

Drawing MakeMap()
{
    constexpr uint32_t kAlpha = 178;

    Dice dice;
    Clip clip;
    for (int i = 0; i < 300; i++) {
        TestPath path;
        const TestPoint middle = dice.AnyPoint();
        const double radius = dice.Any(20, 80);
        for (int k = 0; k < 200; k++) {
            const double angle = k * std::numbers::pi / 100, r = radius * dice.Any(0.9, 1.1);
            const TestPoint p = { middle.x + r * std::cos(angle), middle.y + r * std::sin(angle) };
            k ? path.LineTo(p.x, p.y) : path.MoveTo(p.x, p.y);
        }
        path.Close();
        const uint32_t area = dice.AnyColor(kAlpha);
        clip.pieces.push_back({ path, area, dice.AnyColor(kAlpha), 1 });
    }
    return { clip };
}

Drawing MakeCurves()
{
    Dice dice;
    Clip clip;
    for (int i = 0; i < 1500; i++) {
        TestPath path;
        path.Begin(0, dice.Any(0, kHeight));
        const TestPoint bend = dice.AnyPoint();
        path.CurveTo(bend.x, bend.y, kWidth, dice.Any(0, kHeight));
        clip.pieces.push_back({ path, 0, dice.AnyColor(204), double(1 + i % 4) });
    }
    return { clip };
}

Drawing MakeThinLines()
{
    Dice dice;
    Clip clip;
    for (int i = 0; i < 3000; i++) {
        TestPath path;
        const TestPoint from = dice.AnyPoint(), to = dice.AnyPoint();
        path.Begin(from.x, from.y);
        path.LineTo(to.x, to.y);
        clip.pieces.push_back({ path, 0, dice.AnyColor(), 1 });
    }
    return { clip };
}

Drawing MakeStars(uint32_t alpha)
{
    Dice dice;
    Clip clip;
    for (int i = 0; i < 1000; i++) {
        const TestPoint middle = dice.AnyPoint();
        const double radius = dice.Any(20, 150);
        TestPath path;
        path.AddStar(middle.x, middle.y, radius, dice.Any(0, 6));
        clip.pieces.push_back({ path, dice.AnyColor(alpha) });
    }
    return { clip };
}

// ---- Groups, blend modes and masks

Drawing MakeGroups()
{
    Dice dice;
    Drawing groups(12, { {}, "layer", 0.5 });
    for (size_t i = 0; i < groups.size(); i++) {
        for (int k = 0; k < 10; k++) {
            const double x = 130 + i % 4 * 250 + dice.Any(-60, 60), y = 130 + i / 4 * 250 + dice.Any(-60, 60);
            TestPath path;
            path.AddCircle(x, y, dice.Any(40, 100));
            groups[i].pieces.push_back({ path, dice.AnyColor() });
        }
    }
    return groups;
}

Drawing MakeCircles(const char* blendMode, bool masked)
{
    Dice dice;
    Drawing circles(300, { {}, blendMode });
    for (Clip& clip : circles) {
        const TestPoint middle = dice.AnyPoint();
        const double radius = dice.Any(20, 100);
        TestPath path;
        path.AddCircle(middle.x, middle.y, radius);
        clip.pieces.push_back({ path, dice.AnyColor() });
        if (masked)
            clip.mask.AddStar(middle.x, middle.y, radius * 1.2, dice.Any(0, 1));
    }
    return circles;
}

// ---- Fills

constexpr char kVeil[] = R"(
    all.graphics.beginFill(0xff0000, 0.5);
    all.graphics.drawRect(0, 0, picture.width, picture.height);)";

void DrawReferenceVeil(benchmark::State& state)
{
    Reference reference;
    reference.Run(state, [&] {
        reference.SetColor(0x80ff0000);
        cairo_paint(reference.context);
    });
}

std::string GradientScript(const char* type, const char* box)
{
    return "const place:Matrix = new Matrix(); place.createGradientBox(" + std::string(box)
        + "); all.graphics.beginGradientFill('" + type
        + "', [0xff0000, 0x00ff00, 0x0000ff], [1, 1, 1], [0, 128, 255], place);"
          "all.graphics.drawRect(0, 0, picture.width, picture.height);";
}

void DrawReferenceGradient(benchmark::State& state, bool isLinear)
{
    Reference reference;
    cairo_pattern_t* const pattern = isLinear
        ? cairo_pattern_create_linear(0, 0, kWidth, kHeight)
        : cairo_pattern_create_radial(kWidth / 2, kHeight / 2, 0, kWidth / 2, kHeight / 2, kWidth / 2);
    cairo_pattern_add_color_stop_rgb(pattern, 0, 1, 0, 0);
    cairo_pattern_add_color_stop_rgb(pattern, 0.5, 0, 1, 0);
    cairo_pattern_add_color_stop_rgb(pattern, 1, 0, 0, 1);
    reference.Run(state, [&] {
        cairo_set_source(reference.context, pattern);
        cairo_paint(reference.context);
    });
    cairo_pattern_destroy(pattern);
}

// ---- Small pictures, copied to many places

constexpr int kCopies = 2000, kCopySize = 48;

std::vector<TestPoint> MakePlaces()
{
    Dice dice;
    std::vector<TestPoint> places(kCopies);
    for (TestPoint& place : places)
        place = { std::floor(dice.Any(0, kWidth - kCopySize)), std::floor(dice.Any(0, kHeight - kCopySize)) };
    return places;
}

void CopyPixels(benchmark::State& state, bool hasAlpha, double goal)
{
    TagWriter numbers;
    for (const TestPoint& place : MakePlaces())
        numbers.Float(float(place.x)).Float(float(place.y));
    const std::string script = "const hasAlpha:Boolean = " + std::string(hasAlpha ? "true" : "false") + R"(;
        const source:BitmapData = new BitmapData(48, 48, hasAlpha);
        for (var i:int = 0; i < 48 * 48; i++)
            source.setPixel32(i % 48, i / 48, i * 255 / (48 * 48) << 24 | 0x336699);
        const places:Vector.<Point> = new Vector.<Point>();
        while (numbers.bytesAvailable)
            places.push(new Point(next(), next()));
        paint = function():void {
            for each (var place:Point in places)
                picture.copyPixels(source, source.rect, place, null, null, hasAlpha);
        };)";
    RunScript(state, script, goal, Threads::one, numbers.bytes);
}

void CopyReferencePixels(benchmark::State& state, bool hasAlpha)
{
    Reference reference;
    const std::vector<TestPoint> places = MakePlaces();
    cairo_surface_t* const source
        = cairo_image_surface_create(hasAlpha ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24, kCopySize, kCopySize);
    cairo_t* const context = cairo_create(source);
    cairo_pattern_t* const colors = cairo_pattern_create_linear(0, 0, 0, kCopySize);
    cairo_pattern_add_color_stop_rgba(colors, 0, 0.2, 0.4, 0.6, 0);
    cairo_pattern_add_color_stop_rgba(colors, 1, 0.2, 0.4, 0.6, 1);
    cairo_set_source(context, colors);
    cairo_paint(context);
    reference.Run(state, [&] {
        for (const TestPoint& place : places) {
            cairo_set_source_surface(reference.context, source, place.x, place.y);
            cairo_rectangle(reference.context, place.x, place.y, kCopySize, kCopySize);
            cairo_fill(reference.context);
        }
    });
    cairo_pattern_destroy(colors);
    cairo_destroy(context);
    cairo_surface_destroy(source);
}

// ---- Pictures, turned and laid over triangles

constexpr int kPhotoSize = 512;

constexpr char kPhoto[] = R"(
    const photo:BitmapData = new BitmapData(512, 512, false);
    for (var i:int = 0; i < 512 * 512; i++)
        photo.setPixel(i % 512, i / 512, i % 512 / 2 << 16 | i / 1024 << 8 | (i ^ i >> 9) & 255);)";

constexpr char kTurnedPhoto[] = R"(
    const place:Matrix = new Matrix(1, 0, 0, 1, -256, -256);
    place.scale(5, 5);
    place.rotate(0.4);
    place.translate(picture.width / 2, picture.height / 2);
    all.graphics.beginBitmapFill(photo, place, false, true);
    all.graphics.drawRect(0, 0, picture.width, picture.height);)";

class ReferencePhoto {
public:
    ReferencePhoto()
        : m_pixels(kPhotoSize * kPhotoSize)
    {
        for (uint32_t i = 0; i < m_pixels.size(); i++)
            m_pixels[i] = 0xff000000 | i % 512 / 2 << 16 | i / 1024 << 8 | ((i ^ i >> 9) & 255);
        m_surface = cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(m_pixels.data()),
            CAIRO_FORMAT_ARGB32, kPhotoSize, kPhotoSize, kPhotoSize * 4);
        pattern = cairo_pattern_create_for_surface(m_surface);
        cairo_pattern_set_filter(pattern, CAIRO_FILTER_BILINEAR);
        cairo_pattern_set_extend(pattern, CAIRO_EXTEND_PAD);
    }
    ~ReferencePhoto()
    {
        cairo_pattern_destroy(pattern);
        cairo_surface_destroy(m_surface);
    }
    void Place(cairo_matrix_t toPicture)
    {
        cairo_matrix_invert(&toPicture);
        cairo_pattern_set_matrix(pattern, &toPicture);
    }

    cairo_pattern_t* pattern;

private:
    std::vector<uint32_t> m_pixels;
    cairo_surface_t* m_surface;
};

void DrawReferenceTurnedPhoto(benchmark::State& state)
{
    Reference reference;
    ReferencePhoto photo;
    cairo_matrix_t place;
    cairo_matrix_init_translate(&place, kWidth / 2, kHeight / 2);
    cairo_matrix_rotate(&place, 0.4);
    cairo_matrix_scale(&place, 5, 5);
    cairo_matrix_translate(&place, -kPhotoSize / 2, -kPhotoSize / 2);
    photo.Place(place);
    reference.Run(state, [&] {
        cairo_set_source(reference.context, photo.pattern);
        cairo_paint(reference.context);
    });
}

constexpr IntPoint kMesh = { 16, 12 };

std::vector<TestPoint> MakeMeshPoints()
{
    Dice dice;
    std::vector<TestPoint> points;
    for (int i = 0; i < (kMesh.x + 1) * (kMesh.y + 1); i++) {
        const double x = i % (kMesh.x + 1) * 64 + dice.Any(-20, 20);
        points.push_back({ x, i / (kMesh.x + 1) * 64 + dice.Any(-20, 20) });
    }
    return points;
}

constexpr char kMeshScript[] = R"(
    const corners:Vector.<Number> = new Vector.<Number>(), places:Vector.<Number> = new Vector.<Number>();
    const triangles:Vector.<int> = new Vector.<int>();
    for (i = 0; i < 17 * 13; i++) {
        const x:int = i % 17, y:int = i / 17;
        corners.push(next(), next());
        places.push(x / 16, y / 12);
        if (x < 16 && y < 12)
            triangles.push(i, i + 1, i + 17, i + 1, i + 18, i + 17);
    }
    all.graphics.beginBitmapFill(photo, null, false, true);
    all.graphics.drawTriangles(corners, triangles, places);)";

void DrawMesh(benchmark::State& state, double goal)
{
    TagWriter numbers;
    for (const TestPoint& point : MakeMeshPoints())
        numbers.Float(float(point.x)).Float(float(point.y));
    RunScript(state, std::string(kPhoto) + kMeshScript, goal, Threads::one, numbers.bytes);
}

void DrawReferenceMesh(benchmark::State& state)
{
    Reference reference;
    ReferencePhoto photo;
    const std::vector<TestPoint> points = MakeMeshPoints();
    const auto draw = [&](int a, int b, int c) {
        const int numbers[] = { a, b, c };
        TestPoint corners[3], texels[3];
        for (int i = 0; i < 3; i++) {
            corners[i] = points[size_t(numbers[i])];
            texels[i] = { double(numbers[i] % (kMesh.x + 1)) * kPhotoSize / kMesh.x,
                double(numbers[i] / (kMesh.x + 1)) * kPhotoSize / kMesh.y };
        }
        const auto span = [](const TestPoint* p) {
            return cairo_matrix_t { p[1].x - p[0].x, p[1].y - p[0].y, p[2].x - p[0].x, p[2].y - p[0].y, p[0].x,
                p[0].y };
        };
        cairo_matrix_t place = span(texels);
        const cairo_matrix_t to = span(corners);
        cairo_matrix_invert(&place);
        cairo_matrix_multiply(&place, &place, &to);
        photo.Place(place);
        cairo_set_source(reference.context, photo.pattern);
        cairo_move_to(reference.context, corners[0].x, corners[0].y);
        cairo_line_to(reference.context, corners[1].x, corners[1].y);
        cairo_line_to(reference.context, corners[2].x, corners[2].y);
        cairo_fill(reference.context);
    };
    reference.Run(state, [&] {
        for (int y = 0; y < kMesh.y; y++) {
            for (int x = 0; x < kMesh.x; x++) {
                const int i = y * (kMesh.x + 1) + x, below = i + kMesh.x + 1;
                draw(i, i + 1, below);
                draw(i + 1, below + 1, below);
            }
        }
    });
}

} // namespace

#define BENCH(NAME, FUNCTION, ...)                                                                                     \
    BENCHMARK_CAPTURE(FUNCTION, NAME, __VA_ARGS__)->Name(NAME)->Unit(benchmark::kMillisecond)->UseRealTime()
#define BENCH_DRAWING(NAME, DRAWING, GOAL)                                                                             \
    BENCH(NAME, DrawInMovie, DRAWING, GOAL);                                                                           \
    BENCH(NAME "/reference", DrawReference, DRAWING)

BENCH_DRAWING("BM_Chart", MakeChart(), 3.8);
BENCH_DRAWING("BM_Handwriting", MakeHandwriting(), 4.3);
BENCH_DRAWING("BM_Map", MakeMap(), 3);
BENCH_DRAWING("BM_Curves", MakeCurves(), 2.5);
BENCH_DRAWING("BM_ThinLines", MakeThinLines(), 3.7);
BENCH_DRAWING("BM_Stars", MakeStars(255), 2.8);
BENCH_DRAWING("BM_StarsHalfTransparent", MakeStars(128), 1.8);
BENCH_DRAWING("BM_Groups", MakeGroups(), 50);
BENCH_DRAWING("BM_Multiply", MakeCircles("multiply", false), 2.2);
// Two thirds of the time go into crossing edges, and the masks have more of them than the circles.
BENCH_DRAWING("BM_Masks", MakeCircles("normal", true), 1.2);
BENCH("BM_MapOnStage", DrawOnStage, MakeMap(), 3);
BENCH("BM_MapOnStage/reference", DrawReference, MakeMap());
BENCH("BM_MultiplyOnStage", DrawOnStage, MakeCircles("multiply", false), 15);
BENCH("BM_MultiplyOnStage/reference", DrawReference, MakeCircles("multiply", false));
BENCH("BM_CopyPixels", CopyPixels, false, 1.2);
BENCH("BM_CopyPixels/reference", CopyReferencePixels, false);
BENCH("BM_CopyTransparentPixels", CopyPixels, true, 2.1);
BENCH("BM_CopyTransparentPixels/reference", CopyReferencePixels, true);
BENCH("BM_LinearGradient", RunScript, GradientScript("linear", "1024, 768, Math.atan2(768, 1024)"), 6);
BENCH("BM_LinearGradient/reference", DrawReferenceGradient, true);
BENCH("BM_RadialGradient", RunScript, GradientScript("radial", "1024, 1024, 0, 0, -128"), 8);
BENCH("BM_RadialGradient/reference", DrawReferenceGradient, false);
BENCH("BM_TurnedPhoto", RunScript, std::string(kPhoto) + kTurnedPhoto, 4);
BENCHMARK(DrawReferenceTurnedPhoto)->Name("BM_TurnedPhoto/reference")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCH("BM_Mesh", DrawMesh, 1.4);
BENCHMARK(DrawReferenceMesh)->Name("BM_Mesh/reference")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCH("BM_Veil", RunScript, kVeil, 0.7);
BENCHMARK(DrawReferenceVeil)->Name("BM_Veil/reference")->Unit(benchmark::kMillisecond)->UseRealTime();
// All threads of the player's pool against one. The goal is for eight free cores.
BENCH("BM_StarsInThreads", DrawInMovie, MakeStars(128), 3, Threads::all);
BENCH("BM_StarsInThreads/reference", DrawInMovie, MakeStars(128), 0);
BENCH("BM_TurnedPhotoInThreads", RunScript, std::string(kPhoto) + kTurnedPhoto, 2, Threads::all);
BENCH("BM_TurnedPhotoInThreads/reference", RunScript, std::string(kPhoto) + kTurnedPhoto, 0);

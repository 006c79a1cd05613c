#include "host/SystemTextRenderer.h"
#include "memory/Instead.h"
#include "scriptapi/CompiledScripts.h"
#include "scriptapi/EquippedPlayer.h"
#include "tools/moviemaker/MovieMaker.h"

#include <benchmark/benchmark.h>
#include <cairo.h>
#include <numbers>
#include <random>

// A page of text, in a font of the system or in one that the movie brings along. A script puts each line into a field
// and draws them all with BitmapData.draw. The reference is a common 2D library with the same font: letters of the
// system's stand on whole pixels, and the library keeps pictures of them; the others stand anywhere, and it fills their
// outlines. Both begin with a white ground. The counter "goal" is how many times faster than the library it has to be.

namespace {

constexpr int kWidth = 1024, kHeight = 768, kLines = 45, kLetters = 140, kSize = 12;

std::vector<std::string> MakeLines()
{
    constexpr const char* kWords[] = { "all", "human", "beings", "are", "born", "free", "and", "equal", "in", "dignity",
        "They", "should", "act", "towards", "one", "another;", "with", "a", "spirit", "of", "(brotherhood)." };
    std::mt19937 random(1);
    std::vector<std::string> lines(kLines);
    for (std::string& line : lines) {
        while (line.size() < kLetters)
            line += std::string(kWords[random() % std::size(kWords)]) + " ";
        line.resize(kLetters);
    }
    return lines;
}

// ---- A font of rings that have a stem on their right, in 1024ths of its size

constexpr int kAdvance = 560;

struct Letter {
    explicit Letter(uint32_t code)
        : radiusX(code == ' ' ? 0 : 140 + int(code * 13 % 60))
        , radiusY(200 + int(code * 7 % 80))
        , stem(code == ' ' ? 0 : 400 + int(code * 31 % 350))
    {
    }
    int radiusX, radiusY, stem;
};

int EmbedFont(MovieMaker& movie)
{
    std::vector<FontGlyph> glyphs;
    for (int code = ' '; code < 127; code++) {
        const Letter letter = Letter(uint32_t(code));
        ShapeMaker outline;
        if (letter.stem) {
            const int ink = outline.Solid(0);
            outline.Fill(ink).Ellipse(220, -260, letter.radiusX, letter.radiusY);
            outline.FillRight(0).FillLeft(ink).Ellipse(220, -260, letter.radiusX - 80, letter.radiusY - 80);
            outline.FillLeft(0).FillRight(ink).Rectangle(440, -letter.stem, 80, letter.stem);
        }
        glyphs.push_back({ code, kAdvance, outline });
    }
    return movie.Font("Rings", glyphs);
}

void AddReferenceLetter(cairo_t* context, uint32_t code, double x, double y)
{
    const Letter letter = Letter(code);
    cairo_save(context);
    cairo_translate(context, x, y);
    cairo_scale(context, kSize / 1024.0, kSize / 1024.0);
    for (int inset = 0; inset < 160 && letter.stem; inset += 80) {
        cairo_save(context);
        cairo_translate(context, 220, -260);
        cairo_scale(context, letter.radiusX - inset, letter.radiusY - inset);
        cairo_new_sub_path(context);
        cairo_arc(context, 0, 0, 1, 0, 2 * std::numbers::pi);
        cairo_restore(context);
    }
    cairo_rectangle(context, 440, -letter.stem, 80, letter.stem);
    cairo_restore(context);
}

// ---- The page

// Draws it once a frame.
std::vector<uint8_t> MakeMovie(bool isEmbedded)
{
    std::string script = R"(package {
        import zyrel.display.*;
        import zyrel.events.Event;
        import zyrel.text.*;

        public class Main extends Sprite {
            public function Main() {
                const page:Sprite = new Sprite(), picture:BitmapData = new BitmapData(1024, 768, false);
                for each (var line:String in [LINES]) {
                    const field:TextField = new TextField();
                    field.embedFonts = EMBEDDED;
                    field.defaultTextFormat = new TextFormat(field.embedFonts ? "Rings" : "_sans", 12);
                    field.text = line;
                    field.width = 1000;
                    field.height = 20;
                    field.y = page.numChildren * 17;
                    page.addChild(field);
                }
                addEventListener(Event.ENTER_FRAME, function(event:Event):void {
                    picture.fillRect(picture.rect, 0xffffff);
                    picture.draw(page);
                });
            }
        }
    })";
    std::string list;
    for (const std::string& line : MakeLines())
        list += (list.empty() ? "\"" : ", \"") + line + "\"";
    script.replace(script.find("LINES"), 5, list);
    script.replace(script.find("EMBEDDED"), 8, isEmbedded ? "true" : "false");
    MovieMaker movie(15);
    movie.Attributes(8);
    EmbedFont(movie);
    movie.Abc(CompileOrAbort(script.c_str())).SymbolClass({ { 0, "Main" } }).ShowFrame();
    return movie.Finish();
}

void DrawTextPage(benchmark::State& state, bool isEmbedded, double goal)
{
    SystemText text;
    EquippedPlayer player;
    player->deviceText = &text;
    const Instead<WorkerPool*> alone(player.globals.workerPool, nullptr); // one thread, as the reference
    player.Load(MakeMovie(isEmbedded));
    player.RunFrames(2);
    for (auto _ : state)
        player.RunFrames(1);
    state.counters["goal"] = goal;
}

void DrawReferencePage(benchmark::State& state, bool isEmbedded)
{
    cairo_surface_t* const surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, kWidth, kHeight);
    cairo_t* const context = cairo_create(surface);
    cairo_font_options_t* const options = cairo_font_options_create();
    cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_GRAY);
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_SLIGHT);
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_ON);
    cairo_set_font_options(context, options);
    cairo_set_fill_rule(context, CAIRO_FILL_RULE_EVEN_ODD);
    cairo_select_font_face(context, "Arial", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(context, kSize);
    const std::vector<std::string> lines = MakeLines();
    for (auto _ : state) {
        cairo_set_source_rgb(context, 1, 1, 1);
        cairo_paint(context);
        cairo_set_source_rgb(context, 0, 0, 0);
        for (int i = 0; i < kLines; i++) {
            const std::string& line = lines[size_t(i)];
            cairo_move_to(context, 2, 13 + i * 17);
            if (!isEmbedded)
                cairo_show_text(context, line.c_str());
            for (size_t k = 0; k < line.size() && isEmbedded; k++)
                AddReferenceLetter(context, uint8_t(line[k]), 2 + k * kAdvance * kSize / 1024.0, 13 + i * 17);
            cairo_fill(context);
        }
        cairo_surface_flush(surface);
    }
    cairo_font_options_destroy(options);
    cairo_destroy(context);
    cairo_surface_destroy(surface);
}

} // namespace

#define BENCH(NAME, FUNCTION, ...)                                                                                     \
    BENCHMARK_CAPTURE(FUNCTION, NAME, __VA_ARGS__)->Name(NAME)->Unit(benchmark::kMillisecond)

BENCH("BM_SystemTextPage", DrawTextPage, false, 0.8);
BENCH("BM_SystemTextPage/reference", DrawReferencePage, false);
BENCH("BM_EmbeddedTextPage", DrawTextPage, true, 3);
BENCH("BM_EmbeddedTextPage/reference", DrawReferencePage, true);

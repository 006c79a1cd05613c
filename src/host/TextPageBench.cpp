#include "host/SystemTextRenderer.h"
#include "memory/Instead.h"
#include "scriptapi/CompiledScripts.h"
#include "scriptapi/EquippedPlayer.h"
#include "tools/moviemaker/MovieMaker.h"

#include <benchmark/benchmark.h>
#include <cairo.h>
#include <random>

// A page of text in a font of the system. A script puts each line into a field and draws them all with
// BitmapData.draw. The reference is a common 2D library with the same font, whose letters stand on whole pixels, too;
// both begin with a white ground. The counter "goal" is how many times faster than the library it has to be.

namespace {

constexpr int kWidth = 1024, kHeight = 768, kLines = 45, kLetters = 140;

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

// Draws the page once a frame.
std::vector<uint8_t> MakeMovie()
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
                    field.defaultTextFormat = new TextFormat("_sans", 12);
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
    MovieMaker movie(15);
    movie.Attributes(8).Abc(CompileOrAbort(script.c_str())).SymbolClass({ { 0, "Main" } }).ShowFrame();
    return movie.Finish();
}

void DrawTextPage(benchmark::State& state)
{
    SystemText text;
    EquippedPlayer player;
    player->deviceText = &text;
    const Instead<WorkerPool*> alone(player.globals.workerPool, nullptr); // one thread, as the reference
    player.Load(MakeMovie());
    player.RunFrames(2);
    for (auto _ : state)
        player.RunFrames(1);
    state.counters["goal"] = 0.8;
}
BENCHMARK(DrawTextPage)->Name("BM_SystemTextPage")->Unit(benchmark::kMillisecond);

void DrawReferencePage(benchmark::State& state)
{
    cairo_surface_t* const surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, kWidth, kHeight);
    cairo_t* const context = cairo_create(surface);
    cairo_font_options_t* const options = cairo_font_options_create();
    cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_GRAY);
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_SLIGHT);
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_ON);
    cairo_set_font_options(context, options);
    cairo_select_font_face(context, "Arial", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
    cairo_set_font_size(context, 12);
    const std::vector<std::string> lines = MakeLines();
    for (auto _ : state) {
        cairo_set_source_rgb(context, 1, 1, 1);
        cairo_paint(context);
        cairo_set_source_rgb(context, 0, 0, 0);
        for (int i = 0; i < kLines; i++) {
            cairo_move_to(context, 2, 13 + i * 17);
            cairo_show_text(context, lines[size_t(i)].c_str());
        }
        cairo_surface_flush(surface);
    }
    cairo_font_options_destroy(options);
    cairo_destroy(context);
    cairo_surface_destroy(surface);
}
BENCHMARK(DrawReferencePage)->Name("BM_SystemTextPage/reference")->Unit(benchmark::kMillisecond);

} // namespace

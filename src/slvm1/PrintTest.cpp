#include "player/PagePrinter.h"
#include "slvm1/ScriptedPlayer.h"

#include <gtest/gtest.h>

namespace {

std::string s_log;

struct LoggingPrinter : PagePrinter {
    LoggingPrinter()
    {
        pageWidth = 1200;
        pageHeight = paperHeight = 1800;
        paperWidth = 1300;
        dotsPerInchX = dotsPerInchY = 150;
    }
    ~LoggingPrinter() override { s_log += "sent\n"; }
    bool PrintPage(ScriptThread* clip, const IntRect& area, bool asBitmap) override
    {
        s_log += "frame " + std::to_string(clip->currentFrame) + " " + std::to_string(area.xmin) + ","
            + std::to_string(area.ymin) + "-" + std::to_string(area.xmax) + "," + std::to_string(area.ymax)
            + (asBitmap ? " bits\n" : "\n");
        return true;
    }
};

struct PrintingPlayer : CorePlayer {
    using CorePlayer::CorePlayer;
    PagePrinter* ChoosePrinter() override { return hasPrinter ? new LoggingPrinter : nullptr; }
    static inline bool hasPrinter = true;
};

std::string Traces(const char* source)
{
    s_log.clear();
    std::string traces;
    {
        ScriptedPlayer player(TestPlayer::MakePlayer<PrintingPlayer>);
        traces = player.Run(source);
    }
    return traces + s_log;
}

TEST(Printing, ScriptsPrintPages)
{
    EXPECT_EQ(Traces("var job = new PrintJob();"
                     "trace(job.pageWidth + ' ' + job.start() + ' ' + job.pageWidth + ' ' + job.paperWidth);"
                     "trace(job.orientation);"
                     "job.addPage(0);"
                     "createEmptyMovieClip('box', 1);"
                     "box.lineStyle(0); box.moveTo(0, 0); box.lineTo(10, 20);"
                     "trace(job.addPage('box', {xMin: 1, xMax: 5, yMin: 0, yMax: 8}, {printAsBitmap: true}, 9));"
                     "trace(job.addPage(box, {xMin: 5, xMax: 1, yMin: 0, yMax: 8}));"
                     "box._xscale = 200; box._y = 3;"
                     "job.addPage(box); job.addPage(box, {xMin: 1, xMax: 5, yMin: 0, yMax: 8});"
                     "job.send(); trace(job.start());"),
        "0 true 576 624\nportrait\ntrue\ntrue\nundefined\n"
        "frame 0 0,0-11000,8000\nframe 0 20,0-100,160 bits\nframe 0 0,0-200,400\n"
        "frame 0 0,60-400,460\nframe 0 40,60-200,220\nsent\n");
}

TEST(Printing, FramesRunNoScriptsForPaper)
{
    s_log.clear();
    ScriptedPlayer player(TestPlayer::MakePlayer<PrintingPlayer>);
    MovieMaker movie(7);
    movie
        .Actions(
            ScriptedPlayer::Compile("trace('one'); stop();"
                                    "var job = new PrintJob(); job.start(); job.addPage(0, null, null, 2); job.send();",
                7))
        .ShowFrame()
        .Actions(ScriptedPlayer::Compile("trace('two');", 7))
        .ShowFrame();
    player.Load(movie.Finish());
    player.RunFrames(4);
    EXPECT_EQ(ScriptedPlayer::TakeTraces() + s_log, "one\nframe 1 0,0-11000,8000\nsent\n");
}

TEST(Printing, AJobEndsWithWhatFailsAndWithItsScripts)
{
    EXPECT_EQ(Traces("var job = new PrintJob(), other = new PrintJob();"
                     "trace(other.start() + ' ' + job.start() + ' ' + job.start());"),
        "undefined true false\nsent\n");
    EXPECT_EQ(Traces("var job = new PrintJob(); job.start(); trace(job.addPage('nothing') + ' ' + job.addPage(0));"),
        "false undefined\nsent\n");
    EXPECT_EQ(Traces("var job = new PrintJob(); trace(job.addPage(0) + ' ' + job.start());"), "false undefined\n");
    EXPECT_EQ(Traces("new PrintJob().start();"), "sent\n");
    PrintingPlayer::hasPrinter = false;
    EXPECT_EQ(Traces("trace(new PrintJob().start());"), "false\n");
    PrintingPlayer::hasPrinter = true;
}

} // namespace

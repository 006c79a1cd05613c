// Pictures of the stage for automated tests, as movies of the second script machine ask for them.

#include "host/HostFixture.h"
#include "host/StageHost.h"
#include "raster/images/PngDecoder.h"
#include "scriptapi/MoviePlayer.h"

#include <iterator>

namespace {

constexpr char kProgram[] = R"(
package {
    import zyrel.automation.*;
    import zyrel.display.*;
    import zyrel.events.*;
    import zyrel.geom.Rectangle;

    public class Main extends Sprite {
        public function Main() {
            const capture:StageCapture = new StageCapture();
            capture.addEventListener("capture", function (event:StageCaptureEvent):void {
                const shown:BitmapData = capture.captureBitmapData();
                trace(event.url.split(/[\\\/]/).pop(), event.checksum != 0, shown.getPixel(0, 0).toString(16));
            });
            graphics.beginFill(0x336699);
            graphics.drawRect(0, 0, 100, 100);
            capture.fileNameBase = "../up";
            trace(capture.fileNameBase, capture.captureSource);
            capture.fileNameBase = "run 1";
            capture.clipRect = new Rectangle(10, 10, 20, 5);
            capture.capture("multiple");
            addEventListener("enterFrame", function (event:Event):void {
                if (++frames == 8)
                    graphics.clear();
                if (frames == 12)
                    capture.cancel();
            });
        }
        private var frames:int = 0;
    }
})";

std::string g_traces;

TEST_F(HostTest, TestsGetPicturesOfWhatWasRendered)
{
    SetTraceSink([](const char* line) {
        constexpr std::string_view kTrace = "TRACE: ";
        if (std::string_view(line).starts_with(kTrace))
            g_traces += line + kTrace.size();
        return true;
    });
    m_globals->testAutomation = true;
    m_globals->captureFolder.SetUTF8(m_folder.c_str());
    MovieMaker movie(15, 200, 150, 50);
    movie.Attributes(8).Background(0xffffff).Abc(MoviePlayer::Compile(kProgram));
    movie.SymbolClass({ { 0, "Main" } }).ShowFrame();
    Start(movie);
    Pump(500);
    EXPECT_EQ(g_traces, "null raster\nrun 1_0.png true 336699\nrun 1_1.png true ffffff\n");
    std::ifstream file(m_folder / "run 1_0.png", std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    PngDecoder png(reinterpret_cast<const uint8_t*>(bytes.data()), int(bytes.size()), 15);
    EXPECT_TRUE(png.ReadHeader());
    EXPECT_EQ(png.GetWidth(), 20);
    EXPECT_EQ(png.GetHeight(), 5);
}

} // namespace

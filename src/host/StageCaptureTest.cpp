#include "raster/images/PngDecoder.h"
#include "scriptapi/MoviePlayer.h"

#include <filesystem>
#include <fstream>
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
                trace(event.url.split(/[\\\/]/).pop(), event.checksum != 0);
            });
            graphics.beginFill(0x336699);
            graphics.drawRect(0, 0, 100, 100);
            capture.fileNameBase = "../up";
            trace(capture.fileNameBase, capture.captureSource);
            capture.fileNameBase = "run 1";
            capture.clipRect = new Rectangle(10, 10, 20, 5);
            capture.capture("multiple");
            addEventListener("enterFrame", function (event:Event):void {
                if (++frames == 4)
                    graphics.clear();
                if (frames == 6)
                    capture.cancel();
            });
        }
        private var frames:int = 0;
    }
})";

TEST(StageCapture, SavesWhatHasChanged)
{
    const std::string folder = std::filesystem::temp_directory_path() / "capturesXXXXXX";
    std::string made = folder;
    ASSERT_TRUE(mkdtemp(made.data()));
    const auto run = [&made](bool isTest) {
        MoviePlayer player;
        player.globals.testAutomation = isTest;
        player.globals.captureFolder = ZyrelFileString(made.c_str());
        return player.Run(kProgram, "Main", 10);
    };
    EXPECT_EQ(run(false), "null raster\n");
    EXPECT_EQ(run(true), "null raster\nrun 1_0.png true\nrun 1_1.png true\n");
    std::ifstream file(made + "/run 1_0.png", std::ios::binary);
    const std::string bytes(std::istreambuf_iterator<char>(file), {});
    PngDecoder png(reinterpret_cast<const uint8_t*>(bytes.data()), int(bytes.size()), 15);
    EXPECT_TRUE(png.ReadHeader());
    EXPECT_EQ(png.GetWidth(), 20);
    EXPECT_EQ(png.GetHeight(), 5);
    std::filesystem::remove_all(made);
}

} // namespace

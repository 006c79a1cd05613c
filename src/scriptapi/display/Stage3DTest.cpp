#include "scriptapi/MoviePlayer.h"
#include "tools/testkit/MemorySurface.h"

namespace {

// 3D content covers the background, and lies below what else is on the stage.
TEST(Stage3D, ShowsItsFramesBelowTheStagesOwnPicture)
{
    constexpr int kSize = 64;
    MoviePlayer player;
    MovieMaker movie(15, kSize, kSize);
    movie.Attributes(8)
        .Abc(MoviePlayer::Compile(R"(
            package {
                import zyrel.display.*;
                import zyrel.display3D.*;
                import zyrel.events.*;

                public class Main extends Sprite {
                    public function Main() {
                        graphics.beginFill(0x0000ff);
                        graphics.drawRect(0, 0, 20, 64);
                        const place:Stage3D = stage.stage3Ds[0];
                        place.x = 10;
                        place.addEventListener("context3DCreate", function (event:Event):void {
                            const context:Context3D = place.context3D;
                            context.configureBackBuffer(32, 32, 0, false);
                            context.clear(0, 1, 0);
                            context.present();
                        });
                        place.requestContext3D();
                    }
                }
            })"))
        .SymbolClass({ { 0, "Main" } })
        .ShowFrame();
    player.Load(movie.Finish());
    DisplayContext& display = *player->mainDisplay;
    display.stageWidth = display.stageHeight = kSize;
    display.RecalcStageLayout(DisplayContext::kLayoutSize);
    player.RunFrames(4);
    EXPECT_EQ(MoviePlayer::TakeOutput(), "");

    IntRect changed[DirtyRectList::kMaxRects];
    display.CollectDirtyRects(changed); // places the nodes
    MemorySurface picture(kSize, kSize, kSurfaceRgb32);
    display.DrawRegion(&picture, 0, 0, kSize, kSize);
    const struct {
        int x, y;
        uint32_t colour;
    } cases[] = { { 5, 5, 0x0000ff }, { 15, 5, 0x0000ff }, { 25, 5, 0x00ff00 }, { 41, 31, 0x00ff00 },
        { 42, 5, 0xffffff }, { 25, 32, 0xffffff } };
    for (const auto& c : cases)
        EXPECT_EQ(picture.At(c.x, c.y) & 0xffffff, c.colour) << c.x << ", " << c.y;
}

} // namespace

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

    display.UpdateNodes();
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

// They are unpacked on a thread of their own.
TEST(Stage3D, TellsOfTexturesThatArriveLater)
{
    MoviePlayer player;
    std::string traces = player.Run(MoviePlayer::Compile(R"(
        package {
            import zyrel.display.*;
            import zyrel.display3D.textures.*;
            import zyrel.events.*;
            import zyrel.utils.*;

            public class Main extends Sprite {
                public function Main() {
                    const place:Stage3D = stage.stage3Ds[0];
                    place.addEventListener("context3DCreate", function (event:Event):void {
                        const bytes:ByteArray = new ByteArray();
                        for each (var byte:int in [90, 81, 88, 0, 0, 21, 3, 2, 2, 1, 0, 0, 0, 0, 0, 0, 0, 0, 8])
                            bytes.writeByte(byte);
                        bytes.length = 27;
                        upload(place.context3D.createTexture(4, 4, "compressed", false), bytes);
                        bytes[9] = 0;
                        upload(place.context3D.createTexture(4, 4, "compressed", false), bytes);
                    });
                    place.requestContext3D();
                }
                private function upload(texture:Texture, bytes:ByteArray):void {
                    texture.addEventListener("textureReady", function (event:Event):void { trace("ready"); });
                    texture.addEventListener("error", function (event:ErrorEvent):void { trace(event.errorID); });
                    texture.uploadCompressedTextureFromByteArray(bytes, 0, true);
                }
            }
        })"),
        "Main");
    player.WaitFor([&] {
        player.RunFrames(1); // which is when they are looked for
        return (traces += MoviePlayer::TakeOutput()).size() >= 11;
    });
    EXPECT_TRUE(traces == "ready\n3677\n" || traces == "3677\nready\n") << traces;
}

} // namespace

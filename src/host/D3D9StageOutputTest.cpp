#include "host/HostFixture.h"
#include "host/StageHost.h"
#include "player/DisplayContext.h"
#include "player/StageOutput.h"
#include "scriptapi/MoviePlayer.h"

static constexpr int kWidth = 120, kHeight = 100;

// 3D content that changes its colour until it has shown 20 frames, below a red square and a pale one.
static constexpr const char* kPlanes = R"(package {
    import zyrel.display.*;
    import zyrel.display3D.*;

    public class Main extends Sprite {
        private const place:Stage3D = stage.stage3Ds[0];
        private var frame:int = 0;

        public function Main() {
            stage.scaleMode = "noScale";
            stage.align = "TL";
            graphics.beginFill(0xff0000);
            graphics.drawRect(0, 0, 40, 40);
            graphics.beginFill(0xffffff, 0.5);
            graphics.drawRect(50, 0, 20, 100);
            place.x = 20;
            place.y = 20;
            place.addEventListener("context3DCreate", function (event:Object):void {
                place.context3D.configureBackBuffer(64, 64, 0);
                addEventListener("enterFrame", draw);
            });
            place.requestContext3D();
        }
        private function draw(event:Object):void {
            if (frame++ < 20) {
                place.context3D.clear(0, frame & 1, (frame & 1) ^ 1);
                place.context3D.present();
            }
        }
    }
})";

TEST_F(HostTest, LaysTheStageOverItsPictures)
{
    MovieMaker movie(15, kWidth, kHeight, 50);
    movie.Attributes(8).Abc(MoviePlayer::Compile(kPlanes)).SymbolClass({ { 0, "Main" } }).ShowFrame();
    Start(movie);
    bool wasGreen = false, wasBlue = false;
    for (int i = 0; i < 200 && !(wasGreen && wasBlue); i++) {
        Pump(5);
        wasGreen |= At(45, 60) == 0x00ff00;
        wasBlue |= At(45, 60) == 0x0000ff;
    }
    EXPECT_TRUE(wasGreen && wasBlue);
    Pump(600);
    const StageOutput* const output = Player().mainDisplay->presenter;
    ASSERT_TRUE(output && output->GetKind() == 1 && output->LaysPictures());
    const DesktopPicture laid = m_desktop.Picture(m_app->MainWindow());
    EXPECT_EQ(laid.At(30, 30), 0xff0000u);
    EXPECT_EQ(laid.At(100, 60), 0xffffffu);

    // Painted in one piece it looks the same.
    PlayerEntryGuard::Run(&Player(), [&] {
        Player().settings->SetSetting("safefullscreen", "1");
        Player().Stage().DestroyPresenter();
    });
    Pump();
    ASSERT_EQ(Player().mainDisplay->presenter->GetKind(), 0);
    const DesktopPicture painted = m_desktop.Picture(m_app->MainWindow());
    for (int y = 0; y < kHeight; y++) {
        for (int x = 0; x < kWidth; x++) {
            for (int shift = 0; shift < 24; shift += 8)
                ASSERT_NEAR(int(laid.At(x, y) >> shift & 255), int(painted.At(x, y) >> shift & 255), 2)
                    << x << "," << y;
        }
    }
}

#include "scriptapi/MoviePlayer.h"

namespace {

TEST(TextSnapshots, ReadFindAndSelectStaticText)
{
    MoviePlayer player;
    MovieMaker movie(15);
    movie.Attributes(8);
    std::vector<FontGlyph> letters;
    for (const char letter : { 'a', 'b', 'c' }) {
        ShapeMaker block;
        block.Fill(block.Solid(0)).Rectangle(0, -500, 500, 500);
        letters.push_back({ letter, 500, block });
    }
    const int font = movie.Font("Letters", letters);
    movie.Place(movie.StaticText({ 0, 4000, 0, 2000 },
                    { { font, 400, 0xff112233, 0, 400, { { 0, 200 }, { 1, 200 } } },
                        { font, 400, 0xff112233, 0, 1000, { { 2, 200 } } } }),
        1);
    movie.Abc(MoviePlayer::Compile(R"(
        package {
            import zyrel.display.*;
            import zyrel.text.*;

            public class Main extends MovieClip {
                public function Main() {
                    const s:TextSnapshot = textSnapshot;
                    trace(s.charCount, s.getText(0, 9), s.getText(1, 3, true) == "b\nc");
                    trace(s.findText(0, "BC", false), s.findText(0, "BC", true), s.findText(3, "a", false));
                    s.setSelected(1, 2, true);
                    s.setSelectColor(0xff0000);
                    trace(s.getSelected(0, 1), s.getSelected(0, 2), s.getSelectedText());
                    trace(s.hitTestTextNearPos(2, 18), s.hitTestTextNearPos(100, 100));
                    const info:Array = s.getTextRunInfo(0, 1);
                    trace(info.length, info[1].selected, info[1].font, info[1].height, info[1].color == 0xff112233);
                    try {
                        s.findText(0, null, true);
                    } catch (error:Error) {
                        trace(error.errorID);
                    }
                    trace(new Sprite().textSnapshot);
                }
            }
        })"));
    movie.SymbolClass({ { 0, "Main" } });
    movie.ShowFrame();
    EXPECT_EQ(player.Play(movie), "3 abc true\n1 -1 -1\nfalse true b\n0 -1\n2 true Letters 20 true\n2007\nnull\n");
}

// One that nearly stands at each place would take minutes to compare there each time.
TEST(TextSnapshots, FindLongTextsSoon)
{
    MoviePlayer player;
    MovieMaker movie(15);
    movie.Attributes(8);
    const int font = movie.Font("Letters", { { 'a', 500, ShapeMaker() } });
    const std::vector<std::pair<int, int>> letters(250, { 0, 1 });
    const std::vector<TextRun> lines(2000, { font, 400, 0xff000000, 0, 400, letters });
    movie.Place(movie.StaticText({ 0, 4000, 0, 2000 }, lines), 1);
    movie.Abc(MoviePlayer::Compile(R"(
        package {
            import zyrel.display.*;
            public class Main extends MovieClip {
                public function Main() {
                    const text:String = textSnapshot.getText(0, 250000);
                    trace(text.length, textSnapshot.findText(0, text + "b", true), textSnapshot.findText(0, text + "B", false));
                }
            }
        })"));
    movie.SymbolClass({ { 0, "Main" } });
    movie.ShowFrame();
    EXPECT_EQ(player.Play(movie), "250000 -1 -1\n");
}

} // namespace

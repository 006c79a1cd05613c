#include "display/EditTextHooks.h"
#include "display/KeyEventRecord.h"
#include "display/SObject.h"
#include "player/DisplayContext.h"
#include "player/input/PlayerInput.h"
#include "scriptapi/MoviePlayer.h"
#include "text/FieldHooks.h"
#include "text/RichEdit.h"

namespace {

// A font whose characters are all 10 pixels wide and high.
struct SquareText : EditTextRenderer {
    using EditTextRenderer::EditTextRenderer;
    FontMetrics PlatformMetrics() override { return { 8, 2, 10 }; }
    void PlatformMeasure(const char16_t*, int count, int32_t x, int32_t* ends) override
    {
        for (int i = 0; i < count; i++)
            ends[i] = x += 10;
    }
};
struct SquareFont : DeviceFieldHooks {
    EditTextRenderer* NewEditTextRenderer(RichEdit& field) override { return new SquareText(field); }
};

// What scripts hear of the user's typing, and what they can do about it.
TEST(TextFieldEvents, AskBeforeTextComes)
{
    SquareFont font;
    MoviePlayer player;
    player->deviceText = &font;
    player.Run(MoviePlayer::Compile(R"(
        package demo {
            import zyrel.display.Sprite;
            import zyrel.events.*;
            import zyrel.text.*;

            public class Main extends Sprite {
                public function Main() {
                    const field:TextField = new TextField();
                    field.type = "input";
                    field.multiline = true;
                    field.height = 24;
                    addChild(field);
                    field.addEventListener(TextEvent.TEXT_INPUT, function(e:TextEvent):void {
                        trace("input", e.text);
                        if (e.text == "x")
                            e.preventDefault();
                        if (e.text == "-")
                            removeChild(field);
                    });
                    field.addEventListener(TextEvent.LINK, function(e:TextEvent):void { trace("link", e.text); });
                    field.addEventListener(Event.SCROLL, function(e:Event):void {
                        trace("scroll", field.maxScrollV);
                        field.text = "";
                    });
                }
            }
        })"),
        "demo.Main");
    SObject* const node = player->RootMovie()->node->GetChildAt(0);
    ASSERT_TRUE(node && node->GetEditText());
    RichEdit& field = static_cast<RichEdit&>(*node->GetEditText());
    DisplayContext::Of(node)->SetFocus(node);
    const auto type = [&](char16_t unit) {
        bool changed = false;
        field.OnKey({ .code = unit }, changed);
        return changed;
    };
    EXPECT_TRUE(type('a'));
    EXPECT_FALSE(type('x'));
    EXPECT_STREQ(field.GetText().Text(), "a");
    EXPECT_EQ(MoviePlayer::TakeOutput(), "input a\ninput x\n");

    // Listeners that change the field from which they are called.
    bool changed = false;
    field.OnKey({ .code = kKeyEnter, .special = true }, changed);
    field.OnKey({ .code = kKeyEnter, .special = true }, changed);
    EXPECT_EQ(MoviePlayer::TakeOutput(), "input \n\ninput \n\nscroll 2\nscroll 1\n");
    EXPECT_STREQ(field.GetText().Text(), "");

    field.SetTextOrHtml("<a href='Event:there'>a</a>b", true);
    field.HandleMouse(100, 100, MouseStep::press, 1);
    field.HandleMouse(100, 100, MouseStep::release, 1);
    field.HandleMouse(300, 100, MouseStep::press, 1);
    field.HandleMouse(300, 100, MouseStep::release, 1);
    EXPECT_EQ(MoviePlayer::TakeOutput(), "link there\n");

    type('-');
    EXPECT_EQ(MoviePlayer::TakeOutput(), "input -\n");
    EXPECT_FALSE(node->parent);
}

// Only to fields that take them, and only text that one of them has given.
TEST(TextFieldClipboard, CarriesFormats)
{
    SquareFont font;
    MoviePlayer player;
    player->deviceText = &font;
    player.Run(R"(
        package {
            import zyrel.display.Sprite;
            import zyrel.events.Event;
            import zyrel.text.*;

            public class Main extends Sprite {
                public function Main() {
                    for (var i:int = 0; i < 3; i++) {
                        const field:TextField = new TextField();
                        field.type = "input";
                        field.useRichTextClipboard = i < 2;
                        addChild(field);
                    }
                    const first:TextField = TextField(getChildAt(0));
                    first.htmlText = "a<b>bc</b>d";
                    first.setSelection(1, 3);
                    addEventListener("enterFrame", print);
                }
                private function print(event:Event):void {
                    for (var i:int = 1; i < 3; i++) {
                        const field:TextField = TextField(getChildAt(i));
                        if (field.length)
                            trace(field.text, field.getTextFormat(0, 1).bold);
                        field.text = "";
                    }
                }
            }
        })",
        "Main");
    const auto press = [&](int field, SpecialKey key) {
        bool changed = false;
        player->RootMovie()->node->GetChildAt(field)->GetEditText()->OnKey({ .code = key, .special = true }, changed);
    };
    press(0, kKeyCopy);
    press(1, kKeyPaste);
    press(2, kKeyPaste);
    player.RunFrames(1);
    EXPECT_EQ(MoviePlayer::TakeOutput(), "bc true\nbc false\n");

    TextServices::Of(*player.player).clipboard->SetRichText("plain", "<b>somebody else's</b>");
    press(1, kKeyPaste);
    player.RunFrames(1);
    EXPECT_EQ(MoviePlayer::TakeOutput(), "plain false\n");
}

TEST(TextFieldLines, AreKnownBeforeTheFieldIsSeen)
{
    SquareFont font;
    MoviePlayer player;
    player->deviceText = &font;
    const std::string output = player.Run(MoviePlayer::Compile(R"(
        package demo {
            import zyrel.display.Sprite;
            import zyrel.text.TextField;

            public class Main extends Sprite {
                public function Main() {
                    const field:TextField = new TextField();
                    field.wordWrap = true;
                    field.width = 54; // room for five characters
                    field.text = "one two three";
                    trace(field.numLines);
                    field.width = 104;
                    trace(field.getLineIndexOfChar(9), field.numLines);
                    field.appendText(" four");
                    trace(field.numLines, field.textWidth);
                    addChild(field);
                    trace(field.numLines, field.textWidth);
                }
            }
        })"),
        "demo.Main");
    EXPECT_EQ(output, "3\n1 2\n2 100\n2 100\n");
}

// The letters of its movie, and the pictures that its text names.
TEST(TextFieldFonts, AreKnownBeforeTheFieldHasAParent)
{
    ShapeMaker letter;
    letter.Fill(letter.Solid(0)).Rectangle(0, -900, 1000, 0);
    MovieMaker movie(15);
    movie.Attributes(8).Font("Square", { { 'm', 1000, letter } });
    movie.Abc(MoviePlayer::Compile(R"(
        package {
            import zyrel.display.*;
            import zyrel.text.*;

            public class Main extends Sprite {
                public function Main() {
                    const field:TextField = new TextField(), holder:Sprite = new Sprite();
                    field.embedFonts = true;
                    field.defaultTextFormat = new TextFormat("Square", 40);
                    field.htmlText = "m<img src='Dot'>";
                    trace(field.textWidth > 30);
                    holder.addChild(field);
                }
            }
        }
        package {
            import zyrel.display.Sprite;

            public class Dot extends Sprite {
                public function Dot() { trace("dot"); }
            }
        })"));
    movie.SymbolClass({ { 0, "Main" } }).ShowFrame();
    MoviePlayer player;
    EXPECT_EQ(player.Play(movie), "true\ndot\n");
}

// Links have a style of their own under the mouse.
TEST(TextFieldStyles, LinksShowThatTheMouseIsThere)
{
    SquareFont font;
    MoviePlayer player;
    player->deviceText = &font;
    player.Run(MoviePlayer::Compile(R"(
        package demo {
            import zyrel.display.Sprite;
            import zyrel.text.*;

            public class Main extends Sprite {
                public function Main() {
                    const styles:StyleSheet = new StyleSheet();
                    styles.parseCSS("a:hover { color: #ff0000; } a:active { color: #00ff00; }");
                    const field:TextField = new TextField();
                    field.styleSheet = styles;
                    field.htmlText = "a<a href='x'>b<b>c</b></a>d";
                    addChild(field);
                }
            }
        })"),
        "demo.Main");
    SObject* const node = player->RootMovie()->node->GetChildAt(0);
    RichEdit& field = static_cast<RichEdit&>(*node->GetEditText());
    const auto colors = [&field] {
        std::string out;
        for (int i = 0; i < field.GetTextLength(); i++)
            out += "0rg"[(field.FormatAt(i).color & 0xffffff) == 0xff0000 ? 1
                    : field.FormatAt(i).color & 0xff00                    ? 2
                                                                          : 0];
        return out;
    };
    const auto move = [&](int x, bool down) {
        player->input.TrackLinks(x < 0 ? nullptr : node, { x * 20, 100 }, down);
        return colors();
    };
    EXPECT_EQ(move(5, false), "0000");
    EXPECT_EQ(move(15, false), "0rr0");
    EXPECT_TRUE(field.FormatAt(2).flags & kFormatBold);
    EXPECT_EQ(move(25, true), "0gg0");
    EXPECT_EQ(move(-1, false), "0000");
    move(15, false);
    field.SetTextOrHtml("new", true); // what the link looked like is over
    EXPECT_EQ(move(-1, false), "000");
}

} // namespace

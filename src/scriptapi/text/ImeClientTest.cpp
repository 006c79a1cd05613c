#include "scriptapi/text/ImeClient.h"

#include "player/DisplayContext.h"
#include "scriptapi/MoviePlayer.h"

namespace {

// A sprite that takes text, and one that doesn't.
constexpr char kEditor[] = R"(
package {
    import zyrel.display.*;
    import zyrel.events.*;
    import zyrel.geom.Rectangle;
    import zyrel.system.*;
    import zyrel.text.ime.*;

    public class Editor extends Sprite implements IIMEClient {
        private var text:String = "abc";

        public function Editor() {
            addEventListener("imeStartComposition", function (event:IMEEvent):void {
                trace(event.type);
                event.imeClient = IIMEClient(event.target);
            });
            addEventListener("textInput", function (event:TextEvent):void { trace("input", event.text); });
            System.ime.addEventListener("imeComposition", function (event:IMEEvent):void { trace("heard", event.text); });
        }
        public function updateComposition(text:String, attributes:Vector.<CompositionAttributeRange>, start:int,
            end:int):void {
            trace(text, attributes && attributes[1].relativeStart, attributes && attributes[1].selected, start, end);
        }
        public function confirmComposition(text:String = null, preserveSelection:Boolean = false):void {
            trace("confirm", text, preserveSelection);
        }
        public function getTextBounds(startIndex:int, endIndex:int):Rectangle {
            return new Rectangle(startIndex, 1, endIndex - startIndex, 10);
        }
        public function get compositionStartIndex():int { return 1; }
        public function get compositionEndIndex():int { throw new Error("broken"); }
        public function get verticalTextLayout():Boolean { return false; }
        public function get selectionAnchorIndex():int { return 3; }
        public function get selectionActiveIndex():int { return 2; }
        public function selectRange(anchorIndex:int, activeIndex:int):void { trace("select", anchorIndex, activeIndex); }
        public function getTextInRange(startIndex:int = -1, endIndex:int = -1):String {
            return text.substring(startIndex, endIndex);
        }
    }
})";

TEST(ImeClient, WritesIntoComponentsOfScripts)
{
    MoviePlayer player;
    player.Run(kEditor, "Editor");
    SObject* const editor = player->RootMovie()->node;
    ImeClient client(*player.player);
    EXPECT_TRUE(ImeClient::IsWanted(editor));
    EXPECT_TRUE(client.Update(editor, u"ka", { { 0, 1, false, false }, { 1, 2, true, false } }, 0, 2));
    EXPECT_EQ(player.TakeOutput(), "imeStartComposition\nka 1 true 0 2\n");

    int low, high;
    EXPECT_TRUE(client.GetSelection(editor, low, high));
    EXPECT_EQ(low, 2);
    EXPECT_EQ(high, 3);
    EXPECT_FALSE(client.GetCompositionRange(low, high)); // its code fails
    EXPECT_FALSE(client.IsVertical());
    IntRect bounds;
    EXPECT_TRUE(client.GetTextBounds(1, 3, bounds));
    EXPECT_EQ(bounds.xmax, 3);
    std::u16string text;
    EXPECT_TRUE(client.GetText(0, 2, text));
    EXPECT_EQ(text, u"ab");

    client.Confirm(editor, u"か", true);
    EXPECT_TRUE(client.Update(editor, u"", {}, 0, 0)); // begins nothing
    EXPECT_FALSE(client.HasClient());
    ImeClient::Announce(*player.player, u"x", editor);
    EXPECT_EQ(player.TakeOutput(), "confirm か true\ninput か\nheard x\n");
    EXPECT_FALSE(client.Update(nullptr, u"", {}, 0, 0));
}

} // namespace

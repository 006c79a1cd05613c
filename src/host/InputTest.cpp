// What scripts hear of the mouse and of keys.

#include "host/HostFixture.h"
#include "player/DisplayContext.h"
#include "tools/scriptc/Compiler.h"

#include <string_view>
#include <utility>

namespace {

constexpr int kWidth = 200, kHeight = 100;
constexpr uint32_t kFrameColor = 0xffff00; // around what has the focus

class InputTest : public HostTest {
protected:
    // The script finds square(name, x): a clip of 40 x 40 pixels, 20 from the top.
    void Play(const std::string& source, int swfVersion = 8)
    {
        const ScriptFile file = { "test.sl2",
            "function square(name, x) {"
            "    var clip = createEmptyMovieClip(name, getNextHighestDepth());"
            "    clip.beginFill(0xff0000);"
            "    clip.moveTo(0, 0); clip.lineTo(40, 0); clip.lineTo(40, 40); clip.lineTo(0, 40);"
            "    clip.endFill();"
            "    clip._x = x; clip._y = 20;"
            "    return clip;"
            "}"
                + source };
        const CompileResult code = CompileActions({ &file, 1 }, swfVersion);
        ASSERT_TRUE(code.ok) << code.messages;
        ActionMaker actions;
        actions.bytes.assign(code.code.begin(), code.code.end());
        MovieMaker movie(swfVersion, kWidth, kHeight, 50);
        movie.Actions(actions).ShowFrame();
        SetTraceSink([](const char* line) {
            constexpr std::string_view kMark = "TRACE: ";
            std::string_view text(line);
            if (text.starts_with(kMark))
                s_traces.append(text.substr(kMark.size(), text.find('\n') - kMark.size())) += ' ';
            return true;
        });
        Start(movie);
        s_traces.clear();
    }
    std::string Traces()
    {
        Pump();
        return std::exchange(s_traces, {});
    }
    void Hover(int x, int y)
    {
        const POINT place = OnScreen(x, y);
        m_desktop.MoveTo(place.x, place.y);
        Pump();
    }

    static inline std::string s_traces;
};

class InputOfVersions : public InputTest, public testing::WithParamInterface<int> { };

// From SWF 9 on the player looks for other objects under the mouse.
TEST_P(InputOfVersions, ClipsHearTheMouse)
{
    Play("var box = square('box', 100);"
         "box.onRollOver = function () { trace('over'); };"
         "box.onRollOut = function () { trace('out'); };"
         "box.onPress = function () { trace('press'); };"
         "Key.addListener({onKeyDown: function () { box._x = box._x ? 0 : 100; }});",
        GetParam());
    Hover(20, 40);
    EXPECT_EQ(Traces(), "");
    // It comes and goes under a mouse that rests.
    m_desktop.Key('A');
    EXPECT_EQ(Traces(), "over ");
    m_desktop.Press();
    EXPECT_EQ(Traces(), "press ");
    m_desktop.Release();
    m_desktop.Key('A');
    EXPECT_EQ(Traces(), "out ");
}

// Whether they have handlers or not.
TEST_P(InputOfVersions, TheInnermostClipIsMeant)
{
    Play("var target = square('target', 100);"
         "target.createEmptyMovieClip('inner', 1).attachBitmap(new zyrel.display.BitmapData(40, 40, false, 5), 1);"
         "var box = square('box', 0);"
         "var mouse = {};"
         "mouse.onMouseWheel = function (lines, clip) { trace(clip); };"
         "mouse.onMouseDown = function () { box.startDrag(); };"
         "mouse.onMouseUp = function () { box.stopDrag(); trace(box._droptarget); };"
         "Mouse.addListener(mouse);",
        GetParam());
    Hover(120, 40);
    m_desktop.Wheel(1);
    EXPECT_EQ(Traces(), "_level0.target.inner ");
    Hover(20, 40);
    m_desktop.Press();
    Pump();
    Hover(120, 40);
    m_desktop.Release();
    EXPECT_EQ(Traces(), "/target/inner ");
}

INSTANTIATE_TEST_SUITE_P(Swf, InputOfVersions, testing::Values(8, 9));

TEST_F(InputTest, KeysHaveTheirVirtualCodes)
{
    Play("Key.addListener({onKeyDown: function () { trace(Key.getCode()); }});");
    for (int key : { VK_LEFT, VK_SPACE, VK_RETURN, VK_F1, VK_SHIFT, VK_TAB })
        m_desktop.Key(key);
    EXPECT_EQ(Traces(), "37 32 13 112 16 9 ");
}

TEST_F(InputTest, KeysMoveTheFocusAndPressWhatHasIt)
{
    Play("for (var i = 0; i < 2; i++) {"
         "    var box = square('box' + i, 20 + 100 * i);"
         "    box.onPress = function () { trace(this._name + 'press'); };"
         "    box.onRelease = function () { trace(this._name + 'release'); };"
         "}"
         "Key.addListener({onKeyDown: function () { if (Key.getCode() == 65) _focusrect = false; }});");
    const auto isFramed = [&](int x) { return At(x - 1, 40) == kFrameColor; };
    m_desktop.Key(VK_TAB);
    Pump();
    EXPECT_TRUE(isFramed(20));
    for (int key : { VK_RETURN, VK_SPACE }) {
        m_desktop.Key(key);
        EXPECT_EQ(Traces(), "box0press box0release ");
    }
    m_desktop.Key(VK_RIGHT);
    Pump();
    EXPECT_FALSE(isFramed(20));
    EXPECT_TRUE(isFramed(120));
    m_desktop.Key(VK_RETURN);
    EXPECT_EQ(Traces(), "box1press box1release ");

    // Without a frame only Tab moves it, and a click elsewhere leaves it alone.
    m_desktop.Key('A');
    m_desktop.Key(VK_TAB);
    m_desktop.Key(VK_RETURN);
    EXPECT_EQ(Traces(), "");
    EXPECT_FALSE(isFramed(20));
    const SObject* focus = Player().mainDisplay->GetFocusNode();
    ASSERT_NE(focus, nullptr);
    const POINT elsewhere = OnScreen(100, 90);
    m_desktop.Click(elsewhere.x, elsewhere.y);
    Pump();
    EXPECT_EQ(Player().mainDisplay->GetFocusNode(), focus);
}

TEST_F(InputTest, FieldsHearOfTheirChangesAndMayGo)
{
    Play("createTextField('one', 1, 0, 0, 150, 35); one.type = 'input'; one.variable = 'typed';"
         "function typed_changed() { trace(typed); }"
         "one.onChanged = function (field) {"
         "    trace(field.text + (this == field));"
         "    if (field.text == 'ab') { field.removeTextField(); trace(one); }"
         "};");
    const POINT place = OnScreen(10, 10);
    m_desktop.Click(place.x, place.y);
    Pump();
    m_desktop.Type(u"abc");
    EXPECT_EQ(Traces(), "a atrue ab abtrue undefined ");
}

} // namespace

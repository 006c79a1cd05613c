#include "rtmp/external/ExternalCalls.h"

#include "slvm1/ScriptedPlayer.h"

#include <gtest/gtest.h>

namespace {

// A container that says what it heard.
struct Container : ContainerHooks {
    bool Evaluate(const std::string& text, std::string& answer) override
    {
        heard.push_back(text);
        answer = "<array><property id=\"0\"><string>a&lt;b</string></property></array>";
        return text.starts_with("try");
    }

    std::vector<std::string> heard;
};

struct ExternalCallsTest : testing::Test {
    ExternalCallsTest() { ExternalCalls::Attach(*player.player); }
    ~ExternalCallsTest() override
    {
        ExternalCalls::SetContainer(nullptr);
        ExternalCalls::Detach(*player.player);
    }

    ScriptedPlayer player;
    Container container;
};

} // namespace

TEST_F(ExternalCallsTest, ContentAndContainerCallEachOther)
{
    ExternalCalls::SetContainer(&container);
    EXPECT_EQ(player.Run("e = zyrel.external.ExternalInterface; trace(e.available);"
                         "trace(e.addCallback('add', null, function (a, b) { return a + b; }));"
                         "trace(e.addCallback('again', null, function () {"
                         "  e.addCallback('again', null, function () { return 2; }); return 1; }));"
                         "trace(e.call('f', 'x\"\\\\', [1, null])[0]);"),
        "false\ntrue\ntrue\na<b\n");
    ASSERT_FALSE(container.heard.empty());
    EXPECT_NE(container.heard.back().find(R"(f("x\"\\",[1,null]))"), std::string::npos) << container.heard.back();

    ExternalCalls& calls = *ExternalCalls::Of(*player.player);
    std::string answer;
    EXPECT_TRUE(calls.Invoke("add",
        "<invoke name=\"add\" returntype=\"javascript\"><arguments><number>2</number><number>3</number></arguments>"
        "</invoke>",
        answer));
    EXPECT_EQ(answer, "5");
    const char* const request = "<invoke><arguments></arguments></invoke>";
    EXPECT_TRUE(calls.Invoke("again", request, answer)); // it replaces itself while it runs
    EXPECT_EQ(answer, "1");
    EXPECT_TRUE(calls.Invoke("again", request, answer));
    EXPECT_EQ(answer, "2");
    EXPECT_FALSE(calls.Invoke("missing", request, answer));
}

TEST_F(ExternalCallsTest, WithoutContainerNothingAnswers)
{
    EXPECT_EQ(player.Run("e = zyrel.external.ExternalInterface; trace(e.call('f')); trace(e._evalJS('1'));"
                         "trace(e._unescapeXML(e._escapeXML('<a b=\"&amp;\\'\">')));"),
        "null\nnull\n<a b=\"&amp;'\">\n");
}

#include "net/HttpHeaders.h"
#include "player/RequestTexts.h"
#include "player/script/ScriptClasses.h"
#include "player/script/ScriptValues.h"

#include "tools/testkit/TestPlayer.h"

#include <gtest/gtest.h>

namespace {

TEST(HttpHeaders, OfScriptsPassOnlyWhenHarmless)
{
    const struct {
        const char* type;
        std::vector<const char*> pairs;
        const char* text; // null: refused
    } cases[] = {
        { "", {}, "application/x-www-form-urlencoded" },
        { "text/plain", { "X-A", "1", "X-B", "2", "left over" }, "text/plain\r\nX-B: 2\r\nX-A: 1" },
        { "", { "X-A", "1", "x-a", "2", "Content-type", "a/b", "X-C", "" }, "a/b\r\nX-A: 2" },
        { "", { "user_agent", "x" }, nullptr },
        { "", { "Cookie", "x" }, nullptr },
        { "", { "X: y", "x" }, nullptr },
        { "", { "X y", "x" }, nullptr },
        { "", { "X\xc3\xa4", "x" }, nullptr },
        { "", { "X", "x\r\nHost: y" }, nullptr },
        { "", { "Content-Type", "x\x7f" }, nullptr },
        { "a\nb", {}, nullptr },
    };
    TestPlayer player;
    for (const auto& c : cases) {
        ScriptObject* list = player->classes.NewArray();
        for (size_t i = 0; i < c.pairs.size(); i++)
            list->SetElement(int(i), player->values.MakeString(c.pairs[i]));
        CharString text;
        const bool built = BuildRequestHeaders(c.type, list, text);
        EXPECT_EQ(built, c.text != nullptr) << c.type;
        if (built) {
            EXPECT_STREQ(text.Text(), c.text);
        }
    }
}

} // namespace

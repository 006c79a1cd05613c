#include "text/LineBreaks.h"

#include <gtest/gtest.h>

TEST(LineBreaks, KnowTheirCharacters)
{
    const BreakRule newer = { 1, false, true }, older = { 1 }, bytes = { BreakRule::kBytes };
    const struct {
        char16_t prev, next;
        bool inNewer, inOlder, inBytes;
    } cases[] = {
        { 'a', 'b', false, false, false },
        { ' ', 'b', true, true, true },
        { 'a', ' ', true, true, false },
        { '-', 'b', true, true, true },
        { 'a', '-', false, true, false },
        { u'\u0643', u'\u0645', false, false, false }, // in an Arabic word
        { u'\u0643', 'a', false, false, false },
        { u'\u0e01', u'\u0e02', true, true, false }, // Thai has no spaces
        { u'\u4e00', u'\u4e01', true, true, false },
        { 0xd83d, 0xde00, false, false, false },       // one face
        { 0xde00, 0xd83d, true, true, false },         // two
        { 0xde00, 0x200d, false, false, false },       // a family
        { u'\uff08', u'\u4e00', false, false, false }, // an opening bracket
        { u'\u4e00', u'\u3001', false, false, false }, // a comma
        { u'\uff04', '1', false, false, false },
        { '1', u'\uff05', false, false, false },
        { u'\uff04', 'a', true, true, false },
        { u'\u4e00', '-', true, true, false },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << int(c.prev) << " " << int(c.next));
        EXPECT_EQ(CanBreakBetween(c.prev, c.next, newer), c.inNewer);
        EXPECT_EQ(CanBreakBetween(c.prev, c.next, older), c.inOlder);
        EXPECT_EQ(CanBreakBetween(c.prev, c.next, bytes), c.inBytes);
    }
}

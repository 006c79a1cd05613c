#include "platform/access/TextUnits.h"

#include <gtest/gtest.h>

TEST(TextUnits, AreThoseThatPeopleRead)
{
    const std::string text = "Hi \xf0\x9f\x98\x80 you. All well?\nOn";
    const struct {
        TextUnit unit;
        bool byEnds;
        int at, beside, start, end;
    } cases[] = {
        { TextUnit::character, false, 3, 0, 3, 4 }, // the smiley is one character of two units
        { TextUnit::character, false, 22, 0, 22, 22 },
        { TextUnit::word, false, 3, 0, 3, 5 },
        { TextUnit::word, false, 8, 0, 5, 10 }, // its full stop belongs to the word
        { TextUnit::word, false, 5, -1, 3, 5 },
        { TextUnit::word, false, 5, 1, 10, 14 },
        { TextUnit::word, true, 5, 0, 4, 8 },
        { TextUnit::sentence, false, 6, 0, 0, 10 },
        { TextUnit::sentence, true, 12, 0, 9, 19 },
        { TextUnit::line, false, 12, 0, 10, 20 }, // it wraps before "All"
        { TextUnit::line, true, 3, 0, 0, 10 },
        { TextUnit::line, true, 20, 0, 19, 22 },
        { TextUnit::paragraph, false, 3, 0, 0, 20 },
        { TextUnit::paragraph, false, 22, 0, 20, 22 }, // behind the last character
        { TextUnit::line, false, -5, -1, 0, 0 },
        { TextUnit::line, false, 99, 1, 22, 22 },
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << "unit " << int(each.unit) << " at " << each.at << " beside " << each.beside);
        const TextRangeOfUnit found = TextUnits(text, { 0, 10, 20 }).Find(each.at, each.unit, each.byEnds, each.beside);
        EXPECT_EQ(found.start, each.start);
        EXPECT_EQ(found.end, each.end);
    }
    EXPECT_EQ(TextUnits("a\n", {}).Find(2, TextUnit::line, false, 0).start, 2) << "an empty line follows";
    EXPECT_EQ(TextUnits("", {}).Find(0, TextUnit::word, true, 0).end, 0);
}

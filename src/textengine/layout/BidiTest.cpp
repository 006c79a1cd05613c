#include "textengine/layout/TextFixture.h"
#include "textengine/unicode/Characters.h"

#include <sstream>

namespace {

// One character of each class that the judge names; 0: an isolate, which came later.
int32_t CharacterOf(const std::string& name)
{
    static const std::map<std::string, int32_t> s_characters
        = { { "L", 'a' }, { "R", 0x5d0 }, { "AL", 0x627 }, { "EN", '1' }, { "ES", '+' }, { "ET", '#' }, { "AN", 0x661 },
              { "CS", ',' }, { "S", '\t' }, { "WS", ' ' }, { "ON", '!' }, { "NSM", 0x300 }, { "BN", 0x200b },
              { "LRE", 0x202a }, { "RLE", 0x202b }, { "PDF", 0x202c }, { "LRO", 0x202d }, { "RLO", 0x202e } };
    const auto found = s_characters.find(name);
    return found != s_characters.end() ? found->second : 0;
}

// The last rule, which the engine leaves to its lines: separators, and what is empty before
// them and at the end, lie on the paragraph's level.
void ResetSpaces(std::vector<int>& levels, const std::u16string& text, int paragraphLevel)
{
    bool isReset = true;
    for (size_t i = text.size(); i-- > 0;) {
        if (levels[i] < 0)
            continue;
        const int type = tle_bidi_class(text[i]);
        isReset = type == kBidiS || (isReset && type == kBidiWS);
        if (isReset)
            levels[i] = paragraphLevel;
    }
}

class Bidi : public TextFixture { };

TEST_F(Bidi, FollowsUnicode)
{
    std::ifstream judge("/usr/share/unicode/BidiTest.txt");
    ASSERT_TRUE(judge.is_open());
    std::vector<int> expected; // -1: removed
    int tested = 0;
    int wrong = 0;
    for (std::string line; std::getline(judge, line);) {
        if (line.starts_with("@Levels:")) {
            expected.clear();
            std::istringstream levels(line.substr(8));
            for (std::string level; levels >> level;)
                expected.push_back(level == "x" ? -1 : std::stoi(level));
            continue;
        }
        const size_t bar = line.find(';');
        if (line.empty() || line[0] == '#' || line[0] == '@' || bar == std::string::npos)
            continue;
        std::u16string text;
        std::istringstream names(line.substr(0, bar));
        for (std::string name; names >> name;)
            text += char16_t(CharacterOf(name));
        constexpr size_t kDeepNesting = 20; // the engine knows 61 levels, the judge more
        if (text.size() > kDeepNesting || text.find(u'\0') != std::u16string::npos)
            continue;
        const int paragraphs = std::stoi(line.substr(bar + 1), nullptr, 16);
        for (int level : { 0, 1, 2, 3 }) {
            const int deeper = level / 2 * 2; // everything is as much deeper
            if (!(paragraphs & 2 << level % 2))
                continue;
            tested++;
            const Buffer buffer = MakeBuffer(text, nullptr, 0, level);
            tle_resolve_bidi(buffer.get(), 0, buffer->Count());
            std::vector<int> levels;
            for (int i = 0; i < buffer->Count(); i++)
                levels.push_back(expected[size_t(i)] < 0 ? -1 : (*buffer)[i].level - deeper);
            ResetSpaces(levels, text, level - deeper);
            if (levels != expected && ++wrong < 10)
                ADD_FAILURE() << line << " at " << level << ": " << testing::PrintToString(levels) << " and not "
                              << testing::PrintToString(expected);
        }
    }
    EXPECT_EQ(wrong, 0);
    EXPECT_GT(tested, 50000);
}

} // namespace

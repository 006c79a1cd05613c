#include "display/GlyphTables.h"
#include "display/ShownMovie.h"
#include "memory/Unicode.h"
#include "player/script/TextSnapshot.h"

#include <gtest/gtest.h>

namespace {

struct StaticTextTest : testing::Test {
    // Glyph n of the font is the letter 'a' + n.
    explicit StaticTextTest(int swfVersion = 10)
        : movie(swfVersion)
    {
        std::vector<FontGlyph> glyphs;
        for (int i = 0; i < 26; i++) {
            ShapeMaker block;
            block.Fill(block.Solid(0)).Rectangle(0, -500, 500, 500);
            glyphs.push_back({ 'a' + i, 500, block });
        }
        font = movie.Font("Letters", glyphs, 800, 200);
    }

    TextRun Line(const char* text, int y, int height = 400)
    {
        TextRun run = { font, height, 0xff000000, 100, y, {} };
        for (; *text; text++)
            run.glyphs.push_back({ *text - 'a', height / 2 });
        return run;
    }
    ShownMovie& Show()
    {
        movie.ShowFrame();
        return shown.emplace(movie);
    }
    std::string Chars(SObject* node, int from, int to, const char16_t* separator = u"\n")
    {
        char16_t* units;
        bool newLineSeen;
        if (!node->GetStaticTextChars(from, to, separator, units, newLineSeen))
            return "failed";
        char* text = UTF16ToUTF8Dup(units);
        std::string out = text;
        FixedFree(text);
        FixedFree(units);
        return out;
    }
    static std::string Utf8(const ScriptStringRef& string)
    {
        char* text = string.Get()->DupUTF8();
        std::string out = text;
        FixedFree(text);
        return out;
    }

    SmallMovie movie;
    int font;
    std::optional<ShownMovie> shown;
};

constexpr TwipsRect kAll = { 0, 2400, 0, 1800 };

TEST_F(StaticTextTest, JoinsItsLines)
{
    movie.Place(movie.StaticText(kAll, { Line("abc", 400), Line("de", 400), Line("fgh", 900) }), 1);
    SObject* node = Show().Child(1);
    EXPECT_EQ(Chars(node, 0, INT32_MAX), "abcde\nfgh");
    EXPECT_EQ(Chars(node, 0, INT32_MAX, nullptr), "abcdefgh");
    EXPECT_EQ(Chars(node, 1, 3), "bcd");
    EXPECT_EQ(Chars(node, 4, 4), "e\n"); // ends its line
    EXPECT_EQ(Chars(node, 5, 5), "f");
    EXPECT_EQ(Chars(node, 6, 2), "g");
}

TEST_F(StaticTextTest, ReadsNoNumbersOfMoreThan32Bits)
{
    constexpr int kDefineText = 11;
    for (const uint8_t bits : { 8, 33 }) {
        SmallMovie own(10);
        const int letters = own.Font("Letters", { { 'a', 500, ShapeMaker() } }, 800, 200);
        const int text = own.Character(kDefineText,
            { 0, 0, 8, bits, 0x88, uint8_t(letters), uint8_t(letters >> 8), 200, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0 });
        own.Place(text, 1).ShowFrame();
        ShownMovie seen(own);
        char16_t* units = nullptr;
        bool newLineSeen;
        const bool isRead = seen.Child(1)->GetStaticTextChars(0, 9, nullptr, units, newLineSeen) && units && *units;
        FixedFree(units);
        EXPECT_EQ(isRead, bits <= 32);
    }
}

TEST_F(StaticTextTest, TellsWhereItsGlyphsAre)
{
    movie.Place(movie.StaticText(kAll, { Line("abc", 400, 1024) }), 1, 0, 200);
    SObject* node = Show().Child(1);
    // Em units are twips here.
    EXPECT_EQ(node->FindStaticGlyphNear(10, 100 + 600, 300, nullptr, nullptr), 11);
    int32_t distance = INT32_MAX;
    int nearest = -1;
    EXPECT_EQ(node->FindStaticGlyphNear(0, 2200, 600, &distance, &nearest), -1);
    EXPECT_EQ(nearest, 2);

    IntRect box;
    CharacterDef* fontDef = (*shown)->RootMovie()->FindCharacter(uint16_t(font));
    EXPECT_TRUE(node->GetGlyphBox(fontDef, 0, box));
    EXPECT_EQ(box, (IntRect { 0, 500, -800, 200 }));
    EXPECT_FALSE(node->GetGlyphBox(fontDef, 26, box));
    EXPECT_EQ(GlyphTables(fontDef).Character(25), 'z');
    EXPECT_EQ(GlyphTables(fontDef).Character(26), -1);
}

struct OldStaticTextTest : StaticTextTest {
    OldStaticTextTest()
        : StaticTextTest(7)
    {
    }
};

TEST_F(OldStaticTextTest, ShowsAllItsLines)
{
    movie.Place(movie.StaticText(kAll, { Line("a", 400), Line("b", 1000) }), 1);
    const MemorySurface& picture = Show().picture;
    for (const int y : { 15, 45 }) // the middle of each letter
        EXPECT_EQ(picture.At(8, y) & 0xffffff, 0u) << y;
    EXPECT_EQ(picture.At(8, 30) & 0xffffff, 0xffffffu);
}

TEST_F(StaticTextTest, SelectsGlyphs)
{
    movie.Place(movie.StaticText(kAll, { Line("abcd", 400) }), 1);
    SObject* node = Show().Child(1);
    node->SetTextSelected(4, 2, 5, true); // too far
    EXPECT_FALSE(node->IsTextRangeSelected(0, 3));
    node->SetTextSelected(4, 1, 2, true);
    EXPECT_TRUE(node->IsTextRangeSelected(0, 1));
    EXPECT_FALSE(node->IsTextRangeSelected(3, 3));
    EXPECT_NE(shown->Update(), "");
    node->SetTextSelected(4, 1, 2, true); // already
    EXPECT_EQ(shown->Update(), "");
}

TEST_F(StaticTextTest, SnapshotsAreOneText)
{
    movie.Place(movie.StaticText(kAll, { Line("hello", 400), Line("there", 900) }), 1);
    movie.Place(movie.Square(100, 0), 2);
    movie.Place(movie.StaticText(kAll, { Line("world", 1400) }), 3);
    Show();
    TextSnapshot* snapshot = TextSnapshot::Create((*shown).player, shown->Root());
    ASSERT_NE(snapshot, nullptr);
    EXPECT_EQ(snapshot->GetCharCount(), 15);
    EXPECT_EQ(Utf8(snapshot->GetText(3, 11, false)), "lotherewo");
    EXPECT_EQ(Utf8(snapshot->GetText(3, 11, true)), "lo\nthere\nwo");
    EXPECT_EQ(Utf8(snapshot->GetText(0, 100, false)), "hellothereworld");

    ScriptStringRef wanted;
    wanted.InitFromChars(shown->collector, "E", 10);
    EXPECT_EQ(snapshot->FindText(2, wanted, true), -1);
    EXPECT_EQ(snapshot->FindText(2, wanted, false), 7);
    EXPECT_EQ(snapshot->FindText(15, wanted, false), -1);

    snapshot->SetSelected(8, 11, true);
    EXPECT_TRUE(snapshot->GetSelected(0, 8));
    EXPECT_FALSE(snapshot->GetSelected(0, 7));
    EXPECT_EQ(Utf8(snapshot->GetSelectedText(false)), "rewo");
    EXPECT_EQ(Utf8(snapshot->GetSelectedText(true)), "re\nwo");
    snapshot->SetSelected(5, 2, true); // the end is raised to the start
    EXPECT_EQ(Utf8(snapshot->GetSelectedText(false)), "trewo");

    EXPECT_EQ(snapshot->HitTestTextNearPos(7, 19, 0), 0);
    EXPECT_EQ(snapshot->HitTestTextNearPos(100, 65, 0), -1);
    EXPECT_EQ(snapshot->HitTestTextNearPos(62, 65, 100), 14);
    ScriptObject* info = snapshot->GetTextRunInfo(4, 5);
    ASSERT_EQ(info->GetLength(), 2);
    ScriptValue first;
    info->GetElement(0, first);
    EXPECT_EQ(first.GetObject()->FindMemberByName("height")->GetNumber(), 20);
    EXPECT_EQ(first.GetObject()->FindMemberByName("matrix_a")->GetNumber(), 1);
    EXPECT_EQ(first.GetObject()->FindMemberByName("corner1x")->GetNumber(), 5 + 40 + 400 * 500 / 1024 / 20.0);

    // A second one begins without a selection.
    TextSnapshot::Create((*shown).player, shown->Root());
    EXPECT_FALSE(snapshot->GetSelected(0, 14));
}

TEST_F(StaticTextTest, SnapshotsWithoutTextAreEmpty)
{
    movie.Place(movie.Square(100, 0), 2);
    Show();
    TextSnapshot* snapshot = TextSnapshot::Create((*shown).player, shown->Root());
    ASSERT_NE(snapshot, nullptr);
    EXPECT_EQ(snapshot->GetCharCount(), 0);
    EXPECT_EQ(Utf8(snapshot->GetText(0, 5, true)), "");
    EXPECT_EQ(snapshot->HitTestTextNearPos(0, 0, 100), -1);
}

} // namespace

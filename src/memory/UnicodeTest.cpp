#include "memory/Unicode.h"
#include "memory/HeapText.h"
#include "memory/ZyrelFileString.h"
#include "tools/testkit/HeapTest.h"

#include <random>
#include <string>

class UnicodeTest : public HeapTest { };

static std::string Take(char* text)
{
    const std::string copy = text;
    FixedFree(text);
    return copy;
}

static std::u16string Take(char16_t* text)
{
    const std::u16string copy = text;
    FixedFree(text);
    return copy;
}

TEST_F(UnicodeTest, ReadsUTF8)
{
    const struct {
        std::string bytes;
        std::u16string units;
        bool comesBack;
    } cases[] = {
        { "abc", u"abc", true },
        { "\xc3\xa9\xe2\x82\xac", u"\u00e9\u20ac", true },
        { "\xf0\x9f\x98\x80!", u"\U0001f600!", true },
        { "\xed\xa0\x80", { 0xd800 }, true },        // a surrogate by itself
        { "a\xe2\x82", { 'a', 0xe2, 0x82 }, false }, // ends inside a sequence
        { "\xc3", { 0xc3 }, false },
        { "\xc0\x80\xe0\x80\x80", { 0xc0, 0x80, 0xe0, 0x80, 0x80 }, false }, // longer than needed
        { "\xf4\x90\x80\x80", { 0xf4, 0x90, 0x80, 0x80 }, false },           // above the last character
        { "\xff\xc3(", { 0xff, 0xc3, '(' }, false },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.bytes));
        // Exactly as long as the text, so that a read beyond it is found.
        std::vector<char> bytes(c.bytes.begin(), c.bytes.end());
        const int needed = UTF8ToUTF16(bytes.data(), int(bytes.size()), nullptr, 0);
        std::u16string units(size_t(needed), 0);
        EXPECT_EQ(UTF8ToUTF16(bytes.data(), int(bytes.size()), units.data(), needed), needed);
        EXPECT_EQ(units, c.units);
        EXPECT_EQ(Take(UTF8ToUTF16Dup(c.bytes.c_str())), c.units);
        if (c.comesBack) {
            EXPECT_EQ(Take(UTF16ToUTF8Dup(c.units.c_str())), c.bytes);
        }
    }
}

TEST_F(UnicodeTest, StopsWhereTheRoomEnds)
{
    char16_t out[4] = { 9, 9, 9, 9 };
    EXPECT_EQ(UTF8ToUTF16("ab\U0001f600", -1, out, 3), 2); // no half of a pair
    EXPECT_EQ(out[2], 0);
    EXPECT_EQ(UTF8ToUTF16("abc", -1, out, 3), 3);
    EXPECT_EQ(out[3], 9);
}

TEST_F(UnicodeTest, AnyUnitsComeBack)
{
    std::mt19937 random(1);
    const char16_t interesting[]
        = { 1, 0x7f, 0x80, 0x7ff, 0x800, 0xd7ff, 0xd800, 0xdbff, 0xdc00, 0xdfff, 0xe000, 0xffff };
    for (int i = 0; i < 2000; i++) {
        std::u16string units;
        for (uint32_t n = random() % 12; n > 0; n--)
            units += random() % 2 ? interesting[random() % std::size(interesting)] : char16_t(random() % 0xffff + 1);
        char* const text = UTF16ToUTF8Dup(units.c_str());
        ASSERT_EQ(Take(UTF8ToUTF16Dup(text)), units) << "case " << i;
        FixedFree(text);
    }
}

// Long plain parts are taken many characters at once, short ones never.
TEST_F(UnicodeTest, LongTextsAreReadLikeTheirPieces)
{
    std::mt19937 random(2);
    for (int i = 0; i < 500; i++) {
        std::u16string units;
        std::string bytes;
        for (int n = int(random() % 40); n > 0; n--) {
            std::u16string piece(1 + random() % 8, char16_t('a' + random() % 26));
            if (random() % 6 == 0)
                piece.back() = u"\u00e9\u20ac\u05d0\x7f\x80"[random() % 5];
            units += piece;
            bytes += Take(UTF16ToUTF8Dup(piece.c_str()));
        }
        ASSERT_EQ(Take(UTF16ToUTF8Dup(units.data(), units.size(), false)), bytes);
        ASSERT_EQ(Take(UTF8ToUTF16Dup(bytes.c_str())), units);
    }
}

TEST_F(UnicodeTest, DecodesByKind)
{
    EXPECT_EQ(Take(DecodeToUTF8("\0A\x20\xac\0", 5, kTextUTF16BigEndian)), "A\u20ac"); // half a unit is left over
    EXPECT_EQ(Take(DecodeToUTF8(u"A\u20ac", -1, kTextUTF16LittleEndian)), "A\u20ac");
    EXPECT_EQ(Take(DecodeToUTF8("\u00e9x", 2, kTextUTF8)), "\u00e9");
    EXPECT_EQ(Take(DecodeToUTF8(nullptr, -1, kTextUTF8)), "");
    EXPECT_EQ(Take(DecodeToUTF8("\xe9", -1, kTextWestern)), "\u00e9");
    EXPECT_EQ(Take(DecodeToUTF8("\x82\xa0x", 2, kTextJapanese)), "\u3042");
    EXPECT_EQ(Take(DecodeToUTF8("\u3042", -1, kTextAnsi)), "\u3042");
    EXPECT_EQ(Take(DecodeToUTF8("\xe9", -1, kTextSystem)), "\u00e9"); // an old text, no valid UTF-8
    EXPECT_EQ(Take(DecodeToUTF8("x", -1, 7)), "");
    EXPECT_EQ(Take(ConvertUtf8ToSystemCodePage("plain")), "plain");
    EXPECT_EQ(Take(ConvertUtf8ToSystemCodePage("\u00e9")), "\u00e9");
    EXPECT_EQ(Take(ConvertUtf8ToSystemCodePage(nullptr)), "");
}

TEST_F(UnicodeTest, ComparesUnits)
{
    EXPECT_EQ(WStrCmp(u"ab", u"ab"), 0);
    EXPECT_EQ(WStrCmp(u"b", u"a"), 1);
    EXPECT_LT(WStrCmp(u"a", u"ab"), 0);
    EXPECT_EQ(WStrNCmp(u"abc", u"abd", 2), 0);
    EXPECT_EQ(WStrNCmpNoCase(u"aB\u00e9c", u"Ab\u00c9C", 9), 0);
    EXPECT_EQ(WideStrLen(u"abc"), 3);
}

TEST_F(UnicodeTest, FileStringSplitsAndJoins)
{
    ZyrelFileString path("C:\\a\\b.txt"), name;
    EXPECT_TRUE(path.SplitPath(&name));
    EXPECT_STREQ(path.GetUTF8(), "C:\\a");
    EXPECT_STREQ(name.GetUTF8(), "b.txt");
    EXPECT_FALSE(name.SplitPath());
    EXPECT_STREQ(name.GetUTF8(), "b.txt");
    path.AppendPath("c");
    path.AppendPath("d");
    path.AppendPath(path);
    EXPECT_STREQ(path.GetUTF8(), "C:\\a\\c\\d\\C:\\a\\c\\d");
    EXPECT_FALSE(path.RemoveTrailingChar('x'));
    EXPECT_FALSE(path.RemoveTrailingChar(0));
    EXPECT_TRUE(path.RemoveTrailingChar('d'));
    EXPECT_STREQ(path.GetUTF8(), "C:\\a\\c\\d\\C:\\a\\c\\");
}

TEST_F(UnicodeTest, FileStringFormsAgree)
{
    ZyrelFileString path("\u00e9");
    EXPECT_EQ(std::u16string(path.GetUTF16()), u"\u00e9");
    path.SetUTF16(path.GetUTF16());
    EXPECT_STREQ(path.GetUTF8(), "\u00e9");
    path.SetPlatformChars(path.GetPlatformChars());
    EXPECT_STREQ(path.GetUTF8(), "\u00e9");
    const ZyrelFileString copy = path;
    path.SetUTF8("");
    EXPECT_TRUE(path.IsEmpty());
    EXPECT_STREQ(path.GetPlatformChars(), "");
    EXPECT_EQ(std::u16string(copy.GetUTF16()), u"\u00e9");
}

TEST_F(UnicodeTest, HeapTextOwnsItsUnits)
{
    HeapText text;
    text.Set(u"abcd", 3);
    const HeapText copy = text;
    text.Set(text.units + 1, 2);
    EXPECT_EQ(std::u16string(text.units), u"bc");
    text.Set(text.units, 0);
    EXPECT_EQ(text.units, nullptr);
    EXPECT_EQ(copy.length, 3);
    EXPECT_EQ(std::u16string(copy.units), u"abc");
}

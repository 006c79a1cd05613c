#include "memory/CharString.h"
#include "tools/testkit/HeapTest.h"

#include <climits>
#include <functional>
#include <string>

class CharStringTest : public HeapTest { };

TEST_F(CharStringTest, Appends)
{
    const struct {
        std::function<void(CharString&)> build;
        const char* text;
    } cases[] = {
        { [](CharString& s) { s.AppendInt(-255, 10); }, "-255" },
        { [](CharString& s) { s.AppendInt(INT_MIN); }, "-2147483648" },
        { [](CharString& s) { s.AppendInt(255, 16); }, "ff" },
        { [](CharString& s) { s.AppendInt(-1, 2); }, "11111111111111111111111111111111" },
        { [](CharString& s) { s.AppendInt(0, 2); }, "0" }, { [](CharString& s) { s.AppendInt(1, 1); }, "" },
        { [](CharString& s) { s.AppendInt(1, 37); }, "" }, { [](CharString& s) { s.AppendPadded(7, 3); }, "007" },
        { [](CharString& s) { s.AppendPadded(1234, 3); }, "1234" },
        { [](CharString& s) { s.AppendHexByte(0x1ab); }, "AB" },
        { [](CharString& s) { s.Append(static_cast<const char*>(nullptr)); }, "" },
        { [](CharString& s) { s.AppendN("abc", 2); }, "ab" }, { [](CharString& s) { s.AppendN("abc", 9); }, "abc" },
        { [](CharString& s) { s.AppendEscaped("a b/\u00e9", 6, true, false); }, "a+b%2F%C3%A9" },
        { [](CharString& s) { s.AppendEscaped("a b", 6, false, true); }, "a%20b" },
        { [](CharString& s) { s.Format("%2:%b:%s", 5, 1, "x"); }, "05:t:x" },
        { [](CharString& s) { s.Format("%b%%%c%s|%3|%3|", 0, 'c', nullptr, "JanFebMar", 2, "JanFebMar", 3); },
            "f%c|Mar||" },
        { [](CharString& s) { s.Format("%u %x %05.1f %-4d| %*d %lld", -1, 255, 2.25, 7, 4, 5, 1LL << 40); },
            "4294967295 ff 002.2 7   |    5 1099511627776" },
        { [](CharString& s) { s.Format("100%"); }, "100%" },
        { [](CharString& s) { s.Format("%n", nullptr); }, "%n" }, // never writes
    };
    for (const auto& c : cases) {
        CharString s;
        c.build(s);
        EXPECT_STREQ(s.Text(), c.text);
        EXPECT_EQ(s.Length(), int(strlen(c.text)));
    }
}

TEST_F(CharStringTest, TakesItsOwnTextAsArgument)
{
    CharString s("0123456789");
    std::string expected = s.Text();
    while (expected.size() < 5000) {
        s.Append(s.Text());
        expected += expected;
        ASSERT_EQ(s.Text(), expected);
    }
    s.Append(s.Text() + 5100);
    expected += expected.substr(5100);
    EXPECT_EQ(s.Text(), expected);
    s.Assign(s.Text() + 3, 5);
    EXPECT_STREQ(s.Text(), "34567");
    s.Format("<%s>", s.Text());
    s.AppendFormat("%s", s.Text());
    EXPECT_STREQ(s.Text(), "<34567><34567>");
    s = s;
    EXPECT_STREQ(s.Text(), "<34567><34567>");
}

TEST_F(CharStringTest, CutsAndFolds)
{
    const CharString s("abcd");
    const struct {
        int start, end;
        const char* part;
    } cases[] = { { 1, 2, "bc" }, { 2, -1, "cd" }, { -5, 0, "a" }, { 3, 99, "d" }, { 2, 1, "" }, { 4, -1, "" },
        { 0, -2, "" } };
    for (const auto& c : cases)
        EXPECT_STREQ(s.Substring(c.start, c.end).Text(), c.part) << c.start << " " << c.end;

    CharString t("\u00c4 ABC \t\r\n");
    t.TrimRight();
    t.ToLower();
    EXPECT_STREQ(t.Text(), "\u00c4 abc");
    t.Truncate(99);
    EXPECT_EQ(t.Length(), 6);
    t.Truncate(2);
    EXPECT_STREQ(t.Text(), "\u00c4");
}

TEST_F(CharStringTest, TellsAFreedStringFromAnEmptyOne)
{
    CharString empty, freed;
    freed.Free();
    EXPECT_TRUE(empty.Equals(""));
    EXPECT_FALSE(freed.Equals(""));
    EXPECT_TRUE(freed.Equals(static_cast<const char*>(nullptr)));
    EXPECT_FALSE(empty.Equals(static_cast<const char*>(nullptr)));
    EXPECT_TRUE(empty.Equals(freed));
    EXPECT_STREQ(freed.Text(), "");
    char* const copy = freed.Duplicate();
    EXPECT_STREQ(copy, "");
    FixedFree(copy);
    freed.ToLower();
    freed.TrimRight();
    freed.Append("x");
    EXPECT_TRUE(freed.Equals("x"));
    EXPECT_FALSE(freed.Equals(CharString("X")));
}

TEST_F(CharStringTest, CFunctions)
{
    EXPECT_EQ(DupCString(nullptr), nullptr);
    EXPECT_EQ(ConcatCStrings("a", nullptr), nullptr);
    char* const copy = DupCString("abc", 2);
    char* const joined = ConcatCStrings(copy, "z");
    EXPECT_STREQ(joined, "abz");
    FixedFree(joined);
    FixedFree(copy);

    EXPECT_TRUE(CStringsEqualNoCase("onLoad", "ONLOAD"));
    EXPECT_FALSE(CStringsEqualNoCase("a", "ab"));
    EXPECT_FALSE(CStringsEqualNoCase(nullptr, nullptr));
    EXPECT_LT(StrCmpNoCase("_", "a"), 0);
    EXPECT_GT(StrCmpNoCase("\xe9", "z"), 0); // bytes count as unsigned
    EXPECT_EQ(StrNCmpNoCase("abX", "ABy", 2), 0);
    EXPECT_STREQ(SkipPrefixNoCase("ASFunction:go", "asfunction:"), "go");
    EXPECT_EQ(SkipPrefixNoCase("as", "asfunction:"), nullptr);

    const struct {
        const char* text;
        int value;
    } numbers[] = { { "12a", 12 }, { "-7", -7 }, { "x", 0 }, { "-", 0 }, { "+1", 0 }, { "2147483647", INT_MAX },
        { "2147483648", INT_MAX }, { "-2147483648", INT_MIN }, { "-99999999999999999999999", INT_MIN } };
    for (const auto& c : numbers)
        EXPECT_EQ(ParseDecimalInt(c.text), c.value) << c.text;

    uint8_t byte = 0;
    EXPECT_EQ(ParseHexByte("fA", &byte), 2);
    EXPECT_EQ(byte, 0xfa);
    EXPECT_EQ(ParseHexByte("7", &byte), 1);
    EXPECT_EQ(ParseHexByte("g1", &byte), 0);
    EXPECT_FALSE(IsAsciiLetter('[') || IsAsciiLetter('`') || IsAsciiLetter('{') || IsAsciiLetter('\xc1'));
}

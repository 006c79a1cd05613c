#include "net/XMLTextParser.h"

#include "memory/PageHeap.h"

#include <cstring>
#include <gtest/gtest.h>
#include <string>

namespace {

// "1:a[b=c] 3:text -1": each token's kind and what it holds, then the result that ended it.
std::string Read(
    const char* text, int swfVersion = 8, bool ignoreWhite = false, const XMLTextOptions* options = nullptr)
{
    XMLTextParser parser(text, int(strlen(text)), swfVersion, nullptr, ignoreWhite, options);
    XMLToken token;
    std::string all;
    for (;;) {
        const int result = parser.GetNext(token);
        if (result != XMLTextParser::kToken)
            return all + std::to_string(result);
        all += std::to_string(token.kind) + ":" + (token.isEndTag ? "/" : "") + token.name.Text() + token.text.Text();
        for (const auto* attribute = token.attributes; attribute; attribute = attribute->next)
            all += std::string("[") + attribute->name.Text() + "=" + attribute->value.Text() + "]";
        all += token.isEmpty ? "/ " : token.hasReferences ? "& " : " ";
    }
}

TEST(XMLTextParser, TakesTextsApart)
{
    const bool hasHeap = PageHeap::Get() || PageHeap::Create();
    ASSERT_TRUE(hasHeap);
    const struct {
        const char* text;
        const char* tokens;
    } cases[] = {
        { "<a b='1' c = \"&lt;&#65;&#x42;&who;&amp;lt;\"/>", "1:a[b=1][c=<AB&who;&lt;]/ -1" },
        { "<?xml version='1.0'?><!DOCTYPE a [<!ENTITY x 'y'>]><a>&x;</a>",
            "4:<?xml version='1.0'?> 5:<!DOCTYPE a [<!ENTITY x 'y'>]> 1:a 3:&x;& 1:/a -1" },
        { "<a><!-- <b> --> <![CDATA[<&>]]></a>", "1:a 3:  6:<&> 1:/a -1" },
        { "", "-1" },
        { "<![CDATA[x]]", "-2" },
        { "<?x", "-3" },
        { "<!DOCTYPE a [>", "-4" },
        { "x<!-- --", "3:x -5" },
        { "<", "-6" },
        { "<a", "-6" },
        { "<a b=c>", "-6" },
        { "<a b>", "-6" },
        { "<a b='c>", "-8" },
        { "<a b='&#1114112;&#xd800;&#0;&#'/>", "1:a[b=&#1114112;&#xd800;&#0;&#]/ -1" },
    };
    for (const auto& c : cases)
        EXPECT_EQ(Read(c.text), c.tokens) << c.text;
    EXPECT_EQ(Read("<a b='1\n2'>", 6), "-8");
    EXPECT_EQ(Read("<a b='1\n2'>", 7), "1:a[b=1\n2] -1");
    EXPECT_EQ(Read(" <a> \n</a> b ", 8, true), "1:a 1:/a 3: b  -1");

    const XMLTextOptions html = { true, true, true };
    EXPECT_EQ(Read("<a B=c d>x  &lt;\n\ny", 8, false, &html), "1:a[B=c][d=] 3:x < y -1");
}

TEST(XMLTextParser, FindsAttributes)
{
    PageHeap::Create(); // unless another test has
    const char* text = "<a n='12.5' N='99999999999' m='x'>";
    XMLTextParser parser(text, int(strlen(text)), 8, nullptr, false);
    XMLToken token;
    ASSERT_EQ(parser.GetNext(token), XMLTextParser::kToken);
    int integer = 0;
    double number = 0;
    EXPECT_TRUE(token.GetInteger("n", integer));
    EXPECT_EQ(integer, 12);
    EXPECT_TRUE(token.GetNumber("n", number));
    EXPECT_EQ(number, 12.5);
    EXPECT_FALSE(token.GetInteger("N", integer));
    EXPECT_FALSE(token.GetInteger("m", integer));
    EXPECT_FALSE(token.Find("M"));
}

} // namespace

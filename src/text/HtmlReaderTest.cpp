#include "text/FieldFixture.h"

#include <gtest/gtest.h>

namespace {

// Each run of one format: its text and what sets it apart.
std::string Runs(const RichEdit& edit)
{
    std::string out;
    std::string before;
    for (int i = 0; i < edit.GetTextLength(); i++) {
        const TextFormatRecord& format = edit.FormatAt(i);
        std::string look = std::to_string(format.height / -20);
        for (const auto& [bit, name] :
            { std::pair(kFormatBold, "b"), { kFormatItalic, "i" }, { kFormatUnderline, "u" } })
            look += format.flags & bit ? name : "";
        if (format.color != 0xff000000)
            look += "#" + std::to_string(format.color & 0xffffff);
        look += format.url.Text();
        if (look != before)
            out += (i ? " " : "") + look + ":";
        before = look;
        out += edit.GetCharAt(i) == '\n' ? '/' : char(edit.GetCharAt(i));
    }
    return out;
}

TEST(HtmlReader, FormatsText)
{
    const struct {
        const char* html;
        int flags;
        const char* runs;
    } cases[] = {
        { "ab<b>c<i>d</i></b>e", 0, "51:ab 51b:c 51bi:d 51:e" },
        { "<p>a</p><p>b</p>", RichEdit::kMultiline, "51:a/b/" },
        { "<p>a</p><p>b</p>", 0, "51:ab" },
        { "a<br>b<br/>c", RichEdit::kMultiline, "51:a/b/c" },
        { "<font size='+2' color='#0000ff'>a</font>b", 0, "53#255:a 51:b" },
        { "<FONT SIZE=\"200\">a</FONT>", 0, "127:a" },
        { "<a href='x'><u>a</u></a>b", 0, "51ux:a 51:b" },
        { "a<li>b</li>c", RichEdit::kMultiline, "51:a/b/c" },
        { "</b></p>a<b>b</i>c<nothing>d", 0, "51:a 51b:bcd" },
        { "a&lt;b", 0, "51:a<b" },
        { "", 0, "" },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.html);
        const ShownField field({ .flags = int(RichEdit::kHtml) | c.flags, .text = c.html }, { 0, 2000, 0, 1000 });
        EXPECT_EQ(Runs(*field.edit), c.runs);
    }
}

// Each letter has a format of its own, which is written within that of the letter before.
TEST(HtmlReader, ReadsWhatIsWrittenOfManyFormats)
{
    std::string html;
    for (int i = 1; i <= 1000; i++)
        html += "<font color='#" + std::to_string(100000 + i) + "'>a</font>";
    const ShownField field({ .flags = int(RichEdit::kHtml), .text = html.c_str() }, { 0, 2000, 0, 1000 });
    const std::string written = field.edit->GetHtmlText().Text();
    int depth = 0, deepest = 0;
    for (size_t i = 0; i < written.size(); i++) {
        depth += int(written.compare(i, 5, "<FONT") == 0) - int(written.compare(i, 6, "</FONT") == 0);
        deepest = std::max(deepest, depth);
    }
    EXPECT_LT(deepest, 300);
    const ShownField again({ .flags = int(RichEdit::kHtml), .text = written.c_str() }, { 0, 2000, 0, 1000 });
    EXPECT_EQ(Runs(*again.edit), Runs(*field.edit));
}

TEST(HtmlReader, FormatsParagraphs)
{
    const ShownField field(
        { .flags = int(RichEdit::kHtml | RichEdit::kMultiline),
            .text = "<p align='center'>a</p><textformat leftmargin='5' tabstops='10,x'>b</textformat>" },
        { 0, 2080, 0, 4000 });
    EXPECT_EQ(field.Lines(), "a/|b");
    EXPECT_EQ(field.edit->columns.CharX(0, 0), 40 + 750);
    EXPECT_EQ(field.edit->columns.CharX(1, 0), 40 + 100);
}

// What is the same as before is neither read nor written again; with other text between it is.
TEST(Html, MoreOfItGivesTheSameAsTheWhole)
{
    constexpr const char* kPieces[] = { "a", "b c", "<b>", "</b>", "<p>", "</p>", "<br>", "<li>", "</li>", "\r",
        "<font size='20'>", "</font>", "<textformat indent='5'>", "</textformat>", "<p align='right'>d</p>", "<!--",
        "-->", "<a href='x'>", "</a>", "&lt;", "<" };
    std::mt19937 random(1);
    for (const int version : { 7, 8, 10 }) {
        const TextField multiline = { .flags = int(RichEdit::kHtml | RichEdit::kWordWrap | RichEdit::kMultiline) };
        ShownField more(multiline, { 0, 4080, 0, 2080 }, version), whole(multiline, { 0, 4080, 0, 2080 }, version);
        std::string html;
        for (int i = 0; i < 500; i++) {
            if (random() % 4)
                html = more.edit->GetHtmlText().Text();
            if (html.size() > 1000)
                html.resize(random() % html.size());
            for (int n = int(random() % 4); n > 0; n--)
                html += kPieces[random() % std::size(kPieces)];
            if (html == more.edit->GetHtmlText().Text())
                continue; // it isn't read at all
            more.edit->SetTextOrHtml(html.c_str(), true);
            whole.edit->SetText("other");
            whole.edit->SetTextOrHtml(html.c_str(), true);
            ASSERT_STREQ(more.edit->GetHtmlText().Text(), whole.edit->GetHtmlText().Text()) << html;
            ASSERT_EQ(more.Lines(), whole.Lines()) << html;
            if (random() % 8 == 0) {
                const int at = int(random() % unsigned(more.edit->GetTextLength() + 1));
                for (ShownField* field : { &more, &whole })
                    field->edit->ReplaceText(at, at + 1, u"xy", 2);
            }
        }
    }
}

// Where words longer than a line are cut follows from the text's first characters.
TEST(Html, MoreOfItCutsLongWordsAsInTheWhole)
{
    constexpr const char* kPieces[] = { "a", "bbbbbbbbbb", "cccccccccccccccccccccccccccccc", " ", "<br>", "<br>",
        "<font size='10'>dddddddddddddddddddd</font>", "<font size='60'>eeeeeeeeee</font>" };
    std::mt19937 random(1);
    const TextField multiline = { .flags = int(RichEdit::kHtml | RichEdit::kWordWrap | RichEdit::kMultiline) };
    ShownField more(multiline, { 0, 4080, 0, 2080 }, 8), whole(multiline, { 0, 4080, 0, 2080 }, 8);
    std::string html;
    for (int i = 0; i < 400; i++) {
        if (html.size() > 1500)
            html.resize(random() % html.size());
        for (int n = int(random() % 6); n > 0; n--)
            html += kPieces[random() % std::size(kPieces)];
        more.edit->SetTextOrHtml(html.c_str(), true);
        whole.edit->SetText("other");
        whole.edit->SetTextOrHtml(html.c_str(), true);
        ASSERT_EQ(more.Lines(), whole.Lines()) << html;
    }
}

} // namespace

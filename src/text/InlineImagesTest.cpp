#include "text/FieldFixture.h"
#include "tools/testkit/PictureTest.h"

#include <gtest/gtest.h>

namespace {

constexpr int kFlags = RichEdit::kHtml | RichEdit::kWordWrap | RichEdit::kMultiline;

// Six characters wide; a line is 50 pixels high.
ShownField MakeField(int swfVersion = 10)
{
    return ShownField({ .flags = kFlags }, { 0, 80 + 6 * ShownField::kWidth, 0, 6000 }, swfVersion);
}

std::string Clips(const SObject& field)
{
    std::string out;
    for (const SObject* child = field.firstChild; child; child = child->nextSibling) {
        if (child->depth < 10000)
            out += (out.empty() ? "" : " ") + std::to_string(child->matrix.tx / 20) + ","
                + std::to_string(child->matrix.ty / 20);
    }
    return out;
}

TEST(InlineImages, StandBesideTheText)
{
    const struct {
        const char* html;
        int swfVersion;
        const char* lines;
        const char* clips;
    } cases[] = {
        { "ab cd ef gh", 10, "ab cd |ef gh", "" },
        { "<img src='icon' width='50' height='40'>ab cd ef gh", 10, " ab |cd ef |gh", "2,2" },
        { "<img src='icon' align='right' width='50' height='40'>ab cd ef gh", 10, " ab |cd ef |gh", "104,2" },
        { "ab <img src='icon' width='50' height='40'>cd ef gh", 10, "ab  |cd |ef gh", "2,52" },
        { "<img src='icon' width='50' height='40'><img src='icon' width='25' height='90'>ab cd ef gh", 10,
            "  ab |cd |ef gh", "2,2 2,52" },
        { "<img src='icon' width='50' height='40'>ab", 6, "ab", "" },
        { "<img src='nothing'>ab", 10, " ab", "" },
        { "<img>ab", 10, "ab", "" },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.html);
        const ShownField field = MakeField(c.swfVersion);
        field.edit->SetHtml(c.html);
        EXPECT_EQ(field.Lines(), c.lines);
        EXPECT_EQ(Clips(*field.node), c.clips);
    }
}

TEST(InlineImages, ComeBackAsTheyWereAndGoWithTheirText)
{
    const ShownField field = MakeField();
    const char* const html
        = "a<a href='x'><img src='icon' id='one' hspace='3' alt='\"'></a><img src='icon'><img src='icon'>";
    field.edit->SetHtml(html);
    const CharString written = field.edit->GetHtmlText();
    EXPECT_STREQ(written.Text(),
        "<P ALIGN=\"LEFT\"><FONT FACE=\"Letters\" SIZE=\"51\" COLOR=\"#000000\" LETTERSPACING=\"0\" KERNING=\"0\">a"
        "<FONT SIZE=\"2\"><A HREF=\"x\" TARGET=\"\"><IMG SRC=\"icon\" ALT=\"&quot;\" ID=\"one\" HSPACE=\"3\"></A>"
        "<IMG SRC=\"icon\"><IMG SRC=\"icon\"></FONT></FONT></P>");
    field.edit->SetHtml(written.Text());
    EXPECT_STREQ(field.edit->GetHtmlText().Text(), written.Text());
    EXPECT_EQ(Clips(*field.node), "5,51 2,71 2,91");
    EXPECT_TRUE(field.edit->HasLinkAtPoint(200, 1200));

    field.edit->DeleteText(1, 2);
    field.edit->ReplaceText(0, 0, u"bc", 2);
    field.edit->selection.Set(0, 0);
    EXPECT_EQ(Clips(*field.node), "2,52 2,72");
    field.edit->SetText("");
    EXPECT_EQ(field.node->firstChild, nullptr);
}

TEST(InlineImages, FitIntoFieldsThatSizeThemselves)
{
    for (const int version : { 10, 11 }) {
        ShownField field({ .flags = RichEdit::kHtml | RichEdit::kReadOnly, .text = "" }, { 0, 200, 0, 200 }, version);
        field.edit->SetAutoSize(RichEdit::AutoSize::left);
        field.edit->SetHtml("<img src='icon' width='50' height='70' hspace='5' vspace='4'>a");
        IntRect frame;
        field.edit->GetBounds(frame);
        EXPECT_EQ(frame.Height(), (70 + 2 * 4) * 20);
        EXPECT_EQ(frame.Width() >= (50 + 2 * 5) * 20, version == 11);
    }
}

TEST(InlineImages, AreSeenInsideOfTheFrame)
{
    ShownField field = MakeField();
    field.edit->SetHtml("ab <img src='icon' width='30' height='60'>cd ef gh ab cd ef gh");
    field.node->SetDirty(SObject::kChanged);
    field.shown->Update();
    EXPECT_PICTURE(field.shown->picture, "picture-in-text");
}

} // namespace

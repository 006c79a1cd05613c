#include "text/HtmlWriter.h"

#include "SurrogatePairs.h"
#include "memory/CStrings.h"
#include "memory/Unicode.h"
#include "player/CorePlayer.h"
#include "player/script/ScriptValues.h"
#include "text/RichEdit.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

class Writer {
public:
    Writer(RichEdit& field, WrittenHtml& out)
        : m_field(field)
        , m_version(field.GetSwfVersion())
        , m_known(out)
        , m_out(out.html)
    {
    }
    void Write();

private:
    void Add(const char* text) { AddBytes(text, int(strlen(text))); }
    void AddBytes(const char* bytes, int count) { std::copy_n(bytes, count, m_out.Insert(m_out.Count(), count)); }
    void AddAttribute(const char* name, const char* value);
    void AddAttribute(const char* name, int value);
    void AddUnit(char16_t unit, char16_t next);
    void BeginParagraph(const ParagraphFormat& format);
    void EndParagraph();
    void EndTextFormat();
    void BeginRun(const TextFormatRecord& format, const TextFormatRecord* before);
    void EndRun(const TextFormatRecord& format);
    void BeginFont(const TextFormatRecord& format, const TextFormatRecord* before);
    void EndFonts(int kept);

    RichEdit& m_field;
    const int m_version;
    WrittenHtml& m_known;
    PlainArray<char>& m_out;
    PlainArray<const TextFormatRecord*> m_fonts; // open, the innermost last
    bool m_isItem = false;
    bool m_hasTextFormat = false;
};

void Writer::AddAttribute(const char* name, const char* value)
{
    Add(" ");
    Add(name);
    Add("=\"");
    for (; *value; value++) {
        if (*value == '"')
            Add("&quot;");
        else
            AddBytes(value, 1);
    }
    Add("\"");
}

void Writer::AddAttribute(const char* name, int value)
{
    CharString text;
    text.AppendInt(value);
    AddAttribute(name, text.Text());
}

void Writer::AddUnit(char16_t unit, char16_t next)
{
    static constexpr struct {
        char16_t unit;
        const char* entity;
    } kEntities[] = { { '&', "&amp;" }, { '"', "&quot;" }, { '\'', "&apos;" }, { '<', "&lt;" }, { '>', "&gt;" },
        { 0xa0, "&nbsp;" } };
    const bool isPlain = unit == ' ' || (unit > '>' && unit < 0x80);
    for (const auto& known : kEntities) {
        if (!isPlain && known.unit == unit) {
            Add(known.entity);
            return;
        }
    }
    char bytes[8];
    AddBytes(bytes, EncodeUTF8Char(unit, next, bytes));
}

void Writer::EndTextFormat()
{
    if (m_hasTextFormat)
        Add("</TEXTFORMAT>");
    m_hasTextFormat = false;
}

void Writer::BeginParagraph(const ParagraphFormat& format)
{
    static constexpr const char* kAlignments[] = { "LEFT", "RIGHT", "CENTER", "JUSTIFY" };
    const struct {
        const char* name;
        int32_t twips;
    } lengths[] = { { "LEFTMARGIN", format.leftMargin }, { "RIGHTMARGIN", format.rightMargin },
        { "INDENT", format.indent }, { "LEADING", format.leading }, { "BLOCKINDENT", format.blockIndent } };
    if (m_version >= 6) {
        EndTextFormat();
        const auto isSet = [](const auto& length) { return length.twips != 0; };
        if (std::any_of(std::begin(lengths), std::end(lengths), isSet) || format.tabStops.Count() > 0) {
            m_hasTextFormat = true;
            Add("<TEXTFORMAT");
            for (const auto& length : lengths) {
                if (length.twips != 0)
                    AddAttribute(length.name, length.twips / 20);
            }
            if (format.tabStops.Count() > 0) {
                CharString stops;
                for (const int32_t stop : format.tabStops) {
                    stops.Append(stops.IsEmpty() ? "" : ",");
                    stops.AppendInt(stop);
                }
                AddAttribute("TABSTOPS", stops.Text());
            }
            Add(">");
        }
    }
    m_isItem = m_version >= 6 && format.bullet;
    if (m_isItem) {
        Add("<LI>");
        return;
    }
    Add("<P");
    AddAttribute("ALIGN", kAlignments[int(format.align)]);
    Add(">");
}

void Writer::EndParagraph()
{
    EndFonts(0);
    Add(m_isItem ? "</LI>" : "</P>");
}

void Writer::EndFonts(int kept)
{
    for (; m_fonts.Count() > kept; m_fonts.Remove(m_fonts.Count() - 1, 1))
        Add("</FONT>");
}

void Writer::BeginFont(const TextFormatRecord& format, const TextFormatRecord* before)
{
    constexpr int kDeepest = 256;
    const char* const face = format.font->NameFor(m_version).Text();
    const bool newFace = !before || !CStringsEqualNoCase(face, before->font->NameFor(m_version).Text());
    const bool newSize = !before || format.height != before->height;
    const bool newColor = !before || format.color != before->color;
    const bool newSpacing = !before || format.letterSpacing != before->letterSpacing;
    const bool newKerning = !before || ((format.flags ^ before->flags) & kFormatKerning);
    if (!newFace && !newSize && !newColor && !newSpacing && !newKerning)
        return;
    for (int i = m_fonts.Count() - 1; i >= 0; i--) {
        if (m_fonts[i] == &format) {
            EndFonts(i + 1);
            return;
        }
    }
    if (m_fonts.Count() == kDeepest)
        EndFonts(0); // the differences below would no longer be those to the open one
    if (m_fonts.Count() == 0 && before) {
        BeginFont(format, nullptr);
        return;
    }
    m_fonts.Add(&format);
    Add("<FONT");
    if (newFace)
        AddAttribute("FACE", face);
    if (newSize)
        AddAttribute("SIZE", format.height < 0 ? format.height / -20 : format.height / 10);
    if (newColor) {
        char color[8];
        snprintf(color, sizeof color, "#%06X", unsigned(format.color & 0xffffff));
        AddAttribute("COLOR", color);
    }
    if (newSpacing) {
        CharString spacing;
        CorePlayer* const player = m_field.GetPlayer();
        player->values.ToStringInto(ScriptValue().InitDouble(format.letterSpacing / 20.0, player), spacing);
        AddAttribute("LETTERSPACING", spacing.Text());
    }
    if (newKerning)
        AddAttribute("KERNING", format.flags & kFormatKerning ? 1 : 0);
    Add(">");
}

void Writer::BeginRun(const TextFormatRecord& format, const TextFormatRecord* before)
{
    BeginFont(format, before);
    if (m_version < 8)
        Add(format.imageHtml.Text());
    if (!format.url.IsEmpty()) {
        Add("<A");
        AddAttribute("HREF", format.url.Text());
        AddAttribute("TARGET", format.target);
        Add(">");
    }
    if (m_version >= 8)
        Add(format.imageHtml.Text());
    Add(format.flags & kFormatBold ? "<B>" : "");
    Add(format.flags & kFormatItalic ? "<I>" : "");
    Add(format.flags & kFormatUnderline ? "<U>" : "");
}

void Writer::EndRun(const TextFormatRecord& format)
{
    Add(format.flags & kFormatUnderline ? "</U>" : "");
    Add(format.flags & kFormatItalic ? "</I>" : "");
    Add(format.flags & kFormatBold ? "</B>" : "");
    Add(format.url.IsEmpty() ? "" : "</A>");
}

void Writer::Write()
{
    const int end = m_field.GetTextLength();
    PlainArray<WrittenHtml::Paragraph>& paragraphs = m_known.paragraphs;
    while (paragraphs.Count() > 0 && paragraphs.Last().start > m_known.unchanged)
        paragraphs.Remove(paragraphs.Count() - 1, 1);
    WrittenHtml::Paragraph first = {};
    if (paragraphs.Count() > 0) {
        first = paragraphs.Last();
        paragraphs.Remove(paragraphs.Count() - 1, 1);
    }
    m_out.Remove(first.html, m_out.Count() - first.html);
    m_hasTextFormat = first.isInTextFormat;
    const TextFormatRecord* run = nullptr;
    bool isOpen = false;
    for (int i = first.start; i < end; i++) {
        const char16_t unit = m_field.GetCharAt(i);
        const TextFormatRecord& format = m_field.FormatAt(i);
        if (!isOpen) {
            paragraphs.Add({ i, m_out.Count(), m_hasTextFormat });
            BeginParagraph(m_field.ParagraphAt(i));
            isOpen = true;
        }
        const bool goesOn = &format == run;
        if (!goesOn) {
            if (run)
                EndRun(*run);
            BeginRun(format, run);
            run = &format;
        }
        if (unit == '\n' || unit == '\r') {
            EndRun(*run);
            EndParagraph();
            run = nullptr;
            isOpen = false;
            continue;
        }
        // The picture's tag stands for its character.
        if (!format.imageHtml.IsEmpty()) {
            Add(goesOn ? format.imageHtml.Text() : "");
            continue;
        }
        const char16_t next = i + 1 < end ? m_field.GetCharAt(i + 1) : 0;
        AddUnit(unit, next);
        if (IsFirstHalf(unit) && IsSecondHalf(next))
            i++;
    }
    if (run)
        EndRun(*run);
    if (isOpen)
        EndParagraph();
    EndTextFormat();
    m_known.length = m_known.unchanged = end;
}

} // namespace

void WriteHtml(RichEdit& field, WrittenHtml& out)
{
    if (out.unchanged < out.length || out.length != field.GetTextLength())
        Writer(field, out).Write();
}

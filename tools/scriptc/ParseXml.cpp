#include "tools/scriptc/ParserState.h"

namespace scriptc {

// Reads an XML literal character by character. Its text goes to the machine as it
// stands, so only its outline matters here: where tags begin and end, and where
// expressions stand in braces.
class XmlScanner {
public:
    explicit XmlScanner(Parser& parser)
        : m_parser(parser)
        , m_text(parser.m_source.text)
        , m_start(parser.m_token.pos)
        , m_pos(parser.m_token.pos)
    {
    }

    Expr* Scan()
    {
        const uint32_t pos = m_pos;
        const bool isList = Take("<>");
        if (isList)
            m_start = m_pos;
        else
            ScanMarkup();
        while (m_depth > 0 || isList) {
            if (m_parser.m_failed || AtEnd("this XML literal has no end"))
                break;
            if (isList && m_depth == 0 && At("</>")) {
                FlushText();
                m_pos += 3;
                m_start = m_pos;
                break;
            }
            if (At("<"))
                ScanMarkup();
            else if (At("{"))
                ScanValue(XmlExpr::PartKind::Content);
            else
                m_pos++;
        }
        FlushText();
        if (!m_parser.m_failed) {
            m_parser.m_lexer.Seek(m_pos);
            m_parser.Advance();
        }
        return m_parser.m_arena.New<XmlExpr>(Expr { ExprKind::Xml, pos }, m_parser.m_arena.Copy(m_parts), isList);
    }

private:
    bool At(std::string_view text) const { return m_text.compare(m_pos, text.size(), text) == 0; }
    bool Take(std::string_view text)
    {
        if (!At(text))
            return false;
        m_pos += uint32_t(text.size());
        return true;
    }
    bool AtEnd(const char* fault)
    {
        if (m_pos < m_text.size())
            return false;
        Fail(fault);
        return true;
    }
    void Fail(std::string fault)
    {
        // Reading goes on here, since another try from the start would end the same way.
        m_parser.Fail(std::move(fault));
        m_parser.m_failedAt = m_pos;
        m_pos = uint32_t(m_text.size());
    }
    void FlushText()
    {
        if (m_pos > m_start)
            m_parts.push_back({ XmlExpr::PartKind::Text, m_text.substr(m_start, m_pos - m_start), nullptr });
        m_start = m_pos;
    }
    void SkipSpace()
    {
        while (m_pos < m_text.size() && uint8_t(m_text[m_pos]) <= ' ')
            m_pos++;
    }

    // An expression in braces, from '{' on.
    void ScanValue(XmlExpr::PartKind kind)
    {
        FlushText();
        m_parser.m_lexer.Seek(m_pos + 1);
        m_parser.Advance();
        Expr* value = m_parser.ParseExpression();
        if (!m_parser.At(Tok::CloseBrace)) {
            m_parser.Expect(Tok::CloseBrace);
            return;
        }
        m_parts.push_back({ kind, {}, value });
        m_pos = m_start = m_parser.m_token.pos + 1;
    }

    void SkipTo(std::string_view end)
    {
        const size_t found = m_text.find(end, m_pos);
        m_pos = uint32_t(found == std::string_view::npos ? m_text.size() : found + end.size());
        if (found == std::string_view::npos)
            Fail("'" + std::string(end) + "' is missing");
    }

    // A tag, a comment, text in <![CDATA[...]]> or an instruction, from '<' on.
    void ScanMarkup()
    {
        if (Take("<!--"))
            SkipTo("-->");
        else if (Take("<![CDATA["))
            SkipTo("]]>");
        else if (Take("<?"))
            SkipTo("?>");
        else if (Take("</"))
            ScanEndTag();
        else
            ScanTag();
    }

    void ScanName()
    {
        if (At("{")) {
            ScanValue(XmlExpr::PartKind::Name);
            return;
        }
        const uint32_t start = m_pos;
        while (m_pos < m_text.size() && std::string_view("<>/={}\"'").find(m_text[m_pos]) == std::string_view::npos
            && uint8_t(m_text[m_pos]) > ' ')
            m_pos++;
        if (m_pos == start)
            Fail("a name is missing in this XML literal");
    }

    void ScanEndTag()
    {
        ScanName();
        SkipSpace();
        if (!Take(">"))
            Fail("'>' is missing in this XML literal");
        if (m_depth == 0)
            Fail("this XML literal ends an element that it hasn't begun");
        else
            m_depth--;
    }

    void ScanTag()
    {
        m_pos++;
        ScanName();
        for (;;) {
            SkipSpace();
            if (m_parser.m_failed || AtEnd("this XML literal has no end"))
                return;
            if (Take("/>"))
                return;
            if (Take(">")) {
                m_depth++;
                return;
            }
            ScanAttribute();
        }
    }

    void ScanAttribute()
    {
        ScanName();
        SkipSpace();
        if (!Take("=")) {
            Fail("'=' is missing in this XML literal");
            return;
        }
        SkipSpace();
        if (At("{"))
            ScanValue(XmlExpr::PartKind::AttributeValue);
        else if (Take("\""))
            SkipTo("\"");
        else if (Take("'"))
            SkipTo("'");
        else
            Fail("a value is missing in this XML literal");
    }

    Parser& m_parser;
    std::string_view m_text;
    uint32_t m_start; // of the text not yet among the parts
    uint32_t m_pos;
    int m_depth = 0; // of open elements
    std::vector<XmlExpr::Part> m_parts;
};

Expr* Parser::ParseXml()
{
    return XmlScanner(*this).Scan();
}

} // namespace scriptc

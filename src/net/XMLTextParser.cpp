#include "net/XMLTextParser.h"

#include "memory/CodePoints.h"
#include "memory/Unicode.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

static bool IsWhite(char c)
{
    return c == ' ' || c == '\t' || c == '\r' || c == '\n';
}

// ---- Tokens

void XMLToken::Clear()
{
    while (Attribute* attribute = attributes) {
        attributes = attribute->next;
        delete attribute;
    }
    kind = 0;
    name = text = "";
    isEndTag = isEmpty = hasReferences = false;
}

const char* XMLToken::Find(const char* wanted) const
{
    for (const Attribute* attribute = attributes; attribute; attribute = attribute->next) {
        if (m_ignoresCase ? CStringsEqualNoCase(attribute->name.Text(), wanted) : attribute->name.Equals(wanted))
            return attribute->value.Text();
    }
    return nullptr;
}

bool XMLToken::GetNumber(const char* wanted, double& value) const
{
    const char* text = Find(wanted);
    char* end = nullptr;
    const double number = text ? strtod(text, &end) : 0;
    if (!text || end == text)
        return false;
    value = number;
    return true;
}

bool XMLToken::GetInteger(const char* wanted, int& value) const
{
    const char* text = Find(wanted);
    char* end = nullptr;
    const long number = text ? strtol(text, &end, 10) : 0;
    if (!text || end == text || number != int(number))
        return false;
    value = int(number);
    return true;
}

// ---- References

static void AppendCharacter(CharString& out, uint32_t code, int swfVersion)
{
    AppendCodePoint(out, swfVersion < 6 && code < 0x100 ? CharacterOfOldCode(int(code)) : code);
}

// The character that the text behind "&" names and how long the name is, with its ";".
static uint32_t ReadReference(const char* text, const char* end, int& length)
{
    static constexpr struct {
        const char* name;
        uint32_t code;
    } kNames[]
        = { { "amp;", '&' }, { "lt;", '<' }, { "gt;", '>' }, { "quot;", '"' }, { "apos;", '\'' }, { "nbsp;", 0xa0 } };
    const size_t left = size_t(end - text);
    for (const auto& each : kNames) {
        const size_t size = strlen(each.name);
        if (size <= left && memcmp(text, each.name, size) == 0) {
            length = int(size);
            return each.code;
        }
    }
    if (left < 3 || text[0] != '#')
        return 0;
    const bool isHex = text[1] == 'x' || text[1] == 'X';
    uint32_t code = 0;
    int i = isHex ? 2 : 1;
    for (const int first = i; size_t(i) < left && i < first + 8; i++) {
        const char c = ToLowerAscii(text[i]);
        const int digit = c >= '0' && c <= '9' ? c - '0' : isHex && c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
        if (digit < 0)
            break;
        code = code * (isHex ? 16 : 10) + uint32_t(digit);
    }
    const bool isCharacter = code > 0 && code < 0x110000 && (code < 0xd800 || code > 0xdfff);
    if (!isCharacter || size_t(i) >= left || text[i] != ';')
        return 0;
    length = i + 1;
    return code;
}

// References that name nothing stay as they are.
static void AppendDecoded(CharString& out, const char* text, const char* end, int swfVersion)
{
    while (text < end) {
        const void* found = memchr(text, '&', size_t(end - text));
        const char* next = found ? static_cast<const char*>(found) : end;
        out.AppendN(text, int(next - text));
        text = next;
        if (text == end)
            return;
        int length = 0;
        const uint32_t code = ReadReference(text + 1, end, length);
        if (code)
            AppendCharacter(out, code, swfVersion);
        else
            out.AppendChar('&');
        text += 1 + length;
    }
}

static void CondenseWhite(CharString& text)
{
    CharString condensed;
    const char* c = text.Text();
    while (*c) {
        const size_t plain = strcspn(c, " \t\r\n");
        condensed.AppendN(c, int(plain));
        c += plain;
        const size_t white = strspn(c, " \t\r\n");
        if (white)
            condensed.AppendChar(' ');
        c += white;
    }
    text = condensed;
}

// ---- The parser

XMLTextParser::XMLTextParser(
    const char* text, int length, int swfVersion, CorePlayer*, bool ignoreWhite, const XMLTextOptions* options)
    : m_swfVersion(swfVersion)
    , m_ignoreWhite(ignoreWhite)
{
    if (options)
        m_options = *options;
    m_copy.Resize(uint32_t(length) + 1);
    if (length > 0)
        memcpy(m_copy.Data(), text, size_t(length));
    m_copy.Data()[length] = 0; // strings look at the byte behind them
    m_position = reinterpret_cast<const char*>(m_copy.Data());
    m_end = m_position + length;
}

void XMLTextParser::SkipWhite()
{
    while (m_position < m_end && IsWhite(*m_position))
        m_position++;
}

bool XMLTextParser::StartsWith(const char* text) const
{
    const size_t length = strlen(text);
    return size_t(m_end - m_position) >= length && memcmp(m_position, text, length) == 0;
}

const char* XMLTextParser::FindText(const char* text, const char* from) const
{
    return static_cast<const char*>(memmem(from, size_t(m_end - from), text, strlen(text)));
}

int XMLTextParser::GetNext(XMLToken& out)
{
    for (;;) {
        out.Clear();
        out.m_ignoresCase = m_options.html;
        if (m_position == m_end)
            return kEnd;
        if (*m_position != '<') {
            const int result = ReadText(out);
            if (m_ignoreWhite && !out.text.Text()[strspn(out.text.Text(), " \t\r\n")])
                continue;
            return result;
        }
        if (!StartsWith("<!--"))
            break;
        const char* end = FindText("-->", m_position + 4);
        if (!end)
            return kOpenComment;
        m_position = end + 3;
    }
    if (StartsWith("<![CDATA[")) {
        m_position += 9;
        return ReadUpTo("]]>", out, XMLToken::kCData, kOpenCData);
    }
    if (StartsWith("<?"))
        return ReadUpTo("?>", out, XMLToken::kDeclaration, kOpenDeclaration);
    if (StartsWith("<!"))
        return ReadDocType(out);
    return ReadElement(out);
}

int XMLTextParser::ReadText(XMLToken& out)
{
    const void* next = memchr(m_position, '<', size_t(m_end - m_position));
    const char* end = next ? static_cast<const char*>(next) : m_end;
    out.kind = XMLToken::kText;
    if (m_options.decodesText)
        AppendDecoded(out.text, m_position, end, m_swfVersion);
    else
        out.text.Assign(m_position, int(end - m_position));
    out.hasReferences = !m_options.decodesText && memchr(m_position, '&', size_t(end - m_position));
    if (m_options.condenseWhite)
        CondenseWhite(out.text);
    m_position = end;
    return kToken;
}

int XMLTextParser::ReadUpTo(const char* end, XMLToken& out, XMLToken::Kind kind, int failure)
{
    const char* found = FindText(end, m_position);
    if (!found)
        return failure;
    out.kind = kind;
    const char* next = found + strlen(end);
    // What stands in a CDATA section is text; a declaration is kept with its marks.
    const char* last = kind == XMLToken::kCData ? found : next;
    out.text.Assign(m_position, int(last - m_position));
    m_position = next;
    return kToken;
}

// With "[" it goes on to the ">" behind "]".
int XMLTextParser::ReadDocType(XMLToken& out)
{
    const char* end = m_position;
    while (end < m_end && *end != '>' && *end != '[')
        end++;
    if (end < m_end && *end == '[') {
        const void* close = memchr(end, ']', size_t(m_end - end));
        const void* last = close ? memchr(close, '>', size_t(m_end - static_cast<const char*>(close))) : nullptr;
        end = last ? static_cast<const char*>(last) : m_end;
    }
    if (end == m_end)
        return kOpenDocType;
    out.kind = XMLToken::kDocType;
    out.text.Assign(m_position, int(end + 1 - m_position));
    m_position = end + 1;
    return kToken;
}

static const char* EndOfName(const char* text, const char* end)
{
    while (text < end && !IsWhite(*text) && *text != '/' && *text != '>' && *text != '=')
        text++;
    return text;
}

int XMLTextParser::ReadElement(XMLToken& out)
{
    out.kind = XMLToken::kElement;
    m_position++;
    if (StartsWith("/")) {
        out.isEndTag = true;
        m_position++;
    }
    const char* nameEnd = EndOfName(m_position, m_end);
    out.name.Assign(m_position, int(nameEnd - m_position));
    m_position = nameEnd;
    if (out.name.IsEmpty())
        return kBadElement;
    XMLToken::Attribute** last = &out.attributes;
    for (;;) {
        SkipWhite();
        if (m_position == m_end)
            return kBadElement;
        if (*m_position == '>')
            break;
        if (StartsWith("/>")) {
            out.isEmpty = true;
            m_position++;
            break;
        }
        XMLToken::Attribute* attribute = new XMLToken::Attribute;
        *last = attribute;
        last = &attribute->next;
        const int result = ReadAttribute(*attribute);
        if (result != kToken)
            return result;
    }
    m_position++;
    return kToken;
}

int XMLTextParser::ReadAttribute(XMLToken::Attribute& attribute)
{
    const char* nameEnd = EndOfName(m_position, m_end);
    attribute.name.Assign(m_position, int(nameEnd - m_position));
    m_position = nameEnd;
    if (attribute.name.IsEmpty())
        return kBadElement;
    SkipWhite();
    if (!StartsWith("="))
        return m_options.html ? kToken : kBadElement;
    m_position++;
    SkipWhite();
    return ReadValue(attribute);
}

int XMLTextParser::ReadValue(XMLToken::Attribute& attribute)
{
    const char quote = m_position < m_end ? *m_position : 0;
    const char* end = m_position;
    if (quote == '"' || quote == '\'') {
        m_position++;
        const void* close = memchr(m_position, quote, size_t(m_end - m_position));
        if (!close)
            return kOpenAttribute;
        end = static_cast<const char*>(close);
        if (m_swfVersion < 7 && memchr(m_position, '\n', size_t(end - m_position)))
            return kOpenAttribute;
    } else if (m_options.html) {
        while (end < m_end && !IsWhite(*end) && *end != '>')
            end++;
    } else {
        return kBadElement;
    }
    AppendDecoded(attribute.value, m_position, end, m_swfVersion);
    m_position = end + (quote == '"' || quote == '\'' ? 1 : 0);
    return kToken;
}

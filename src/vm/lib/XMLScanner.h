#pragma once

#include "vm/Lists.h"
#include "vm/String.h"

struct XMLScanToken {
    enum Kind : int32_t {
        kTag = 1, // the text is its name; that of an end tag begins with a slash
        kText = 3,
        kCData = 4,
        kProcessingInstruction = 7, // without its brackets
        kComment = 8,               // without its brackets
        kDocType = 10,              // with its brackets
        kDeclaration = 13,
    };

    String* text = nullptr;
    Kind kind = kText;
    bool isEmptyTag = false;   // ended with "/>"
    RCList<String> attributes; // name, value, name, value
};

constexpr bool IsXMLSpace(char16_t unit)
{
    return unit == ' ' || unit == '\t' || unit == '\n' || unit == '\r';
}

// Takes XML text apart, a token a call. It is lenient: whether tags belong together, and
// what stands inside a declaration, is the caller's business.
class XMLScanner {
public:
    enum Status {
        kToken = 0,
        kEnd = -1,
        kOpenCData = -2, // these don't end before the text does
        kOpenDeclaration = -3,
        kOpenDocType = -4,
        kOpenComment = -5,
        kBadTag = -6,
        kBadAttribute = -8,
        kOpenProcessingInstruction = -11,
    };

    XMLScanner(VMCore* core, String* text);

    void setIgnoreWhitespace(bool ignores);               // before tokens; starts again
    void setTrimText(bool trims) { m_trimsText = trims; } // while whitespace is ignored
    String* text() const { return m_text; }               // the owner of a scanner keeps it alive

    Status getNext(XMLScanToken& token);
    static bool nextAttribute(const XMLScanToken& token, uint32_t& index, String*& name, String*& value);

private:
    bool skipWhitespace(); // false at the end
    bool startsWith(const char* upperCaseText) const;
    Status readUpTo(XMLScanToken& token, XMLScanToken::Kind kind, int contentOffset, int searchOffset, const char* end,
        Status failure);
    Status readText(XMLScanToken& token);
    Status readDocType(XMLScanToken& token);
    Status readTag(XMLScanToken& token);
    Status readAttribute(XMLScanToken& token);
    String* decode(int start, int end, bool intern);

    char16_t at(int index) const { return m_text->codeUnitAt(index); }

    VMCore* m_core;
    String* m_text;
    int m_length;
    int m_position = 0;
    bool m_ignoresWhitespace = false;
    bool m_trimsText = false;
};

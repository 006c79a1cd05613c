#pragma once

#include "memory/CharString.h"
#include "runtime/ByteBuffer.h"

#include <cstdint>

class CorePlayer;

struct XMLTextOptions {
    bool html = false;          // values may lack quotes, names are looked up in any case
    bool decodesText = false;   // the references in text, too
    bool condenseWhite = false; // runs of white space become one blank
};

// One piece of an XML text.
class XMLToken {
public:
    enum Kind : int {
        kElement = 1,
        kText = 3,
        kDeclaration = 4, // "<?" to "?>"
        kDocType = 5,
        kCData = 6,
    };

    XMLToken() = default;
    ~XMLToken() { Clear(); }
    XMLToken(const XMLToken&) = delete;
    XMLToken& operator=(const XMLToken&) = delete;

    void Clear();

    // Of the first attribute of that name.
    const char* Find(const char* name) const; // null without one
    bool GetInteger(const char* name, int& value) const;
    bool GetNumber(const char* name, double& value) const;

    struct Attribute : FixedObject {
        Attribute* next = nullptr; // in the order of the text
        CharString name;
        CharString value; // decoded
    };

    int kind = 0;
    CharString name; // of an element
    CharString text; // of everything else
    bool isEndTag = false;
    bool isEmpty = false;       // "<a/>"
    bool hasReferences = false; // text that holds "&" as it stands
    Attribute* attributes = nullptr;

private:
    friend class XMLTextParser;

    bool m_ignoresCase = false;
};

// Takes an XML text apart, without building a tree or looking at how tags nest. It never
// reads what a DOCTYPE declares.
class XMLTextParser {
public:
    enum Result : int {
        kToken = 0,
        kEnd = -1,
        kOpenCData = -2,
        kOpenDeclaration = -3,
        kOpenDocType = -4,
        kOpenComment = -5,
        kBadElement = -6,
        kNoMemory = -7,
        kOpenAttribute = -8,
    };

    // Copies the text.
    XMLTextParser(const char* text, int length, int swfVersion, CorePlayer* player, bool ignoreWhite,
        const XMLTextOptions* options = nullptr);

    int GetNext(XMLToken& out);
    int Position() const { return int(m_position - reinterpret_cast<const char*>(m_copy.Data())); }

private:
    int ReadText(XMLToken& out);
    int ReadUpTo(const char* end, XMLToken& out, XMLToken::Kind kind, int failure);
    int ReadDocType(XMLToken& out);
    int ReadElement(XMLToken& out);
    int ReadAttribute(XMLToken::Attribute& attribute);
    int ReadValue(XMLToken::Attribute& attribute);
    void SkipWhite();
    bool StartsWith(const char* text) const;
    const char* FindText(const char* text, const char* from) const; // null: not there

    ByteBuffer m_copy;
    const char* m_position = nullptr;
    const char* m_end = nullptr;
    int m_swfVersion;
    bool m_ignoreWhite;
    XMLTextOptions m_options;
};

#pragma once

#include "memory/CharString.h"

struct TextFormatData;

// The clipboard as text fields use it. Whoever has the system's derives from this class;
// without that, text travels between the fields of the program.
class TextClipboard {
public:
    virtual ~TextClipboard() = default;

    virtual bool HasText() { return !m_text.IsEmpty(); }
    virtual CharString GetText() { return m_text; } // UTF-8, as the next
    virtual void SetText(const char* text) { m_text = text; }

private:
    CharString m_text;
};

// The styles of a field's HTML; the script object of a style sheet implements this class too.
class FieldStyles {
public:
    virtual ~FieldStyles() = default;

    // By its lower-case name; that of a class begins with ".". Runs no script.
    virtual const TextFormatData* FindStyle(const char* name) { return nullptr; }
};

// What a field asks of its script object, which may implement this class too.
class FieldObjectHooks {
public:
    virtual ~FieldObjectHooks() = default;

    // Of an "event:" link: the text behind the colon. Runs scripts.
    virtual void DispatchLink(const char* text) { }
};

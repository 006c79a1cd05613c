#pragma once

#include "memory/CharString.h"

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

// What a field asks of its script object, which may implement this class too.
class FieldObjectHooks {
public:
    virtual ~FieldObjectHooks() = default;

    // Of an "event:" link: the text behind the colon. Runs scripts.
    virtual void DispatchLink(const char* text) { }
};

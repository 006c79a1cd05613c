#pragma once

#include "memory/PlainArray.h"
#include "swf/Geometry.h"
#include "text/EditLine.h"

class RichEdit;
class TextFormatRecord;

// The links in a field's HTML: where they lead, and how they look under the mouse.
class FieldLinks {
public:
    explicit FieldLinks(RichEdit& field)
        : m_field(field)
    {
    }

    // The format of the picture or character there, when it leads somewhere; else null. Twips of the node.
    const TextFormatRecord* GetAt(int x, int y);
    void Open(const char* url, const char* target); // may run scripts
    void UpdateHover(int x, int y, bool isPressed); // with a style sheet; twips of the node
    void ForgetHover() { m_hover = Hover(); }       // the text is another one

private:
    // A link in the style that it has under the mouse.
    struct Hover {
        enum Kind { none, over, pressed };

        Kind kind = none;
        int start = 0, end = 0;
        PlainArray<EditChar> before; // with the formats that come back
    };

    int CharUnder(IntPoint point);
    void ShowHover(const Hover& next);

    RichEdit& m_field;
    Hover m_hover;
};

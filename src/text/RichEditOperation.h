#pragma once

#include "text/RichEdit.h"

#include "display/SObject.h"

// While one runs, scripts don't: they could change the very text that is being worked on.
// What they are to hear of a scroll waits for the end of the outermost.
class RichEdit::Operation {
public:
    explicit Operation(RichEdit& field)
        : m_field(field)
    {
        m_field.m_operations++;
    }
    ~Operation()
    {
        if (--m_field.m_operations > 0)
            return;
        if (m_field.m_scrollChanged)
            m_field.NotifyScroll(SObject::kChanged, nullptr);
        if (m_field.m_imagesMoved)
            m_field.SettleImages();
    }
    Operation(const Operation&) = delete;
    Operation& operator=(const Operation&) = delete;

private:
    RichEdit& m_field;
};

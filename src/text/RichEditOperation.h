#pragma once

#include "text/RichEdit.h"

#include "display/SObject.h"
#include "memory/Locks.h"

// While one runs, scripts don't: they could change the very text that is being worked on.
// What they are to hear of a scroll waits for the end of the outermost.
class RichEdit::Operation : AbortableLock {
public:
    explicit Operation(RichEdit& field)
        : m_field(field)
    {
        Lock();
    }
    ~Operation() override
    {
        Unlock();
        if (m_field.m_operations > 0)
            return;
        if (m_field.m_scrollChanged)
            m_field.NotifyScroll(SObject::kChanged, nullptr);
        if (m_field.images.NeedSettling())
            m_field.images.Settle();
    }

private:
    void Enter() override { m_field.m_operations++; }
    void Leave() override { m_field.m_operations--; }

    RichEdit& m_field;
};

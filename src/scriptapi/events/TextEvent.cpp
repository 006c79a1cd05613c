#include "scriptapi/events/TextEvent.h"

#include "runtime/PlayerTrace.h"

void TextEventObject::copyNativeData(TextEventObject* other)
{
    if (!other)
        TraceAssert();
    else
        setNativeData(other->nativeData());
}

void TextEventObject::setNativeData(const KeyEventRecord* key)
{
    if (key)
        m_key = *key;
}

#include "memory/Collector.h"
#include "player/SParser.h"

#include <cstring>

SParserBuffer* SParserBuffer::Reserve(Collector* collector, uint32_t size)
{
    void* data = FixedAlloc(size, kZeroFill | kMayFail);
    if (!data)
        return nullptr;
    SParserBuffer* buffer = new SParserBuffer(static_cast<uint8_t*>(data), int(size));
    buffer->m_ownsData = 1;
    buffer->m_collector = collector;
    if (collector)
        collector->SignalExternalAlloc(size);
    return buffer;
}

void SParserBuffer::Write(int position, const uint8_t* bytes, int count)
{
    if (position < 0 || position >= m_size)
        return;
    if (count > m_size - position)
        count = m_size - position;
    if (count > 0)
        memcpy(m_data + position, bytes, size_t(count));
}

void SParserBuffer::Release()
{
    if (--m_references > 0)
        return;
    if (m_ownsData)
        FixedFree(m_data);
    if (m_collector && m_size != 0x7fffffff)
        m_collector->SignalExternalFree(uint32_t(m_size));
    delete this;
}

#include "memory/Collector.h"
#include "swf/SParser.h"

#include <algorithm>
#include <windows.h>

// Small movies lie in the heap, where reads past their end are noticed.
static constexpr int kHeapLimit = 1 << 20;
static constexpr int kCommitStep = 8 << 20; // long runs get large pages, which cost few faults

SParserBuffer* SParserBuffer::Reserve(Collector* collector, uint32_t size)
{
    const bool inHeap = size <= uint32_t(kHeapLimit);
    void* data
        = inHeap ? FixedAlloc(size, kZeroFill | kMayFail) : VirtualAlloc(nullptr, size, MEM_RESERVE, PAGE_READWRITE);
    if (!data)
        return nullptr;
    SParserBuffer* buffer = new SParserBuffer(static_cast<uint8_t*>(data), int(size));
    buffer->m_ownsData = 1;
    buffer->m_isInHeap = inHeap;
    buffer->m_collector = collector;
    if (inHeap)
        collector->SignalExternalAlloc(size);
    else
        buffer->m_committed = 0;
    return buffer;
}

SParserBuffer* SParserBuffer::Adopt(uint8_t* data, int size)
{
    SParserBuffer* buffer = new SParserBuffer(data, size);
    buffer->m_ownsData = 1;
    buffer->m_isInHeap = true;
    buffer->m_collector = Collector::Current();
    if (buffer->m_collector)
        buffer->m_collector->SignalExternalAlloc(size_t(size));
    return buffer;
}

bool SParserBuffer::Commit(int end)
{
    const int wanted = std::min(m_size, std::max(end, m_committed + kCommitStep));
    const size_t bytes = size_t(wanted - m_committed);
    if (!VirtualAlloc(m_data + m_committed, bytes, MEM_COMMIT, PAGE_READWRITE))
        return false;
    m_committed = wanted;
    m_collector->SignalExternalAlloc(bytes);
    return true;
}

uint8_t* SParserBuffer::Room(int position, int& count)
{
    if (position >= m_committed && position < m_size && !Commit(position + 1))
        count = 0;
    count = std::clamp(m_committed - position, 0, count);
    return m_data + position;
}

void SParserBuffer::Release()
{
    if (--m_references > 0)
        return;
    if (m_ownsData && m_isInHeap)
        FixedFree(m_data);
    else if (m_ownsData)
        VirtualFree(m_data, 0, MEM_RELEASE);
    if (m_collector && m_committed)
        m_collector->SignalExternalFree(size_t(m_committed));
    delete this;
}

#include "memory/ScratchMemory.h"

#include "memory/Collector.h"

#include <algorithm>

void* ScratchMemory::Push(size_t bytes)
{
    if (bytes >> 32)
        AbortTooLarge();
    bytes = (bytes + 7) / 8 * 8;
    if (!m_segment || size_t(m_segment->End() - m_top) < bytes) {
        const uint32_t pages = std::max(16u, uint32_t((bytes + sizeof(Segment) + 4095) / 4096));
        auto* const segment = static_cast<Segment*>(PageHeap::Get()->AllocPages(pages));
        *segment = { m_segment, m_top, pages };
        m_segment = segment;
        m_top = segment->Start();
    }
    void* const block = m_top;
    m_top += bytes;
    return block;
}

void ScratchMemory::Pop(void* address)
{
    while (Segment* const segment = m_segment) {
        if (address >= segment->Start() && address <= segment->End())
            break;
        m_segment = segment->previous;
        PageHeap::Get()->FreePages(segment, uint32_t(segment->pages));
    }
    m_top = m_segment ? static_cast<char*>(address) : nullptr;
}

void* Collector::ScratchPush(size_t bytes)
{
    return m_scratch->Push(bytes);
}
void* Collector::ScratchTop() const
{
    return m_scratch->Top();
}
void Collector::ScratchPop(void* address)
{
    m_scratch->Pop(address);
}

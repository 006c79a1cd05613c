#include "jit/FrameSlotTable.h"

#include <algorithm>

bool FrameSlotTable::isFree(int last, int count) const
{
    const uint32_t* const end = m_owners + last + 1;
    return std::all_of(end - count, end, [](uint32_t owner) { return owner == 0; });
}

int FrameSlotTable::reserve(const IrInstruction* owner, uint32_t count)
{
    if (count > uint32_t(kMaxSlots))
        return 0;
    const int words = int(count);
    const int step = words == 1 ? 1 : 2;
    int last = words == 1 ? 1 : words + words % 2;
    while (last <= kMaxSlots && !isFree(last, words))
        last += step;
    if (last > kMaxSlots)
        return 0;
    std::fill_n(m_owners + last + 1 - words, words, ToWord(owner));
    m_top = std::max(m_top, last);
    return last;
}

void FrameSlotTable::free(const IrInstruction* owner, int slot)
{
    while (slot > 0 && m_owners[slot] == ToWord(owner))
        m_owners[slot--] = 0;
}

/*
 * Maps scattered slots to dense numbers through three levels of tables, in the order Mark, Number,
 * Lookup.
 */
#include "raster/shader/RegisterSet.h"

void RegisterSet::Mark(uint32_t slot)
{
    // Slot 0x12345 goes to table 18, leaf 13, word 5.
    std::unique_ptr<Table>& table = m_tables[slot >> 12 & 127];
    if (!table)
        table = std::make_unique<Table>();
    std::unique_ptr<Leaf>& leaf = (*table)[slot >> 6 & 63];
    if (!leaf)
        leaf = std::make_unique<Leaf>();
    (*leaf)[slot & 63] = 1;
}

uint32_t RegisterSet::Number()
{
    uint32_t count = 0;
    for (const std::unique_ptr<Table>& table : m_tables) {
        if (!table)
            continue;
        for (const std::unique_ptr<Leaf>& leaf : *table) {
            if (!leaf)
                continue;
            for (uint32_t& word : *leaf) {
                // The first mark becomes 0, which reads as unmarked, so number only once.
                if (word)
                    word = count++;
            }
        }
    }
    return count;
}

// The field then holds the number, so translate each field once.
uint32_t RegisterSet::Lookup(uint32_t* slotField) const
{
    const uint32_t slot = *slotField;
    return *slotField = (*(*m_tables[slot >> 12 & 127])[slot >> 6 & 63])[slot & 63];
}

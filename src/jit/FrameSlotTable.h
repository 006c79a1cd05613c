#pragma once

#include "jit/IrForm.h"

// Which value has which of the frame's words. A block of several is named by its highest number, an
// even one, whose word has the lowest address.
class FrameSlotTable {
public:
    static constexpr int kMaxSlots = 4095;

    int reserve(const IrInstruction* owner, uint32_t count); // 0: the frame is full
    void free(const IrInstruction* owner, int slot);
    int top() const { return m_top; } // the highest slot ever used

private:
    bool isFree(int last, int count) const;

    uint32_t m_owners[kMaxSlots + 1] = {};
    int m_top = 0;
};

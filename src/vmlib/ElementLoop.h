#pragma once

#include "vm/Toplevel.h"

#include <cmath>

// For native loops over as many elements as a script says there are: lets an interrupt
// through every few thousand steps.
class ElementLoop {
public:
    explicit ElementLoop(Toplevel* toplevel)
        : m_toplevel(toplevel)
    {
    }
    void step()
    {
        if (++m_steps % 4096 == 0)
            m_toplevel->checkStack();
    }

private:
    Toplevel* m_toplevel;
    uint32_t m_steps = 0;
};

// Negative indexes count from the end; the answer lies in 0 to length. NaN is 0.
inline uint32_t clampRelativeIndex(double index, uint32_t length)
{
    if (!(index < 0))
        return index >= length ? length : std::isnan(index) ? 0 : uint32_t(index);
    const double fromEnd = std::trunc(index) + length;
    return fromEnd > 0 ? uint32_t(fromEnd) : 0;
}

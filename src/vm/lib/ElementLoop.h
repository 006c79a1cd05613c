#pragma once

#include "vm/Toplevel.h"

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

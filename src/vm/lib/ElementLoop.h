#pragma once

#include "vm/Toplevel.h"
#include "vm/VMCore.h"

// For native loops over as many elements as a script says there are: lets an interrupt
// through at each, since to compare two long texts takes a while.
class ElementLoop {
public:
    explicit ElementLoop(Toplevel* toplevel)
        : m_toplevel(toplevel)
    {
    }
    void step()
    {
        if (m_toplevel->core()->isInterrupted) [[unlikely]]
            m_toplevel->checkStack();
    }

private:
    Toplevel* m_toplevel;
};

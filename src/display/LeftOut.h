#pragma once

#include "display/SObject.h"
#include "memory/Locks.h"
#include "memory/TracedPointer.h"

// Nodes that aren't drawn for as long as this lives.
class LeftOut : AbortableLock {
public:
    LeftOut() { Lock(); }
    ~LeftOut() override { Unlock(); }

    void Add(SObject& node)
    {
        if (!(node.flags & SObject::kVisible))
            return;
        m_nodes.Add(Collector::Of(&node), &node);
        node.flags &= ~uint32_t(SObject::kVisible);
    }
    void AddSiblings(SObject* first)
    {
        for (SObject* node = first; node; node = node->nextSibling)
            Add(*node);
    }

private:
    void Enter() override { }
    void Leave() override
    {
        for (int i = 0; i < m_nodes.Count(); i++)
            m_nodes.At(i)->flags |= SObject::kVisible;
    }

    TracedList<SObject> m_nodes;
};

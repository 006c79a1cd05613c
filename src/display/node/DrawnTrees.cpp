#include "display/node/DrawnTrees.h"

#include "display/node/Changes.h"

DrawnTrees::DrawnTrees(SObject& source)
    : m_source(source)
{
    for (int i = 0; i < Count(); i++) {
        for (SObject* node = &Root(i); node; node = NextInSubtree(node, &Root(i))) {
            m_nodeCount++;
            if (MaskOf(*node))
                AddMaskOf(*node);
        }
    }
}

void DrawnTrees::AddMaskOf(SObject& node)
{
    constexpr int kMost = 4000; // each is compared with all others
    SObject& mask = *MaskOf(node);
    bool isDrawn = &node != &m_source && Count() < kMost;
    for (int i = 0; i < Count(); i++) {
        if (mask.HasAncestor(&Root(i)))
            return;
        isDrawn = isDrawn && !Root(i).HasAncestor(&mask);
    }
    (isDrawn ? m_masks : m_unmasked).Add(Collector::Of(&node), isDrawn ? &mask : &node);
}

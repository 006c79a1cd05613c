#pragma once

#include "display/SObject.h"
#include "memory/FixedSizeHeap.h"

// The nodes from one up to, not including, an ancestor. Trees may be deep, so nothing
// that goes down such a way calls itself.
class AncestorPath {
public:
    AncestorPath(SObject* node, const SObject* end)
    {
        for (SObject* n = node; n && n != end; n = n->parent)
            m_count++;
        if (m_count > kInline)
            m_nodes = static_cast<SObject**>(FixedNewArray(size_t(m_count), sizeof(SObject*)));
        for (int i = 0; i < m_count; i++, node = node->parent)
            m_nodes[i] = node;
    }
    ~AncestorPath()
    {
        if (m_nodes != m_inline)
            FixedFree(m_nodes);
    }
    AncestorPath(const AncestorPath&) = delete;
    AncestorPath& operator=(const AncestorPath&) = delete;

    int Count() const { return m_count; }
    SObject* operator[](int i) const { return m_nodes[i]; } // 0 is the innermost

private:
    static constexpr int kInline = 64;

    SObject* m_inline[kInline];
    SObject** m_nodes = m_inline;
    int m_count = 0;
};

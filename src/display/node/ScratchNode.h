#pragma once

#include "display/PlaceRecord.h"
#include "display/SObject.h"

// A node for a character that a button names in its records: asked about and let go.
class ScratchNode {
public:
    // No node when memory fails.
    ScratchNode(SObject& button, CharacterDef* character, PlaceRecord& place);
    ~ScratchNode()
    {
        if (m_node)
            m_node->Release();
    }
    ScratchNode(const ScratchNode&) = delete;
    ScratchNode& operator=(const ScratchNode&) = delete;

    explicit operator bool() const { return m_node != nullptr; }
    SObject* operator->() const { return m_node; }
    SObject& operator*() const { return *m_node; }

private:
    SObject* m_node;
};

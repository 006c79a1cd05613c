#pragma once

#include "display/SObject.h"

// Goes through a subtree without calling itself, so that depth doesn't matter.

// Leaves out what lies below the node; null behind the last.
inline SObject* NextBeside(SObject* node, const SObject* root)
{
    while (node != root && !node->nextSibling)
        node = node->parent;
    return node == root ? nullptr : static_cast<SObject*>(node->nextSibling);
}
// Parents before their children; null behind the last.
inline SObject* NextInSubtree(SObject* node, const SObject* root)
{
    return node->firstChild ? node->firstChild : NextBeside(node, root);
}

// Children before their parents: begin with the innermost first child. The next one is
// found before the current one leaves the tree.
inline SObject* InnermostFirst(SObject* node)
{
    while (node->firstChild)
        node = node->firstChild;
    return node;
}
inline SObject* NextUpwards(SObject* node)
{
    return node->nextSibling ? InnermostFirst(node->nextSibling) : static_cast<SObject*>(node->parent);
}

#pragma once

#include "display/SObject.h"
#include "memory/Locks.h"

#include <utility>

// What the update pass and changes of the tree share.

// A bit of the update pass that is no node flag: nothing of what lies below is invalidated.
constexpr uint32_t kHidden = 0x20000;

// While one of these is set, the last update measured with other matrices.
constexpr uint32_t kMovedSinceUpdate
    = SObject::kChanged | SObject::kMoved | SObject::kPixelsChanged | SObject::kInvalidateArea | SObject::kMaskChanged;

// That a script has given it; null for a mask itself.
inline SObject* MaskOf(const SObject& node)
{
    return node.flags & SObject::kIsMask ? nullptr : static_cast<SObject*>(node.props->maskLink);
}

// One of the timeline, or of a script. It isn't painted, so within another mask it lets nothing through.
inline bool IsMask(const SObject& node)
{
    return node.props->clipDepth || (node.flags & SObject::kIsMask);
}

void MarkChanged(SObject& node, uint32_t bits); // SetDirty, of which no script hears
void MarkGrown(SObject& node);                  // something that was added, or lies in it, takes other room
void ShowOn(SObject& node, DisplaySurface* surface);
void InvalidateArea(SObject& node, const IntRect& area);
void InvalidateSubtree(SObject& node);
void MarkMaskedSiblings(SObject& mask); // when a timeline's mask comes or goes
void NoteInHolders(SObject& mask);      // of a script; or something that holds one
// When something moves whose children don't notice: other nodes may be masked by one of those.
void TellMaskedOutside(SObject& holder);
void UpdateChildren(SObject& node, Matrix2D& toDevice, uint32_t passed, bool changed);
// Of the node's own content on the device; outer is its parent's matrix.
IntRect GetOwnBounds(SObject& node, Matrix2D& toDevice, Matrix2D& outer);
// The same under the grid that it is painted with; null: none.
IntRect MeasureOwn(SObject& node, Matrix2D& toDevice, const Scale9Mapping* scale9);
bool IsStretchedByGrid(const SObject& node); // by its scale-9 grid; without a scale it looks as it would without one
bool HasGrid(const SObject& node);           // that decides where its own content lies
void FreeOutline(SObject& node);
void FreeCopiedOutlines(SObject& node); // that were made of it for a paint
void DestroyLeaf(SObject* node);        // that has no children

// Another outline of a node is built while what it shows stays, also when memory runs out meanwhile.
class OutlineAside : AbortableLock {
public:
    explicit OutlineAside(SObject& node)
        : m_node(node)
        , m_edges(std::exchange(node.cachedEdges, nullptr))
        , m_fills(std::exchange(node.cachedFills, nullptr))
    {
        Lock();
    }
    ~OutlineAside() override { Unlock(); }

private:
    void Enter() override { }
    void Leave() override
    {
        FreeOutline(m_node);
        m_node.cachedEdges = m_edges;
        m_node.cachedFills = m_fills;
    }

    SObject& m_node;
    REdge* const m_edges;
    RFillStyle* const m_fills;
};

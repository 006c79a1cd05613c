#pragma once

#include "display/OutlineAccess.h"
#include "display/SObject.h"
#include "display/Scale9Mapping.h"
#include "display/StageCanvas.h"
#include "display/node/Changes.h"
#include "display/node/MeasureScope.h"
#include "display/node/Space.h"

// One search. Sprites ask about the subtrees that their children have asked about
// before, so nodes remember their answer.
struct HitSearch {
    HitSearch(SObject& root, IntPoint point, int searchKind = 0, TracedList<SObject>* list = nullptr,
        const OutlineAccess* outlineAccess = nullptr)
        : id(++lastId)
        , pixel(GetAntialiasScale(root.GetDisplay(), root.GetPlayer()))
        , stagePoint(point)
        , kind(searchKind)
        , hits(list)
        , access(outlineAccess)
    {
    }

    bool MaySee(const SObject& node) const { return !access || access->MaySee(node); }

    static inline thread_local uint32_t lastId = 0;

    uint32_t id;
    int32_t pixel;       // its sub-pixels
    IntPoint stagePoint; // outside all pictures
    int kind;
    TracedList<SObject>* hits;   // when given, every node joins it
    const OutlineAccess* access; // null: all outlines count
    MeasureScope measures { MeasureScope::kLastFrame };
};

// Where a search stands.
struct HitPlace {
    // The point is so far from what the last update measured that nothing below the child
    // needs a look.
    bool IsFarFrom(const HitSearch& search, const SObject& child) const
    {
        if (!isCurrent || (child.flags & (kMovedSinceUpdate | SObject::kDescendantChanged)))
            return false;
        const IntRect& reach = child.subtreeBounds;
        const auto isFar
            = [&](int64_t at, int64_t from, int64_t to) { return at < from - search.pixel || at > to + search.pixel; };
        return isFar(point.x, reach.xmin, reach.xmax) || isFar(point.y, reach.ymin, reach.ymax);
    }

    DrawTransform transform;
    Scale9Room room;
    const Scale9Mapping* scale9 = nullptr;
    IntPoint point;
    bool maskMode = false;
    // The last update came by with the same transform, so the bounds on the way hold.
    bool isCurrent = false;
};

bool HitTestMask(SObject& mask, const HitSearch& search, DrawTransform& outer, IntPoint point);

// The siblings that timeline masks hide from the point: what those mask, further masks
// included.
class MaskedRange {
public:
    bool Contains(const SObject& node) const { return node.depth != SObject::kScriptDepth && node.depth <= m_last; }
    void Extend(const SObject& mask)
    {
        if (mask.props->clipDepth > m_last)
            m_last = mask.props->clipDepth;
    }

private:
    int32_t m_last = INT32_MIN;
};

// The mask whose turn it is after the given one, when masks are looked at themselves:
// neither what it masks nor the sibling behind that is.
inline SObject* NextMask(SObject* mask)
{
    SObject* node = mask->nextSibling;
    while (node && node->depth <= mask->props->clipDepth)
        node = node->nextSibling;
    return node ? static_cast<SObject*>(node->nextSibling) : nullptr;
}

// The children that timeline masks let be hit, in the order in which they are drawn: those that stand out of the node's
// plane in space come last.
template <class Visit> void ForEachUnmasked(SObject& node, const HitSearch& search, HitPlace& place, Visit visit)
{
    for (const bool standsOut : { false, true }) {
        MaskedRange masked;
        SObject* const first = standsOut && !node.Has3DTransform() ? nullptr : static_cast<SObject*>(node.firstChild);
        for (SObject* child = first; child; child = child->nextSibling) {
            const int clipDepth = child->props->clipDepth;
            if (masked.Contains(*child) || (clipDepth && !HitTestMask(*child, search, place.transform, place.point)))
                masked.Extend(*child);
            else if (!clipDepth && StandsOut(node, *child) == standsOut)
                visit(*child);
        }
    }
}

// The transform, which is the node's own, and the point are those of what it is drawn on. False when the point lies
// outside of the scroll rectangle.
bool EnterScroll(SObject& node, DrawTransform& transform, const IntPoint* point);
bool EnterPicture(SObject& node, DrawTransform& transform, IntPoint* point);
bool EnterForHit(SObject& node, const HitSearch& search, HitPlace& outer, HitPlace& inner);
bool HitTestIn(SObject& node, const HitSearch& search, HitPlace& outer, bool needsVisible);

#pragma once

#include "display/SObject.h"
#include "display/Scale9Mapping.h"

// One search. Sprites ask about the subtrees that their children have asked about
// before, so nodes remember their answer.
struct HitSearch {
    explicit HitSearch(IntPoint point, int searchKind = 0, TracedList<SObject>* list = nullptr)
        : id(++lastId)
        , stagePoint(point)
        , kind(searchKind)
        , hits(list)
    {
    }

    static inline thread_local uint32_t lastId = 0;

    uint32_t id;
    IntPoint stagePoint; // outside all pictures
    int kind;
    TracedList<SObject>* hits; // when given, every node joins it
};

// Where a search stands.
struct HitPlace {
    DrawTransform transform;
    Scale9Mapping mapping;
    const Scale9Mapping* scale9 = nullptr;
    IntPoint point;
    bool maskMode = false;
    // The last update came by with the same transform, so the bounds on the way hold.
    bool isCurrent = false;
};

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

#pragma once

#include "memory/Collector.h"
#include "memory/PointerHashMap.h"
#include "memory/TracedPointer.h"
#include "swf/Geometry.h"

class SObject;
class StageCanvas;

// Masks that lie on no stage, of nodes that a stage shows. They lie where they would if the
// outermost node around them were a child of the stage, and so the update pass comes to them, too.
class LooseMasks : public CollectorRoot {
public:
    explicit LooseMasks(Collector* collector);
    ~LooseMasks() override;

    // From the update pass, for each node that has changed.
    static void Note(const SObject& masked);
    // Before the stage's own nodes: what these masks cover may change with them.
    static void Update(StageCanvas& display, Matrix2D& toDevice);

private:
    void DropUnused(const StageCanvas& display);

    Collector* const m_collector;
    TracedList<SObject> m_masks;
    PointerHashMap m_isKnown = {}; // those in the list
    Matrix2D m_toDevice;           // of the last pass
};

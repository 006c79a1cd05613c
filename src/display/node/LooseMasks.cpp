#include "display/node/LooseMasks.h"

#include "display/DisplayHooks.h"
#include "display/DisplaySurface.h"
#include "display/SObject.h"
#include "display/StageCanvas.h"
#include "display/node/Changes.h"

LooseMasks::LooseMasks(Collector* collector)
    : CollectorRoot(collector)
    , m_collector(collector)
{
    m_isKnown.init(0);
}

LooseMasks::~LooseMasks()
{
    m_isKnown.destroy();
}

static SObject& Outermost(SObject& node)
{
    SObject* outermost = &node;
    while (outermost->parent)
        outermost = outermost->parent;
    return *outermost;
}

void LooseMasks::Note(const SObject& masked)
{
    SObject* const mask = MaskOf(masked);
    if (!mask || (mask->flags & SObject::kOnStage) || !(masked.flags & SObject::kOnStage))
        return;
    StageCanvas& display = *masked.GetDisplay();
    if (display.drawingIntoBitmap)
        return;
    LooseMasks*& masks = display.mainSurface->looseMasks;
    if (!masks)
        masks = new LooseMasks(display.player->GetCollector());
    uint32_t value;
    if (masks->m_isKnown.get(mask, &value))
        return;
    masks->m_masks.Add(masks->m_collector, mask);
    masks->m_isKnown.put(mask, 1);
    Outermost(*mask).flags |= SObject::kChanged;
    display.renderNeeded = true; // for another pass
}

void LooseMasks::DropUnused(const StageCanvas& display)
{
    int kept = 0;
    for (int i = 0; i < m_masks.Count(); i++) {
        SObject* const mask = m_masks.At(i);
        const SObject* const masked
            = mask->flags & SObject::kIsMask ? static_cast<SObject*>(mask->props->maskLink) : nullptr;
        const bool isUsed = masked && !(mask->flags & SObject::kOnStage) && (masked->flags & SObject::kOnStage)
            && masked->GetDisplay() == &display;
        if (isUsed)
            m_masks.Set(kept++, mask);
        else
            m_isKnown.remove(mask);
    }
    while (m_masks.Count() > kept)
        m_masks.RemoveAt(m_masks.Count() - 1);
}

void LooseMasks::Update(StageCanvas& display, Matrix2D& toDevice)
{
    LooseMasks* const masks = display.mainSurface->looseMasks;
    if (!masks)
        return;
    masks->DropUnused(display);
    const bool isElsewhere = masks->m_toDevice != toDevice;
    masks->m_toDevice = toDevice;
    for (int i = 0; i < masks->m_masks.Count(); i++) {
        SObject& outermost = Outermost(*masks->m_masks.At(i));
        ShowOn(outermost, display.mainSurface);
        outermost.UpdateSubtree(toDevice, isElsewhere ? kHidden | SObject::kChanged : kHidden);
    }
}

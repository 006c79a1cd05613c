#pragma once

#include "memory/CollectedBlock.h"
#include "memory/Collector.h"

// Calls visit(T&) for every object of that class that has a destructor to run, in no order that means anything.
// It may free other memory, but makes no object. The class inherits from CollectedObject first.
template <class T, class Visit> void ForEachObject(const Collector& collector, Visit visit)
{
    uintptr_t lastType = 0; // by the virtual operations: most lie side by side with others of their type
    bool isOfClass = false;
    for (const uint32_t& word : pageMap) {
        const auto* const block
            = word & kCollectedPage ? FromWord<const CollectedBlock>(word & ~kPageKindMask) : nullptr;
        const bool isFirstPage = block && block->address >> 12 == uint32_t(&word - pageMap);
        if (!isFirstPage || block->collector != &collector)
            continue;
        for (uint32_t i = 0; i < block->itemCount; i++) {
            auto* const object = reinterpret_cast<CollectedObject*>(block->Item(i));
            if ((block->states[i] & (kFinalize | kFreeItem)) != kFinalize)
                continue;
            const uintptr_t type = *reinterpret_cast<const uintptr_t*>(object);
            if (type != lastType)
                isOfClass = type && dynamic_cast<T*>(object); // 0: not constructed yet
            lastType = type;
            if (isOfClass)
                visit(static_cast<T&>(*object));
        }
    }
}

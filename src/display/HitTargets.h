#pragma once

#include "memory/TracedPointer.h"
#include "swf/Geometry.h"

class SObject;
struct DrawTransform;

// What SObject::FindHitTarget finds when some nodes, and all below them, aren't there.
SObject* FindHitTargetBehind(
    const TracedList<SObject>& nodes, SObject& root, const DrawTransform& outer, IntPoint point, int searchKind);

#pragma once

#include "display/Painting.h"
#include "display/SObject.h"

// Draws those children of a node that stand out of its plane in space, or all others.
void RenderChildren(SObject& node, const Painting& painting, bool standingOut);

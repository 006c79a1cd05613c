#pragma once

#include "display/SObject.h"

// What the update pass and changes of the tree share.

void ShowOn(SObject& node, DisplaySurface* surface);
void InvalidateArea(SObject& node, const IntRect& area);
void InvalidateSubtree(SObject& node);
void UpdateChildren(SObject& node, Matrix2D& toDevice, uint32_t passed, bool changed);
void FreeOutline(SObject& node);
void DestroyLeaf(SObject* node); // that has no children

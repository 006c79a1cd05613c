#pragma once

#include "swf/Geometry.h"

class SObject;

// Points and areas between the space of a node and its stage, in twips. With use3D as they are
// seen in a perspective.

void LocalToGlobal(SObject* node, IntPoint& point, bool use3D = true);
void GlobalToLocal(SObject* node, IntPoint& point, bool use3D = true);
void GlobalToLocalFloat(SObject* node, FloatPoint& point, bool use3D = true);
void LocalToGlobalRect(SObject* node, IntRect& out, bool pixels);

#pragma once

#include "display/SObject.h"

// Static text, as scripts and snapshots ask for it.

IntRect GetSelectionBounds(SObject& node, Matrix2D& toDevice);

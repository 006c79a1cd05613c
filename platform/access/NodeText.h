#pragma once

#include "AccessKit.h"

#include <glib-object.h>

// Of an object that stands for a part of a window; null when that has gone. Valid until the
// next call.
const AccessibleFacts* FactsOf(gpointer object);

// Fills the interface through which readers get the text of such an object.
void MakeTextInterface(gpointer interface, gpointer);

#pragma once

#include "AccessKit.h"

#include <glib-object.h>
#include <string_view>

// What an object of the bus stands for: a window, or something in it.
struct AccessiblePart {
    HWND window;
    int64_t id;
};
AccessiblePart PartOf(gpointer object);

// Null when the part has gone. Valid until the next call.
const AccessibleFacts* FactsOf(gpointer object);
// From where places of the object count; an AtkCoordType.
POINT OriginOf(gpointer object, int from);

// What readers go through letter by letter: all that is written can be, but the names of buttons and the like.
inline bool HasText(const AccessibleFacts& facts)
{
    return facts.hasText || facts.role == ROLE_SYSTEM_STATICTEXT;
}
std::string_view TextOf(const AccessibleFacts& facts);

// Fills the interface through which readers get the text of such an object.
void MakeTextInterface(gpointer interface, gpointer);

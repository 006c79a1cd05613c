#pragma once

#include "player/script/ScriptValue.h"

class SObject;

// What SL1 and SL2 scripts have said of a node, in members of its script object.

ScriptValue GetNodeMember(SObject& node, const char* name); // undefined without an object
bool GetNodeSwitch(SObject& node, const char* name, bool fallback);
bool TracksAsMenu(SObject& node);

// An array of filters; anything else takes them away.
void SetNodeFilters(SObject& node, const ScriptValue& filterArray);
void GetNodeFilters(SObject& node, ScriptValue& out);

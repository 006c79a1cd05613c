#pragma once

#include "memory/Collector.h"
#include "slvm1/ScriptValue.h"

// A value together with a name that travels with it.
class ScriptValueCell : public CountedGCObject {
public:
    static ScriptValueCell* Create(CorePlayer* player);

    ScriptValue tag;   // a name
    ScriptValue value; // never a cell itself
};

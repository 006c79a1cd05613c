#pragma once

#include "player/script/NameTable.h"
#include "player/script/ScriptObject.h"

#include <cstdint>

// The properties, in the order of their creation, and behind them an index by name
// once there are many. What was deleted leaves a place without a name.
struct ScriptObject::PropertyTable {
    static constexpr int kUnindexed = 8; // a short table is searched from the front

    int32_t capacity;
    int32_t count; // places in use, deleted ones included
    int32_t live;
    uint32_t lastSerial;

    ScriptProperty* Entries() { return reinterpret_cast<ScriptProperty*>(this + 1); }
    uint32_t* Index() { return reinterpret_cast<uint32_t*>(Entries() + capacity); } // place + 1; 2 x capacity slots
    bool HasIndex() const { return capacity > kUnindexed; }
    uint32_t IndexMask() const { return uint32_t(capacity) * 2 - 1; }

    static size_t Size(int capacity)
    {
        const size_t index = capacity > kUnindexed ? size_t(capacity) * 2 * sizeof(uint32_t) : 0;
        return sizeof(PropertyTable) + size_t(capacity) * sizeof(ScriptProperty) + index;
    }
    void AddToIndex(int place)
    {
        uint32_t slot = ScriptName::Of(Entries()[place].name)->Folded()->Hash() & IndexMask();
        while (Index()[slot])
            slot = (slot + 1) & IndexMask();
        Index()[slot] = uint32_t(place) + 1;
    }
};

// The number that a name spells as an array index, else -1.
int ArrayIndex(const ScriptValue& name);

#pragma once

#include "player/script/NameTable.h"
#include "player/script/ScriptObject.h"

#include <cstdint>

// The properties, in the order of their creation, and behind them an index by name
// once there are many. What was deleted leaves a place without a name.
//
// The collector hears what it refers to: scanned as memory, the numbers in it would pass for
// addresses and keep dead objects alive.
struct ScriptObject::PropertyTable : CollectedObject {
    static constexpr int kUnindexed = 8; // a short table is searched from the front

    int32_t capacity;
    int32_t count; // places in use, deleted ones included
    int32_t live;
    uint32_t lastSerial;

    ScriptProperty* Entries() { return reinterpret_cast<ScriptProperty*>(this + 1); }
    uint32_t* Index() { return reinterpret_cast<uint32_t*>(Entries() + capacity); } // place + 1; 2 x capacity slots
    bool HasIndex() const { return capacity > kUnindexed; }
    uint32_t IndexMask() const { return uint32_t(capacity) * 2 - 1; }

    static PropertyTable* Create(Collector* collector, int capacity)
    {
        const size_t index = capacity > kUnindexed ? size_t(capacity) * 2 * sizeof(uint32_t) : 0;
        const size_t room = size_t(capacity) * sizeof(ScriptProperty) + index;
        auto* table = new (collector, kGCZeroFill | kGCPointers | kGCExactTrace, room) PropertyTable;
        table->capacity = capacity;
        return table;
    }
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void AddToIndex(int place)
    {
        uint32_t slot = Entries()[place].name.GetName()->Folded()->Hash() & IndexMask();
        while (Index()[slot])
            slot = (slot + 1) & IndexMask();
        Index()[slot] = uint32_t(place) + 1;
    }
};

// The elements of an array by their index. Both ends have room, so that nothing moves when
// elements come and go there. They get their names when they are looked at.
struct ScriptObject::ElementTable : CollectedObject {
    int32_t capacity;
    int32_t first; // the place of element 0
    int32_t count; // holes included; the last is none

    ScriptProperty* Places() { return reinterpret_cast<ScriptProperty*>(this + 1); }
    ScriptProperty& At(int index) { return Places()[first + index]; }
    bool Holds(const ScriptProperty* property) { return property >= Places() && property < Places() + capacity; }

    static ElementTable* Create(Collector* collector, int capacity)
    {
        const size_t room = size_t(capacity) * sizeof(ScriptProperty);
        auto* table = new (collector, kGCZeroFill | kGCPointers | kGCExactTrace, room) ElementTable;
        table->capacity = capacity;
        return table;
    }
    bool gcTrace(Collector* collector, uint32_t cursor) override;
};

// The number that a name spells as an array index, else -1.
int ArrayIndex(const ScriptValue& name);

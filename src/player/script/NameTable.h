#pragma once

#include "memory/Collector.h"
#include "memory/ScriptName.h"
#include "player/script/ActionFrame.h"

#include <cstdint>

// All names of a player. It keeps none of them alive.
class NameTable : public FixedObject {
public:
    explicit NameTable(Collector* collector);
    ~NameTable();
    NameTable(const NameTable&) = delete;
    NameTable& operator=(const NameTable&) = delete;

    ScriptName* Intern(const char16_t* units, int count);
    ScriptName* Intern(ScriptString* string);
    ScriptName* Intern(const char* utf8);
    ScriptName* InternIndex(int32_t number); // its decimal digits
    int Count() const { return m_count; }

    // Drops the names that the running collection will not keep.
    void Presweep();

private:
    static ScriptName* MakeName(Collector* collector, const char16_t* units, int count);
    ScriptName** FindSlot(const char16_t* units, int count, uint32_t hash) const;
    void MoveTo(ScriptName** room, int capacity); // nulls
    void CloseGaps();

    Collector* m_collector;
    ScriptName** m_names = nullptr; // open addressing; the collector doesn't look here
    int m_capacity = 0;             // a power of two
    int m_count = 0;
};

// Names that the core itself looks up, interned once. Lies in the player.
struct KnownNames {
    explicit KnownNames(NameTable& table);

    ScriptValue empty, this_, super, arguments, object, function, array, constructor, constructorLink, proto, prototype,
        length, toString, valueOf, resolve, scroll, parent, root, global, xName, yName, width, height, a, b, c, d, tx,
        ty, broadcastMessage, number, string, boolean, hitArea;
    ScriptValue handlers[kEventCount]; // of the clip events
};

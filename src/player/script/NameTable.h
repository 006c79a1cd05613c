#pragma once

#include "memory/Collector.h"
#include "memory/ScriptString.h"
#include "player/script/ActionFrame.h"
#include "slvm1/ScriptValue.h"

#include <cstdint>

// An interned string: equal names are the same object. Each knows its case-folded
// form, so names compare by identity whether letter case counts or not.
class ScriptName : public ScriptString {
public:
    ScriptName* Folded() const { return m_folded; }
    uint32_t Hash() const { return m_hashLow | m_hashHigh << 16; }
    bool IsPath() const { return m_isPath; } // holds a ".", "/" or ":"
    bool BeginsWithUnderscore() const { return m_length > 0 && static_cast<const char16_t*>(m_content)[0] == '_'; }

    static ScriptName* Of(const ScriptValue& value) { return static_cast<ScriptName*>(value.GetString()); }

private:
    friend class NameTable;

    static ScriptName* Create(Collector* collector, const char16_t* units, int count);

    ScriptName* m_folded; // itself, when it holds no capital
    // Of the units, in halves: the collector would take a whole hash for an address and keep
    // whatever lies there.
    uint32_t m_hashLow;
    uint32_t m_hashHigh;
    bool m_isPath;
};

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
    ScriptName** FindSlot(const char16_t* units, int count, uint32_t hash) const;
    void Rehash(int capacity);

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

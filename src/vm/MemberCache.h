#pragma once

#include "memory/FixedSizeHeap.h"
#include "vm/abc/Traits.h"
#include "vm/abc/TraitsBindings.h"

class Multiname;
class Toplevel;

// What names mean in types, remembered for running code.
//
// The cache keeps nothing alive: the core empties it before each sweep.
class MemberCache : public FixedObject {
public:
    struct Entry {
        uint32_t traits;
        uint32_t name;
        uint32_t binding;
        SlotInfo slot; // of a slot
    };

    // Names are known by their address, so they must be those of a block and without parts of
    // run time.
    const Entry& find(Toplevel* toplevel, Traits* traits, const Multiname& name) // raises 1008
    {
        const uint32_t traitsWord = ToWord(traits);
        const uint32_t nameWord = ToWord(&name);
        Entry& entry = m_entries[(traitsWord >> 5 ^ nameWord >> 3) % kEntries];
        if (entry.traits != traitsWord || entry.name != nameWord) [[unlikely]]
            fill(entry, toplevel, traits, name);
        return entry;
    }
    // Of a name that was put together at run time.
    uint32_t findLate(Toplevel* toplevel, Traits* traits, const Multiname& name); // raises 1008
    void clear();

private:
    struct LateEntry {
        uint32_t traits;
        uint32_t name;
        uint32_t namespaces;
        uint32_t flags;
        uint32_t binding;
    };
    static constexpr uint32_t kEntries = 1024;
    static constexpr uint32_t kLateEntries = 2048;

    static void fill(Entry& entry, Toplevel* toplevel, Traits* traits, const Multiname& name);

    Entry m_entries[kEntries] = {};
    LateEntry m_lateEntries[kLateEntries] = {};
};

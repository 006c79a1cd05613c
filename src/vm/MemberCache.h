#pragma once

#include "memory/FixedSizeHeap.h"
#include "vm/abc/Traits.h"
#include "vm/abc/TraitsBindings.h"

class Multiname;
class String;
class StringTable;
class Toplevel;
class VMCore;

// What names mean in types, remembered for running code, and the names that it makes of a text and
// a number: many come up again and again.
//
// find() knows names by their address, so they must be those of a block and without parts of run
// time. The core empties the cache before each sweep.
class MemberCache : public FixedObject {
public:
    explicit MemberCache(StringTable& names)
        : m_names(names)
    {
    }
    ~MemberCache() { clear(); }

    struct Entry {
        uint32_t traits;
        uint32_t name;
        uint32_t binding;
        SlotInfo slot; // of a slot
    };

    const Entry& find(Toplevel* toplevel, Traits* traits, const Multiname& name) // raises AmbiguousName
    {
        const uint32_t traitsWord = ToWord(traits);
        const uint32_t nameWord = ToWord(&name);
        Entry& entry = m_entries[(traitsWord >> 5 ^ nameWord >> 3) % kEntries];
        if (entry.traits != traitsWord || entry.name != nameWord) [[unlikely]]
            fill(entry, toplevel, traits, name);
        return entry;
    }
    // Of a name that was put together at run time.
    uint32_t findLate(Toplevel* toplevel, Traits* traits, const Multiname& name);
    String* join(VMCore* core, String* text, int32_t number);
    void clear();

private:
    struct JoinedName {
        uint32_t text;
        int32_t number;
        uint32_t name; // counted
    };
    struct LateEntry {
        uint32_t traits;
        uint32_t name;
        uint32_t namespaces;
        uint32_t flags;
        uint32_t binding;
    };
    static constexpr uint32_t kEntries = 1024;
    static constexpr uint32_t kLateEntries = 2048;
    static constexpr uint32_t kJoinedNames = 2048;

    static void fill(Entry& entry, Toplevel* toplevel, Traits* traits, const Multiname& name);

    StringTable& m_names;
    Entry m_entries[kEntries] = {};
    LateEntry m_lateEntries[kLateEntries] = {};
    JoinedName m_joinedNames[kJoinedNames] = {};
};

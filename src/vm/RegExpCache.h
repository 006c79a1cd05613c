#pragma once

#include "vm/Ref.h"

// The last four regular expressions that scripts made, compiled. Scripts that build
// the same one in a loop compile it once. The cache turns itself off when most
// entries are used only once; every collection empties it and turns it on again.
class RegExpCache {
public:
    struct Entry {
        CountedRef<String> pattern;
        CountedRef<String> options;
        CountedRef<CountedGCObject> compiled;
        uint64_t lastUse = 0;
        uint32_t uses = 0;
    };

    // On a miss the caller compiles and fills the entry. Pattern and options are
    // compared by identity.
    Entry& lookup(const String* pattern, const String* options, bool& hit);
    bool contains(const String* pattern, const String* options) const;
    void reset();
    static void releaseEntry(Entry& entry);

private:
    Entry m_entries[4];
    uint64_t m_clock = 0;      // counts lookups
    uint64_t m_singleUses = 0; // entries dropped after one use
    uint64_t m_reuses = 0;     // further uses of the others
    bool m_disabled = false;
};

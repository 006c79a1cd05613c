#pragma once

#include "vm/Multiname.h"

// A hash table from names to 32-bit values: what a type's names mean, and which
// class or script defines a name in a domain.
//
// A name is an interned string in a namespace. An entry is visible to namespaces of
// its API version and of later ones; a private namespace matches only itself. The
// words lie in collected memory that is scanned, so values may be addresses of
// collected objects. Names and namespaces are interned or belong to a block of code.
class MultinameTable {
public:
    static constexpr uint32_t kNotFound = 0;
    static constexpr uint32_t kAmbiguous = 0xffffffff; // several namespaces of a set give different values

    struct Entry {
        uint32_t name; // a String; 0 empty
        uint32_t ns;
        uint32_t value;
        uint32_t version; // twice the smallest API version that sees the entry; bit 0: the name has other URIs too

        String* nameString() const { return FromWord<String>(name); }
        Namespace* namespaceObject() const { return FromWord<Namespace>(ns); }
    };

    void init(Collector* collector, uint32_t capacity); // rounded up to a power of two
    void gcTrace(Collector* collector) const { collector->TraceObject(m_entries); }

    void add(String* name, Namespace* ns, uint32_t value); // or replaces

    uint32_t get(const String* name, const Namespace* ns) const;
    uint32_t get(const String* name, const NamespaceSet* set) const;
    uint32_t get(const Multiname& name) const; // without regard to its flags but the set
    // The first entry of that name in any namespace.
    uint32_t getAny(const String* name, Namespace** ns = nullptr) const;

    uint32_t count() const { return m_used; }
    uint32_t capacity() const { return m_capacity; }

    template <class Visitor> void forEach(Visitor visit) const
    {
        for (uint32_t i = 0; i < m_capacity; i++) {
            const Entry& entry = m_entries.get()[i];
            if (entry.name)
                visit(entry.nameString(), entry.namespaceObject(), entry.value);
        }
    }

private:
    template <class Visitor> Entry* probe(const String* name, Visitor visit) const;
    static bool matches(const Entry& entry, const Namespace* ns);
    static bool matchesAny(const Entry& entry, const NamespaceSet* set);
    void grow();

    TracedRef<Entry> m_entries;
    uint32_t m_capacity = 0;
    uint32_t m_used = 0;
};

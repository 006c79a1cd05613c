#pragma once

#include "vm/VMObject.h"

#include <span>

enum class NamespaceKind : uint32_t {
    Public,
    Protected,
    Internal,
    Private,
    Explicit,
    StaticProtected,
};

// A namespace of property names. Interned ones are equal exactly when they are the
// same object; private ones are never interned, so each is its own.
//
// Namespaces of the player's packages also have an API version, 0 to 20: code sees
// the names of its own version and of earlier ones.
class Namespace final : public ValueObject {
public:
    Namespace(Atom prefix, String* uri, NamespaceKind kind, uint32_t apiVersion);
    ~Namespace() override;
    bool gcTrace(Collector* collector, uint32_t cursor) override;
    Atom toAtom() override { return Atom::Of(this); }

    Atom prefix() const { return m_prefix; }                      // undefined without one, null for a private namespace
    String* uri() const { return FromWord<String>(m_uri & ~7u); } // interned; null: any namespace
    NamespaceKind kind() const { return NamespaceKind(m_uri & 7); }
    uint32_t uriWord() const { return m_uri; } // address of the URI and kind
    uint32_t apiVersion() const { return m_apiVersion; }

    bool isPrivate() const { return kind() == NamespaceKind::Private; }
    bool isEmptyPublic() const; // the namespace of ordinary property names
    bool hasPrefix() const;     // a prefix that is not the empty string
    bool equals(const Namespace* other) const;

    // Natives
    Atom get_prefix() const { return prefix(); }
    String* get_uri() const { return uri(); }

    // Enumeration gives "uri" and "prefix".
    int nextIndex(int index) const;
    Atom nameAtIndex(VMCore* core, int index) const;
    Atom valueAtIndex(int index) const; // also what the getters of script give

private:
    AtomSlot m_prefix;
    uint32_t m_uri; // counted; the kind in the low 3 bits
    uint32_t m_apiVersion;
};

// The namespaces among which a name is looked up. Immutable once filled.
class NamespaceSet final : public CollectedObject {
public:
    static NamespaceSet* create(Collector* collector, uint32_t count); // filled by the caller with set

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    uint32_t count() const { return m_countAndPublic >> 1; }
    bool containsPublic() const { return m_countAndPublic & 1; } // the namespace of ordinary property names
    Namespace* at(uint32_t index) const { return m_namespaces[index]; }
    void set(uint32_t index, Namespace* ns);

private:
    explicit NamespaceSet(uint32_t count)
        : m_countAndPublic(count << 1)
    {
    }

    uint32_t m_countAndPublic;
    TracedRef<Namespace> m_namespaces[];
};

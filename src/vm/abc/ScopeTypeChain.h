#pragma once

#include "vm/ScriptVTable.h"

#include <span>

class AbcEnvironment;
class Traits;

// The types of the scopes around a method, outermost first. Immutable.
class ScopeTypeChain final : public CollectedObject {
public:
    struct Entry {
        Traits* type = nullptr; // null: any
        bool isWith = false;    // pushed by a with statement
    };

    // The first extra entry counts in the size, the second only in the full size: it is
    // the object whose own methods the chain surrounds.
    static ScopeTypeChain* create(Collector* collector, Traits* traits, const ScopeTypeChain* outer,
        std::span<const Entry> entries = {}, Traits* extra = nullptr, Traits* own = nullptr);
    ScopeTypeChain* cloneWithTraits(Traits* traits);
    static bool equals(const ScopeTypeChain* a, const ScopeTypeChain* b);

    bool gcTrace(Collector* collector, uint32_t cursor) override;

    Traits* traits() const { return m_traits; } // of the methods' owner
    uint32_t size() const { return m_size; }
    uint32_t fullSize() const { return m_fullSize; }
    Traits* typeAt(uint32_t index) const { return FromWord<Traits>(m_entries[index] & ~1u); }
    bool isWithAt(uint32_t index) const { return m_entries[index] & 1; }

private:
    ScopeTypeChain(Traits* traits, uint32_t size, uint32_t fullSize);
    void set(uint32_t index, uint32_t word) { m_entries[index] = word; } // before anybody sees the chain

    TracedRef<Traits> m_traits;
    uint32_t m_size;
    uint32_t m_fullSize;
    uint32_t m_entries[]; // the type, with bit 0 for a with statement
};

// The scopes around a method as it runs: their values, in the order of the types.
// Compiled code reads the values.
class CapturedScope final : public CollectedObject {
public:
    static CapturedScope* create(ScriptVTable* vtable, AbcEnvironment* environment, ScopeTypeChain* types,
        const CapturedScope* outer, Namespace* xmlNamespace);
    CapturedScope* cloneWithVTable(ScriptVTable* vtable, AbcEnvironment* environment, ScopeTypeChain* types = nullptr);

    ~CapturedScope() override;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    ScriptVTable* vtable() const { return m_vtable; }
    AbcEnvironment* environment() const { return m_environment; }
    ScopeTypeChain* types() const { return m_types; }
    Namespace* xmlNamespace() const { return m_xmlNamespace; } // E4X's default

    uint32_t size() const { return m_size; }
    Atom at(uint32_t index) const { return m_values[index]; }
    void setScope(uint32_t index, Atom value);

    // For compiled code.
    static constexpr size_t sizeOffset();
    static constexpr size_t valuesOffset();
    static constexpr size_t vtableOffset();
    static constexpr size_t environmentOffset();

private:
    CapturedScope(ScriptVTable* vtable, AbcEnvironment* environment, ScopeTypeChain* types, Namespace* xmlNamespace);

    TracedRef<ScriptVTable> m_vtable;
    TracedRef<AbcEnvironment> m_environment;
    TracedRef<ScopeTypeChain> m_types;
    TracedRef<Namespace> m_xmlNamespace;
    uint32_t m_size;
    Atom m_values[];
};

constexpr size_t CapturedScope::sizeOffset()
{
    return offsetof(CapturedScope, m_size);
}
constexpr size_t CapturedScope::valuesOffset()
{
    return offsetof(CapturedScope, m_values);
}
constexpr size_t CapturedScope::vtableOffset()
{
    return offsetof(CapturedScope, m_vtable);
}
constexpr size_t CapturedScope::environmentOffset()
{
    return offsetof(CapturedScope, m_environment);
}

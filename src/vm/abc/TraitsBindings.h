#pragma once

#include "vm/BoundedCache.h"
#include "vm/SlotKind.h"
#include "vm/abc/MultinameTable.h"

class AbcPool;
class MethodInfo;
class Traits;

// What a name means in a type: an index and a kind in one word, 0 for nothing.
enum class BindingKind : uint32_t {
    None,
    Method, // index: dispatch id
    Var,    // index: slot
    Const,
    Getter = 5, // index: dispatch id of the getter; a setter has the next
    Setter,
    Accessor, // both
};

constexpr uint32_t MakeBinding(uint32_t index, BindingKind kind)
{
    return index << 3 | uint32_t(kind);
}
constexpr BindingKind KindOfBinding(uint32_t binding)
{
    return BindingKind(binding & 7);
}
constexpr uint32_t IndexOfBinding(uint32_t binding)
{
    return binding >> 3;
}
constexpr bool IsSlotBinding(uint32_t binding)
{
    return (binding & 6) == 2;
}
constexpr bool IsAccessorBinding(uint32_t binding)
{
    return (binding & 7) >= 5;
}
constexpr bool HasGetter(uint32_t binding)
{
    return (binding & 5) == 5;
}
constexpr bool HasSetter(uint32_t binding)
{
    return (binding & 6) == 6;
}

// Whether a member of the new kind may stand for one of the other kind: in place of an
// inherited one, or for an interface.
bool bindingKindsCompatible(uint32_t newBinding, uint32_t overriddenBinding);

struct SlotInfo {
    Traits* type;    // null: untyped
    uint32_t offset; // in the object
    SlotKind kind;
};

// The members of a type: names, slots and methods, the inherited ones included in
// the numbering. Held weakly by the type and worked out again when a collection took
// it; the core keeps the latest ones alive.
class TraitsBindings final : public CacheItem {
public:
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    Traits* owner() const { return m_owner; }
    TraitsBindings* base() const { return m_base; }
    const MultinameTable& names() const { return m_names; } // without the inherited ones

    uint32_t slotCount() const { return m_slotCount; }
    uint32_t methodCount() const { return m_methodCount; } // dispatch ids
    const SlotInfo& slot(uint32_t index) const { return m_slots[index]; }
    MethodInfo* method(uint32_t dispatchId) const { return m_methods[dispatchId]; } // null for half an accessor
    uint32_t slotsEnd() const { return m_slotsEnd; } // offset in the object, behind the last slot

    // 0 when the type and its bases don't have the name.
    uint32_t findBinding(const String* name, const Namespace* ns) const;
    uint32_t findBinding(const Multiname& name) const; // may be MultinameTable::kAmbiguous
    uint32_t findBindingInSet(const String* name, const NamespaceSet* set) const;
    uint32_t findAnyBinding(const String* name) const; // in any namespace

private:
    friend class TraitsBuilder;

    TraitsBindings(Traits* owner, TraitsBindings* base, uint32_t slotCount, uint32_t methodCount);
    void allocateLayout(Collector* collector);

    TracedRef<Traits> m_owner;
    TracedRef<TraitsBindings> m_base;
    MultinameTable m_names;
    uint32_t m_slotCount;
    uint32_t m_methodCount;
    uint32_t m_slotsEnd = 0;
    SlotInfo* m_slots = nullptr; // arrays in collected memory
    MethodInfo** m_methods = nullptr;
};

// Where the metadata of a type's members stands in its block. Held like the bindings.
class TraitsMetadata final : public CacheItem {
public:
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    // The position of a count and so many metadata indexes; null without any.
    const uint8_t* slotMetadata(uint32_t slot, AbcPool*& pool) const;
    const uint8_t* methodMetadata(uint32_t dispatchId, AbcPool*& pool) const;

private:
    friend class TraitsBuilder;

    TraitsMetadata(Collector* collector, TraitsMetadata* base, AbcPool* pool, uint32_t slotCount, uint32_t methodCount);

    TracedRef<TraitsMetadata> m_base;
    TracedRef<AbcPool> m_pool;
    uint32_t m_slotCount;
    uint32_t m_methodCount;
    const uint8_t** m_positions = nullptr; // of the slots, then of the methods
};

#pragma once

#include "vm/Lists.h"
#include "vm/ScriptError.h"
#include "vm/abc/AbcReader.h"
#include "vm/abc/Traits.h"
#include "vm/abc/TraitsBindings.h"

class Toplevel;

// What a slot holds when its object's initialiser begins.
struct SlotDefault {
    SlotInfo slot;
    Atom value; // kept by the pool
};

// Works out what the members that a type lists in its block mean. Without a toplevel
// it does so silently: what is wrong was reported the first time.
class TraitsBuilder {
public:
    TraitsBuilder(Traits* traits, Toplevel* toplevel);

    // base: the bindings of the base type. Without layout only names are entered, for
    // types whose bases aren't resolved yet.
    TraitsBindings* buildBindings(TraitsBindings* base, bool withLayout);
    TraitsMetadata* buildMetadata(TraitsMetadata* base);
    void resolve(); // all supertypes are resolved
    void writeSlotDefaults(VMObject* object);
    // Those that differ from an empty object's; answers how many. Null only counts them.
    uint32_t readSlotDefaults(SlotDefault* out);

private:
    template <class Visit> void forEachSlotDefault(Visit visit);

    struct Counts {
        uint32_t slots = 0; // with the inherited ones, as are the methods
        uint32_t methods = 0;
        uint32_t doubles = 0;
        uint32_t words = 0; // numbers and truth values of 32 bits
    };

    const uint8_t* traitsPosition() const; // of the list of members; null without one
    [[noreturn]] void fail(ScriptError id);
    void failIfAsked(ScriptError id); // goes on without a toplevel

    // Names
    Counts enterNames(MultinameTable& names, bool withTypes);
    uint32_t enterMethod(const AbcTrait& trait, const Multiname& name, MultinameTable& names, Counts& counts);
    uint32_t enterAccessor(const AbcTrait& trait, const Multiname& name, MultinameTable& names, Counts& counts);
    uint32_t enterSlot(const AbcTrait& trait, const Multiname& name, MultinameTable& names, Counts& counts);
    uint32_t findOwn(const Multiname& name, const MultinameTable& names) const;
    uint32_t findOverridden(const AbcTrait& trait, const Multiname& name);
    uint32_t findInBase(const Multiname& name) const;
    void inheritProtectedNames(MultinameTable& names);
    void enterInterfaceNames(MultinameTable& names);
    uint32_t nextSlot(const AbcTrait& trait, uint32_t& count) const; // counts on and answers the index

    // Layout
    Traits* slotType(const AbcTrait& trait);
    void layOutSlots(TraitsBindings* bindings, const Counts& counts);
    void enterMethods(TraitsBindings* bindings);

    // Checks and sizes
    void resolveSlotDefaults();
    void setSizes(TraitsBindings* bindings);
    void mapPointerSlots(TraitsBindings* bindings);
    void checkOverrides(TraitsBindings* bindings);
    bool implements(TraitsBindings* bindings, Traits* interfaceType);
    bool signaturesAgree(MethodInfo* method, MethodInfo* overridden);

    Traits* m_traits;
    Toplevel* m_toplevel;
    VMCore* m_core;
    TraitsBindings* m_base = nullptr;
    bool m_honoursSlotIds = true;
    uint32_t m_highestSlotId = 0; // that a trait may ask for
};

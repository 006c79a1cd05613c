#pragma once

#include "vm/Lists.h"
#include "vm/Multiname.h"

class Toplevel;
class Traits;

// What the members of a type's objects are when they are written out: its public
// variables, and pairs of getter and setter, but those marked as transient.
class AmfTraitsInfo final : public CollectedObject {
public:
    // Objects that write themselves need an alias: InvalidParameter.
    // Where objects never do, each one has members.
    AmfTraitsInfo(Toplevel* toplevel, Traits* type, bool mayWriteItself = true);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    String* alias() const { return m_alias; } // the empty string without one
    bool isDynamic() const { return m_isDynamic; }
    bool isExternalizable() const { return m_isExternalizable; }
    const GCList<String>& names() const { return m_names; }

    static bool isExternalizable(const Traits* type);
    // Of a method that code outside of the type's package calls.
    static Multiname publicName(const Traits* type, const char* name);

private:
    void collectNames(Traits* type);

    TracedRef<String> m_alias;
    bool m_isDynamic;
    bool m_isExternalizable;
    GCList<String> m_names; // interned
};

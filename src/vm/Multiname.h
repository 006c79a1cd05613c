#pragma once

#include "vm/Namespace.h"

// A property name with the namespaces in which it is looked up, decoded from a
// block of code or put together at run time. Usually lives on the stack.
class Multiname {
public:
    enum Flags : uint32_t {
        kAttribute = 0x01,
        kQualified = 0x02,        // one namespace, given explicitly
        kRuntimeNamespace = 0x04, // the namespace is still on the operand stack
        kRuntimeName = 0x08,      // so is the name
        kNamespaceSet = 0x10,
        kTypeName = 0x20, // with a type parameter
    };

    Multiname() = default;
    Multiname(String* name, Namespace* ns, bool qualified = false)
        : name(name)
        , ns(ns)
        , flags(qualified ? uint32_t(kQualified) : 0)
    {
    }

    String* name = nullptr; // interned; null: any name
    union {
        Namespace* ns = nullptr; // null: any namespace
        NamespaceSet* set;       // with kNamespaceSet
    };
    uint32_t flags = 0;
    uint32_t typeParameter = 0; // index in the pool's multiname table, with kTypeName

    bool isAttribute() const { return flags & kAttribute; }
    bool isQualified() const { return flags & kQualified; }
    bool isRuntime() const { return flags & (kRuntimeNamespace | kRuntimeName); }
    bool hasSet() const { return flags & kNamespaceSet; }
    bool hasNamespace() const { return ns != nullptr; } // or a set

    uint32_t namespaceCount() const { return !hasNamespace() ? 0 : hasSet() ? set->count() : 1; }
    Namespace* namespaceAt(uint32_t index) const;
    bool containsPublic() const; // the namespace of ordinary property names
    // An ordinary property: neither attribute nor runtime name, with a name, and public.
    bool isPlainPublic() const;

    void setNamespace(Namespace* single);
    void setNamespaces(NamespaceSet* several);
};

// A name as a field of a collected object.
class MultinameField {
public:
    MultinameField& operator=(const Multiname& name);
    operator Multiname() const;
    void trace(Collector* collector) const;

private:
    CountedRef<String> m_name;
    CountedRef<Namespace> m_namespace; // or a set, which isn't counted
    uint32_t m_flags = 0;
};

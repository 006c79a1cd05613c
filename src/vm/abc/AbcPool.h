#pragma once

#include "vm/Lists.h"
#include "vm/Multiname.h"
#include "vm/ScriptDomain.h"
#include "vm/abc/AbcReader.h"

class MethodInfo;
class PoolRegistration;

// The bytes of a block of code. They neither move, change nor go away while the
// object lives: methods run straight from them.
class AbcBuffer : public CollectedObject {
public:
    AbcBuffer(const uint8_t* bytes, uint32_t length) // that outlive the object
        : m_bytes(bytes)
        , m_length(length)
    {
    }
    static AbcBuffer* createCopy(Collector* collector, const uint8_t* bytes, uint32_t length);

    const uint8_t* bytes() const { return m_bytes; }
    uint32_t length() const { return m_length; }

protected:
    const uint8_t* m_bytes;
    uint32_t m_length;
};

// What the compiler keeps with a block of code.
class CompiledCode : public FixedObject {
public:
    virtual ~CompiledCode() = default;
    virtual void invalidateCaches() = 0;                   // they may name what is gone
    virtual void forgetUnmarked(Collector* collector) = 0; // before each sweep
};

// A block of code that was read and checked: its constants, names, methods and types.
// Strings and names are made when first asked for. Indexes are the caller's to check,
// but where a line says otherwise.
class AbcPool final : public CollectedObject {
public:
    AbcPool(VMCore* core, ScriptDomain* domain, AbcBuffer* buffer, uint32_t apiVersion, bool isBuiltin);
    ~AbcPool() override;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    VMCore* core() const { return m_core; }
    ScriptDomain* domain() const { return m_domain; }
    bool isBuiltin() const { return m_isBuiltin; } // came with native tables
    uint32_t apiVersion() const { return m_apiVersion; }
    const uint8_t* start() const { return m_buffer->bytes(); }
    const uint8_t* end() const { return m_buffer->bytes() + m_buffer->length(); }

    // --- Constants. Counts include the entry 0, which is no value.

    uint32_t intCount() const { return m_ints.length(); }
    uint32_t uintCount() const { return m_uints.length(); }
    uint32_t doubleCount() const { return m_doubles.length(); }
    uint32_t stringCount() const { return m_strings.length(); }
    uint32_t namespaceCount() const { return m_namespaces.length(); }
    uint32_t namespaceSetCount() const { return m_namespaceSets.length(); }
    uint32_t multinameCount() const { return m_multinames.length(); }
    uint32_t metadataCount() const { return m_metadata.length(); }

    int32_t intAt(uint32_t index) const { return int32_t(m_ints.at(index)); }
    uint32_t uintAt(uint32_t index) const { return m_uints.at(index); }
    double doubleAt(uint32_t index) const { return doubleAtom(index).doubleValue(); }
    Atom doubleAtom(uint32_t index) const { return m_doubles.at(index); } // boxed
    Atom intAtom(uint32_t index);                                         // boxed once where it needs a box
    Atom uintAtom(uint32_t index);

    String* getString(uint32_t index); // interned; the empty string for 0 and beyond the table
    Namespace* getNamespace(uint32_t index) const { return m_namespaces.at(index); }
    NamespaceSet* getNamespaceSet(uint32_t index) const { return m_namespaceSets.at(index); }

    // --- Names

    // Decodes the name that stands at a position of the block.
    void parseMultiname(const uint8_t* position, Multiname& name);
    const uint8_t* multinamePosition(uint32_t index) const { return start() + m_multinames.at(index); }
    // A plain qualified name, in an embedded block also one with several namespaces;
    // raises WrongPoolIndex, WrongNameKind or NoNamespace otherwise. Without a toplevel nothing is raised.
    void resolveMultiname(uint32_t index, Multiname& name, Toplevel* toplevel);
    // All names decoded, for running code. By index; 0 is any name.
    const Multiname& multiname(uint32_t index);

    // --- Types. A name means the same type for ever.

    // Null for index 0, and, without a toplevel, for what raises an error with one.
    Traits* resolveTypeName(uint32_t index, Toplevel* toplevel, bool allowVoid = false);
    // Null when base is not Vector; parameter null makes Vector.<*>.
    Traits* applyVectorType(Toplevel* toplevel, Traits* base, Traits* parameter);

    // The default of a slot or parameter; raises what doesn't suit its type. Without a
    // toplevel undefined instead.
    Atom getDefaultValue(Toplevel* toplevel, uint32_t index, uint8_t kind, Traits* type);

    // --- Definitions

    uint32_t methodCount() const { return m_methods.length(); }
    MethodInfo* method(uint32_t index) const { return m_methods.at(index); }
    uint32_t classCount() const { return m_classes.length(); }
    Traits* classTraits(uint32_t index) const { return m_classes.at(index); } // of the class object
    uint32_t scriptCount() const { return m_scripts.length(); }
    Traits* scriptTraits(uint32_t index) const { return m_scripts.at(index); }
    const uint8_t* metadataPosition(uint32_t index) const { return start() + m_metadata.at(index); }
    // Whether a trait's metadata list has an entry of that name.
    bool hasMetadataNamed(const uint8_t* list, const String* name);
    String* getMethodName(uint32_t method); // null without one

    Traits* findClass(const String* name, const Namespace* ns, bool cache);
    Traits* findClassByName(const String* name) const; // among the block's own, in any namespace
    Traits* findUniqueClass(const Multiname& name);    // may be AmbiguousDefinition
    void addClass(String* name, Namespace* ns, Traits* traits);
    MethodInfo* findScript(const String* name, const Namespace* ns, bool cache);
    MethodInfo* findScriptByMultiname(const Multiname& name); // likewise
    void addScript(String* name, Namespace* ns, MethodInfo* script);

    CompiledCode* compiledCode = nullptr; // deleted with the block

private:
    friend class AbcParser;
    friend class PoolRegistration;

    class DecodedNames;

    Traits* findType(const Multiname& name, Toplevel* toplevel);
    Traits* resolveNestedType(uint32_t index, Toplevel* toplevel);
    bool isPlainQualified(const Multiname& name) const;
    void decodeNames();

    VMCore* m_core;
    TracedRef<ScriptDomain> m_domain;
    TracedRef<AbcBuffer> m_buffer;
    uint32_t m_apiVersion;
    bool m_isBuiltin;

    HeapList m_ints;
    HeapList m_uints;
    AtomList m_doubles;
    AtomList m_boxedInts; // by index, made when needed
    AtomList m_boxedUints;
    HeapList m_stringOffsets; // of their lengths in the block
    GCList<String> m_strings; // null until first used
    GCList<Namespace> m_namespaces;
    GCList<NamespaceSet> m_namespaceSets;
    HeapList m_multinames; // offsets in the block
    HeapList m_metadata;
    IntList m_methodNames; // string index, or the negated index of a multiname
    TracedRef<DecodedNames> m_decodedNames;
    GCList<Traits> m_resolvedTypes; // by index of the name

    GCList<MethodInfo> m_methods;
    GCList<Traits> m_classes;
    GCList<Traits> m_scripts;

    MultinameTable m_ownClasses; // instance types
    MultinameTable m_cachedClasses;
    MultinameTable m_ownScripts; // names in private namespaces
    MultinameTable m_cachedScripts;
};

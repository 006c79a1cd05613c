#pragma once

#include "tools/scriptc/AbcWriter.h"
#include "tools/scriptc/Definitions.h"

namespace scriptc {

// An object on the scope stack of a piece of code.
struct ScopeEntry {
    enum class Kind : uint8_t { Global, Class, Instance, Activation, With, Catch, Self };

    Kind kind = Kind::Global;
    const ClassInfo* classInfo = nullptr;   // Class
    const FunctionInfo* function = nullptr; // Activation
    const Local* local = nullptr;           // Catch, Self
    uint32_t savedIn = 0;                   // the register that it can be pushed from again
};

// Writes everything that the sources define into one block.
class BlockWriter {
public:
    // An embedded block marks its public names with the version in which they appeared.
    BlockWriter(World& world, const std::vector<ClassInfo*>& classes, bool isEmbedded)
        : m_world(world)
        , m_classes(classes)
        , m_isEmbedded(isEmbedded)
    {
    }

    // Gives an empty text, or what went wrong inside the compiler.
    std::string Write();

    AbcWriter abc;
    PlaceFinder places;
    bool tellsLines = false; // where errors are made

    // --- for the code of methods

    World& GetWorld() { return m_world; }

    uint32_t NamespaceIndex(const Namespace* ns);
    uint32_t QualifiedName(const Namespace* ns, Name name); // as it is referred to, without a mark
    uint32_t MemberName(const Member& member) { return QualifiedName(member.ns, member.name); }
    uint32_t DefinitionName(const Definition& definition) { return QualifiedName(definition.ns, definition.name); }
    uint32_t TypeName(const Type* type); // 0 for *
    uint32_t SetIndex(const NamespaceSet* set, bool forWriting);
    uint32_t LateName(bool isAttribute = false); // o[e]: a public name

    // A function within a function; its code is written later.
    uint32_t AddClosure(FunctionInfo& function, std::vector<ScopeEntry> scopes);
    // A name as it is defined in this block.
    uint32_t DefinedName(const Namespace* ns, Name name, const std::vector<int>& versions);

private:
    struct Pending {
        FunctionInfo* function;
        std::vector<ScopeEntry> scopes;
    };

    void AddMethod(FunctionInfo* function);
    void AddMethods();
    void WriteClass(const ClassInfo& info);
    void WriteScript(const Script& script);
    AbcTrait VariableTrait(uint32_t name, bool isConst, const Type* type, const Constant& value);
    AbcValue WriteValue(const Constant& value, const Type* type);
    void WriteMember(const Member& member, std::vector<AbcTrait>& traits);
    AbcTrait MethodTrait(const Member& member, const FunctionInfo& function, TraitKind kind);
    std::vector<uint32_t> WriteMetadata(const std::vector<MetadataInfo>& metadata);
    void WriteBody(FunctionInfo& function, std::vector<ScopeEntry> scopes);
    void WriteBodies();

    World& m_world;
    const std::vector<ClassInfo*>& m_classes;
    bool m_isEmbedded;
    std::unordered_map<const Namespace*, uint32_t> m_namespaces;
    std::unordered_map<const Type*, uint32_t> m_typeNames;
    std::unordered_map<const NamespaceSet*, uint32_t> m_sets[2]; // for reading and for writing
    std::vector<Pending> m_pending;
    std::string m_fault;
};

} // namespace scriptc

#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// A bytecode block as plain records, with everything by index as in the block.
//
// The constant tables hold entry 0 too, which a block never stores: it stands
// for "none" or, as a default value, for the default of the type.

namespace scriptc {

enum class NamespaceKind : uint8_t {
    Private = 0x05,  // every entry is a namespace of its own
    Explicit = 0x08, // a namespace definition, or that of an interface
    Package = 0x16,
    Internal = 0x17,
    Protected = 0x18,
    StaticProtected = 0x1a,
};

enum class MultinameKind : uint8_t {
    Qualified = 0x07,
    QualifiedAttribute = 0x0d,
    Multiname = 0x09,
    MultinameAttribute = 0x0e,
    RuntimeQualified = 0x0f,
    RuntimeQualifiedAttribute = 0x10,
    RuntimeQualifiedLate = 0x11,
    RuntimeQualifiedLateAttribute = 0x12,
    Late = 0x1b,
    LateAttribute = 0x1c,
    TypeName = 0x1d,
};

enum class TraitKind : uint8_t { Slot = 0, Method = 1, Getter = 2, Setter = 3, Class = 4, Const = 6 };

enum MethodFlag : uint8_t {
    kNeedsArguments = 0x01,
    kNeedsActivation = 0x02,
    kNeedsRest = 0x04,
    kHasOptional = 0x08,
    kNative = 0x20,
    kSetsDxns = 0x40,
};

enum ClassFlag : uint8_t { kSealed = 0x01, kFinalClass = 0x02, kInterface = 0x04, kHasProtected = 0x08 };

enum TraitAttribute : uint8_t { kFinal = 0x10, kOverride = 0x20, kHasMetadata = 0x40 };

struct AbcNamespace {
    NamespaceKind kind {};
    uint32_t name = 0;
    bool operator==(const AbcNamespace&) const = default;
};

struct AbcMultiname {
    MultinameKind kind {};
    uint32_t ns = 0;   // namespace, namespace set, or the base of a type name
    uint32_t name = 0; // string, or the parameter of a type name
    bool operator==(const AbcMultiname&) const = default;

    // How many values an instruction with this name takes from the stack for it.
    int RuntimeParts() const;
};

// A default value; kind says which table the index means.
struct AbcValue {
    enum Kind : uint8_t {
        String = 0x01,
        Int = 0x03,
        Uint = 0x04,
        Double = 0x06,
        Namespace = 0x08,
        False = 0x0a,
        True = 0x0b,
        Null = 0x0c
    };
    uint32_t index = 0; // 0: the default of the type; kind is not stored then
    uint8_t kind = 0;
};

struct AbcMethod {
    uint32_t returnType = 0;
    std::vector<uint32_t> parameters;
    uint32_t name = 0;
    uint8_t flags = 0;              // MethodFlag
    std::vector<AbcValue> defaults; // of the last parameters; stored with kHasOptional only
};

struct AbcMetadata {
    uint32_t name = 0;
    std::vector<std::pair<uint32_t, uint32_t>> items; // key (0: none) and value
};

struct AbcTrait {
    uint32_t name = 0;
    TraitKind kind {};
    uint8_t attributes = 0; // TraitAttribute; kHasMetadata follows from metadata
    uint32_t id = 0;        // slot or dispatch id
    uint32_t index = 0;     // type of a variable, or the method or class
    AbcValue value;         // of a variable
    std::vector<uint32_t> metadata;
};

struct AbcClass {
    uint32_t name = 0;
    uint32_t base = 0;
    uint8_t flags = 0; // ClassFlag
    uint32_t protectedNamespace = 0;
    std::vector<uint32_t> interfaces;
    uint32_t constructor = 0;
    std::vector<AbcTrait> instanceTraits;
    uint32_t initializer = 0;
    std::vector<AbcTrait> staticTraits;
};

struct AbcScript {
    uint32_t initializer = 0;
    std::vector<AbcTrait> traits;
};

struct AbcHandler {
    uint32_t from = 0;
    uint32_t to = 0;
    uint32_t target = 0;
    uint32_t type = 0;
    uint32_t variable = 0;
};

struct AbcBody {
    uint32_t method = 0;
    uint32_t maxStack = 0;
    uint32_t localCount = 0;
    uint32_t initialScopeDepth = 0;
    uint32_t maxScopeDepth = 0;
    std::vector<uint8_t> code;
    std::vector<AbcHandler> handlers;
    std::vector<AbcTrait> activation;
};

struct AbcFile {
    uint16_t minorVersion = 16;
    uint16_t majorVersion = 46;
    std::vector<int32_t> ints { 0 };
    std::vector<uint32_t> uints { 0 };
    std::vector<double> doubles { 0 };
    std::vector<std::string> strings { {} }; // UTF-8; a lone surrogate is three bytes
    std::vector<AbcNamespace> namespaces { {} };
    std::vector<std::vector<uint32_t>> namespaceSets { {} };
    std::vector<AbcMultiname> multinames { {} };
    std::vector<AbcMethod> methods;
    std::vector<AbcMetadata> metadata;
    std::vector<AbcClass> classes;
    std::vector<AbcScript> scripts;
    std::vector<AbcBody> bodies;
};

// The bytes of a block. Nothing is checked, so broken blocks can be made as well.
std::vector<uint8_t> WriteAbc(const AbcFile& file);

} // namespace scriptc

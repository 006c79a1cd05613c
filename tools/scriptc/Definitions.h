#pragma once

#include "tools/scriptc/AbcFile.h"
#include "tools/scriptc/Ast.h"

#include <deque>
#include <map>
#include <unordered_map>
#include <unordered_set>

// What the sources and the imported blocks define: namespaces, types, classes with
// their members, and what a package or a file holds. Everything lives as long as
// the run and is compared by address.

namespace scriptc {

struct Package;
struct Script;
struct Scope;
struct FunctionInfo;

struct Namespace {
    NamespaceKind kind {};
    std::string_view uri;
    uint32_t index = 0; // in the block, once it is written there
};

// The namespaces in which a name is searched at run time: the public one, SL3 and
// then others. Equal sets are one record.
struct NamespaceSet {
    std::vector<const Namespace*> namespaces;
    uint32_t index = 0; // in the block, once written
};

// `use namespace` opens a namespace for what stands behind it.
struct OpenedNamespace {
    uint32_t pos;
    const Namespace* ns;
};

struct Type {
    enum class Kind : uint8_t { Any, Void, Null, Class, Vector };

    Kind kind = Kind::Any;
    ClassInfo* classInfo = nullptr; // whose members its values have
    const Type* element = nullptr;  // of vectors
    std::string_view name;          // for messages
    uint32_t index = 0;             // of its name in the block, once written
};

// A constant, as default value or as value of a variable.
struct Constant {
    enum class Kind : uint8_t { None, Undefined, Null, False, True, Number, String, Namespace };

    Kind kind = Kind::None;
    double number = 0;
    std::string_view text;
    const Namespace* ns = nullptr;
};

struct Signature {
    std::vector<const Type*> parameters;
    std::vector<Constant> defaults; // of the last parameters
    bool takesMore = false;         // a rest parameter, or `arguments` is used
    const Type* result = nullptr;

    size_t Required() const { return parameters.size() - defaults.size(); }
};

// A variable of a function.
struct Local {
    enum class Kind : uint8_t { Variable, Parameter, Rest, Arguments, Function, Catch, Self };

    Name name = nullptr;
    const Type* type = nullptr;
    Kind kind = Kind::Variable;
    bool isConst = false;
    bool isCaptured = false;   // lives in the activation, or for Catch in a scope of its own
    bool needsDefault = false; // may be read before a value was stored
    bool isDeclared = false;   // the checker has passed its declaration
    bool isUsed = false;
    FunctionInfo* function = nullptr;
    const VarItem* item = nullptr;      // that declares it
    const FunctionNode* node = nullptr; // in the plain subset: that function instead
    Local* outer = nullptr;             // of the same name, hidden by this one
    int withDepth = 0;                  // number of `with` and filters around its scope
    int block = 0;                      // in which it is declared
    int blockDepth = 0;
    uint32_t index = 0; // register, also that of a captured parameter
    uint32_t slot = 0;  // of a captured one, in its object
};

struct MetadataInfo {
    std::string_view name;
    std::vector<std::pair<std::string_view, std::string_view>> items; // key (may be empty) and value

    std::string_view Get(std::string_view key) const;
};

const MetadataInfo* FindMetadata(const std::vector<MetadataInfo>& list, std::string_view name);

// The code of a function, a method, a closure, a class initialiser or a script.
struct FunctionInfo {
    enum class Role : uint8_t { Method, Constructor, ClassInitializer, ScriptFunction, ScriptInitializer, Closure };

    Role role = Role::Method;
    FunctionKind kind = FunctionKind::Function;
    Name name = nullptr;
    FunctionNode* node = nullptr;  // null for initialisers
    ClassInfo* owner = nullptr;    // the class around it
    FunctionInfo* outer = nullptr; // of a closure
    Script* script = nullptr;
    const Scope* scope = nullptr;
    bool isStatic = false; // a closure takes this from the function around it
    bool isFinal = false;
    bool isOverride = false;
    bool isNative = false;
    Signature signature;
    std::vector<MetadataInfo> metadata;

    // found by the checker
    std::vector<Local*> locals;
    bool usesArguments = false;
    bool setsDxns = false;
    bool callsSuper = false;

    uint32_t index = 0; // of its method in the block

    bool NeedsActivation() const;
    bool IsMember() const { return role != Role::Closure; }
};

struct Member {
    enum class Kind : uint8_t { Method, Accessor, Variable, Constant };

    Name name = nullptr;
    const Namespace* ns = nullptr;
    Kind kind = Kind::Method;
    bool isStatic = false;
    ClassInfo* owner = nullptr;
    const Type* type = nullptr;       // of a variable; of an accessor what is read or else written
    FunctionInfo* function = nullptr; // method or getter
    FunctionInfo* setter = nullptr;
    Constant value;                     // of a variable that begins with a constant
    std::vector<int> versions;          // in which API versions it appeared; empty: the default
    std::vector<MetadataInfo> metadata; // of a variable
    Member* next = nullptr;             // of the same name in the same class, in another namespace
    uint32_t pos = 0;
    VarItem* item = nullptr;
};

struct ClassInfo {
    Type type; // of its instances
    Definition* definition = nullptr;
    Name name = nullptr;
    std::string_view fullName; // package.Name
    bool isInterface = false;
    bool isDynamic = false;
    bool isFinal = false;
    bool isBuiltin = false; // of the block that defines Object: called, it does more than convert
    ClassInfo* base = nullptr;
    bool isBaseMissing = false; // which was told: what it may have isn't missed
    std::vector<ClassInfo*> interfaces;
    std::vector<ClassInfo*> allInterfaces; // those of bases and of interfaces too; an interface is one of its own
    int depth = 0;                         // number of its bases
    uint32_t index = 0;                    // in the block, for classes of this run
    uint32_t id = 0;                       // in its own block; for imported ones

    std::unordered_map<Name, Member*> instanceMembers;
    std::unordered_map<Name, Member*> staticMembers;
    std::vector<Member*> order; // of all members, as declared

    const Namespace* privateNs = nullptr;
    const Namespace* protectedNs = nullptr;
    const Namespace* staticProtectedNs = nullptr;
    const Namespace* interfaceNs = nullptr;

    FunctionInfo* constructor = nullptr;
    FunctionInfo* initializer = nullptr;
    std::vector<MetadataInfo> metadata;
    const Scope* scope = nullptr;
    std::vector<OpenedNamespace> opened; // by `use namespace` in its body
    ClassNode* node = nullptr;           // null: imported
    std::string_view block;              // imported: name of its embedded block

    bool IsImported() const { return !node; }
    bool DerivesFrom(const ClassInfo* other) const; // or is the same
    bool MayHaveMore() const;                       // than is known: a base is missing
    bool Implements(const ClassInfo* interface) const;
    void CollectInterfaces(); // once those it names have theirs
};

// What a package or a file defines.
struct Definition {
    enum class Kind : uint8_t { Class, Function, Variable, Constant, Namespace };

    Name name = nullptr;
    const Namespace* ns = nullptr;
    Kind kind = Kind::Class;
    ClassInfo* classInfo = nullptr;
    FunctionInfo* function = nullptr;
    const Type* type = nullptr;       // of a variable
    const Namespace* value = nullptr; // that a namespace definition names
    Constant constant;                // value of a variable that begins with one
    std::vector<int> versions;
    std::vector<MetadataInfo> metadata;
    Script* script = nullptr; // null: imported
    bool isHidden = false;    // of the program's own blocks alone: others may use the name
    const Scope* scope = nullptr;
    uint32_t pos = 0;
    VarItem* item = nullptr;
    NamespaceNode* nsNode = nullptr;

    // The value is there before any code runs. A variable of a program may be set
    // once more each time its declaration is passed, so code does that.
    bool HasTraitValue() const;
};

struct Package {
    std::string_view name;
    const Namespace* publicNs = nullptr;
    const Namespace* internalNs = nullptr;
    std::unordered_map<Name, Definition*> definitions;
};

// One script of the block: a file, or several that share their private names.
struct Script {
    uint32_t index = 0;
    const Namespace* privateNs = nullptr;
    std::unordered_map<Name, Definition*> privateDefinitions;
    std::vector<Scope*> scopes;
    std::vector<Definition*> order;  // as declared
    std::vector<ClassInfo*> classes; // as declared
    FunctionInfo* initializer = nullptr;
};

// Where names are looked up from: a package block, or the part of a file outside.
struct Scope {
    Script* script = nullptr;
    const Source* source = nullptr;
    Package* package = nullptr;
    PackageNode* node = nullptr;
    const Namespace* internalNs = nullptr;                      // of definitions without a modifier
    std::unordered_map<Name, std::vector<Definition*>> imports; // by name
    std::vector<Package*> packages;                             // imported with '*'
    std::vector<OpenedNamespace> opened;
};

struct BuiltinTypes {
    Type any { Type::Kind::Any, nullptr, nullptr, "*" };
    Type void_ { Type::Kind::Void, nullptr, nullptr, "void" };
    Type null { Type::Kind::Null, nullptr, nullptr, "null" };
    // Null until the class is defined.
    const Type* object = nullptr;
    const Type* class_ = nullptr;
    const Type* function = nullptr;
    const Type* namespace_ = nullptr;
    const Type* boolean = nullptr;
    const Type* number = nullptr;
    const Type* int_ = nullptr;
    const Type* uint = nullptr;
    const Type* string = nullptr;
    const Type* array = nullptr;
    const Type* xml = nullptr;
    const Type* xmlList = nullptr;
    const Type* qname = nullptr;
    const Type* regExp = nullptr;
    const Type* date = nullptr;
    const Type* proxy = nullptr;
    const Type* vector = nullptr; // the class Vector itself
    ClassInfo* vectorObject = nullptr;
    ClassInfo* vectorInt = nullptr;
    ClassInfo* vectorUint = nullptr;
    ClassInfo* vectorDouble = nullptr;
};

// All of a run.
class World {
public:
    World();

    Arena arena;
    WordTable words;
    BuiltinTypes types;
    std::vector<std::unique_ptr<Script>> scripts;
    std::deque<Scope> scopes;

    const Namespace* PublicMembers() const { return m_publicMembers; } // the package ""
    const Namespace* BuiltinNs() const { return m_builtinNs; }         // SL3; null before it is defined
    void SetBuiltinNs(const Namespace* ns) { m_builtinNs = ns; }

    // Equal ones are one record, private ones apart.
    const Namespace* GetNamespace(NamespaceKind kind, std::string_view uri);
    Package* GetPackage(std::string_view name);
    Package* FindPackage(std::string_view name);
    const std::map<std::string_view, Package>& Packages() const { return m_packages; }
    bool IsPackageRoot(Name word) const { return m_packageRoots.contains(word); }

    // Of the public namespace, SL3 and `others`.
    const NamespaceSet* GetNamespaceSet(const std::vector<const Namespace*>& others);

    const Type* VectorOf(const Type* element);
    // The classes behind vectors stand for the vectors themselves.
    const Type* TypeOf(ClassInfo* classInfo);

    Definition* NewDefinition() { return &m_definitions.emplace_back(); }
    const std::deque<ClassInfo>& Classes() const { return m_classes; } // imported ones too
    ClassInfo* NewClass() { return &m_classes.emplace_back(); }
    FunctionInfo* NewFunction() { return &m_functions.emplace_back(); }
    Member* NewMember() { return &m_members.emplace_back(); }

    // Enters a member into its class. False when the class has that name in that
    // namespace already.
    bool AddMember(Member* member);
    // Whether anything at all has this name in this namespace.
    bool HasName(const Namespace* ns, Name name) const { return m_qualifiedNames.contains({ ns, name }); }
    void NoteName(const Namespace* ns, Name name) { m_qualifiedNames.emplace(ns, name); }

    // Fills `types` from the definitions of the unnamed package.
    void FindBuiltinTypes();

private:
    std::deque<Namespace> m_namespaces;
    std::map<std::pair<NamespaceKind, std::string_view>, Namespace*> m_sharedNamespaces;
    std::map<std::string_view, Package> m_packages;
    std::unordered_set<Name> m_packageRoots;
    std::map<std::vector<const Namespace*>, NamespaceSet> m_namespaceSets;
    std::unordered_map<const Type*, Type*> m_vectors;
    std::deque<Definition> m_definitions;
    std::deque<ClassInfo> m_classes;
    std::deque<FunctionInfo> m_functions;
    std::deque<Member> m_members;
    struct PairHash {
        size_t operator()(const std::pair<const Namespace*, Name>& pair) const
        {
            return std::hash<const void*>()(pair.first) * 31 + std::hash<const void*>()(pair.second);
        }
    };
    std::unordered_set<std::pair<const Namespace*, Name>, PairHash> m_qualifiedNames;
    const Namespace* m_publicMembers;
    const Namespace* m_builtinNs = nullptr;
};

bool IsNumeric(const World& world, const Type* type); // int, uint, Number
bool IsInteger(const World& world, const Type* type); // int, uint

} // namespace scriptc

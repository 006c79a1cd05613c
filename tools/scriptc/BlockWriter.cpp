#include "tools/scriptc/BlockWriter.h"

#include "tools/scriptc/Imports.h"
#include "tools/scriptc/MethodWriter.h"

#include <algorithm>
#include <cmath>

namespace scriptc {
namespace {

constexpr int kFirstVersion = 660;

// The scopes around the code of a class: the global object, the class objects of
// its bases from Object down, and for instances its own.
std::vector<ScopeEntry> ClassScopes(const ClassInfo& info, bool isStatic)
{
    std::vector<ScopeEntry> scopes;
    for (const ClassInfo* c = isStatic ? info.base : &info; c; c = c->base)
        scopes.push_back({ ScopeEntry::Kind::Class, c });
    scopes.push_back({ ScopeEntry::Kind::Global });
    return { scopes.rbegin(), scopes.rend() };
}

} // namespace

std::string BlockWriter::Write()
{
    AddMethods();
    for (const ClassInfo* info : m_classes)
        WriteClass(*info);
    for (const auto& script : m_world.scripts)
        WriteScript(*script);
    WriteBodies();
    return m_fault;
}

// --- names

uint32_t BlockWriter::NamespaceIndex(const Namespace* ns)
{
    uint32_t& index = m_namespaces[ns];
    if (!index)
        index = abc.Namespace(ns->kind, ns->uri);
    return index;
}

uint32_t BlockWriter::QualifiedName(const Namespace* ns, Name name)
{
    return abc.QualifiedName(NamespaceIndex(ns), name->text);
}

uint32_t BlockWriter::DefinedName(const Namespace* ns, Name name, const std::vector<int>& versions)
{
    if (!m_isEmbedded || ns->kind != NamespaceKind::Package)
        return QualifiedName(ns, name);
    const auto marked
        = [&](int version) { return abc.Namespace(ns->kind, std::string(ns->uri) + MakeVersionMark(version)); };
    if (versions.size() <= 1)
        return abc.QualifiedName(marked(versions.empty() ? kFirstVersion : versions[0]), name->text);
    std::vector<uint32_t> set;
    for (int version : versions)
        set.push_back(marked(version));
    return abc.Multiname({ MultinameKind::Multiname, abc.NamespaceSet(std::move(set)), abc.String(name->text) });
}

uint32_t BlockWriter::TypeName(const Type* type)
{
    if (type->kind == Type::Kind::Any || type->kind == Type::Kind::Null)
        return 0;
    if (const auto found = m_typeNames.find(type); found != m_typeNames.end())
        return found->second;
    uint32_t name = 0;
    if (type->kind == Type::Kind::Void)
        name = abc.PublicName("void");
    else if (type->kind == Type::Kind::Vector)
        name = abc.Multiname({ MultinameKind::TypeName, DefinitionName(*m_world.types.vector->classInfo->definition),
            TypeName(type->element) });
    else
        name = DefinitionName(*type->classInfo->definition);
    m_typeNames[type] = name;
    return name;
}

uint32_t BlockWriter::SetIndex(const NamespaceSet* set, bool forWriting)
{
    uint32_t& index = m_sets[forWriting][set];
    if (!index) {
        std::vector<uint32_t> list;
        for (const Namespace* ns : set->namespaces) {
            if (!forWriting || ns != m_world.BuiltinNs())
                list.push_back(NamespaceIndex(ns));
        }
        index = abc.NamespaceSet(std::move(list));
    }
    return index;
}

uint32_t BlockWriter::LateName(bool isAttribute)
{
    return abc.Multiname({ isAttribute ? MultinameKind::LateAttribute : MultinameKind::Late,
        abc.NamespaceSet({ NamespaceIndex(m_world.PublicMembers()) }) });
}

// --- methods

void BlockWriter::AddMethods()
{
    for (const ClassInfo* info : m_classes) {
        AddMethod(info->initializer);
        AddMethod(info->constructor);
        for (const bool isStatic : { true, false }) {
            for (const Member* member : info->order) {
                if (member->isStatic == isStatic) {
                    AddMethod(member->function);
                    AddMethod(member->setter);
                }
            }
        }
    }
    for (const auto& script : m_world.scripts) {
        for (const Definition* definition : script->order)
            AddMethod(definition->function);
        AddMethod(script->initializer);
    }
}

void BlockWriter::AddMethod(FunctionInfo* function)
{
    if (!function)
        return;
    const Signature& signature = function->signature;
    AbcMethod method;
    method.returnType = TypeName(signature.result);
    for (const Type* type : signature.parameters)
        method.parameters.push_back(TypeName(type));
    const size_t required = signature.Required();
    for (size_t i = 0; i < signature.defaults.size(); i++)
        method.defaults.push_back(WriteValue(signature.defaults[i], signature.parameters[required + i]));
    // Members are named by their traits.
    if (function->role == FunctionInfo::Role::Closure)
        method.name = abc.String(function->name ? function->name->text : "");
    if (function->usesArguments)
        method.flags |= kNeedsArguments;
    else if (signature.takesMore)
        method.flags |= kNeedsRest;
    if (!method.defaults.empty())
        method.flags |= kHasOptional;
    if (function->isNative)
        method.flags |= kNative;
    if (function->setsDxns)
        method.flags |= kSetsDxns;
    if (function->NeedsActivation())
        method.flags |= kNeedsActivation;
    function->index = uint32_t(abc.file.methods.size());
    abc.file.methods.push_back(std::move(method));
}

uint32_t BlockWriter::AddClosure(FunctionInfo& function, std::vector<ScopeEntry> scopes)
{
    AddMethod(&function);
    m_pending.push_back({ &function, std::move(scopes) });
    return function.index;
}

void BlockWriter::WriteBody(FunctionInfo& function, std::vector<ScopeEntry> scopes)
{
    if (function.isNative
        || (function.owner && function.owner->isInterface && function.role == FunctionInfo::Role::Method))
        return;
    MethodWriter writer(*this, function, std::move(scopes));
    writer.Write();
    if (m_fault.empty() && !writer.Fault().empty())
        m_fault = std::string(function.name ? function.name->text : "an initialiser") + ": " + writer.Fault();
}

void BlockWriter::WriteBodies()
{
    for (const ClassInfo* info : m_classes) {
        const std::vector<ScopeEntry> staticScopes = ClassScopes(*info, true);
        const std::vector<ScopeEntry> instanceScopes = ClassScopes(*info, false);
        WriteBody(*info->initializer, staticScopes);
        if (!info->isInterface)
            WriteBody(*info->constructor, instanceScopes);
        for (const Member* member : info->order) {
            for (FunctionInfo* function : { member->function, member->setter }) {
                if (function)
                    WriteBody(*function, member->isStatic ? staticScopes : instanceScopes);
            }
        }
    }
    for (const auto& script : m_world.scripts) {
        for (const Definition* definition : script->order) {
            if (definition->function)
                WriteBody(*definition->function, {});
        }
        WriteBody(*script->initializer, {});
    }
    for (size_t i = 0; i < m_pending.size(); i++) { // closures may hold more of them
        const Pending pending = std::move(m_pending[i]);
        WriteBody(*pending.function, pending.scopes);
    }
}

// --- members

AbcValue BlockWriter::WriteValue(const Constant& value, const Type* type)
{
    const BuiltinTypes& types = m_world.types;
    switch (value.kind) {
    case Constant::Kind::None:
    case Constant::Kind::Undefined:
        return {};
    case Constant::Kind::Null:
        return type == &types.any ? AbcValue { AbcValue::Null, AbcValue::Null } : AbcValue {};
    case Constant::Kind::False:
        return type == types.boolean ? AbcValue {} : AbcValue { AbcValue::False, AbcValue::False };
    case Constant::Kind::True:
        return { AbcValue::True, AbcValue::True };
    case Constant::Kind::String:
        return { abc.String(value.text), AbcValue::String };
    case Constant::Kind::Namespace:
        return { NamespaceIndex(value.ns), AbcValue::Namespace };
    case Constant::Kind::Number:
        break;
    }
    const double number = value.number;
    if (IsInteger(m_world, type) && number == 0)
        return {};
    if (type == types.number && std::isnan(number))
        return {};
    const bool isWhole = number == std::trunc(number) && !(number == 0 && std::signbit(number));
    if (type != types.number && isWhole && number >= -2147483648.0 && number <= 2147483647.0)
        return { abc.Int(int32_t(number)), AbcValue::Int };
    if (type != types.number && isWhole && number >= 0 && number <= 4294967295.0)
        return { abc.Uint(uint32_t(number)), AbcValue::Uint };
    return { abc.Double(number), AbcValue::Double };
}

AbcTrait BlockWriter::VariableTrait(uint32_t name, bool isConst, const Type* type, const Constant& value)
{
    AbcTrait trait;
    trait.name = name;
    trait.kind = isConst ? TraitKind::Const : TraitKind::Slot;
    trait.index = TypeName(type);
    trait.value = WriteValue(value, type);
    return trait;
}

std::vector<uint32_t> BlockWriter::WriteMetadata(const std::vector<MetadataInfo>& metadata)
{
    std::vector<uint32_t> indexes;
    for (const MetadataInfo& entry : metadata) {
        // Readers of the block don't need to know where the C++ side is declared and which callers it serves.
        const auto isForBuild = [&entry](const auto& item) {
            return entry.name == "native"
                && (item.first == "header" || item.first == "callers" || item.first == "refusal");
        };
        if (!entry.items.empty() && std::ranges::all_of(entry.items, isForBuild))
            continue;
        AbcMetadata record;
        record.name = abc.String(entry.name);
        for (const auto& item : entry.items) {
            if (!isForBuild(item))
                record.items.emplace_back(item.first.empty() ? 0 : abc.String(item.first), abc.String(item.second));
        }
        indexes.push_back(uint32_t(abc.file.metadata.size()));
        abc.file.metadata.push_back(std::move(record));
    }
    return indexes;
}

AbcTrait BlockWriter::MethodTrait(const Member& member, const FunctionInfo& function, TraitKind kind)
{
    AbcTrait trait;
    trait.name = DefinedName(member.ns, member.name, member.versions);
    trait.kind = kind;
    trait.attributes = (function.isFinal ? kFinal : 0) | (function.isOverride ? kOverride : 0);
    trait.index = function.index;
    trait.metadata = WriteMetadata(function.metadata);
    return trait;
}

void BlockWriter::WriteMember(const Member& member, std::vector<AbcTrait>& traits)
{
    if (member.kind == Member::Kind::Variable || member.kind == Member::Kind::Constant) {
        traits.push_back(VariableTrait(DefinedName(member.ns, member.name, member.versions),
            member.kind == Member::Kind::Constant, member.type, member.value));
        traits.back().metadata = WriteMetadata(member.metadata);
        return;
    }
    const bool isAccessor = member.kind == Member::Kind::Accessor;
    if (member.function)
        traits.push_back(MethodTrait(member, *member.function, isAccessor ? TraitKind::Getter : TraitKind::Method));
    if (member.setter)
        traits.push_back(MethodTrait(member, *member.setter, TraitKind::Setter));
}

void BlockWriter::WriteClass(const ClassInfo& info)
{
    AbcClass record;
    record.name = DefinedName(info.definition->ns, info.name, info.definition->versions);
    record.base = info.base ? DefinitionName(*info.base->definition) : 0;
    record.flags
        = (info.isDynamic ? 0 : kSealed) | (info.isFinal ? kFinalClass : 0) | (info.isInterface ? kInterface : 0);
    if (!info.isInterface) {
        record.flags |= kHasProtected;
        record.protectedNamespace = NamespaceIndex(info.protectedNs);
    }
    for (const ClassInfo* interface : info.interfaces)
        record.interfaces.push_back(DefinitionName(*interface->definition));
    record.constructor = info.constructor->index;
    record.initializer = info.initializer->index;
    for (const Member* member : info.order)
        WriteMember(*member, member->isStatic ? record.staticTraits : record.instanceTraits);
    abc.file.classes.push_back(std::move(record));
}

void BlockWriter::WriteScript(const Script& script)
{
    AbcScript record;
    record.initializer = script.initializer->index;
    for (const Definition* definition : script.order) {
        const uint32_t name = DefinedName(definition->ns, definition->name, definition->versions);
        AbcTrait trait;
        switch (definition->kind) {
        case Definition::Kind::Class:
            trait.name = name;
            trait.kind = TraitKind::Class;
            trait.index = definition->classInfo->index;
            break;
        case Definition::Kind::Function:
            trait.name = name;
            trait.kind = TraitKind::Method;
            trait.index = definition->function->index;
            break;
        case Definition::Kind::Namespace:
            trait = VariableTrait(
                name, true, m_world.types.namespace_, { Constant::Kind::Namespace, 0, {}, definition->value });
            break;
        default:
            trait = VariableTrait(name, definition->kind == Definition::Kind::Constant, definition->type,
                definition->HasTraitValue() ? definition->constant : Constant());
        }
        trait.metadata = WriteMetadata(definition->metadata);
        record.traits.push_back(std::move(trait));
    }
    abc.file.scripts.push_back(std::move(record));
}

} // namespace scriptc

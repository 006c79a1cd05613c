#include "tools/scriptc/Definitions.h"

#include <algorithm>

namespace scriptc {

std::string_view MetadataInfo::Get(std::string_view key) const
{
    for (const auto& [itemKey, value] : items) {
        if (itemKey == key)
            return value;
    }
    return {};
}

const MetadataInfo* FindMetadata(const std::vector<MetadataInfo>& list, std::string_view name)
{
    const auto found
        = std::find_if(list.begin(), list.end(), [&](const MetadataInfo& entry) { return entry.name == name; });
    return found == list.end() ? nullptr : &*found;
}

bool FunctionInfo::NeedsActivation() const
{
    return std::any_of(locals.begin(), locals.end(),
        [](const Local* local) { return local->isCaptured && local->kind != Local::Kind::Catch; });
}

bool ClassInfo::DerivesFrom(const ClassInfo* other) const
{
    for (const ClassInfo* c = this; c; c = c->base) {
        if (c == other)
            return true;
    }
    return false;
}

bool ClassInfo::MayHaveMore() const
{
    const ClassInfo* c = this;
    while (c && !c->isBaseMissing)
        c = c->base;
    return c;
}

bool ClassInfo::Implements(const ClassInfo* interface) const
{
    return std::find(allInterfaces.begin(), allInterfaces.end(), interface) != allInterfaces.end();
}

void ClassInfo::CollectInterfaces()
{
    allInterfaces = base ? base->allInterfaces : std::vector<ClassInfo*>();
    if (isInterface)
        allInterfaces.push_back(this);
    for (const ClassInfo* own : interfaces) {
        for (ClassInfo* interface : own->allInterfaces) {
            if (!Implements(interface))
                allInterfaces.push_back(interface);
        }
    }
}

bool Definition::HasTraitValue() const
{
    return constant.kind != Constant::Kind::None && (kind == Kind::Constant || scope->package);
}

World::World()
{
    m_publicMembers = GetPackage("")->publicNs;
}

const Namespace* World::GetNamespace(NamespaceKind kind, std::string_view uri)
{
    if (kind == NamespaceKind::Private)
        return &m_namespaces.emplace_back(kind, arena.Copy(uri));
    const auto found = m_sharedNamespaces.find({ kind, uri });
    if (found != m_sharedNamespaces.end())
        return found->second;
    Namespace* ns = &m_namespaces.emplace_back(kind, arena.Copy(uri));
    m_sharedNamespaces.emplace(std::pair { kind, ns->uri }, ns);
    return ns;
}

Package* World::GetPackage(std::string_view name)
{
    if (Package* found = FindPackage(name))
        return found;
    const std::string_view kept = arena.Copy(name);
    Package& package = m_packages[kept];
    package.name = kept;
    package.publicNs = GetNamespace(NamespaceKind::Package, kept);
    package.internalNs = GetNamespace(NamespaceKind::Internal, kept);
    if (!kept.empty())
        m_packageRoots.insert(words.Intern(kept.substr(0, kept.find('.'))));
    return &package;
}

Package* World::FindPackage(std::string_view name)
{
    const auto found = m_packages.find(name);
    return found == m_packages.end() ? nullptr : &found->second;
}

const NamespaceSet* World::GetNamespaceSet(const std::vector<const Namespace*>& others)
{
    NamespaceSet& set = m_namespaceSets[others];
    if (set.namespaces.empty()) {
        set.namespaces.push_back(m_publicMembers);
        if (m_builtinNs)
            set.namespaces.push_back(m_builtinNs);
        set.namespaces.insert(set.namespaces.end(), others.begin(), others.end());
    }
    return &set;
}

const Type* World::VectorOf(const Type* element)
{
    Type*& type = m_vectors[element];
    if (type)
        return type;
    ClassInfo* members = types.vectorObject;
    if (element == types.int_)
        members = types.vectorInt;
    else if (element == types.uint)
        members = types.vectorUint;
    else if (element == types.number)
        members = types.vectorDouble;
    const std::string_view name = arena.Copy("Vector.<" + std::string(element->name) + ">");
    type = arena.New<Type>(Type::Kind::Vector, members, element, name);
    return type;
}

const Type* World::TypeOf(ClassInfo* classInfo)
{
    if (classInfo == types.vectorObject)
        return VectorOf(&types.any);
    if (classInfo == types.vectorInt)
        return VectorOf(types.int_);
    if (classInfo == types.vectorUint)
        return VectorOf(types.uint);
    if (classInfo == types.vectorDouble)
        return VectorOf(types.number);
    return &classInfo->type;
}

bool World::AddMember(Member* member)
{
    auto& table = member->isStatic ? member->owner->staticMembers : member->owner->instanceMembers;
    Member*& first = table[member->name];
    for (const Member* other = first; other; other = other->next) {
        if (other->ns == member->ns)
            return false;
    }
    member->next = first;
    first = member;
    member->owner->order.push_back(member);
    NoteName(member->ns, member->name);
    return true;
}

void World::FindBuiltinTypes()
{
    const auto find = [&](std::string_view package, std::string_view name) -> ClassInfo* {
        const Package* p = FindPackage(package);
        const auto found = p ? p->definitions.find(words.Intern(name)) : decltype(p->definitions.end()) {};
        return p && found != p->definitions.end() ? found->second->classInfo : nullptr;
    };
    const auto type = [&](std::string_view name) -> const Type* {
        const ClassInfo* c = find("", name);
        return c ? &c->type : nullptr;
    };
    types.object = type("Object");
    types.class_ = type("Class");
    types.function = type("Function");
    types.namespace_ = type("Namespace");
    types.boolean = type("Boolean");
    types.number = type("Number");
    types.int_ = type("int");
    types.uint = type("uint");
    types.string = type("String");
    types.array = type("Array");
    types.xml = type("XML");
    types.xmlList = type("XMLList");
    types.qname = type("QName");
    types.regExp = type("RegExp");
    types.date = type("Date");
    if (const ClassInfo* proxy = find("zyrel.utils", "Proxy"))
        types.proxy = &proxy->type;
    if (const ClassInfo* vector = find("__SL3__.vec", "Vector"))
        types.vector = &vector->type;
    types.vectorObject = find("__SL3__.vec", "Vector$object");
    types.vectorInt = find("__SL3__.vec", "Vector$int");
    types.vectorUint = find("__SL3__.vec", "Vector$uint");
    types.vectorDouble = find("__SL3__.vec", "Vector$double");
}

bool IsInteger(const World& world, const Type* type)
{
    return type && (type == world.types.int_ || type == world.types.uint);
}

bool IsNumeric(const World& world, const Type* type)
{
    return type && (type == world.types.number || IsInteger(world, type));
}

} // namespace scriptc

#include "tools/scriptc/Declarer.h"

namespace scriptc {
namespace {

std::string InQuotes(Name name)
{
    return "'" + std::string(name->text) + "'";
}

bool SameSignature(const Signature& a, const Signature& b)
{
    return a.parameters == b.parameters && a.defaults.size() == b.defaults.size() && a.result == b.result;
}

FunctionInfo* FunctionOfKind(const Member& member, FunctionKind kind)
{
    return kind == FunctionKind::Setter ? member.setter : member.function;
}

} // namespace

void Declarer::DeclareMembers(ClassInfo& info)
{
    const Scope& scope = *info.scope;
    info.initializer = NewFunction(scope, &info, FunctionInfo::Role::ClassInitializer, nullptr, {});
    info.initializer->isStatic = true;
    info.initializer->signature.result = &m_world.types.any;
    for (const Item& item : info.node->items) {
        const Modifiers& modifiers = item.modifiers;
        if (info.isInterface
            && (modifiers.pos || item.kind != Item::Kind::Function || item.function->name == info.name)) {
            Error(scope.source, modifiers.pos ? modifiers.pos - 1 : info.node->pos,
                "an interface has only methods and accessors, without modifiers");
            continue;
        }
        if (modifiers.isDynamic)
            Error(scope.source, modifiers.pos - 1, "only a class is dynamic");
        if (modifiers.isNative && !m_isEmbedded)
            Error(scope.source, modifiers.pos - 1, "only functions of the program's own blocks are native");
        switch (item.kind) {
        case Item::Kind::Var:
            DeclareMemberVars(info, *item.var, modifiers);
            break;
        case Item::Kind::Function:
            if (item.function->name == info.name && item.function->kind == FunctionKind::Function)
                DeclareConstructor(info, item.function, modifiers);
            else
                DeclareMethod(info, *item.function, modifiers);
            break;
        case Item::Kind::Class:
            Error(scope.source, item.classNode->pos, "a class can't stand in a class");
            break;
        case Item::Kind::Namespace:
            Error(scope.source, item.ns->pos, "a namespace is defined outside of classes");
            break;
        case Item::Kind::Statement:
            break;
        }
    }
    if (!info.constructor)
        DeclareConstructor(info, nullptr, {});
}

const Namespace* Declarer::MemberNamespace(ClassInfo& info, const Modifiers& modifiers)
{
    if (info.isInterface)
        return info.interfaceNs;
    switch (modifiers.access) {
    case Access::Public:
        return m_world.PublicMembers();
    case Access::Protected:
        return modifiers.isStatic ? info.staticProtectedNs : info.protectedNs;
    case Access::Private:
        return info.privateNs;
    case Access::Namespace: {
        const Definition* definition = m_resolver.Find(*info.scope, modifiers.ns, modifiers.pos - 1);
        if (definition && definition->kind == Definition::Kind::Namespace)
            return definition->value;
        Error(info.scope->source, modifiers.pos - 1, "there is no namespace " + InQuotes(modifiers.ns));
        return info.scope->internalNs;
    }
    default:
        return info.scope->internalNs;
    }
}

Member* Declarer::NewMember(ClassInfo& info, Name name, uint32_t pos, const Modifiers& modifiers)
{
    Member* member = m_world.NewMember();
    member->name = name;
    member->ns = MemberNamespace(info, modifiers);
    member->isStatic = modifiers.isStatic;
    member->owner = &info;
    member->pos = pos;
    member->versions = Versions(*info.scope->source, modifiers);
    return member;
}

void Declarer::AddMember(Member* member)
{
    if (!m_world.AddMember(member) && !member->name->text.empty())
        Error(member->owner->scope->source, member->pos, InQuotes(member->name) + " is defined twice");
}

void Declarer::DeclareMemberVars(ClassInfo& info, const VarStatement& statement, const Modifiers& modifiers)
{
    if (modifiers.isFinal || modifiers.isOverride || modifiers.isNative)
        Error(info.scope->source, modifiers.pos - 1, "a variable is neither final nor override nor native");
    for (VarItem& item : statement.items) {
        Member* member = NewMember(info, item.name, item.pos, modifiers);
        member->kind = statement.isConst ? Member::Kind::Constant : Member::Kind::Variable;
        member->item = &item;
        member->metadata = GetMetadata(modifiers);
        DefineVariable(*info.scope, item, member->type, member->value);
        AddMember(member);
    }
}

void Declarer::DeclareConstructor(ClassInfo& info, FunctionNode* node, const Modifiers& modifiers)
{
    if (info.constructor) {
        Error(info.scope->source, node->pos, "a class has one constructor");
        return;
    }
    if ((modifiers.access != Access::None && modifiers.access != Access::Public) || modifiers.isStatic
        || modifiers.isFinal || modifiers.isOverride || modifiers.isNative)
        Error(info.scope->source, modifiers.pos - 1, "a constructor is public and nothing else");
    info.constructor
        = NewFunction(*info.scope, &info, FunctionInfo::Role::Constructor, node, Modifiers { .metadata = {} });
    if (node) {
        if (node->result && !node->result->isVoid)
            Error(info.scope->source, node->result->pos, "a constructor has no result");
        DefineSignature(*info.constructor);
    }
    info.constructor->signature.result = &m_world.types.any;
}

void Declarer::DeclareMethod(ClassInfo& info, FunctionNode& node, const Modifiers& modifiers)
{
    if (modifiers.isStatic && modifiers.isOverride)
        Error(info.scope->source, modifiers.pos - 1, "a static member overrides nothing");
    FunctionInfo* function = NewFunction(*info.scope, &info, FunctionInfo::Role::Method, &node, modifiers);
    DefineSignature(*function);
    Member* member = NewMember(info, node.name, node.pos, modifiers);
    if (node.kind != FunctionKind::Function) {
        DeclareAccessor(*member, *function);
        return;
    }
    member->function = function;
    AddMember(member);
}

// The two halves of an accessor are one member.
void Declarer::DeclareAccessor(Member& member, FunctionInfo& function)
{
    const Type* type
        = function.kind == FunctionKind::Getter ? function.signature.result : function.signature.parameters[0];
    const auto& table = member.isStatic ? member.owner->staticMembers : member.owner->instanceMembers;
    const auto found = table.find(member.name);
    for (Member* other = found == table.end() ? nullptr : found->second; other; other = other->next) {
        if (other->kind != Member::Kind::Accessor || FunctionOfKind(*other, function.kind))
            continue;
        FunctionInfo* half = other->function ? other->function : other->setter;
        if (other->ns != member.ns || half->isFinal != function.isFinal || other->versions != member.versions)
            Error(member.owner->scope->source, member.pos, "a getter and its setter have the same modifiers");
        if (other->type != type)
            Error(member.owner->scope->source, member.pos, "a getter and its setter have the same type");
        (function.kind == FunctionKind::Getter ? other->function : other->setter) = &function;
        return;
    }
    member.kind = Member::Kind::Accessor;
    member.type = type;
    (function.kind == FunctionKind::Getter ? member.function : member.setter) = &function;
    AddMember(&member);
}

// --- overriding

// What the nearest base has under the same name in the same namespace; of an accessor,
// the base that has the same half. What a base declares protected is protected in its
// subclasses too.
const Member* Declarer::FindInherited(const Member& member, FunctionKind kind)
{
    const bool isProtected = member.ns == member.owner->protectedNs;
    for (const ClassInfo* base = member.owner->base; base; base = base->base) {
        const auto found = base->instanceMembers.find(member.name);
        const Namespace* ns = isProtected ? base->protectedNs : member.ns;
        for (const Member* other = found == base->instanceMembers.end() ? nullptr : found->second; other;
             other = other->next) {
            const bool isHalf = other->kind == Member::Kind::Accessor && member.kind == other->kind;
            if (other->ns == ns && (!isHalf || FunctionOfKind(*other, kind)))
                return other;
        }
    }
    return nullptr;
}

void Declarer::CheckOverrides(ClassInfo& info)
{
    if (info.isInterface)
        return;
    for (Member* member : info.order) {
        if (member->isStatic || member->ns == info.privateNs)
            continue;
        for (FunctionInfo* function : { member->function, member->setter }) {
            if (function)
                CheckOverride(*member, *function);
        }
        const bool isVariable = !member->function && !member->setter;
        const Member* inherited = isVariable ? FindInherited(*member, FunctionKind::Function) : nullptr;
        if (inherited)
            Error(info.scope->source, member->pos,
                InQuotes(member->name) + " is defined by " + std::string(inherited->owner->fullName) + " already");
    }
}

void Declarer::CheckOverride(Member& member, FunctionInfo& function)
{
    const Source* source = member.owner->scope->source;
    const uint32_t pos = function.node->pos;
    const Member* inherited = FindInherited(member, function.kind);
    if (!inherited) {
        if (function.isOverride && !member.owner->MayHaveMore())
            Error(source, pos, InQuotes(member.name) + " overrides nothing");
        return;
    }
    const std::string owner(inherited->owner->fullName);
    if (inherited->kind != member.kind) {
        Error(source, pos, InQuotes(member.name) + " is something else in " + owner);
        return;
    }
    const FunctionInfo* base = FunctionOfKind(*inherited, function.kind);
    if (!function.isOverride)
        Error(source, pos, InQuotes(member.name) + " needs 'override': " + owner + " has it");
    if (base->isFinal)
        Error(source, pos, InQuotes(member.name) + " is final in " + owner);
    if (!SameSignature(function.signature, base->signature))
        Error(source, pos, InQuotes(member.name) + " has other parameters or another result in " + owner);
    member.versions = inherited->versions; // it exists for all code that sees the base's
}

// --- interfaces

void Declarer::CheckInterfaces(const ClassInfo& info)
{
    for (const ClassInfo* interface : info.allInterfaces) {
        if (info.base && info.base->Implements(interface))
            continue;
        for (const Member* required : interface->order) {
            for (const FunctionInfo* function : { required->function, required->setter }) {
                if (function)
                    CheckImplementation(info, *required, *function);
            }
        }
    }
}

void Declarer::CheckImplementation(const ClassInfo& info, const Member& required, const FunctionInfo& function)
{
    for (const ClassInfo* c = &info; c; c = c->base) {
        const auto found = c->instanceMembers.find(required.name);
        for (const Member* member = found == c->instanceMembers.end() ? nullptr : found->second; member;
             member = member->next) {
            const FunctionInfo* own = FunctionOfKind(*member, function.kind);
            if (member->ns != m_world.PublicMembers() || member->kind != required.kind || !own)
                continue;
            if (!SameSignature(own->signature, function.signature))
                Error(info.scope->source, c == &info ? own->node->pos : info.node->pos,
                    InQuotes(required.name) + " has other parameters or another result in "
                        + std::string(required.owner->fullName));
            return;
        }
    }
    Error(info.scope->source, info.node->pos,
        std::string(info.fullName) + " lacks " + InQuotes(required.name) + " of "
            + std::string(required.owner->fullName));
}

} // namespace scriptc

/*
 * Finds what the names in a script refer to and what type reading them gives. FindName tries
 * locals, then members of the surrounding class, then definitions in scope, and stores the answer
 * in the expression's `ref`. Where a `with` object or an unusual name prevents a fixed answer, it
 * stores the set of namespaces to search at run time instead. FindFullName does the same for
 * dotted paths that begin with a package. ReadType relies on that `ref`, so a name has to be
 * resolved before its type is asked for.
 */
#include "tools/scriptc/Checker.h"

#include <algorithm>

// What names mean.

namespace scriptc {
namespace {

std::string InQuotes(Name name)
{
    return "'" + std::string(name->text) + "'";
}

} // namespace

// What every object has by way of its prototype, whatever its class declares.
bool IsOnEveryObject(std::string_view name)
{
    return name == "toString" || name == "valueOf" || name == "toLocaleString" || name == "constructor"
        || name == "hasOwnProperty" || name == "isPrototypeOf" || name == "propertyIsEnumerable"
        || name == "setPropertyIsEnumerable";
}

// A class may override one half of an accessor and inherit the other, so the search starts at the
// member's owner and climbs the bases until the wanted half turns up. If B declares only a setter
// and its base A the getter, asking for the getter of B's member finds A's. Null means that no
// class on the way has that half.
const FunctionInfo* FindAccessor(const Member& member, FunctionKind kind)
{
    const Namespace* ns = member.ns;
    const bool isProtected = ns == member.owner->protectedNs;
    for (const ClassInfo* c = member.owner; c; c = c->base) {
        const auto& table = member.isStatic ? c->staticMembers : c->instanceMembers;
        const auto found = table.find(member.name);
        for (const Member* m = found == table.end() ? nullptr : found->second; m; m = m->next) {
            const FunctionInfo* function = kind == FunctionKind::Getter ? m->function : m->setter;
            // Each class has its own protected namespace, so a protected member has to be compared
            // with that of the class being searched; other members keep the same namespace all the
            // way up.
            if (m->kind == Member::Kind::Accessor && m->ns == (isProtected ? c->protectedNs : ns) && function)
                return function;
        }
        if (member.isStatic)
            break;
    }
    return nullptr;
}

// Decides from the code being checked, held in m_context, not from the type of the object.
// Interface members count as visible whatever namespace they carry.
bool Checker::IsVisible(const Member& member) const
{
    const Namespace* ns = member.ns;
    if (ns == m_world.PublicMembers() || ns == m_world.BuiltinNs() || member.owner->isInterface)
        return true;
    const ClassInfo* context = m_context.classInfo;
    if (ns == m_context.scope->internalNs || ns == m_context.scope->script->privateNs
        || (context && ns == context->privateNs))
        return true;
    // A protected member is settled here: the list of opened namespaces is not consulted for it.
    if (ns == member.owner->protectedNs || ns == member.owner->staticProtectedNs)
        return context && context->DerivesFrom(member.owner);
    return std::find(m_context.opened.begin(), m_context.opened.end(), ns) != m_context.opened.end();
}

// The nearest class that has a visible member of that name decides. With `ns`, only
// that namespace counts.
Member* Checker::FindMember(const ClassInfo& info, Name name, bool isStatic, const Namespace* ns, uint32_t pos)
{
    // A static search stays in the one class given, so a caller that wants inherited statics has
    // to walk the bases itself, as FindClassMember does.
    for (const ClassInfo* c = &info; c; c = isStatic ? nullptr : c->base) {
        const auto& table = isStatic ? c->staticMembers : c->instanceMembers;
        const auto found = table.find(name);
        Member* result = nullptr;
        for (Member* member = found == table.end() ? nullptr : found->second; member; member = member->next) {
            // A named namespace replaces the visibility test. A member that is skipped doesn't end
            // the search: a hidden `x` in a derived class still lets a visible `x` of its base be
            // found.
            if (ns ? member->ns != ns : !IsVisible(*member))
                continue;
            // The table chains members of one name that differ in namespace. A second match in the
            // same class is reported, and the later one is kept so that checking can go on.
            if (result)
                Error(pos, InQuotes(name) + " is in two open namespaces of " + std::string(c->fullName));
            result = member;
        }
        if (result)
            return result;
    }
    if (!info.isInterface || isStatic)
        return nullptr;
    // What an interface inherits is in allInterfaces, not reached through `base`. A match there is
    // taken without testing its namespace.
    for (const ClassInfo* interface : info.allInterfaces) {
        const auto found = interface->instanceMembers.find(name);
        if (found != interface->instanceMembers.end())
            return found->second;
    }
    // A value typed as an interface is still an object, so Object's own members come last.
    return m_types.object ? FindMember(*m_types.object->classInfo, name, false, ns, pos) : nullptr;
}

// The member that a value of the type has under that name; null when nobody
// declares it.
Member* Checker::FindTypedMember(const Type& type, const PropertyName& property)
{
    // Object is treated like a type without a class: its members are not looked up, and the caller
    // gets null.
    if (!type.classInfo || !property.IsKnown() || &type == m_types.object)
        return nullptr;
    return FindMember(*type.classInfo, property.name, false, property.ns, property.pos);
}

// --- plain names

void Checker::FindName(NameExpr& expr)
{
    const PropertyName& property = expr.property;
    const bool isPlain = property.name && !property.qualifier && !property.anyNamespace && !property.attribute;
    if (property.name && property.name->text.empty()) // the parser has reported it
        return;
    if (isPlain && FindLocal(expr))
        return;
    // Inside `with`, the object may have a property of that name, so a class member can't be
    // chosen beforehand.
    if (m_withDepth == 0 && property.IsKnown() && FindClassMember(expr))
        return;

    // Looked up even inside `with`, because the namespace of the definition must be part of the
    // run-time search.
    Definition* definition = isPlain ? m_resolver.Find(*m_context.scope, property.name, expr.pos) : nullptr;
    if (m_withDepth > 0 || !isPlain) {
        expr.ref.kind = RefKind::Dynamic;
        expr.ref.searched = SearchedNamespaces(property, definition ? definition->ns : nullptr);
        if (m_withDepth == 0 && !property.qualifier)
            Error(expr.pos, "an attribute belongs to an object or into a filter");
        return;
    }
    const std::string_view text = property.name->text;
    const bool isConstant = text == "undefined" || text == "NaN" || text == "Infinity";
    // A definition outside the public namespace takes precedence over the built-in constant of
    // that name; a public one does not.
    if (isConstant && (!definition || definition->ns == m_world.PublicMembers())) {
        expr.ref.kind = RefKind::Constant;
    } else if (definition) {
        expr.ref.kind = RefKind::Definition;
        expr.ref.definition = definition;
    } else {
        const bool mayBeInherited = m_context.classInfo && m_context.classInfo->MayHaveMore();
        std::string hint = mayBeInherited ? m_resolver.HintImport(property.name)
                                          : m_resolver.Hint(property.name, m_context.classInfo);
        if (hint.empty() && !mayBeInherited && m_written == &expr)
            hint = ": write 'var " + std::string(text) + "' where it begins";
        // When the class may have more members than are known, a missing name is no proof of a
        // mistake. It then stays unresolved without an error, unless an import would explain it.
        if (!mayBeInherited || !hint.empty())
            Error(expr.pos, "there is no " + InQuotes(property.name) + hint);
    }
}

// m_locals is indexed by the id of the name, and an empty slot means that no such local is in
// force. False can also mean that a `with` hides the local, which is marked as used and captured
// all the same.
bool Checker::FindLocal(NameExpr& expr)
{
    const uint32_t id = expr.property.name->id;
    Local* local = id < m_locals.size() ? m_locals[id] : nullptr;
    if (!local)
        return false;
    local->isUsed = true;
    if (local->withDepth < m_withDepth) {
        // An object stands between: the search at run time must find the local too.
        local->isCaptured = true;
        return false;
    }
    if (local->function != m_context.function) {
        // Used from another function than the one that declares it, so the local has to outlive
        // its own frame.
        local->isCaptured = true;
    } else if (!local->isDeclared
        || (local->block
            && (local->blockDepth >= int(m_context.blocks.size())
                || m_context.blocks[local->blockDepth] != local->block))) {
        local->needsDefault = true;
    }
    expr.ref.kind = RefKind::Local;
    expr.ref.local = local;
    return true;
}

// Members of the class around the code: of `this` first, then static ones, those of
// bases included.
bool Checker::FindClassMember(NameExpr& expr)
{
    ClassInfo* context = m_context.classInfo;
    if (!context)
        return false;
    const PropertyName& property = expr.property;
    // Searched in static code too, where a match can't be used but is needed for the error below.
    Member* instanceMember = FindMember(*context, property.name, false, property.ns, expr.pos);
    if (instanceMember && !m_context.isStatic) {
        expr.ref.kind = RefKind::InstanceMember;
        expr.ref.member = instanceMember;
        return true;
    }
    for (ClassInfo* c = context; c; c = c->base) {
        if (Member* member = FindMember(*c, property.name, true, property.ns, expr.pos)) {
            expr.ref.kind = RefKind::StaticMember;
            expr.ref.member = member;
            return true;
        }
    }
    // `prototype` is declared by Class and not by the class at hand, so it is looked up among the
    // instance members of Class. If that fails, the kind is set back for the steps that follow.
    if (!property.ns && property.name->text == "prototype" && m_types.class_) {
        expr.ref.kind = RefKind::StaticMember;
        expr.ref.member = FindMember(*m_types.class_->classInfo, property.name, false, nullptr, expr.pos);
        if (expr.ref.member)
            return true;
        expr.ref.kind = RefKind::Unresolved;
    }
    // Object's own members would hide what files and packages define.
    if (instanceMember && &instanceMember->owner->type != m_types.object) {
        Error(expr.pos, InQuotes(property.name) + " belongs to instances, and there is no 'this' here");
        // True although nothing was resolved: the error has been given, and FindName would
        // otherwise go on to look for a definition.
        return true;
    }
    return false;
}

// --- names searched at run time

const NamespaceSet* Checker::SearchedNamespaces(const PropertyName& property, const Namespace* defined)
{
    std::vector<const Namespace*> others;
    // Keeps the order of first appearance and drops null, duplicates and the public and built-in
    // namespaces.
    const auto add = [&](const Namespace* ns) {
        if (ns && ns != m_world.PublicMembers() && ns != m_world.BuiltinNs()
            && std::find(others.begin(), others.end(), ns) == others.end())
            others.push_back(ns);
    };
    // Adds a namespace only if the name is known in it, which keeps the set small.
    const auto addNamed = [&](const Namespace* ns) {
        if (ns && property.name && m_world.HasName(ns, property.name))
            add(ns);
    };
    for (const Namespace* ns : m_context.opened) // elements of XML have names that nobody declares
        add(ns);
    addNamed(m_context.scope->internalNs);
    addNamed(m_context.scope->script->privateNs);
    if (const ClassInfo* context = m_context.classInfo) {
        addNamed(context->privateNs);
        // Protected members of bases are found in the namespace of the class itself too.
        for (const ClassInfo* c = context; c && property.name; c = c->base) {
            if (c->protectedNs && m_world.HasName(c->protectedNs, property.name))
                add(context->protectedNs);
            addNamed(c->staticProtectedNs);
        }
    }
    add(defined);
    return m_world.GetNamespaceSet(others);
}

// --- full names

// a.b.C outside of everything else that has the name `a`.
bool Checker::FindFullName(MemberExpr& expr)
{
    std::vector<Name> path;
    Expr* first = &expr;
    for (; first && first->kind == ExprKind::Member; first = first->As<MemberExpr>()->object) {
        const PropertyName& property = first->As<MemberExpr>()->property;
        // The limit allows 21 members after the root; a longer path is left to be checked as
        // ordinary member access.
        if (!property.name || property.qualifier || property.attribute || path.size() > 20)
            return false;
        // The walk goes from the outside in: `a.b.C` yields C, b, a, and is reversed before the
        // search.
        path.push_back(property.name);
    }
    if (!first || first->kind != ExprKind::Name)
        return false;
    const PropertyName& root = first->As<NameExpr>()->property;
    if (!root.name || root.qualifier || root.attribute || !m_world.IsPackageRoot(root.name))
        return false;
    // A local named like the package root hides it, so `a.b` is then a member of that local.
    if (root.name->id < m_locals.size() && m_locals[root.name->id])
        return false;
    path.push_back(root.name);
    std::reverse(path.begin(), path.end());
    expr.ref.definition = m_resolver.FindFull(*m_context.scope, path);
    // The kind changes only on success, so after a failure the expression can still be resolved as
    // a member.
    expr.isFullName = expr.ref.definition != nullptr;
    if (expr.isFullName)
        expr.ref.kind = RefKind::Definition;
    return expr.isFullName;
}

// --- what a reference gives

ReferenceView GetReference(const Expr* expr)
{
    if (expr && expr->kind == ExprKind::Name)
        return { &expr->As<NameExpr>()->ref, &expr->As<NameExpr>()->property };
    if (expr && expr->kind == ExprKind::Member)
        return { &expr->As<MemberExpr>()->ref, &expr->As<MemberExpr>()->property };
    return {};
}

// The class that an expression names, as in `Point.ORIGIN` and `new Point`.
ClassInfo* NamedClass(const Expr* expr)
{
    const Reference* ref = GetReference(expr).ref;
    const bool isClass = ref && ref->kind == RefKind::Definition && ref->definition->kind == Definition::Kind::Class;
    return isClass ? ref->definition->classInfo : nullptr;
}

// o[e]
bool IsElement(const PropertyName& property)
{
    return property.computed && !property.qualifier && !property.anyNamespace && !property.attribute;
}

// What reading a name or a member gives.
const Type* Checker::ReadType(const Expr* expr)
{
    const auto [ref, property] = GetReference(expr);
    if (!ref) // refused already
        return &m_types.any;
    switch (ref->kind) {
    case RefKind::Local:
        return ref->local->type;
    case RefKind::Definition:
        switch (ref->definition->kind) {
        case Definition::Kind::Class:
            // The name of a class gives the class object, whose type is Class, not an instance of
            // it.
            return m_types.class_;
        case Definition::Kind::Function:
            return m_types.function;
        case Definition::Kind::Namespace:
            return m_types.namespace_;
        default:
            return ref->definition->type;
        }
    case RefKind::Constant:
        return property->name->text == "undefined" ? &m_types.any : m_types.number;
    case RefKind::InstanceMember:
    case RefKind::StaticMember:
    case RefKind::TypedMember:
        if (ref->member->kind == Member::Kind::Method)
            return m_types.function;
        if (ref->member->kind != Member::Kind::Accessor)
            return ref->member->type;
        // The getter may come from a base, even when the member found declares only a setter.
        if (const FunctionInfo* getter = FindAccessor(*ref->member, FunctionKind::Getter))
            return getter->signature.result;
        Error(property->pos, InQuotes(property->name) + " can only be written");
        return &m_types.any;
    default: {
        const Expr* object = expr->kind == ExprKind::Member ? expr->As<MemberExpr>()->object : nullptr;
        // IsElement has to come before the index type is read, since it makes sure that `computed`
        // is there. With a numeric index a Vector gives its element type; other references that
        // reach this case give any type.
        const bool isVectorElement = object && object->type && object->type->kind == Type::Kind::Vector
            && IsElement(*property) && IsNumeric(m_world, property->computed->type);
        return isVectorElement ? object->type->element : &m_types.any;
    }
    }
}

} // namespace scriptc

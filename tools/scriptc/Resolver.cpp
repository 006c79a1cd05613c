#include "tools/scriptc/Resolver.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace scriptc {
namespace {

Definition* FindIn(const std::unordered_map<Name, Definition*>& definitions, Name name)
{
    const auto found = definitions.find(name);
    return found == definitions.end() || found->second->isHidden ? nullptr : found->second;
}

std::string Join(List<Name> path)
{
    std::string text;
    for (Name part : path)
        text += (text.empty() ? "" : ".") + std::string(part->text);
    return text;
}

} // namespace

bool Resolver::IsVisible(const Scope& scope, const Definition& definition) const
{
    return definition.ns->kind != NamespaceKind::Internal
        || (scope.package && definition.ns == scope.package->internalNs);
}

Definition* Resolver::Find(const Scope& scope, Name name, uint32_t pos)
{
    if (Definition* own = FindIn(scope.script->privateDefinitions, name))
        return own;
    if (const auto imports = scope.imports.find(name); imports != scope.imports.end()) {
        if (imports->second.size() > 1)
            m_messages.Error(*scope.source, pos, "'" + std::string(name->text) + "' is imported from two packages");
        return imports->second[0];
    }
    if (scope.package) {
        if (Definition* own = FindIn(scope.package->definitions, name))
            return own;
    }
    Definition* result = nullptr;
    for (const Package* package : scope.packages) {
        Definition* found = FindIn(package->definitions, name);
        if (!found || found == result || !IsVisible(scope, *found))
            continue;
        if (result) {
            m_messages.Error(*scope.source, pos,
                "'" + std::string(name->text) + "' is in the packages " + std::string(result->ns->uri) + " and "
                    + std::string(found->ns->uri));
            break;
        }
        result = found;
    }
    if (result)
        return result;
    Definition* found = FindIn(m_world.GetPackage("")->definitions, name);
    return found && IsVisible(scope, *found) ? found : nullptr;
}

Definition* Resolver::FindFull(const Scope& scope, List<Name> path)
{
    if (!m_world.IsPackageRoot(path[0]))
        return nullptr;
    const Package* package = m_world.FindPackage(Join(path.first(path.size() - 1)));
    Definition* found = package ? FindIn(package->definitions, path.back()) : nullptr;
    return found && IsVisible(scope, *found) ? found : nullptr;
}

const Type* Resolver::GetType(const Scope& scope, const TypeNode* node)
{
    if (!node || node->isAny)
        return &m_world.types.any;
    if (node->isVoid)
        return &m_world.types.void_;
    if (node->element) {
        const Type* element = GetType(scope, node->element);
        if (node->path.size() != 1 || node->path[0]->text != "Vector" || element == &m_world.types.void_) {
            m_messages.Error(*scope.source, node->pos,
                element == &m_world.types.void_ ? "a vector of void holds nothing" : "only Vector takes a type");
            return &m_world.types.any;
        }
        return m_world.VectorOf(element);
    }
    ClassInfo* info = GetClass(scope, node);
    return info ? m_world.TypeOf(info) : &m_world.types.any;
}

ClassInfo* Resolver::GetClass(const Scope& scope, const TypeNode* node)
{
    const Definition* definition = nullptr;
    if (node->isAny || node->isVoid || node->element) {
        m_messages.Error(*scope.source, node->pos, "the name of a class belongs here");
        return nullptr;
    }
    if (node->path.size() == 1)
        definition = Find(scope, node->path[0], node->pos);
    else
        definition = FindFull(scope, node->path);
    if (definition && definition->classInfo)
        return definition->classInfo;
    if (!node->path[0]->text.empty()) { // otherwise the parser has reported it
        m_messages.Error(*scope.source, node->pos,
            definition ? Join(node->path) + " is no class"
                       : "there is no class " + Join(node->path) + Hint(node->path.back()));
    }
    return nullptr;
}

// How many letters have to be changed, left out or put in; big and small ones are alike.
static size_t Distance(std::string_view a, std::string_view b)
{
    const auto small = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; };
    std::vector<size_t> row(b.size() + 1);
    std::iota(row.begin(), row.end(), 0);
    for (size_t i = 0; i < a.size(); i++) {
        size_t corner = std::exchange(row[0], i + 1);
        for (size_t j = 0; j < b.size(); j++) {
            const size_t changed = corner + (small(a[i]) != small(b[j]));
            corner = row[j + 1];
            row[j + 1] = std::min({ changed, row[j] + 1, row[j + 1] + 1 });
        }
    }
    return row.back();
}

namespace {

// Looks for the name that is most like one that isn't there.
class Nearest {
public:
    explicit Nearest(std::string_view name)
        : m_name(name)
        , m_found(Most() + 1, std::string_view())
    {
    }

    void Consider(std::string_view other)
    {
        // One of the same name can't be used here.
        if (other != m_name && other.size() <= m_name.size() + Most() && m_name.size() <= other.size() + Most())
            m_found = std::min(m_found, { Distance(m_name, other), other });
    }

    void ConsiderMembers(const ClassInfo* owner, const ClassInfo* asking)
    {
        for (; owner; owner = owner->base) {
            for (const Member* member : owner->order) {
                if (member->ns->kind != NamespaceKind::Private || owner == asking)
                    Consider(member->name->text);
            }
        }
    }

    std::string Ask() const
    {
        return m_found.first > Most() ? "" : ": is '" + std::string(m_found.second) + "' meant?";
    }

private:
    // Short names are too often like others.
    size_t Most() const { return m_name.size() < 5 ? 0 : m_name.size() < 10 ? 1 : 2; }

    const std::string_view m_name;
    std::pair<size_t, std::string_view> m_found;
};

} // namespace

std::string Resolver::Hint(Name name, const ClassInfo* owner) const
{
    Nearest nearest(name->text);
    for (const auto& [packageName, package] : m_world.Packages()) {
        for (const auto& [word, definition] : package.definitions) {
            if (definition->ns != package.publicNs || definition->isHidden)
                continue;
            if (word == name && !packageName.empty())
                return ": write 'import " + std::string(packageName) + "." + std::string(name->text)
                    + ";' above the class";
            nearest.Consider(word->text);
        }
    }
    nearest.ConsiderMembers(owner, owner);
    return nearest.Ask();
}

std::string Resolver::HintMember(Name name, const ClassInfo& owner, const ClassInfo* asking)
{
    Nearest nearest(name->text);
    nearest.ConsiderMembers(&owner, asking);
    return nearest.Ask();
}

const Namespace* Resolver::GetNamespace(const Scope& scope, const Expr* expr)
{
    const Definition* definition = nullptr;
    if (expr->kind == ExprKind::Name) {
        const PropertyName& property = expr->As<NameExpr>()->property;
        if (property.name && !property.qualifier && !property.attribute)
            definition = Find(scope, property.name, expr->pos);
    } else if (expr->kind == ExprKind::Member) {
        std::vector<Name> path;
        for (; expr && expr->kind == ExprKind::Member; expr = expr->As<MemberExpr>()->object)
            path.push_back(expr->As<MemberExpr>()->property.name);
        if (expr && expr->kind == ExprKind::Name) {
            path.push_back(expr->As<NameExpr>()->property.name);
            std::reverse(path.begin(), path.end());
            if (std::find(path.begin(), path.end(), nullptr) == path.end())
                definition = FindFull(scope, path);
        }
    }
    return definition && definition->kind == Definition::Kind::Namespace ? definition->value : nullptr;
}

} // namespace scriptc

#pragma once

#include "tools/scriptc/Definitions.h"

namespace scriptc {

// Looks names up from a place in the sources, and reports those that it can't find.
class Resolver {
public:
    Resolver(World& world, Messages& messages)
        : m_world(world)
        , m_messages(messages)
    {
    }

    // A plain name, in the order file, imports, package, imported packages, unnamed
    // package. Null when nothing has that name; two answers from one step are
    // reported, and one of them is given.
    Definition* Find(const Scope& scope, Name name, uint32_t pos);
    // package.Name
    Definition* FindFull(const Scope& scope, List<Name> path);

    // The type that is written, or * after an error. Null stands for *.
    const Type* GetType(const Scope& scope, const TypeNode* node);
    ClassInfo* GetClass(const Scope& scope, const TypeNode* node); // null after an error

    // The namespace that an expression names; null when it isn't known before run time.
    const Namespace* GetNamespace(const Scope& scope, const Expr* expr);

    // These end the message about a name that isn't there: where it is, or what else may be meant. Empty: nothing is
    // like it. What belongs to the class counts, too.
    std::string HintImport(Name name) const;
    std::string HintClass(Name name) const;
    std::string Hint(Name name, const ClassInfo* owner = nullptr) const;
    // The same about a member that a class lacks. `asking` is the class in which it is asked for, if any.
    static std::string HintMember(Name name, const ClassInfo& owner, const ClassInfo* asking);

    std::string HintPackage(std::string_view name) const;

private:
    bool IsVisible(const Scope& scope, const Definition& definition) const;

    World& m_world;
    Messages& m_messages;
};

} // namespace scriptc

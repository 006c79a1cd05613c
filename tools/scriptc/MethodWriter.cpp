#include "tools/scriptc/MethodWriter.h"

#include <algorithm>

namespace scriptc {

MethodWriter::MethodWriter(BlockWriter& block, FunctionInfo& function, std::vector<ScopeEntry> scopes)
    : m_block(block)
    , m_world(block.GetWorld())
    , m_types(m_world.types)
    , m_function(function)
    , m_code(block.abc.file)
    , m_scopes(std::move(scopes))
    , m_outerScopes(m_scopes.size())
{
}

void MethodWriter::Write()
{
    using Role = FunctionInfo::Role;
    if (m_function.owner && m_function.owner->isInterface) { // only its initialiser has code
        m_code.Op(OP_returnvoid);
    } else {
        NoteFile(m_function.scope ? *m_function.scope : *m_function.script->scopes.front());
        AssignRegisters();
        WriteProlog();
        switch (m_function.role) {
        case Role::ScriptInitializer:
            WriteScriptInitializer();
            break;
        case Role::ClassInitializer:
            WriteClassInitializer();
            break;
        case Role::Constructor:
            WriteConstructorStart();
            [[fallthrough]];
        default:
            if (m_function.node)
                WriteBlock(*m_function.node->body);
        }
        m_code.Op(OP_returnvoid);
    }
    AbcBody body = m_code.Finish(m_function.index, m_registerCount, uint32_t(m_outerScopes));
    if (m_function.NeedsActivation())
        body.activation = ActivationTraits();
    m_block.abc.file.bodies.push_back(std::move(body));
    if (m_fault.empty())
        m_fault = m_code.Fault();
}

void MethodWriter::NoteFile(const Scope& scope)
{
    if (!m_block.tellsLines)
        return;
    m_source = scope.source;
    m_code.Op(OP_debugfile, m_block.abc.String(m_source->name));
}

void MethodWriter::NoteLine(uint32_t pos)
{
    if (m_source)
        m_code.Line(uint32_t(m_block.places.Find(*m_source, pos).line));
}

// --- registers

void MethodWriter::AssignRegisters()
{
    const auto isRegisterOfCall = [](const Local* local) {
        return local->kind == Local::Kind::Parameter || local->kind == Local::Kind::Rest
            || local->kind == Local::Kind::Arguments;
    };
    uint32_t slots = 0;
    for (Local* local : m_function.locals) {
        if (isRegisterOfCall(local))
            local->index = m_registerCount++;
    }
    if (m_function.NeedsActivation())
        m_activation = m_registerCount++;
    for (Local* local : m_function.locals) {
        if (local->kind == Local::Kind::Catch || local->kind == Local::Kind::Self)
            continue;
        if (local->isCaptured)
            local->slot = ++slots;
        else if (!isRegisterOfCall(local))
            local->index = m_registerCount++;
    }
}

uint32_t MethodWriter::NewRegister()
{
    if (m_freeRegisters.empty())
        return m_registerCount++;
    const uint32_t index = m_freeRegisters.back();
    m_freeRegisters.pop_back();
    return index;
}

void MethodWriter::FreeRegister(uint32_t index)
{
    m_freeRegisters.push_back(index);
}

std::vector<AbcTrait> MethodWriter::ActivationTraits()
{
    std::vector<AbcTrait> traits;
    for (const Local* local : m_function.locals) {
        if (!local->slot || local->kind == Local::Kind::Catch) // those have objects of their own
            continue;
        AbcTrait trait;
        trait.name = m_block.DefinedName(m_world.PublicMembers(), local->name, {});
        trait.id = local->slot;
        trait.index = m_block.TypeName(local->type);
        traits.push_back(std::move(trait));
    }
    return traits;
}

// --- the start of a function

void MethodWriter::WriteProlog()
{
    if (m_function.IsMember()) {
        m_code.Op(OP_getlocal0).Op(OP_pushscope);
        if (m_function.role == FunctionInfo::Role::ScriptFunction
            || m_function.role == FunctionInfo::Role::ScriptInitializer)
            m_scopes.push_back({ ScopeEntry::Kind::Global });
        else if (m_function.isStatic)
            m_scopes.push_back({ ScopeEntry::Kind::Class, m_function.owner });
        else
            m_scopes.push_back({ ScopeEntry::Kind::Instance });
    }
    // Classes keep the scopes that they are made in: the global object, but no activation.
    if (m_function.role == FunctionInfo::Role::ScriptInitializer)
        WriteNewClasses();
    if (m_activation) {
        m_code.Op(OP_newactivation).Op(OP_dup).Op(OP_setlocal, m_activation).Op(OP_pushscope);
        m_scopes.push_back({ ScopeEntry::Kind::Activation, nullptr, &m_function, nullptr, m_activation });
    }
    for (const Local* local : m_function.locals) {
        if (local->slot && local->index)
            m_code.Op(OP_getlocal, m_activation).Op(OP_getlocal, local->index).Op(OP_setslot, local->slot);
        else if (!local->slot && local->needsDefault && local->kind == Local::Kind::Variable)
            WriteDefault(*local);
    }
}

// A register begins as undefined; a typed one needs the default of its type.
void MethodWriter::WriteDefault(const Local& local)
{
    const Type* type = local.type;
    if (type == &m_types.any)
        return;
    if (IsInteger(m_world, type)) {
        PushNumber(0);
        Convert(m_types.int_, type);
    } else if (type == m_types.number) {
        m_code.Op(OP_pushnan);
    } else if (type == m_types.boolean) {
        m_code.Op(OP_pushfalse);
    } else {
        m_code.Op(OP_pushnull);
        Convert(&m_types.null, type);
    }
    m_code.Op(OP_setlocal, local.index);
}

void MethodWriter::WriteConstructorStart()
{
    for (const Member* member : m_function.owner->order) {
        if (!member->isStatic)
            WriteMemberValue(*member);
    }
    if (!m_function.callsSuper && m_function.owner->base)
        m_code.Op(OP_getlocal0).Op(OP_constructsuper, 0);
}

// The computed value of a variable of the object or the class in register 0.
void MethodWriter::WriteMemberValue(const Member& member)
{
    if (!member.item || !member.item->value || member.value.kind != Constant::Kind::None)
        return;
    NoteLine(member.pos);
    m_code.Op(OP_getlocal0);
    WriteFor(member.item->value, member.type);
    m_code.Op(member.kind == Member::Kind::Constant ? OP_initproperty : OP_setproperty, m_block.MemberName(member));
}

// --- classes and scripts

void MethodWriter::WriteClassInitializer()
{
    // Members and items are in the same order.
    auto member = m_function.owner->order.begin();
    const auto end = m_function.owner->order.end();
    for (const Item& item : m_function.owner->node->items) {
        if (item.kind == Item::Kind::Statement)
            WriteStatement(item.statement);
        if (item.kind != Item::Kind::Var || !item.modifiers.isStatic)
            continue;
        for (const VarItem& var : item.var->items) {
            member = std::find_if(member, end, [&](const Member* m) { return m->item == &var; });
            if (member != end)
                WriteMemberValue(**member);
        }
    }
}

// Makes a class behind the scopes of its bases; the direct one must be the last.
void MethodWriter::WriteNewClass(const ClassInfo& info)
{
    const uint32_t name = m_block.DefinitionName(*info.definition);
    PushGlobal();
    if (!info.base) {
        m_code.Op(OP_pushnull).Op(OP_newclass, info.index).Op(OP_initproperty, name);
        return;
    }
    std::vector<const ClassInfo*> bases;
    for (const ClassInfo* base = info.base; base; base = base->base)
        bases.push_back(base);
    for (auto base = bases.rbegin(); base != bases.rend(); ++base) {
        PushOwner(*(*base)->definition);
        m_code.Op(OP_getproperty, m_block.DefinitionName(*(*base)->definition));
        if (*base == info.base)
            m_code.Op(OP_dup);
        m_code.Op(OP_pushscope);
    }
    m_code.Op(OP_newclass, info.index);
    for (size_t i = 0; i < bases.size(); i++)
        m_code.Op(OP_popscope);
    m_code.Op(OP_initproperty, name);
}

void MethodWriter::WriteNewClasses()
{
    std::vector<const ClassInfo*> classes(m_function.script->classes.begin(), m_function.script->classes.end());
    std::sort(classes.begin(), classes.end(), [](auto* a, auto* b) { return a->index < b->index; });
    for (const ClassInfo* info : classes)
        WriteNewClass(*info);
}

void MethodWriter::WriteScriptInitializer()
{
    for (const Scope* scope : m_function.script->scopes) {
        for (const Item& item : scope->node->items) {
            if (item.kind == Item::Kind::Statement)
                WriteStatement(item.statement);
            else if (item.kind == Item::Kind::Var)
                WriteVar(*item.var);
        }
    }
}

} // namespace scriptc

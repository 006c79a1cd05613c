#include "vm/exec/BlockChanges.h"

#include "vm/abc/AbcReader.h"

#include <algorithm>
#include <iterator>

using scriptc::AbcBody;
using scriptc::AbcClass;
using scriptc::AbcFile;
using scriptc::AbcHandler;
using scriptc::AbcMethod;
using scriptc::AbcMultiname;
using scriptc::AbcNamespace;
using scriptc::MultinameKind;
using scriptc::NamespaceKind;
using scriptc::TraitKind;
using Member = scriptc::AbcTrait;

uint32_t BlockChanges::pick(size_t count)
{
    const auto next = [this] { return m_data < m_end ? *m_data++ : 0u; };
    uint32_t number = next();
    if (count > 256)
        number |= next() << 8;
    return count ? number % uint32_t(count) : 0;
}

// One that a member or type can have.
uint32_t BlockChanges::pickName(const AbcFile& file)
{
    const uint32_t start = pick(file.multinames.size());
    for (uint32_t i = start; i < file.multinames.size(); i++) {
        if (file.multinames[i].kind == MultinameKind::Qualified || file.multinames[i].kind == MultinameKind::TypeName)
            return i;
    }
    return start;
}

std::vector<Member>* BlockChanges::pickMembers(AbcFile& file)
{
    const uint32_t owner = pick(8);
    if (owner == 0 && !file.scripts.empty())
        return &pickFrom(file.scripts)->traits;
    if (owner == 1 && !file.bodies.empty())
        return &pickFrom(file.bodies)->activation;
    AbcClass* const cls = pickFrom(file.classes);
    return !cls ? nullptr : owner == 2 ? &cls->staticTraits : &cls->instanceTraits;
}

void BlockChanges::changeMember(AbcFile& file)
{
    std::vector<Member>* const members = pickMembers(file);
    Member* const member = members ? pickFrom(*members) : nullptr;
    if (!member)
        return;
    const bool isVariable = member->kind == TraitKind::Slot || member->kind == TraitKind::Const;
    const bool isMethod = !isVariable && member->kind != TraitKind::Class;
    switch (pick(12)) {
    case 0:
    case 1:
        member->name = pickName(file);
        break;
    case 2: // what another class calls so
        if (std::vector<Member>* const others = pickMembers(file); others && !others->empty())
            member->name = pickFrom(*others)->name;
        break;
    case 3:
        member->attributes ^= scriptc::kOverride;
        break;
    case 4:
        member->attributes ^= scriptc::kFinal;
        break;
    case 5:
        if (isMethod)
            member->kind = TraitKind(1 + pick(3));
        else if (isVariable)
            member->kind = member->kind == TraitKind::Slot ? TraitKind::Const : TraitKind::Slot;
        break;
    case 6:
        member->id = pick(members->size() + 6);
        break;
    case 7:
        if (isVariable)
            member->index = pick(4) ? pickName(file) : 0;
        else if (isMethod)
            std::swap(member->index, pickFrom(*members)->index);
        break;
    case 8: // a variable in place of a method
        if (isMethod)
            *member = { member->name, TraitKind::Slot, member->attributes, member->id, pickName(file) };
        break;
    case 9:
        std::swap(member->name, pickFrom(*members)->name);
        break;
    case 10:
        members->erase(members->begin() + (member - members->data()));
        break;
    case 11:
        if (isVariable) { // once more, under another name
            Member copy = *member;
            copy.name = pickName(file);
            members->push_back(copy);
        }
        break;
    }
}

void BlockChanges::changeClass(AbcFile& file)
{
    AbcClass* const cls = pickFrom(file.classes);
    if (!cls)
        return;
    switch (pick(8)) {
    case 0:
        cls->base = pick(6) ? pickFrom(file.classes)->name : 0;
        break;
    case 1:
        cls->base = pickName(file);
        break;
    case 2:
        cls->flags ^= 1 << pick(4);
        break;
    case 3:
    case 4:
        cls->flags |= scriptc::kHasProtected;
        cls->protectedNamespace = pickNamespace(file);
        break;
    case 5:
        cls->interfaces.push_back(pickFrom(file.classes)->name);
        break;
    case 6:
        if (!cls->interfaces.empty())
            cls->interfaces.pop_back();
        break;
    case 7:
        std::swap(cls->constructor, pickFrom(file.classes)->constructor);
        break;
    }
}

void BlockChanges::changeMethod(AbcFile& file)
{
    AbcMethod* const method = pickFrom(file.methods);
    if (!method)
        return;
    switch (pick(6)) {
    case 0:
        method->returnType = pick(4) ? pickName(file) : 0;
        break;
    case 1:
    case 2:
        if (uint32_t* const type = pickFrom(method->parameters))
            *type = pick(4) ? pickName(file) : 0;
        break;
    case 3:
        method->flags ^= uint8_t(1 << pick(5)) & ~scriptc::kHasOptional;
        break;
    case 4:
        method->parameters.push_back(pick(4) ? pickName(file) : 0);
        break;
    case 5:
        if (method->parameters.size() > method->defaults.size())
            method->parameters.pop_back();
        break;
    }
}

void BlockChanges::changeName(AbcFile& file)
{
    if (pick(4) == 0) {
        AbcNamespace* const ns = pickFrom(file.namespaces);
        constexpr NamespaceKind kKinds[] = { NamespaceKind::Private, NamespaceKind::Explicit, NamespaceKind::Package,
            NamespaceKind::Internal, NamespaceKind::Protected, NamespaceKind::StaticProtected };
        if (pick(2))
            ns->kind = kKinds[pick(std::size(kKinds))];
        else
            ns->name = pickFrom(file.namespaces)->name;
        return;
    }
    AbcMultiname* const name = pickFrom(file.multinames);
    if (name->kind != MultinameKind::Qualified)
        return;
    const AbcMultiname& other = file.multinames[pickName(file)];
    if (other.kind != MultinameKind::Qualified)
        return;
    if (pick(2))
        name->name = other.name;
    else
        name->ns = other.ns;
}

void BlockChanges::changeBody(AbcFile& file)
{
    AbcBody* const body = pickFrom(file.bodies);
    if (!body)
        return;
    if (AbcHandler* const handler = pick(8) == 0 ? pickFrom(body->handlers) : nullptr) {
        (pick(2) ? handler->type : handler->variable) = pick(4) ? pickName(file) : 0;
        return;
    }
    changeCode(file, *body);
}

// One operand, or one instruction for another that takes and leaves as much.
void BlockChanges::changeCode(const AbcFile& file, AbcBody& body)
{
    std::vector<uint32_t> starts;
    const uint8_t* const begin = body.code.data();
    const uint8_t* const end = begin + body.code.size();
    AbcInstruction instruction;
    for (const uint8_t* position = begin; position < end;) {
        starts.push_back(uint32_t(position - begin));
        const uint8_t opcode = *position;
        if (!AbcReadInstruction(position, end, instruction))
            break;
        if (opcode == OP_lookupswitch)
            position += std::min<size_t>((instruction.operand2 + 1) * 3, size_t(end - position));
    }
    if (starts.empty())
        return;
    const uint32_t start = starts[pick(starts.size())];
    uint8_t* const code = &body.code[start];
    const AbcOpcodeInfo& info = kAbcOpcodes[*code];
    if (pick(3) == 0 || info.OperandCount() == 0) {
        const uint32_t from = pick(256);
        for (uint32_t i = 0; i < 256; i++) {
            const AbcOpcodeInfo& other = kAbcOpcodes[(from + i) % 256];
            if (!other.name || other.pops != info.pops || other.pushes != info.pushes
                || other.operands != info.operands)
                continue;
            *code = uint8_t(from + i);
            return;
        }
        return;
    }
    // Operands of one byte stay so.
    if (start + 1 >= body.code.size() || code[1] >= 0x80)
        return;
    const auto below = [this](size_t count) { return uint8_t(pick(std::min<size_t>(count, 128))); };
    switch (info.operands[0]) {
    case AbcOperand::Multiname:
        code[1] = below(file.multinames.size());
        break;
    case AbcOperand::Register:
        code[1] = below(body.localCount);
        break;
    case AbcOperand::Method:
        code[1] = below(file.methods.size());
        break;
    case AbcOperand::Class:
        code[1] = below(file.classes.size());
        break;
    case AbcOperand::Slot:
    case AbcOperand::Scope:
    case AbcOperand::OuterScope:
    case AbcOperand::Count:
        code[1] = below(8);
        break;
    default:
        break;
    }
}

void BlockChanges::apply(AbcFile& file)
{
    switch (pick(9)) {
    case 0:
    case 1:
    case 2:
        return changeMember(file);
    case 3:
    case 4:
        return changeClass(file);
    case 5:
        return changeMethod(file);
    case 6:
        return changeName(file);
    default:
        return changeBody(file);
    }
}

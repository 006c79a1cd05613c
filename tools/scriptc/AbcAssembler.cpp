/*
 * Writes the bytecode of one method while simulating the depths of its operand and scope stacks.
 * Op, Branch and Switch all go through Begin, which updates the depths and drops instructions that
 * nothing reaches; Byte goes around it. A branch leaves a 3-byte gap and a reference to its label,
 * and the label remembers the depths that all ways to it must share. Finish fills the gaps, so
 * every label in use must have its place by then.
 */
#include "tools/scriptc/AbcAssembler.h"

#include <algorithm>

namespace scriptc {
namespace {

// Conditional branches aren't here, because the code behind them is still reached when they don't
// jump.
bool EndsBlock(AbcOpcode opcode)
{
    return opcode == OP_throw || opcode == OP_jump || opcode == OP_lookupswitch || opcode == OP_returnvoid
        || opcode == OP_returnvalue;
}

} // namespace

// Counts the instruction's effect on the stacks and writes its opcode. False when
// nothing reaches it: then its operands aren't written either.
bool AbcAssembler::Begin(AbcOpcode opcode, int extraPops)
{
    if (!m_reachable)
        return false;
    const AbcOpcodeInfo& info = kAbcOpcodes[opcode];
    m_stack -= info.pops + extraPops;
    if (m_stack < 0) {
        Fail(std::string(info.name) + " takes more than the stack holds");
        // After a fault the depth goes back to 0, so the later counts stay usable.
        m_stack = 0;
    }
    m_stack += info.pushes;
    m_maxStack = std::max(m_maxStack, m_stack);
    if (opcode == OP_pushscope || opcode == OP_pushwith)
        m_maxScope = std::max(m_maxScope, ++m_scope);
    else if (opcode == OP_popscope && --m_scope < 0)
        Fail("popscope without a scope");
    m_code.U8(opcode);
    // Set after the opcode is written: a return is still emitted, only what follows it is dropped.
    m_reachable = !EndsBlock(opcode);
    return true;
}

AbcAssembler& AbcAssembler::Op(AbcOpcode opcode)
{
    Begin(opcode);
    return *this;
}

AbcAssembler& AbcAssembler::Op(AbcOpcode opcode, uint32_t operand)
{
    // The short opcodes for registers 0 to 3 follow one another, so register 2 is OP_getlocal0 + 2
    // and needs no operand.
    if (opcode == OP_getlocal && operand < 4)
        return Op(AbcOpcode(OP_getlocal0 + operand));
    if (opcode == OP_setlocal && operand < 4)
        return Op(AbcOpcode(OP_setlocal0 + operand));
    const AbcOperand kind = kAbcOpcodes[opcode].operands[0];
    int extraPops = 0;
    // The operand says how many values are taken. An object takes a name and a value per property,
    // so 3 properties take 6.
    if (kind == AbcOperand::Count)
        extraPops = int(opcode == OP_newobject ? 2 * operand : operand);
    else if (kind == AbcOperand::Multiname && operand < m_file.multinames.size())
        extraPops = m_file.multinames[operand].RuntimeParts();
    if (!Begin(opcode, extraPops))
        return *this;
    if (kind == AbcOperand::SignedByte || kind == AbcOperand::Byte)
        m_code.U8(operand);
    else if (kind == AbcOperand::Short)
        m_code.U30(operand & 0xffff);
    else
        m_code.U30(operand);
    return *this;
}

AbcAssembler& AbcAssembler::Op(AbcOpcode opcode, uint32_t first, uint32_t second)
{
    const AbcOpcodeInfo& info = kAbcOpcodes[opcode];
    int extraPops = info.operands[1] == AbcOperand::Count ? int(second) : 0;
    if (info.operands[0] == AbcOperand::Multiname && first < m_file.multinames.size())
        extraPops += m_file.multinames[first].RuntimeParts();
    if (Begin(opcode, extraPops)) {
        m_code.U30(first);
        m_code.U30(second);
    }
    return *this;
}

AbcAssembler::Label AbcAssembler::NewLabel()
{
    m_labels.emplace_back();
    return Label(m_labels.size() - 1);
}

AbcAssembler& AbcAssembler::Branch(AbcOpcode opcode, Label target)
{
    // Begin has written the opcode by now, so adding the 3 bytes of the gap gives the next
    // instruction, from which the offset counts. The condition is already off the stack when the
    // label takes its depths.
    if (Begin(opcode))
        Refer(target, Position() + 3);
    return *this;
}

AbcAssembler& AbcAssembler::Switch(Label defaultCase, std::span<const Label> cases)
{
    // Offsets of a switch count from its own opcode, so the position is taken before Begin writes
    // it.
    const uint32_t start = Position();
    if (!Begin(OP_lookupswitch))
        return *this;
    Refer(defaultCase, start);
    // Stores the count minus one: three cases write 2, followed by three offsets. An empty list
    // would wrap around.
    m_code.U30(cases.size() - 1);
    for (Label label : cases)
        Refer(label, start);
    return *this;
}

// The code at a label relies on the depths with which the first branch came.
void AbcAssembler::Meet(LabelState& state)
{
    if (state.stack < 0) {
        state.stack = m_stack;
        state.scope = m_scope;
    } else if (state.stack != m_stack || state.scope != m_scope) {
        Fail("the stacks differ at a label");
    }
}

void AbcAssembler::Refer(Label label, uint32_t base)
{
    Meet(m_labels[label]);
    // Must come before the gap is written, since Position() is where the gap will start.
    m_references.push_back({ Position(), base, label });
    m_code.S24(0);
}

AbcAssembler& AbcAssembler::Line(uint32_t line)
{
    if (line != m_line)
        Op(OP_debugline, line);
    // Set even if the instruction was dropped. That loses nothing, because code becomes reachable
    // again only at a place, and each kind of place resets the line to 0.
    m_line = line;
    return *this;
}

AbcAssembler& AbcAssembler::Place(Label label)
{
    m_line = 0;
    LabelState& state = m_labels[label];
    state.position = int(Position());
    // If the code above runs into the label, its depths must agree with those of the branches. If
    // only branches lead here, their depths are taken over. If neither does, the code stays
    // unreachable.
    if (m_reachable) {
        Meet(state);
    } else if (state.stack >= 0) {
        m_stack = state.stack;
        m_scope = state.scope;
        m_reachable = true;
    }
    return *this;
}

AbcAssembler& AbcAssembler::PlaceLoop(Label label, bool reachable)
{
    m_line = 0;
    m_reachable = reachable;
    m_labels[label].position = int(Position());
    if (reachable) {
        // No branch back has been seen yet, so the current depths usually become the label's, and
        // later branches have to match them.
        Meet(m_labels[label]);
        Op(OP_label);
    }
    return *this;
}

AbcAssembler& AbcAssembler::PlaceHandler(bool reachable)
{
    m_line = 0;
    m_reachable = reachable;
    m_stack = 1;
    m_scope = 0;
    // The exception itself needs a slot, even in a method that pushes nothing else.
    m_maxStack = std::max(m_maxStack, 1);
    return *this;
}

AbcAssembler& AbcAssembler::Byte(uint8_t byte)
{
    m_code.U8(byte);
    return *this;
}

void AbcAssembler::Fail(const std::string& fault)
{
    // Only the first fault is kept, as later ones may just follow from it.
    if (m_fault.empty())
        m_fault = fault + " at " + std::to_string(Position());
}

AbcBody AbcAssembler::Finish(uint32_t method, uint32_t localCount, uint32_t outerScopes)
{
    for (const Reference& reference : m_references) {
        // A label that was never placed is a fault only if something refers to it.
        const int position = m_labels[reference.label].position;
        if (position < 0) {
            Fail("a label without a place");
            continue;
        }
        const int offset = position - int(reference.base);
        // The range of a signed 24-bit number.
        if (offset < -0x800000 || offset > 0x7fffff)
            Fail("a branch over more than 8 MB");
        // Low byte first: an offset of -5 becomes fb ff ff.
        for (int i = 0; i < 3; i++)
            m_code.Data()[reference.at + i] = uint8_t(offset >> (8 * i));
    }
    m_references.clear();
    AbcBody body;
    body.method = method;
    body.maxStack = uint32_t(m_maxStack);
    body.localCount = localCount;
    body.initialScopeDepth = outerScopes;
    // The method's own scopes lie on top of the outer ones: 2 outside and at most 1 inside make 3.
    body.maxScopeDepth = outerScopes + uint32_t(m_maxScope);
    body.code = m_code.Take();
    body.handlers = std::move(handlers);
    return body;
}

} // namespace scriptc

// The assembler's way through the code: frame, labels and jumps.

#include "jit/X86RegisterSets.h"

#include <algorithm>
#include <bit>
#include <utility>

X86Assembler::X86Assembler(CodeBlockAllocator* allocator, JitArena* arena, const Options& options)
    : m_arena(arena)
    , m_data(&allocator->data())
    , m_code(allocator)
    , m_options(options)
    , m_labels(arena)
    , m_constants(arena)
{
}

X86Assembler::Error X86Assembler::assemble(IrCodeUnit* unit)
{
    constexpr uint8_t kTrap = 0xcc;
    m_addresses = m_options.nops ? unit->addresses : nullptr;
    m_code.open();
    for (uint32_t i = m_options.traps ? m_options.source->random(32) : 0; i > 0; i--)
        m_code.byteFill(kTrap);

    IrReader reader(unit->last);
    readAll(reader);
    for (const Patch* patch = m_patches; patch && m_error == Error::None; patch = patch->next) {
        if (patch->label->address)
            X86Code::patch(patch->jump, patch->label->address);
        else
            m_error = Error::LabelMissing;
    }
    if (m_error != Error::None) {
        m_code.discard();
        return m_error;
    }
    writePrologue(unit);
    m_code.publish(unit->method);
    return m_error;
}

void X86Assembler::readAll(IrReader& reader)
{
    const auto nextDistance = [this] { return m_options.source->random(1023) + 128; };
    size_t nextNop = m_options.nops ? nextDistance() : SIZE_MAX;
    while (m_error == Error::None) {
        IrInstruction* const instruction = reader.read();
        if (instruction->op() == IrStart) {
            writeUpperHalf(instruction);
            return;
        }
        if (m_code.bytesWritten() > nextNop) {
            writeNop();
            nextNop = m_code.bytesWritten() + nextDistance();
        }
        select(instruction);
    }
}

// All of them have 64 bits: the others clear the upper half.
void X86Assembler::writeNop()
{
    const uint32_t kind = m_options.source->random(5);
    if (kind < 3) {
        const X86Register reg = kind == 0 ? RAX : kind == 1 ? RDI : RCX;
        m_code.put(X86Code::kWideMove, reg, reg);
    } else {
        const X86Register reg = kind == 3 ? RCX : RSP;
        m_code.put(X86Code::kWideAddress, reg, { reg, 0, X86Address::kNone, 0, true });
    }
}

void X86Assembler::writePrologue(IrCodeUnit* unit)
{
    // On entry, RSP is 8 off a multiple of 16; six registers keep it there.
    const int32_t used = m_outgoingBytes + 4 * m_slots.top();
    const int32_t frameBytes = ((used + 7) & ~15) + 8;
    const RegisterSet needed = kSavedRegisters & (m_used | ~m_forValues);
    const int32_t unsavedBytes = 8 * std::popcount(kSavedRegisters & ~needed);
    forgetUnsaved(needed);

    // Page by page, since the stack grows when the page below it is touched.
    const int32_t pageSize = int32_t(PageHeap::Get()->pageSize);
    for (int32_t offset = frameBytes / pageSize * pageSize; offset > 0; offset -= pageSize)
        m_code.storeConst(X86Code::kStoreConst32, { RBP, -offset }, 0);
    m_code.putConst(X86Code::kSubConst, RSP, frameBytes + unsavedBytes, true);
    unit->afterFrameSetUp = m_code.position();
    for (int i = std::size(kSaved) - 1; i >= 0; i--) {
        if (isIn(needed, kSaved[i]))
            m_code.push(kSaved[i]);
    }
    m_code.put(X86Code::kWideMove, RBP, RSP);
    m_code.push(RBP);
    unit->entry = m_code.position();
}

void X86Assembler::forgetUnsaved(RegisterSet saved)
{
    for (const Return* each = m_returns; each; each = each->next) {
        X86Code::patchByte(each->findSaved + 3, -8 * std::popcount(saved)); // its displacement
        for (size_t i = 0; i < std::size(kSaved); i++) {
            if (!isIn(saved, kSaved[i]))
                X86Code::forgetPop(each->pops[i], kSaved[i]);
        }
    }
}

void X86Assembler::writeReturn(IrInstruction* instruction)
{
    releaseAll(); // what is behind a return is reached through labels
    m_liveVariables = 0;
    m_code.ret();
    m_code.pop(RBP);
    Return* const place = m_arena->make<Return>();
    place->next = std::exchange(m_returns, place);
    for (size_t i = 0; i < std::size(kSaved); i++) {
        m_code.pop(kSaved[i]);
        place->pops[i] = m_code.position();
    }
    m_code.put(X86Code::kWideAddress, RSP, { RBP, -kSavedBytes });
    place->findSaved = m_code.position();
    writeArgument(instruction->operand(1), instruction->op() == IrRetInt ? RAX : XMM0);
}

// ---- Labels

X86Assembler::LabelState* X86Assembler::stateOf(IrInstruction* label)
{
    if (const uint32_t known = m_labels.find(ToWord(label)))
        return FromWord<LabelState>(known);
    LabelState* const state = m_arena->make<LabelState>();
    std::copy(std::begin(m_values), std::end(m_values), state->values);
    m_labels.set(ToWord(label), ToWord(state));
    return state;
}

// Writes what brings values from where the label expects them to where the code behind expects
// them. Exactly: and nothing else is in a register.
void X86Assembler::establish(const LabelState& state, bool isExact)
{
    for (int reg = kRegisterCount - 1; reg >= 0; reg--) {
        IrInstruction* const value = m_values[reg];
        if (value && value != state.values[reg] && (isExact || state.values[reg]))
            evict(value);
    }
    for (int reg = kRegisterCount - 1; reg >= 0; reg--) {
        if (state.values[reg])
            use(state.values[reg], SetOf(reg));
    }
}

void X86Assembler::writeLabel(IrInstruction* label)
{
    for (const int reg : kVariableRegisters) {
        if (m_values[reg] && !isIn(m_forValues, reg))
            moveAway(m_values[reg]); // in front of other jumps to the label the variable may be in use
    }
    const bool isKnown = m_labels.find(ToWord(label));
    LabelState* const state = stateOf(label);
    if (isKnown)
        establish(*state, true); // a loop jumps here
    m_liveVariables |= label->liveVariables();
    label->setLiveVariables(m_liveVariables);
    if (label == m_variables.handler)
        loadVariables(m_liveVariables);
    state->address = m_code.position();
}

void X86Assembler::placeKeptValues(bool inRegisters)
{
    for (; m_kept; m_kept = m_kept->next) {
        IrInstruction* const value = m_kept->value;
        if (isDone(value) || value->op() == IrConstInt || value->op() == IrConstDouble)
            continue;
        slotOffset(value);
        if (inRegisters && value->result() == IrResult::Int && !isInRegister(value)
            && (freeRegisters() & kSavedRegisters))
            allocate(value, kSavedRegisters);
    }
}

// What a jump to the label needs, for the code in front of it.
X86Assembler::LabelState* X86Assembler::prepareJump(IrInstruction* label, bool isConditional)
{
    const uint32_t known = m_labels.find(ToWord(label));
    if (!known || !FromWord<LabelState>(known)->address)
        placeKeptValues(!isConditional);
    if (known)
        establish(*FromWord<LabelState>(known), false);
    else if (isConditional)
        evictAll(kAllRegisters);
    return stateOf(label);
}

// ---- Jumps

void X86Assembler::jumpToLabel(const LabelState* label, const X86Condition* condition)
{
    const uint8_t* const jump = condition ? m_code.jumpIf(*condition, label->address) : m_code.jump(label->address);
    if (!label->address)
        m_patches = m_arena->make<Patch>(jump, label, m_patches);
}

void X86Assembler::writeJumpIf(IrInstruction* condition, bool sense, const LabelState* label, const uint8_t* target)
{
    const auto jumpOn = [&](X86Condition code) {
        if (label)
            jumpToLabel(label, &code);
        else
            m_code.jumpIf(code, target);
    };
    if (condition->op() != IrEqDouble) {
        const X86Condition code = conditionCode(condition);
        jumpOn(sense ? code : Inverted(code));
    } else if (condition->operand(1) == condition->operand(2)) {
        jumpOn(sense ? X86Condition::Ordered : X86Condition::Unordered);
    } else if (sense) {
        const uint8_t* const next = m_code.position();
        jumpOn(X86Condition::Equal);
        m_code.jumpIf(X86Condition::Unordered, next);
    } else {
        jumpOn(X86Condition::NotEqual);
        jumpOn(X86Condition::Unordered);
    }
}

void X86Assembler::writeBranch(IrInstruction* instruction)
{
    IrInstruction* const condition = instruction->operand(1);
    IrInstruction* const label = instruction->operand(2);
    IrOp op = instruction->op();
    if (op != IrJump && condition->op() == IrConstInt) {
        if ((condition->intValue() != 0) != (op == IrJumpIfTrue))
            return;
        op = IrJump;
    }
    if (!label) {
        m_error = Error::LabelMissing;
    } else if (op == IrJump) {
        releaseAll(); // what is behind is reached through labels
        m_liveVariables = label->liveVariables();
        jumpToLabel(prepareJump(label, false), nullptr);
    } else {
        m_liveVariables |= label->liveVariables();
        writeJumpIf(condition, op == IrJumpIfTrue, prepareJump(label, true), nullptr);
        writeCompare(condition, instruction);
    }
}

void X86Assembler::writeArithmeticOrJump(IrInstruction* instruction)
{
    IrInstruction* const label = instruction->operand(3);
    if (!label) {
        m_error = Error::LabelMissing;
        return;
    }
    constexpr X86Condition kOverflow = X86Condition::Overflow;
    m_liveVariables |= label->liveVariables();
    jumpToLabel(prepareJump(label, true), &kOverflow);
    writeArithmetic(instruction);
}

void X86Assembler::writeJumpTable(IrInstruction* instruction)
{
    const uint32_t count = instruction->targetCount();
    uint32_t* const addresses = m_data->allocZeroed<uint32_t>(count);
    uint32_t liveVariables = 0;
    for (uint32_t i = 0; i < count; i++) {
        const uint32_t known = instruction->target(i) ? m_labels.find(ToWord(instruction->target(i))) : 0;
        const LabelState* const state = FromWord<LabelState>(known);
        const auto isEmpty = [](const IrInstruction* value) { return !value; };
        // Two targets might expect different values in a register.
        if (!state || !state->address || !std::all_of(std::begin(state->values), std::end(state->values), isEmpty)) {
            m_error = Error::LabelMissing;
            return;
        }
        addresses[i] = ToWord(state->address);
        liveVariables |= instruction->target(i)->liveVariables();
    }
    m_liveVariables = liveVariables;
    releaseAll();
    // A jump through memory would read 64 bits. The index may lie in a variable, which stays as it is.
    const ReadableRegister index = use(instruction->operand(1), kGeneralRegisters);
    const WritableRegister target = takeTemporary(kGeneralRegisters & ~SetOf(index));
    m_code.put(X86Code::kJump, target);
    m_code.put(X86Code::kMove, target, { X86Address::kNone, int32_t(ToWord(addresses)), index.number(), 2 });
}

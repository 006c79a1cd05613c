/*
 * Keeps for each register the slot of the variable it holds, whether that slot is out of date, and
 * the copy or load that filled the register while nothing has read it. Encode turns an
 * instruction's variables into registers or stack slots, loading and evicting as needed, and
 * updates these records. The tracking follows the order of emission and not the jumps, so where
 * paths meet a snapshot says which variable is expected in which register, and the records and
 * registers are brought into line with it.
 */
#include "swgen3d/CodeAssembler.h"

#include <algorithm>

// Which variable is in which register. Loads and copies that nobody turned out to read are taken
// back out of the list.

static constexpr int kFrameBase = 5;      // RBP
// A one-byte offset reaches from -128 to 127, so with the bias it covers slots 0 to 255 instead of
// 0 to 127.
static constexpr int kFrameBias = 128;    // so that more places are reached with short offsets
static constexpr uint32_t kRecentUse = 2; // such a register may belong to the instruction that is being made

// Registers in order of preference, of which only the first count entries are valid. The table
// below is indexed by register class, so its rows must keep the order of the classes.
struct RegisterOrder {
    int count;
    int8_t numbers[16];
};

// RSP and RBP hold the frame. RBX and what the caller doesn't mind losing are free.
static constexpr RegisterOrder kRegisterOrders[] = {
    { 10, { 0, 1, 2, 3, 6, 7, 8, 9, 10, 11 } },
    { 8, { 0, 1, 2, 3, 4, 5, 6, 7 } },
    { 16, { 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15 } },
};

int CodeAssembler::ClassOf(uint32_t kind)
{
    return LiesWithin(kind, kReg32) ? kGeneral
        : LiesWithin(kind, kMmx)    ? kMmxClass
        : LiesWithin(kind, kXmm)    ? kXmmClass
                                    : -1;
}

AsmOperand CodeAssembler::RegisterOf(int kind, int reg)
{
    return { kind == kGeneral ? kReg32 : kind == kMmxClass ? kMmx : kXmm, reg };
}

AsmOperand CodeAssembler::SlotOf(int slot, int kind) const
{
    return { kind == kGeneral   ? kMem32
            : kind == kMmxClass ? kMem64
                                : kMem128,
        X86Address { kFrameBase, slot - kFrameBias } };
}

// ---- one register

void CodeAssembler::CancelPending(RegisterRecord& record)
{
    for (InstructionRecord** pending : { &record.pendingCopy, &record.pendingLoad }) {
        if (*pending)
            (*pending)->isEnabled = false;
        *pending = nullptr;
    }
}

// The pending instructions become final: they stay in the code and can no longer be cancelled.
// This also serves where nothing is written, to make a later Flush store the register.
void CodeAssembler::MarkWritten(RegisterRecord& record)
{
    record.pendingCopy = nullptr;
    record.pendingLoad = nullptr;
    record.isDirty = true;
}

void CodeAssembler::MarkRead(const AsmOperand& operand)
{
    const auto read = [&](int kind, int reg) {
        m_registers[kind][reg].pendingCopy = nullptr;
        m_registers[kind][reg].pendingLoad = nullptr;
    };
    if (operand.IsMemory()) {
        for (int reg : { operand.place.base, operand.place.index }) {
            if (reg != X86Address::kNone)
                read(kGeneral, reg);
        }
    } else if (operand.IsRegister() && ClassOf(operand.kind) >= 0) {
        read(ClassOf(operand.kind), operand.reg);
    }
}

void CodeAssembler::Touch(int kind, int reg)
{
    m_registers[kind][reg].lastUse = ++m_useCount;
}

void CodeAssembler::Load(int kind, int reg)
{
    const AsmOperand place = SlotOf(m_registers[kind][reg].slot, kind);
    const AsmOperand to = RegisterOf(kind, reg);
    // Names the base class because this class's own Encode would place and track the operands
    // again. The register stays clean, as it equals its slot, and the load can be cancelled until
    // something reads it.
    m_registers[kind][reg].pendingLoad = kind == kGeneral
        ? InstructionAssembler::Encode(asm_forms::mov, std::size(asm_forms::mov), to, place, {})
        : kind == kMmxClass
        ? InstructionAssembler::Encode(asm_forms::movq, std::size(asm_forms::movq), to, place, {})
        : InstructionAssembler::Encode(asm_forms::movaps, std::size(asm_forms::movaps), to, place, {});
}

void CodeAssembler::Store(int kind, int reg)
{
    const AsmOperand place = SlotOf(m_registers[kind][reg].slot, kind);
    const AsmOperand from = RegisterOf(kind, reg);
    if (kind == kGeneral)
        InstructionAssembler::Encode(asm_forms::mov, std::size(asm_forms::mov), place, from, {});
    else if (kind == kMmxClass)
        InstructionAssembler::Encode(asm_forms::movq, std::size(asm_forms::movq), place, from, {});
    else
        InstructionAssembler::Encode(asm_forms::movaps, std::size(asm_forms::movaps), place, from, {});
}

void CodeAssembler::Flush(int kind, int reg)
{
    RegisterRecord& record = m_registers[kind][reg];
    // An unread load, or an unread copy of a clean variable, can go because the slot still has the
    // value. For a dirty variable the register is the only place that has it, so the copy must
    // stay for the store to read.
    if (record.pendingLoad || (record.pendingCopy && !record.isDirty))
        CancelPending(record);
    else if (record.slot != AsmVariable::kNoSlot && record.isDirty)
        Store(kind, reg);
    record = {};
}

// Unlike Flush this never stores, so a value newer than the slot is lost.
void CodeAssembler::Drop(int kind, int reg)
{
    CancelPending(m_registers[kind][reg]);
    m_registers[kind][reg] = {};
}

void CodeAssembler::DropAll()
{
    for (int kind = 0; kind < kClassCount; kind++) {
        for (int reg = 0; reg < 16; reg++)
            Drop(kind, reg);
    }
}

// ---- a register for a variable

int CodeAssembler::FindRegister(int kind, int slot) const
{
    const RegisterOrder& order = kRegisterOrders[kind];
    for (int i = 0; i < order.count; i++) {
        // Asked for kNoSlot this finds a free register, since an empty record holds that value.
        if (m_registers[kind][order.numbers[i]].slot == slot)
            return order.numbers[i];
    }
    return -1;
}

int CodeAssembler::BindRegister(AsmVariable& variable, bool load)
{
    const int kind = ClassOf(AsmOperand(variable).kind);
    // AllocateSlot comes first, for the slot is needed even without a load. Where it returns true
    // nothing is loaded.
    load = !AllocateSlot(variable) && load;
    int reg = FindRegister(kind, variable.m_slot);
    if (reg >= 0) {
        Touch(kind, reg);
        return reg;
    }
    reg = FindRegister(kind, AsmVariable::kNoSlot);
    if (reg < 0) {
        // The one unused for longest, and rather one that needs no store.
        uint32_t oldest = UINT32_MAX;
        uint32_t oldestClean = UINT32_MAX;
        int clean = -1;
        for (int i = 0; i < kRegisterOrders[kind].count; i++) {
            const int candidate = kRegisterOrders[kind].numbers[i];
            const RegisterRecord& record = m_registers[kind][candidate];
            if (record.lastUse < oldest) {
                oldest = record.lastUse;
                reg = candidate;
            }
            // A register just loaded for this instruction's address is clean too, and must not be
            // taken away again. At use count 40 one touched at 38 is spared, and one touched at 37
            // may go.
            if (!record.isDirty && record.lastUse < oldestClean && m_useCount - record.lastUse > kRecentUse) {
                oldestClean = record.lastUse;
                clean = candidate;
            }
        }
        if (clean >= 0)
            reg = clean;
        Flush(kind, reg);
    }
    m_registers[kind][reg] = {};
    m_registers[kind][reg].slot = variable.m_slot;
    if (load)
        Load(kind, reg);
    Touch(kind, reg);
    return reg;
}

// ---- snapshots

RegisterSnapshot::RegisterSnapshot(CodeAssembler* assembler)
    : m_assembler(assembler)
{
    std::fill_n(m_slots[0], std::size(m_slots) * std::size(m_slots[0]), AsmVariable::kNoSlot);
    assembler->m_snapshots.push_back(this);
}

RegisterSnapshot::~RegisterSnapshot()
{
    std::erase(m_assembler->m_snapshots, this);
}

void CodeAssembler::SaveRegisters(RegisterSnapshot& snapshot)
{
    for (int kind = 0; kind < kClassCount; kind++) {
        for (int reg = 0; reg < 16; reg++) {
            // The code that follows may also be reached by a jump, with a register newer than its
            // slot. So each counts as dirty, and no earlier load or copy may be cancelled for what
            // happens on one path only.
            MarkWritten(m_registers[kind][reg]);
            snapshot.m_slots[kind][reg] = m_registers[kind][reg].slot;
        }
    }
}

// Emits nothing but moves, so the flags of a comparison survive until the jump.
void CodeAssembler::RestoreRegisters(const RegisterSnapshot& snapshot)
{
    // All stores come before the first load. A variable that is in register 3 but expected in 1
    // must reach its slot before 1 is loaded from there; a single pass would load the old value.
    for (int kind = 0; kind < kClassCount; kind++) {
        for (int reg = 0; reg < 16; reg++) {
            if (m_registers[kind][reg].slot != snapshot.m_slots[kind][reg])
                Flush(kind, reg);
        }
    }
    for (int kind = 0; kind < kClassCount; kind++) {
        for (int reg = 0; reg < 16; reg++) {
            RegisterRecord& record = m_registers[kind][reg];
            if (record.slot != snapshot.m_slots[kind][reg]) {
                record.slot = snapshot.m_slots[kind][reg];
                Load(kind, reg);
                Touch(kind, reg);
            }
            MarkWritten(record);
        }
    }
}

// Emits nothing and only sets the records, for a place reached by jumps alone, with the registers
// as in the snapshot. What was tracked before is forgotten without a store.
void CodeAssembler::ResumeRegisters(const RegisterSnapshot& snapshot)
{
    for (int kind = 0; kind < kClassCount; kind++) {
        for (int reg = 0; reg < 16; reg++) {
            m_registers[kind][reg] = {};
            m_registers[kind][reg].slot = snapshot.m_slots[kind][reg];
            MarkWritten(m_registers[kind][reg]);
        }
    }
}

// The operand is for reading at once: a later change in the register doesn't reach the slot, nor a
// write to the slot the register. Lane 2 of slot 32 lies at RBP - 88.
AsmOperand CodeAssembler::LaneOf(AsmFloats& variable, int lane)
{
    AllocateSlot(variable);
    const int reg = FindRegister(kXmmClass, variable.m_slot);
    if (reg >= 0 && m_registers[kXmmClass][reg].isDirty) {
        Store(kXmmClass, reg);
        MarkWritten(m_registers[kXmmClass][reg]); // the store has read it
        m_registers[kXmmClass][reg].isDirty = false;
    }
    return { kMem32, X86Address { kFrameBase, variable.m_slot - kFrameBias + lane * int(sizeof(float)) } };
}

void CodeAssembler::CheckJump() const
{
#ifdef HOUSE_CHECKED
    // The code at the other end of the jump relies on the last snapshot.
    if (m_snapshots.empty())
        return;
    for (int kind = 0; kind < kClassCount; kind++) {
        for (int reg = 0; reg < 16; reg++) {
            if (m_registers[kind][reg].slot != m_snapshots.back()->m_slots[kind][reg])
                __builtin_trap();
        }
    }
#endif
}

// ---- an instruction

void CodeAssembler::PlaceAddress(AsmOperand& operand)
{
    if (!operand.IsMemory() || operand.isPlaced)
        return;
    const AsmAddress& address = operand.address;
    X86Address& place = operand.place;
    place = { X86Address::kNone, address.offset };
    if (address.base)
        place.base = int8_t(BindRegister(*address.base, true));
    if (address.index) {
        place.index = int8_t(BindRegister(*address.index, true));
        place.scale = address.scale == 8 ? 3 : address.scale == 4 ? 2 : address.scale == 2 ? 1 : 0;
    }
    operand.isPlaced = true;
}

void CodeAssembler::PlaceVariable(AsmOperand& operand, uint32_t admitted, bool load)
{
    if (!operand.variable)
        return;
    AsmVariable& variable = *operand.variable;
    const int kind = ClassOf(operand.kind);
    const bool admitsMemory = !LiesWithin(admitted, kAnyRegister);
    // A variable that is only read and is in no register can be used straight from its slot, which
    // saves a load and a register.
    if (admitsMemory && load) {
        AllocateSlot(variable);
        const int reg = FindRegister(kind, variable.m_slot);
        if (reg < 0) {
            operand = SlotOf(variable.m_slot, kind);
            return;
        }
    }
    operand = RegisterOf(kind, BindRegister(variable, load));
}

static bool IsCopy(const InstructionForm* forms)
{
    return forms == asm_forms::movaps || forms == asm_forms::movups || forms == asm_forms::mov
        || forms == asm_forms::movq;
}

InstructionRecord* CodeAssembler::Encode(
    const InstructionForm* forms, size_t count, AsmOperand first, AsmOperand second, AsmOperand third)
{
    const InstructionForm* const form = FindForm(forms, count, first, second, third);
    if (!form) {
#ifdef HOUSE_CHECKED
        __builtin_trap();
#endif
        return nullptr;
    }
    if (form->value == InstructionForm::kDistance)
        CheckJump();
    const bool writesFirst = form->effect == InstructionForm::kWritesFirst;
    // Sources are placed before the destination. In pshufd(v, v, 0) a destination bound first
    // would get its register without a load, and the source would then read whatever was left in
    // it.
    PlaceAddress(first);
    PlaceAddress(second);
    // From memory MOVSS would clear what it leaves alone between registers.
    PlaceVariable(second, forms == asm_forms::movss ? uint32_t(kXmm) : form->operands[1], true);
    // As a destination a variable always gets a register.
    PlaceVariable(first, kAnyRegister, !writesFirst);

    const int firstClass = first.IsRegister() ? ClassOf(first.kind) : -1;
    if (IsCopy(forms) && second.IsRegister() && first.kind == second.kind && firstClass >= 0)
        return EncodeCopy(*form, first, second);
    if (firstClass >= 0) {
        // The old value is also read when the address uses the register, as in MOV EAX, [EAX + 4],
        // and its pending load must then stay. Base and index are general registers, so XMM3
        // doesn't clash with a base of 3.
        const bool readsFirst = (second.IsRegister() && second.kind == first.kind && second.reg == first.reg)
            || (second.IsMemory() && firstClass == kGeneral
                && (second.place.base == first.reg || second.place.index == first.reg));
        if (writesFirst && !readsFirst)
            CancelPending(m_registers[firstClass][first.reg]);
        MarkWritten(m_registers[firstClass][first.reg]);
    } else {
        MarkRead(first);
    }
    MarkRead(second);
    return EncodePlain(*form, first, second, third);
}

InstructionRecord* CodeAssembler::EncodeCopy(const InstructionForm& form, const AsmOperand& to, const AsmOperand& from)
{
    if (to.reg == from.reg)
        return nullptr;
    const int kind = ClassOf(to.kind);
    RegisterRecord& target = m_registers[kind][to.reg];
    RegisterRecord& source = m_registers[kind][from.reg];
    CancelPending(target);
    MarkWritten(target);
    MarkRead(from);
    InstructionRecord* const copy = EncodePlain(form, to, from, {});
    // Both now hold the same. The variables change places: when the source's variable is not
    // read before it changes, or ends, the copy was for nothing.
    if (target.slot != AsmVariable::kNoSlot && source.slot != AsmVariable::kNoSlot) {
        // Say mov(b, a) finds a in register 1 and b in 2: afterwards a is tracked in 2 and b in 1.
        // If b is then changed and a ends unread, the copy into 2 is disabled and the work was
        // done in 1 alone.
        std::swap(target, source);
        target.pendingCopy = copy;
    }
    return copy;
}

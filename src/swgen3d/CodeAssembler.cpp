#include "swgen3d/CodeAssembler.h"

#include "swgen3d/ConstantPool.h"

#include <algorithm>

static constexpr int kRbx = 3;
static constexpr int kRsp = 4;
static constexpr int kRbp = 5;
static constexpr int kFrameBias = 128;

void AsmVariable::Free()
{
    if (m_slot != kNoSlot)
        m_assembler->ReleaseSlot(*this);
}

// ---- the frame

CodeAssembler::CodeAssembler()
{
    for (AsmInt& argument : m_arguments)
        argument.SetAssembler(this);
}

// RSP stands at the first slot, and a multiple of 16, for the whole routine.
void CodeAssembler::BeginRoutine()
{
    DropAll();
    push(Reg64(kRbp));
    push(Reg64(kRbx));
    m_frameSize = sub(Reg64(kRsp), 0x10000);
    lea(Reg64(kRbp), AsmOperand(kMem64, X86Address { kRsp, kFrameBias }));

    static constexpr int8_t kArgumentRegisters[] = { 7, 6, 2, 1 };
    for (int i = 0; i < 4; i++) {
        AllocateSlot(m_arguments[i]);
        RegisterRecord& record = m_registers[kGeneral][kArgumentRegisters[i]];
        record.slot = m_arguments[i].m_slot;
        record.isDirty = true;
        Touch(kGeneral, kArgumentRegisters[i]);
    }
}

void CodeAssembler::EndRoutine()
{
    DropAll();
    m_snapshots.clear();
    // The return address and what is pushed make three words of 8 bytes.
    m_frameSize->value = int32_t(m_usedSlots.size() * 32 + 8);
    add(Reg64(kRsp), m_frameSize->value);
    pop(Reg64(kRbx));
    pop(Reg64(kRbp));
    ret();
}

bool CodeAssembler::AllocateSlot(AsmVariable& variable)
{
    if (variable.m_slot != AsmVariable::kNoSlot)
        return false;
    const int width = variable.m_width;
    const uint32_t mask = (1u << width) - 1;
    for (size_t word = 0;; word++) {
        if (word == m_usedSlots.size())
            m_usedSlots.push_back(0);
        for (int bit = 0; bit < 32 && m_usedSlots[word] != UINT32_MAX; bit += width) {
            if (!(m_usedSlots[word] & mask << bit)) {
                m_usedSlots[word] |= mask << bit;
                variable.m_slot = int(word) * 32 + bit;
                return true;
            }
        }
    }
}

void CodeAssembler::ReleaseSlot(AsmVariable& variable)
{
    const int slot = variable.m_slot;
    variable.m_slot = AsmVariable::kNoSlot;
    m_usedSlots[size_t(slot / 32)] &= ~(((1u << variable.m_width) - 1) << slot % 32);
    for (int kind = 0; kind < kClassCount; kind++) {
        for (int reg = 0; reg < 16; reg++) {
            if (m_registers[kind][reg].slot == slot)
                Drop(kind, reg);
        }
    }
    for (RegisterSnapshot* snapshot : m_snapshots)
        std::replace(&snapshot->m_slots[0][0], &snapshot->m_slots[kClassCount - 1][15] + 1, slot, AsmVariable::kNoSlot);
}

// ---- what several builders need

void CodeAssembler::ShuffleDwords(AsmVariable& destination, AsmVariable& source, int lanes)
{
    if (lanes == 0xe4)
        movaps(destination, source);
    else
        pshufd(destination, source, lanes);
}

// There is only a signed comparison: both are moved into its range.
void CodeAssembler::MinUnsignedWords(AsmVariable& a, AsmVariable& b)
{
    AsmWords other(this);
    movq(other, b);
    psubw(a, WordsOf<0x8000>());
    psubw(other, WordsOf<0x8000>());
    pminsw(a, other);
    paddw(a, WordsOf<0x8000>());
}

void CodeAssembler::MaxUnsignedWords(AsmVariable& a, AsmVariable& b)
{
    AsmWords other(this);
    movq(other, b);
    psubw(a, WordsOf<0x8000>());
    psubw(other, WordsOf<0x8000>());
    pmaxsw(a, other);
    paddw(a, WordsOf<0x8000>());
}

void CodeAssembler::TransposeWords4(AsmVariable& a, AsmVariable& b, AsmVariable& c, AsmVariable& d)
{
    AsmWords t(this);
    AsmWords u(this);
    movq(t, a);
    movq(u, c);
    punpckhwd(t, b);
    punpckhwd(u, d);
    punpcklwd(a, b);
    punpcklwd(c, d);
    movq(d, t);
    punpckldq(t, u);
    punpckhdq(d, u);
    movq(b, a);
    punpckldq(a, c);
    punpckhdq(b, c);
    movq(c, t);
}

void CodeAssembler::WordsToFloats(AsmVariable& destination, AsmVariable& source)
{
    movq2dq(destination, source);
    punpcklwd(destination, destination);
    cvtdq2ps(destination, destination);
}

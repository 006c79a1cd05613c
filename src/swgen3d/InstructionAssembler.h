#pragma once

#include "swgen3d/AsmOperand.h"
#include "swgen3d/InstructionForms.h"

#include <deque>
#include <string>
#include <vector>

// One way to write an instruction.
struct InstructionForm {
    enum Shape : uint8_t {
        kOperands,         // code, then the byte that names two operands
        kCode,             // code alone
        kCodeWithRegister, // the code's last bits name the register
        kFpuCode,          // on the stack of the old floating point unit
        kAlign,            // no instruction: up to the next multiple
    };
    enum Value : uint8_t {
        kNothing,
        kByteValue,
        kWordValue,
        kValue,
        kWideValue,
        kDistance,  // to a label or an address
        kPredicate, // plus the number that tells one comparison from another
    };
    enum Effect : uint8_t { kReadsFirst, kWritesFirst };

    uint32_t operands[3];
    uint32_t code;
    Shape shape;
    uint8_t value;
    Effect effect;
};

namespace asm_forms {

using enum InstructionForm::Shape;
using enum InstructionForm::Value;
using enum InstructionForm::Effect;

constexpr uint32_t kEscape = X86Instruction::kEscape;
constexpr uint32_t kWide = X86Instruction::kWide;
constexpr uint32_t kDigit = X86Instruction::kDigit;
constexpr uint32_t kByte = X86Instruction::kByte;
constexpr uint32_t k38 = X86Instruction::k38;
constexpr uint32_t k66 = X86Instruction::k66;
constexpr uint32_t kF2 = X86Instruction::kF2;
constexpr uint32_t kF3 = X86Instruction::kF3;
constexpr uint32_t kWait = 0x9b0000; // for pending errors of the floating point unit

#define DEFINE_FORMS(NAME, ...) inline constexpr InstructionForm NAME[] = { __VA_ARGS__ };
ASSEMBLER_INSTRUCTIONS(DEFINE_FORMS)
#undef DEFINE_FORMS

} // namespace asm_forms

// An instruction of the list, or a label's place in it.
struct InstructionRecord {
    const InstructionForm* form; // null: a label
    X86Address address;          // unless both operands are registers
    int32_t value;
    int16_t label; // number of its name; -1: none
    int8_t reg;
    int8_t other;
    bool hasAddress;
    bool isEnabled;
};

// Writes one routine: instructions are collected in a list, where they can still be changed or
// taken back, and become machine code at the end.
//
// A jump goes to the next label of its name, or to the last one when none follows.
class InstructionAssembler {
public:
    InstructionAssembler() = default;
    virtual ~InstructionAssembler() = default;
    InstructionAssembler(const InstructionAssembler&) = delete;
    InstructionAssembler& operator=(const InstructionAssembler&) = delete;

    // The routine, which the caller gives back with FreeGeneratedCode. Null when there is no
    // memory for it. Nothing can be written afterwards.
    void* TakeCode();

    InstructionRecord* DefineLabel(const char* name);

#define DEFINE_EMITTER(NAME, ...)                                                                                      \
    InstructionRecord* NAME(const AsmOperand& first = {}, const AsmOperand& second = {}, const AsmOperand& third = {}) \
    {                                                                                                                  \
        return Encode(asm_forms::NAME, std::size(asm_forms::NAME), first, second, third);                              \
    }
    ASSEMBLER_INSTRUCTIONS(DEFINE_EMITTER)
#undef DEFINE_EMITTER

protected:
    // Null when no form admits the operands.
    static const InstructionForm* FindForm(const InstructionForm* forms, size_t count, const AsmOperand& first,
        const AsmOperand& second, const AsmOperand& third);

    virtual InstructionRecord* Encode(
        const InstructionForm* forms, size_t count, AsmOperand first, AsmOperand second, AsmOperand third);
    InstructionRecord* EncodePlain(
        const InstructionForm& form, const AsmOperand& first, const AsmOperand& second, const AsmOperand& third);

private:
    int16_t LabelNumber(const char* name);

    std::deque<InstructionRecord> m_list;
    std::vector<std::string> m_labels;
    void* m_code = nullptr;
    bool m_isFinished = false;
};

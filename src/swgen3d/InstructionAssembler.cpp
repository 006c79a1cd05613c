#include "swgen3d/InstructionAssembler.h"

#include "swgen3d/GeneratedCode.h"

#include <algorithm>
#include <cstring>

using Form = InstructionForm;

static constexpr int kRsp = 4;

const Form* InstructionAssembler::FindForm(
    const Form* forms, size_t count, const AsmOperand& first, const AsmOperand& second, const AsmOperand& third)
{
    const Form* const end = forms + count;
    const Form* const form = std::find_if(forms, end, [&](const Form& form) {
        return LiesWithin(first.kind, form.operands[0]) && LiesWithin(second.kind, form.operands[1])
            && LiesWithin(third.kind, form.operands[2]);
    });
    return form != end ? form : nullptr;
}

InstructionRecord* InstructionAssembler::Encode(
    const Form* forms, size_t count, AsmOperand first, AsmOperand second, AsmOperand third)
{
    const Form* const form = FindForm(forms, count, first, second, third);
    return form ? EncodePlain(*form, first, second, third) : nullptr;
}

InstructionRecord* InstructionAssembler::EncodePlain(
    const Form& form, const AsmOperand& first, const AsmOperand& second, const AsmOperand& third)
{
    if (m_isFinished)
        return nullptr;
    InstructionRecord& record = m_list.emplace_back();
    record = { &form, {}, 0, -1, 0, 0, false, true };
    for (const AsmOperand* operand : { &first, &second, &third }) {
        if (operand->IsMemory()) {
            record.address = operand->place;
            record.hasAddress = true;
        } else if (LiesWithin(operand->kind, kImm64)) {
            record.value = operand->value;
            if (operand->label)
                record.label = LabelNumber(operand->label);
        }
    }
    // Which operand names which register is the form's affair: loads and stores differ.
    const bool isStore = !LiesWithin(form.operands[0], kAnyRegister) && second.IsRegister();
    const AsmOperand& reg = isStore ? second : first;
    const AsmOperand& other = isStore || !second.IsRegister() ? first : second;
    const bool hasDigit = form.code & 7 * X86Instruction::kDigit
        || (!second.IsRegister() && !second.IsMemory() && !LiesWithin(form.operands[0], kAnyRegister));
    record.reg = hasDigit || reg.IsMemory() ? 0 : reg.reg;
    record.other = other.reg;
    return &record;
}

InstructionRecord* InstructionAssembler::DefineLabel(const char* name)
{
    if (m_isFinished)
        return nullptr;
    InstructionRecord& record = m_list.emplace_back();
    record = { nullptr, {}, 0, LabelNumber(name), 0, 0, false, true };
    return &record;
}

int16_t InstructionAssembler::LabelNumber(const char* name)
{
    const auto number = int16_t(std::find(m_labels.begin(), m_labels.end(), name) - m_labels.begin());
    if (size_t(number) == m_labels.size())
        m_labels.emplace_back(name);
    return number;
}

// ---- from the list to bytes

static void AddBytes(std::vector<uint8_t>& code, const void* bytes, size_t size)
{
    code.insert(code.end(), static_cast<const uint8_t*>(bytes), static_cast<const uint8_t*>(bytes) + size);
}

static void AddCode(std::vector<uint8_t>& code, uint32_t op, int reg)
{
    if (op >> 16)
        code.push_back(uint8_t(op >> 16));
    const int extension = (op & X86Instruction::kWide ? 8 : 0) | reg >> 3;
    if (extension || (op & X86Instruction::kByte && reg >= kRsp))
        code.push_back(uint8_t(0x40 | extension));
    if (op & X86Instruction::kEscape)
        code.push_back(0x0f);
    code.push_back(uint8_t(op | (reg & 7)));
}

static void AddInstruction(std::vector<uint8_t>& code, const InstructionRecord& record)
{
    const Form& form = *record.form;
    uint32_t op = form.code;
    if (op >> 16 == asm_forms::kWait >> 16) {
        code.push_back(0x9b);
        op &= 0xffff;
    }
    switch (form.shape) {
    case Form::kOperands: {
        const X86Instruction instruction = record.hasAddress ? X86Instruction(op, record.reg, record.address)
                                                             : X86Instruction(op, record.reg, record.other);
        AddBytes(code, instruction.bytes(), instruction.size());
        break;
    }
    case Form::kCode:
        AddCode(code, op, 0);
        break;
    case Form::kCodeWithRegister:
        AddCode(code, op, record.other);
        break;
    case Form::kFpuCode: {
        const int reg = std::max<int>(record.other, 0) + form.value - Form::kPredicate;
        const X86Instruction instruction(op, 0, reg);
        AddBytes(code, instruction.bytes(), instruction.size());
        return;
    }
    case Form::kAlign:
        while (record.value > 0 && code.size() % size_t(record.value))
            code.push_back(0x90);
        return;
    }
    const int64_t value = uint32_t(record.value);
    switch (form.value) {
    case Form::kNothing:
        break;
    case Form::kByteValue:
        AddBytes(code, &value, 1);
        break;
    case Form::kWordValue:
        AddBytes(code, &value, 2);
        break;
    case Form::kValue:
    case Form::kDistance:
        AddBytes(code, &value, 4);
        break;
    case Form::kWideValue:
        AddBytes(code, &value, 8);
        break;
    default:
        code.push_back(uint8_t(form.value - Form::kPredicate));
    }
}

void* InstructionAssembler::TakeCode()
{
    if (m_isFinished)
        return m_code;
    m_isFinished = true;

    struct Place {
        int16_t label;
        uint32_t offset;
    };
    struct Jump {
        int16_t label;
        uint32_t end; // offset behind the distance
        size_t nextLabel;
    };
    std::vector<uint8_t> code;
    std::vector<Place> places;
    std::vector<Jump> jumps;
    code.reserve(m_list.size() * 8);
    for (const InstructionRecord& record : m_list) {
        if (!record.form) {
            places.push_back({ record.label, uint32_t(code.size()) });
        } else if (record.isEnabled) {
            AddInstruction(code, record);
            if (record.form->value == Form::kDistance)
                jumps.push_back({ record.label, uint32_t(code.size()), places.size() });
        }
    }
    m_list.clear();

    m_code = AllocGeneratedCode(code.size());
    if (!m_code)
        return nullptr;
    for (const Jump& jump : jumps) {
        const auto isTarget = [&](const Place& place) { return place.label == jump.label; };
        int32_t distance = 0;
        const auto next = std::find_if(places.begin() + jump.nextLabel, places.end(), isTarget);
        const auto last = std::find_if(places.rbegin(), places.rend(), isTarget);
        uint8_t* const field = &code[jump.end - sizeof distance];
        if (next != places.end()) {
            distance = int32_t(next->offset - jump.end);
        } else if (last != places.rend()) {
            distance = int32_t(last->offset - jump.end);
        } else {
            // An address: the routine now knows its own.
            memcpy(&distance, field, sizeof distance);
            distance -= int32_t(reinterpret_cast<uintptr_t>(m_code) + jump.end);
        }
        memcpy(field, &distance, sizeof distance);
    }
    memcpy(m_code, code.data(), code.size());
    if (!ProtectGeneratedCode(m_code)) {
        FreeGeneratedCode(m_code);
        m_code = nullptr;
    }
    return m_code;
}

#include "vm/abc/AbcReader.h"

bool AbcReadU32(const uint8_t*& position, const uint8_t* end, uint32_t& value)
{
    const uint8_t* p = position;
    uint32_t result = 0;
    for (int shift = 0; shift < 35; shift += 7) {
        if (p >= end)
            return false;
        const uint8_t byte = *p++;
        // The fifth byte ends the number whatever its top bit says.
        result |= (shift == 28 ? uint32_t(byte) : uint32_t(byte & 0x7f)) << shift;
        if (byte < 0x80)
            break;
    }
    position = p;
    value = result;
    return true;
}

bool AbcReadInstruction(const uint8_t*& position, const uint8_t* end, AbcInstruction& instruction)
{
    const uint8_t* p = position;
    if (p >= end)
        return false;
    instruction.opcode = *p++;
    if (p < end)
        instruction.byte = *p;

    int numbers = 0;
    for (const AbcOperand operand : kAbcOpcodes[instruction.opcode].operands) {
        switch (operand) {
        case AbcOperand::None:
            break;
        case AbcOperand::Branch:
            if (end - p < 3)
                return false;
            instruction.branch = AbcReadS24(p);
            p += 3;
            numbers = 1; // what follows counts as the second operand
            break;
        case AbcOperand::Byte:
        case AbcOperand::SignedByte:
            if (p >= end)
                return false;
            p++;
            break;
        default:
            if (!AbcReadU32(p, end, numbers++ == 0 ? instruction.operand : instruction.operand2))
                return false;
        }
    }
    position = p;
    return true;
}

uint32_t AbcTrustedU30(const uint8_t*& position)
{
    uint32_t result = 0;
    for (int shift = 0; shift < 35; shift += 7) {
        const uint8_t byte = *position++;
        result |= uint32_t(byte & 0x7f) << shift;
        if (byte < 0x80)
            break;
    }
    return result;
}

const uint8_t* AbcSkipU30(const uint8_t* position, uint32_t count)
{
    while (count-- > 0)
        AbcTrustedU30(position);
    return position;
}

const uint8_t* AbcSkipToInterfaces(const uint8_t* instanceRecord)
{
    constexpr uint8_t kHasProtectedNamespace = 0x08;
    const uint8_t* position = AbcSkipU30(instanceRecord, 2); // name and base
    const uint8_t flags = *position++;
    return flags & kHasProtectedNamespace ? AbcSkipU30(position, 1) : position;
}

const uint8_t* AbcSkipToInstanceInit(const uint8_t* instanceRecord)
{
    const uint8_t* position = AbcSkipToInterfaces(instanceRecord);
    const uint32_t interfaces = AbcTrustedU30(position);
    return AbcSkipU30(position, interfaces);
}

bool TraitsIterator::next(AbcTrait& trait)
{
    if (m_left == 0)
        return false;
    m_left--;

    trait = {};
    trait.name = AbcTrustedU30(m_position);
    const uint8_t kind = *m_position++;
    trait.kind = AbcTraitKind(kind & 0x0f);
    trait.attributes = kind & 0xf0;
    switch (trait.kind) {
    case AbcTraitKind::Slot:
    case AbcTraitKind::Const:
        trait.id = AbcTrustedU30(m_position);
        trait.type = AbcTrustedU30(m_position);
        trait.value = AbcTrustedU30(m_position);
        if (trait.value)
            trait.valueKind = *m_position++;
        break;
    case AbcTraitKind::Method:
    case AbcTraitKind::Getter:
    case AbcTraitKind::Setter:
    case AbcTraitKind::Class:
        trait.id = AbcTrustedU30(m_position); // of a method the dispatch id, which nothing uses
        trait.index = AbcTrustedU30(m_position);
        break;
    default:
        break;
    }
    if (trait.attributes & kTraitHasMetadata) {
        trait.metadata = m_position;
        const uint32_t count = AbcTrustedU30(m_position);
        m_position = AbcSkipU30(m_position, count);
    }
    return true;
}

#pragma once

#include "vm/AbcOpcodes.h"

#include <cstddef>

// Numbers in blocks of bytecode have 1 to 5 bytes, low bits first, 7 a byte.
// All functions here read nothing at or behind the end and answer false, or null,
// for data that ends too early; the position then stays where it was.

bool AbcReadU32(const uint8_t*& position, const uint8_t* end, uint32_t& value);

struct AbcInstruction {
    uint8_t opcode;
    uint8_t byte;      // the byte behind the opcode: the value of pushbyte, the kind of debug
    uint32_t operand;  // the first number
    int32_t branch;    // of branches and lookupswitch, whose cases the caller reads
    uint32_t operand2; // the second number; of lookupswitch the number of cases less one
};

// One instruction without the cases of lookupswitch. Fields that it doesn't have are
// left alone.
bool AbcReadInstruction(const uint8_t*& position, const uint8_t* end, AbcInstruction& instruction);

// Signed, 3 bytes.
inline int32_t AbcReadS24(const uint8_t* position)
{
    return int32_t(uint32_t(position[0]) << 8 | uint32_t(position[1]) << 16 | uint32_t(position[2]) << 24) >> 8;
}

// --- Walks over records that were checked when their block was read, and so need no end

uint32_t AbcTrustedU30(const uint8_t*& position);
const uint8_t* AbcSkipU30(const uint8_t* position, uint32_t count);
const uint8_t* AbcSkipToInterfaces(const uint8_t* instanceRecord); // to their count
const uint8_t* AbcSkipToInstanceInit(const uint8_t* instanceRecord);

enum class AbcTraitKind : uint8_t {
    Slot,
    Method,
    Getter,
    Setter,
    Class,
    Function, // never accepted
    Const,
};

enum AbcTraitAttributes : uint8_t {
    kTraitFinal = 0x10,
    kTraitOverride = 0x20,
    kTraitHasMetadata = 0x40,
};

struct AbcTrait {
    uint32_t name; // index of the multiname
    AbcTraitKind kind;
    uint8_t attributes;
    uint32_t id;    // of a slot, constant or class, from 1; 0: the next one
    uint32_t type;  // index of the type's name
    uint32_t value; // index of the default value, 0: that of the type
    uint8_t valueKind;
    uint32_t index;          // of the method or class
    const uint8_t* metadata; // a count and so many indexes; null without

    bool isMethod() const { return kind >= AbcTraitKind::Method && kind <= AbcTraitKind::Setter; }
    bool isSlot() const
    {
        return kind == AbcTraitKind::Slot || kind == AbcTraitKind::Const || kind == AbcTraitKind::Class;
    }
    bool isConstant() const { return kind == AbcTraitKind::Const || kind == AbcTraitKind::Class; }
};

// The members listed behind a position that holds their count.
class TraitsIterator {
public:
    explicit TraitsIterator(const uint8_t* position)
        : m_position(position)
        , m_left(AbcTrustedU30(m_position))
        , m_count(m_left)
    {
    }

    bool next(AbcTrait& trait);
    uint32_t count() const { return m_count; }

private:
    const uint8_t* m_position;
    uint32_t m_left;
    uint32_t m_count;
};

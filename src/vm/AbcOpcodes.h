#pragma once

#include <array>
#include <cstdint>

// The instructions of script bytecode, for all code that reads, writes, checks
// or runs them. Each user expands the list with a macro of its own:
//
//   V(code, name, throws, pops, pushes, operands...)
//
// throws: whether an exception may leave the instruction.
// pops, pushes: on the operand stack, without what depends on the operands: the
//   values that a Count operand counts (for newobject two each) and the parts of
//   a multiname that are taken from the stack.
// operands: how each is stored and what it means, see AbcOperand.

#define ABC_OPCODES(V)                                                                                                 \
    V(0x01, bkpt, false, 0, 0)                                                                                         \
    V(0x02, nop, false, 0, 0)                                                                                          \
    V(0x03, throw, true, 1, 0)                                                                                         \
    V(0x04, getsuper, true, 1, 1, Multiname)                                                                           \
    V(0x05, setsuper, true, 2, 0, Multiname)                                                                           \
    V(0x06, dxns, true, 0, 0, String)                                                                                  \
    V(0x07, dxnslate, true, 1, 0)                                                                                      \
    V(0x08, kill, false, 0, 0, Register)                                                                               \
    V(0x09, label, false, 0, 0)                                                                                        \
    V(0x0c, ifnlt, true, 2, 0, Branch)                                                                                 \
    V(0x0d, ifnle, true, 2, 0, Branch)                                                                                 \
    V(0x0e, ifngt, true, 2, 0, Branch)                                                                                 \
    V(0x0f, ifnge, true, 2, 0, Branch)                                                                                 \
    V(0x10, jump, false, 0, 0, Branch)                                                                                 \
    V(0x11, iftrue, false, 1, 0, Branch)                                                                               \
    V(0x12, iffalse, false, 1, 0, Branch)                                                                              \
    V(0x13, ifeq, true, 2, 0, Branch)                                                                                  \
    V(0x14, ifne, true, 2, 0, Branch)                                                                                  \
    V(0x15, iflt, true, 2, 0, Branch)                                                                                  \
    V(0x16, ifle, true, 2, 0, Branch)                                                                                  \
    V(0x17, ifgt, true, 2, 0, Branch)                                                                                  \
    V(0x18, ifge, true, 2, 0, Branch)                                                                                  \
    V(0x19, ifstricteq, false, 2, 0, Branch)                                                                           \
    V(0x1a, ifstrictne, false, 2, 0, Branch)                                                                           \
    V(0x1b, lookupswitch, false, 1, 0, Branch, Cases)                                                                  \
    V(0x1c, pushwith, true, 1, 0)                                                                                      \
    V(0x1d, popscope, false, 0, 0)                                                                                     \
    V(0x1e, nextname, true, 2, 1)                                                                                      \
    V(0x1f, hasnext, true, 2, 1)                                                                                       \
    V(0x20, pushnull, false, 0, 1)                                                                                     \
    V(0x21, pushundefined, false, 0, 1)                                                                                \
    V(0x23, nextvalue, true, 2, 1)                                                                                     \
    V(0x24, pushbyte, false, 0, 1, SignedByte)                                                                         \
    V(0x25, pushshort, false, 0, 1, Short)                                                                             \
    V(0x26, pushtrue, false, 0, 1)                                                                                     \
    V(0x27, pushfalse, false, 0, 1)                                                                                    \
    V(0x28, pushnan, false, 0, 1)                                                                                      \
    V(0x29, pop, false, 1, 0)                                                                                          \
    V(0x2a, dup, false, 1, 2)                                                                                          \
    V(0x2b, swap, false, 2, 2)                                                                                         \
    V(0x2c, pushstring, false, 0, 1, String)                                                                           \
    V(0x2d, pushint, false, 0, 1, Int)                                                                                 \
    V(0x2e, pushuint, false, 0, 1, Uint)                                                                               \
    V(0x2f, pushdouble, false, 0, 1, Double)                                                                           \
    V(0x30, pushscope, true, 1, 0)                                                                                     \
    V(0x31, pushnamespace, false, 0, 1, Namespace)                                                                     \
    V(0x32, hasnext2, true, 0, 1, Register, Register)                                                                  \
    V(0x35, li8, true, 1, 1)                                                                                           \
    V(0x36, li16, true, 1, 1)                                                                                          \
    V(0x37, li32, true, 1, 1)                                                                                          \
    V(0x38, lf32, true, 1, 1)                                                                                          \
    V(0x39, lf64, true, 1, 1)                                                                                          \
    V(0x3a, si8, true, 2, 0)                                                                                           \
    V(0x3b, si16, true, 2, 0)                                                                                          \
    V(0x3c, si32, true, 2, 0)                                                                                          \
    V(0x3d, sf32, true, 2, 0)                                                                                          \
    V(0x3e, sf64, true, 2, 0)                                                                                          \
    V(0x40, newfunction, true, 0, 1, Method)                                                                           \
    V(0x41, call, true, 2, 1, Count)                                                                                   \
    V(0x42, construct, true, 1, 1, Count)                                                                              \
    V(0x43, callmethod, true, 1, 1, DispatchId, Count)                                                                 \
    V(0x44, callstatic, true, 1, 1, Method, Count)                                                                     \
    V(0x45, callsuper, true, 1, 1, Multiname, Count)                                                                   \
    V(0x46, callproperty, true, 1, 1, Multiname, Count)                                                                \
    V(0x47, returnvoid, false, 0, 0)                                                                                   \
    V(0x48, returnvalue, true, 1, 0)                                                                                   \
    V(0x49, constructsuper, true, 1, 0, Count)                                                                         \
    V(0x4a, constructprop, true, 1, 1, Multiname, Count)                                                               \
    V(0x4c, callproplex, true, 1, 1, Multiname, Count)                                                                 \
    V(0x4e, callsupervoid, true, 1, 0, Multiname, Count)                                                               \
    V(0x4f, callpropvoid, true, 1, 0, Multiname, Count)                                                                \
    V(0x50, sxi1, true, 1, 1)                                                                                          \
    V(0x51, sxi8, true, 1, 1)                                                                                          \
    V(0x52, sxi16, true, 1, 1)                                                                                         \
    V(0x53, applytype, true, 1, 1, Count)                                                                              \
    V(0x55, newobject, true, 0, 1, Count)                                                                              \
    V(0x56, newarray, true, 0, 1, Count)                                                                               \
    V(0x57, newactivation, true, 0, 1)                                                                                 \
    V(0x58, newclass, true, 1, 1, Class)                                                                               \
    V(0x59, getdescendants, true, 1, 1, Multiname)                                                                     \
    V(0x5a, newcatch, true, 0, 1, Handler)                                                                             \
    V(0x5d, findpropstrict, true, 0, 1, Multiname)                                                                     \
    V(0x5e, findproperty, true, 0, 1, Multiname)                                                                       \
    V(0x5f, finddef, true, 0, 1, Multiname)                                                                            \
    V(0x60, getlex, true, 0, 1, Multiname)                                                                             \
    V(0x61, setproperty, true, 2, 0, Multiname)                                                                        \
    V(0x62, getlocal, false, 0, 1, Register)                                                                           \
    V(0x63, setlocal, false, 1, 0, Register)                                                                           \
    V(0x64, getglobalscope, false, 0, 1)                                                                               \
    V(0x65, getscopeobject, false, 0, 1, Scope)                                                                        \
    V(0x66, getproperty, true, 1, 1, Multiname)                                                                        \
    V(0x67, getouterscope, false, 0, 1, OuterScope)                                                                    \
    V(0x68, initproperty, true, 2, 0, Multiname)                                                                       \
    V(0x6a, deleteproperty, true, 1, 1, Multiname)                                                                     \
    V(0x6c, getslot, true, 1, 1, Slot)                                                                                 \
    V(0x6d, setslot, true, 2, 0, Slot)                                                                                 \
    V(0x6e, getglobalslot, true, 0, 1, Slot)                                                                           \
    V(0x6f, setglobalslot, true, 1, 0, Slot)                                                                           \
    V(0x70, convert_s, true, 1, 1)                                                                                     \
    V(0x71, esc_xelem, true, 1, 1)                                                                                     \
    V(0x72, esc_xattr, true, 1, 1)                                                                                     \
    V(0x73, convert_i, true, 1, 1)                                                                                     \
    V(0x74, convert_u, true, 1, 1)                                                                                     \
    V(0x75, convert_d, true, 1, 1)                                                                                     \
    V(0x76, convert_b, true, 1, 1)                                                                                     \
    V(0x77, convert_o, true, 1, 1)                                                                                     \
    V(0x78, checkfilter, true, 1, 1)                                                                                   \
    V(0x80, coerce, true, 1, 1, Multiname)                                                                             \
    V(0x81, coerce_b, true, 1, 1)                                                                                      \
    V(0x82, coerce_a, true, 1, 1)                                                                                      \
    V(0x83, coerce_i, true, 1, 1)                                                                                      \
    V(0x84, coerce_d, true, 1, 1)                                                                                      \
    V(0x85, coerce_s, true, 1, 1)                                                                                      \
    V(0x86, astype, true, 1, 1, Multiname)                                                                             \
    V(0x87, astypelate, true, 2, 1)                                                                                    \
    V(0x88, coerce_u, true, 1, 1)                                                                                      \
    V(0x89, coerce_o, true, 1, 1)                                                                                      \
    V(0x90, negate, true, 1, 1)                                                                                        \
    V(0x91, increment, true, 1, 1)                                                                                     \
    V(0x92, inclocal, true, 0, 0, Register)                                                                            \
    V(0x93, decrement, true, 1, 1)                                                                                     \
    V(0x94, declocal, true, 0, 0, Register)                                                                            \
    V(0x95, typeof, false, 1, 1)                                                                                       \
    V(0x96, not, false, 1, 1)                                                                                          \
    V(0x97, bitnot, true, 1, 1)                                                                                        \
    V(0xa0, add, true, 2, 1)                                                                                           \
    V(0xa1, subtract, true, 2, 1)                                                                                      \
    V(0xa2, multiply, true, 2, 1)                                                                                      \
    V(0xa3, divide, true, 2, 1)                                                                                        \
    V(0xa4, modulo, true, 2, 1)                                                                                        \
    V(0xa5, lshift, true, 2, 1)                                                                                        \
    V(0xa6, rshift, true, 2, 1)                                                                                        \
    V(0xa7, urshift, true, 2, 1)                                                                                       \
    V(0xa8, bitand, true, 2, 1)                                                                                        \
    V(0xa9, bitor, true, 2, 1)                                                                                         \
    V(0xaa, bitxor, true, 2, 1)                                                                                        \
    V(0xab, equals, true, 2, 1)                                                                                        \
    V(0xac, strictequals, true, 2, 1)                                                                                  \
    V(0xad, lessthan, true, 2, 1)                                                                                      \
    V(0xae, lessequals, true, 2, 1)                                                                                    \
    V(0xaf, greaterthan, true, 2, 1)                                                                                   \
    V(0xb0, greaterequals, true, 2, 1)                                                                                 \
    V(0xb1, instanceof, true, 2, 1)                                                                                    \
    V(0xb2, istype, true, 1, 1, Multiname)                                                                             \
    V(0xb3, istypelate, true, 2, 1)                                                                                    \
    V(0xb4, in, true, 2, 1)                                                                                            \
    V(0xc0, increment_i, true, 1, 1)                                                                                   \
    V(0xc1, decrement_i, true, 1, 1)                                                                                   \
    V(0xc2, inclocal_i, true, 0, 0, Register)                                                                          \
    V(0xc3, declocal_i, true, 0, 0, Register)                                                                          \
    V(0xc4, negate_i, true, 1, 1)                                                                                      \
    V(0xc5, add_i, true, 2, 1)                                                                                         \
    V(0xc6, subtract_i, true, 2, 1)                                                                                    \
    V(0xc7, multiply_i, true, 2, 1)                                                                                    \
    V(0xd0, getlocal0, false, 0, 1)                                                                                    \
    V(0xd1, getlocal1, false, 0, 1)                                                                                    \
    V(0xd2, getlocal2, false, 0, 1)                                                                                    \
    V(0xd3, getlocal3, false, 0, 1)                                                                                    \
    V(0xd4, setlocal0, false, 1, 0)                                                                                    \
    V(0xd5, setlocal1, false, 1, 0)                                                                                    \
    V(0xd6, setlocal2, false, 1, 0)                                                                                    \
    V(0xd7, setlocal3, false, 1, 0)                                                                                    \
    V(0xef, debug, true, 0, 0, Byte, String, Byte, Number)                                                             \
    V(0xf0, debugline, true, 0, 0, Number)                                                                             \
    V(0xf1, debugfile, true, 0, 0, String)                                                                             \
    V(0xf2, bkptline, false, 0, 0, Number)                                                                             \
    V(0xf3, timestamp, false, 0, 0)

// What an operand means. All are variable-length numbers of up to 30 bits unless
// another width is given.
enum class AbcOperand : uint8_t {
    None,
    Multiname, // index in the multiname table, and likewise for the other tables
    String,
    Int,
    Uint,
    Double,
    Namespace,
    Method,
    Class,
    Handler, // index in the method's exception table
    Register,
    Slot, // counts from 1
    Scope, // entry of the method's own scope stack
    OuterScope,
    DispatchId,
    Count, // of arguments or elements that are popped as well
    Number,
    Short,      // its low 16 bits, signed
    Branch,     // 3 bytes, signed, from the end of the instruction; of lookupswitch from its opcode
    Cases,      // a number n, then n + 1 branches
    Byte,       // 1 byte
    SignedByte, // 1 byte
};

enum AbcOpcode : uint8_t {
#define ABC_OPCODE_ENUM(code, name, ...) OP_##name = code,
    ABC_OPCODES(ABC_OPCODE_ENUM)
#undef ABC_OPCODE_ENUM
};

struct AbcOpcodeInfo {
    const char* name = nullptr; // null: no such instruction
    bool mayThrow = false;
    uint8_t pops = 0;
    uint8_t pushes = 0;
    std::array<AbcOperand, 4> operands {}; // None behind the last

    constexpr int OperandCount() const
    {
        int count = 0;
        while (count < 4 && operands[count] != AbcOperand::None)
            count++;
        return count;
    }
};

namespace abc_detail {
constexpr std::array<AbcOpcodeInfo, 256> MakeOpcodeTable()
{
    using enum AbcOperand;
    std::array<AbcOpcodeInfo, 256> table {};
#define ABC_OPCODE_ROW(code, name, throws, pops, pushes, ...)                                                          \
    table[code] = AbcOpcodeInfo { #name, throws, pops, pushes, { __VA_ARGS__ } };
    ABC_OPCODES(ABC_OPCODE_ROW)
#undef ABC_OPCODE_ROW
    return table;
}
} // namespace abc_detail

// By opcode.
inline constexpr std::array<AbcOpcodeInfo, 256> kAbcOpcodes = abc_detail::MakeOpcodeTable();

#pragma once

#include "vm/AbcOpcodes.h"

#include <string_view>

namespace scriptc {

// The instructions on raw memory, written op::li8(address), op::si8(value, address).
struct MemoryOp {
    std::string_view name;
    AbcOpcode opcode;
    bool isStore;
    bool isFloat;
};

constexpr MemoryOp kMemoryOps[] = {
    { "li8", OP_li8, false, false },
    { "li16", OP_li16, false, false },
    { "li32", OP_li32, false, false },
    { "lf32", OP_lf32, false, true },
    { "lf64", OP_lf64, false, true },
    { "si8", OP_si8, true, false },
    { "si16", OP_si16, true, false },
    { "si32", OP_si32, true, false },
    { "sf32", OP_sf32, true, true },
    { "sf64", OP_sf64, true, true },
    { "sxi1", OP_sxi1, false, false },
    { "sxi8", OP_sxi8, false, false },
    { "sxi16", OP_sxi16, false, false },
};

constexpr const MemoryOp* FindMemoryOp(std::string_view name)
{
    for (const MemoryOp& op : kMemoryOps) {
        if (op.name == name)
            return &op;
    }
    return nullptr;
}

} // namespace scriptc

#pragma once

#include "jit/HelperCalls.h"
#include "jit/IrWriter.h"
#include "jit/JitContainers.h"
#include "vm/abc/MethodInfo.h"

// What an access of generated code touches: the variables of its frame, their kinds, or
// anything else. Areas that the code fills for a call, or where several ways leave one value,
// are nobody else's business.
constexpr RegionSet kSlotRegion = 1;
constexpr RegionSet kTagRegion = 2;
constexpr RegionSet kObjectRegion = 4;
constexpr RegionSet kAreaRegion = 8;
constexpr int kSharedRegions = 3;

// What all translators to intermediate code need: the chain of writers, and the ways between atoms
// and values in native form.
class IrEmitterBase {
protected:
    using Ir = IrInstruction*;

    explicit IrEmitterBase(MethodInfo* compilee);

    void startBuffer();
    Ir callHelper(const CallDescriptor& function, std::initializer_list<Ir> arguments);
    static uint32_t argumentSize(const Traits* type) { return Traits::isNumberType(type) ? 8 : 4; }

    Ir unboxValue(const Traits* type, Ir atom); // of an atom that has the type
    Ir boxValue(Ir value, const Traits* type);
    Ir coerceToType(Ir atom, Ir env, Ir type); // to a class: WrongType, or its address
    Ir selectValue(Ir condition, Ir x, Ir y);  // x if it holds, else y
    Ir storeByKind(Ir value, Ir base, int32_t displacement, RegionSet regions);

    // --- Short forms

    Ir constant(int32_t value) { return head->writeConstInt(value); }
    Ir address(const void* object);
    Ir compare(IrOp op, Ir a, Ir b) { return head->writeOp2(op, a, b); }
    Ir isConstant(Ir a, int32_t value) { return head->writeOp2(IrEqInt, a, constant(value)); }
    Ir loadWord(Ir base, size_t offset, LoadQualifier qualifier = LoadQualifier::Ordinary)
    {
        return head->writeLoad(IrLoad32, base, int32_t(offset), kObjectRegion, qualifier);
    }

    IrWriter* head = nullptr;
    IrCodeUnit codeUnit;
    MethodInfo* const compilee;
    VMCore* const core;
    const HelperCalls& helpers;
    Ir coreConstant = nullptr;
    JitArena generalArena; // until the intermediate code is complete
    JitArena irArena;      // until it is assembled
    const bool useCmov;
    JitHashMap* const addresses; // of codeUnit; null unless it is hardened
};

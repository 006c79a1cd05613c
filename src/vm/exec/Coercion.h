#pragma once

#include "vm/Toplevel.h"
#include "vm/abc/Traits.h"

// Toplevel::coerceAtom, without the call for values that mostly come.
inline Atom CoerceQuickly(Toplevel* toplevel, Atom value, Traits* type)
{
    if (!type)
        return value;
    if (value.isInt()) {
        constexpr uint32_t kTakesInts = TypeBits(BuiltinType::Int, BuiltinType::Number, BuiltinType::Object);
        if (TypeBit(type->builtinType) & kTakesInts)
            return value;
    } else if (value.isObject() && value.object()->traits() == type) {
        return value;
    }
    return Traits::acceptsKindOf(value, type) ? value : toplevel->coerceAtom(value, type);
}

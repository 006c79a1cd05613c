#pragma once

#include <cstdint>

// How a declared slot keeps its value inside an object.
enum class SlotKind : uint8_t {
    Atom,   // untyped
    String, // plain pointers, counted
    Namespace,
    Object,
    Int,
    Uint,
    Boolean, // 0 or 1 in a whole word
    Double,  // 8 bytes
};

constexpr bool HoldsPointer(SlotKind kind)
{
    return kind <= SlotKind::Object;
}

// The types that the machine itself knows. Every other type is None.
enum class BuiltinType : uint8_t {
    Any,
    Array,
    Boolean,
    Class,
    Date,
    Error,
    Function,
    Int,
    Math,
    MethodClosure,
    Namespace,
    Null,
    Number,
    Object,
    QName,
    RegExp,
    String,
    Uint,
    Vector,
    VectorDouble,
    VectorInt,
    VectorObject,
    VectorUint,
    Void,
    XMLList,
    XML,
    None,
};

constexpr uint32_t TypeBit(BuiltinType type)
{
    return 1u << uint32_t(type);
}
constexpr uint32_t TypeBits(auto... types)
{
    return (TypeBit(types) | ...);
}

// How a value of a type is kept in slots, and passed to native code.
constexpr SlotKind slotStorageKind(BuiltinType type)
{
    switch (type) {
    case BuiltinType::Any:
    case BuiltinType::Object:
    case BuiltinType::Void:
        return SlotKind::Atom;
    case BuiltinType::String:
        return SlotKind::String;
    case BuiltinType::Namespace:
        return SlotKind::Namespace;
    case BuiltinType::Int:
        return SlotKind::Int;
    case BuiltinType::Uint:
        return SlotKind::Uint;
    case BuiltinType::Boolean:
        return SlotKind::Boolean;
    case BuiltinType::Number:
        return SlotKind::Double;
    default:
        return SlotKind::Object;
    }
}

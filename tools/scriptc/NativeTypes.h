#pragma once

#include "tools/scriptc/Definitions.h"

namespace scriptc {

// The C++ side of the classes, as their [native] metadata names it.

std::string_view NativeMetadata(const ClassInfo& info, std::string_view key);

// Types of values that are no objects in C++: "double", "String*".
bool IsValueType(std::string_view instance);

// The C++ class of the instances; that of the nearest base which has one, or VMObject.
std::string InstanceType(const ClassInfo& info);

// As parameter, result or variable: Atom, bool, int32_t, String*, RectangleObject*.
std::string NativeType(const World& world, const Type* type);

// A name of the scripts in C++: '$' becomes '_', and a word of C++ gets one behind it.
std::string CppName(std::string_view name);
// The name of a member's C++ function; get_x for a getter.
std::string NativeFunctionName(const FunctionInfo& function);

} // namespace scriptc

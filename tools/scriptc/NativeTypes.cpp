#include "tools/scriptc/NativeTypes.h"

#include <algorithm>

namespace scriptc {
namespace {

// Words of C++ that scripts may use as names.
constexpr std::string_view kCppWords[] = { "and", "auto", "bool", "char", "delete", "double", "enum", "explicit",
    "export", "extern", "float", "friend", "goto", "inline", "int", "long", "mutable", "operator", "or", "register",
    "short", "signed", "sizeof", "struct", "template", "typename", "union", "unsigned", "virtual", "volatile", "xor" };

} // namespace

std::string_view NativeMetadata(const ClassInfo& info, std::string_view key)
{
    for (const MetadataInfo& metadata : info.metadata) {
        if (metadata.name == "native")
            return metadata.Get(key);
    }
    return {};
}

bool IsValueType(std::string_view instance)
{
    return instance == "bool" || instance == "double" || instance == "int32_t" || instance == "uint32_t"
        || instance == "String" || instance == "Namespace";
}

std::string InstanceType(const ClassInfo& info)
{
    for (const ClassInfo* c = &info; c; c = c->base) {
        const std::string_view instance = NativeMetadata(*c, "instance");
        if (!instance.empty() && !IsValueType(instance))
            return std::string(instance);
    }
    return "VMObject";
}

std::string NativeType(const World& world, const Type* type)
{
    const BuiltinTypes& types = world.types;
    if (type == &types.void_)
        return "void";
    if (type == &types.any || type == types.object)
        return "Atom";
    if (type == types.boolean)
        return "bool";
    if (type == types.int_)
        return "int32_t";
    if (type == types.uint)
        return "uint32_t";
    if (type == types.number)
        return "double";
    if (type == types.string)
        return "String*";
    if (type == types.namespace_)
        return "Namespace*";
    return (type->classInfo ? InstanceType(*type->classInfo) : "VMObject") + "*";
}

std::string CppName(std::string_view name)
{
    std::string text(name);
    std::replace(text.begin(), text.end(), '$', '_');
    if (std::find(std::begin(kCppWords), std::end(kCppWords), name) != std::end(kCppWords))
        text += '_';
    return text;
}

std::string NativeFunctionName(const FunctionInfo& function)
{
    const std::string name = CppName(function.name->text);
    if (function.kind == FunctionKind::Getter)
        return "get_" + name;
    return function.kind == FunctionKind::Setter ? "set_" + name : name;
}

} // namespace scriptc

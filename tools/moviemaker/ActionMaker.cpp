#include "tools/moviemaker/ActionMaker.h"

#include <cstring>

ActionMaker& ActionMaker::Code(int code)
{
    bytes.push_back(uint8_t(code));
    return *this;
}

ActionMaker& ActionMaker::Code(int code, const Bytes& operands)
{
    TagWriter out;
    out.U8(code).U16(int(operands.size())).Data(operands);
    bytes.insert(bytes.end(), out.bytes.begin(), out.bytes.end());
    return *this;
}

namespace {

struct PushOperand {
    TagWriter& out;

    void operator()(const std::string& text) { out.U8(0).Text(text); }
    void operator()(int number) { out.U8(7).U32(uint32_t(number)); }
    void operator()(bool value) { out.U8(5).U8(value); }
    void operator()(ActionMaker::Register source) { out.U8(4).U8(source.number); }
    void operator()(ActionMaker::Undefined) { out.U8(3); }
    void operator()(ActionMaker::Null) { out.U8(2); }
    void operator()(double number)
    {
        uint64_t bits;
        memcpy(&bits, &number, 8);
        out.U8(6).U32(uint32_t(bits >> 32)).U32(uint32_t(bits)); // the high half comes first
    }
};

} // namespace

ActionMaker& ActionMaker::Push(std::initializer_list<Value> values)
{
    TagWriter out;
    for (const Value& value : values)
        std::visit(PushOperand { out }, value);
    return Code(kActionPush, out.bytes);
}

ActionMaker& ActionMaker::DefineFunction(
    const char* name, std::initializer_list<const char*> parameters, const ActionMaker& body)
{
    TagWriter out;
    out.Text(name).U16(int(parameters.size()));
    for (const char* parameter : parameters)
        out.Text(parameter);
    out.U16(int(body.bytes.size()));
    Code(kActionDefineFunction, out.bytes);
    bytes.insert(bytes.end(), body.bytes.begin(), body.bytes.end());
    return *this;
}

ActionMaker& ActionMaker::DefineFunction2(
    const char* name, int registers, int flags, std::initializer_list<Parameter> parameters, const ActionMaker& body)
{
    TagWriter out;
    out.Text(name).U16(int(parameters.size())).U8(registers).U16(flags);
    for (const Parameter& parameter : parameters)
        out.U8(parameter.registerNumber).Text(parameter.name);
    out.U16(int(body.bytes.size()));
    Code(kActionDefineFunction2, out.bytes);
    bytes.insert(bytes.end(), body.bytes.begin(), body.bytes.end());
    return *this;
}

#pragma once

#include "swf/ActionCodes.h"
#include "tools/moviemaker/TagWriter.h"

#include <string>
#include <variant>

// Writes SL1 and SL2 code record by record, for what a script compiler is too much:
//
//   ActionMaker().Push("hello").Code(kActionTrace)
class ActionMaker {
public:
    struct Register {
        int number;
    };
    struct Undefined { };
    struct Null { };
    using Value = std::variant<std::string, int, double, bool, Register, Undefined, Null>;

    struct Parameter {
        int registerNumber;
        std::string name;
    };

    ActionMaker& Code(int code); // a record without operands
    ActionMaker& Code(int code, const Bytes& operands);
    ActionMaker& Push(std::initializer_list<Value> values);
    ActionMaker& Push(const char* text) { return Push({ Value(std::string(text)) }); }
    ActionMaker& Push(int number) { return Push({ Value(number) }); }

    ActionMaker& Trace(const char* text) { return Push(text).Code(kActionTrace); }
    ActionMaker& Stop() { return Code(kActionStop); }
    ActionMaker& Play() { return Code(kActionPlay); }
    ActionMaker& GotoFrame(int frame) { return Code(0x81, TagWriter().U16(frame).bytes); } // 0-based
    ActionMaker& GetURL(const char* url, const char* target)
    {
        return Code(0x83, TagWriter().Text(url).Text(target).bytes);
    }
    ActionMaker& DefineFunction(
        const char* name, std::initializer_list<const char*> parameters, const ActionMaker& body);
    ActionMaker& DefineFunction2(const char* name, int registers, int flags,
        std::initializer_list<Parameter> parameters, const ActionMaker& body);

    Bytes bytes; // without the 0 that ends a block
};

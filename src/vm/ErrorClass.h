#pragma once

#include "vm/ClassClosure.h"

enum class ScriptError : int;

// The class object of Error. Script errors are raised by number; the message is always
// "Error #" and the number.
class ErrorClass final : public ClassClosure {
public:
    explicit ErrorClass(ScriptVTable* classVTable);
    Atom call(int argc, Atom* argv) override { return construct(argc, argv); }

    String* getErrorMessage(int32_t id); // native

    // The arguments belong to messages that this machine doesn't have.
    [[noreturn]] static void throwError(
        ClassClosure* errorClass, ScriptError id, String* = nullptr, String* = nullptr, String* = nullptr);
};

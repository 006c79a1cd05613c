#pragma once

#include "vm/ClassClosure.h"

// The class objects of Error and its subclasses. Script errors are raised by
// number; the message is always "Error #" and the number.
class ErrorClass : public ClassClosure {
public:
    using ClassClosure::ClassClosure;

    // The arguments belong to messages that this machine doesn't have.
    [[noreturn]] static void throwError(
        ClassClosure* errorClass, int id, String* = nullptr, String* = nullptr, String* = nullptr);
};

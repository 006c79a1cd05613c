#pragma once

#include "vm/ErrorClass.h"
#include "vm/StackTrace.h"

// An error remembers which methods were running when it was made, where the code that
// makes it wants that.
class ErrorObject : public VMObject {
public:
    ErrorObject(ScriptVTable* vtable, VMObject* prototype);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    String* getStackTrace(); // native: the error's text and the methods, a line each
    String* getPlaces();     // the methods alone; null: unknown

private:
    TracedRef<StackTrace> m_stackTrace; // null when it wasn't wanted
};

// The methods of a trace, a line each.
String* WritePlaces(VMCore* core, StackTrace* trace);

// The built-in kinds of errors differ only in script.
class ErrorSubclass final : public ClassClosure {
public:
    explicit ErrorSubclass(ScriptVTable* classVTable)
        : ClassClosure(classVTable)
    {
        createPrototype();
    }
    Atom call(int argc, Atom* argv) override { return construct(argc, argv); }
};

using DefinitionErrorClass = ErrorSubclass;
using EvalErrorClass = ErrorSubclass;
using RangeErrorClass = ErrorSubclass;
using ReferenceErrorClass = ErrorSubclass;
using SecurityErrorClass = ErrorSubclass;
using SyntaxErrorClass = ErrorSubclass;
using TypeErrorClass = ErrorSubclass;
using URIErrorClass = ErrorSubclass;
using VerifyErrorClass = ErrorSubclass;
using UninitializedErrorClass = ErrorSubclass;
using ArgumentErrorClass = ErrorSubclass;
using IOErrorClass = ErrorSubclass;
using MemoryErrorClass = ErrorSubclass;
using IllegalOperationErrorClass = ErrorSubclass;
using EOFErrorClass = ErrorSubclass;

using DefinitionErrorObject = ErrorObject;
using EvalErrorObject = ErrorObject;
using RangeErrorObject = ErrorObject;
using ReferenceErrorObject = ErrorObject;
using SecurityErrorObject = ErrorObject;
using SyntaxErrorObject = ErrorObject;
using TypeErrorObject = ErrorObject;
using URIErrorObject = ErrorObject;
using VerifyErrorObject = ErrorObject;
using UninitializedErrorObject = ErrorObject;
using ArgumentErrorObject = ErrorObject;
using IOErrorObject = ErrorObject;
using MemoryErrorObject = ErrorObject;
using IllegalOperationErrorObject = ErrorObject;
using EOFErrorObject = ErrorObject;

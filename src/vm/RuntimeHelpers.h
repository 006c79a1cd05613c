#pragma once

#include "vm/Multiname.h"

class MethodEnvironment;
class ScriptVTable;
class Toplevel;
class Traits;
class VMCore;

// What compiled code calls for operations that it doesn't contain itself, besides the
// operations of MethodEnvironment and Toplevel. The interpreter uses some of it, too.
// Errors leave by longjmp.

[[noreturn]] void domainMemoryRangeError(MethodEnvironment* env); // OutsideDomainMemory

// --- The + of the language

Atom add(VMCore* core, Atom a, Atom b);
Atom addAtomInt(VMCore* core, Atom a, int32_t b);
Atom addIntAtom(VMCore* core, int32_t a, Atom b);
Atom addAtomDouble(VMCore* core, Atom a, double b);
Atom addDoubleAtom(VMCore* core, double a, Atom b);

// --- Names of which parts lie on the operand stack, above the object: its namespace, then the
// name itself. top is the uppermost of these values; all of them are atoms that may be kept.

struct LateName {
    LateName(MethodEnvironment* env, const Multiname& incomplete, const Atom* top);

    Multiname name;
    Atom object;
};

Atom getPropertyLate(MethodEnvironment* env, const Multiname& name, const Atom* top);
void setPropertyLate(MethodEnvironment* env, const Multiname& name, const Atom* top, Atom value);
void initPropertyLate(MethodEnvironment* env, const Multiname& name, const Atom* top, Atom value);
bool deletePropertyLate(MethodEnvironment* env, const Multiname& name, const Atom* top);
// One of the opcodes that call or construct a property. argv[0] is the receiver's place.
Atom callPropertyLate(
    MethodEnvironment* env, uint8_t opcode, const Multiname& name, const Atom* top, int argc, Atom* argv);

// object[key]: the name lacks nothing but the key.
Atom getElement(MethodEnvironment* env, Atom object, const Multiname& name, Atom key);
void setElement(MethodEnvironment* env, Atom object, const Multiname& name, Atom key, Atom value);

// --- Types

void checkAtomType(MethodEnvironment* env, Atom value, Traits* type);
[[noreturn]] void coercionFailed(MethodEnvironment* env, Atom value, Traits* type);
Atom applyTypeArguments(MethodEnvironment* env, Atom factory, int argc, Atom* argv);
Atom asTypeLate(MethodEnvironment* env, Atom value, Atom type);
VMObject* findDefinitionCached(MethodEnvironment* env, const class Multiname& name, int site);

#pragma once

#include "vm/abc/MethodInfo.h"

class Toplevel;

// The ways into a method, which the execution manager chooses from, and the conversions
// between their two forms of values: atoms, and the native form that natives and compiled
// code use.

// --- One value

// Writes it as the type is kept natively, or raises WrongType; answers the words it took.
uint32_t unboxArgument(Toplevel* toplevel, Atom value, Traits* type, uint32_t* out);
// Takes an atom of a type out of its wrapping, without any conversion.
uint32_t AtomToNativeWord(Atom value, const Traits* type);
Atom coerceArgumentAtom(Toplevel* toplevel, Atom value, Traits* type);
// A result that is a number without a box, or any other atom.
constexpr uint64_t kUnboxedNumber = uint64_t(AtomKind::Double);
Atom BoxedResult(VMCore* core, EitherResult result);

// --- Entries for calls with atoms

Atom invokeFirstCall(MethodEnvironment* env, int argc, Atom* argv); // prepares the method
// Of a method that takes values in native form. Arguments for a Number need no box.
EitherResult callInNativeForm(MethodEnvironment* env, uint32_t argc, Atom* argv);
MethodSignatureRecord* KeptSignature(const MethodInfo* method); // of such a method, once it is prepared
Atom firstInvocationTrampoline(MethodEnvironment* env, int argc, Atom* argv);
Atom invokeBoxingNumber(MethodEnvironment* env, int argc, Atom* argv); // of a method with invokeNumber

// --- Methods that are interpreted first

// Of the settings' jitFlags: in the default mode a method without loops is compiled after
// a few calls. Most of what a program begins with runs only once or twice.
constexpr uint32_t kCompilesLate = 0x200;
void CompileAtNextCall(MethodInfo* method); // that was interpreted so far

// --- Entries for calls in native form

EitherResult implementationFirstCall(
    CallTarget* target, uint32_t argc, const uint32_t* frame, uint32_t interfaceMethod);
NativeEntry InterpretedImplementation(const MethodSignatureRecord* signature);
NativeEntry BoxingImplementation(const MethodSignatureRecord* signature); // of compiled code that takes atoms

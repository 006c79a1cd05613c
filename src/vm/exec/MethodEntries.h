#pragma once

#include "vm/abc/MethodInfo.h"

class Toplevel;

// The ways into a method, which the execution manager chooses from, and the conversions
// between their two forms of values: atoms, and the native form that natives and compiled
// code use.

// --- One value

// Writes it as the type is kept natively, or raises 1034; answers the words it took.
uint32_t unboxArgument(Toplevel* toplevel, Atom value, Traits* type, uint32_t* out);
// Takes an atom of a type out of its wrapping, without any conversion.
uint32_t AtomToNativeWord(Atom value, const Traits* type);
Atom coerceArgumentAtom(Toplevel* toplevel, Atom value, Traits* type);
// Calls the implementation; its result as an atom.
Atom boxResult(MethodEnvironment* env, uint32_t argc, const uint32_t* frame, const MethodSignatureRecord* signature);

// --- Entries for calls with atoms

Atom invokeFirstCall(MethodEnvironment* env, int argc, Atom* argv); // prepares the method
Atom firstInvocationTrampoline(MethodEnvironment* env, int argc, Atom* argv);

// --- Entries for calls in native form

EitherResult implementationFirstCall(
    CallTarget* target, uint32_t argc, const uint32_t* frame, uint32_t interfaceMethod);
NativeEntry InterpretedImplementation(const MethodSignatureRecord* signature);

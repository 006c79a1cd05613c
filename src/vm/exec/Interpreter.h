#pragma once

#include "vm/Atom.h"

class MethodEnvironment;
class MethodSignatureRecord;

// Runs a method that the verifier has accepted, straight from its bytes.
//
// argv[0] is the receiver; the argc arguments behind it have the declared types already.
// The interpreter relies on the verifier for stack depths, register numbers, indexes and
// branch targets, never for types.
Atom interpretMethod(MethodEnvironment* env, MethodSignatureRecord* signature, int argc, Atom* argv);

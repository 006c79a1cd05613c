#pragma once

#include "vm/Atom.h"

class MethodEnvironment;

// Runs a method that the verifier has accepted and the translator has prepared: its
// executionData is an InterpreterCode.
//
// argv[0] is the receiver; the argc arguments behind it are converted in place.
// The interpreter relies on the verifier for stack depths, register numbers, indexes and
// branch targets, never for types.
Atom interpretMethod(MethodEnvironment* env, int argc, Atom* argv);
double interpretNumberMethod(MethodEnvironment* env, int argc, Atom* argv); // that returns a Number

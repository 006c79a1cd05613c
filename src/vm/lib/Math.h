#pragma once

#include "memory/RandomState.h"
#include "vm/ClassClosure.h"

class MathClass final : public ClassClosure {
public:
    explicit MathClass(ScriptVTable* classVTable);

    Atom call(int argc, Atom* argv) override;      // MathIsNoFunction
    Atom construct(int argc, Atom* argv) override; // MathIsNoConstructor

    // Of exactly two numbers. Which of two zeros wins depends on the running code.
    double _min(double x, double y);
    double _max(double x, double y);

    static double abs(double x);
    static double acos(double x);
    static double asin(double x);
    static double atan(double x);
    static double ceil(double x);
    static double cos(double x);
    static double exp(double x);
    static double floor(double x);
    static double log(double x);
    static double round(double x); // halves up
    static double sin(double x);
    static double sqrt(double x);
    static double tan(double x);
    static double atan2(double y, double x);
    static double pow(double x, double y);
    double max(double x, double y, const Atom* rest, int count);
    double min(double x, double y, const Atom* rest, int count);
    double random(); // from 0 to below 1

private:
    RandomState m_random;
};

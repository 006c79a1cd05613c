#pragma once

#include "memory/RandomState.h"
#include "vm/ClassClosure.h"

class MathClass final : public ClassClosure {
public:
    explicit MathClass(ScriptVTable* classVTable);

    Atom call(int argc, Atom* argv) override;      // 1075
    Atom construct(int argc, Atom* argv) override; // 1076

    // Of exactly two numbers. Which of two zeros wins depends on the running code.
    double _min(double x, double y);
    double _max(double x, double y);

    double abs(double x);
    double acos(double x);
    double asin(double x);
    double atan(double x);
    double ceil(double x);
    double cos(double x);
    double exp(double x);
    double floor(double x);
    double log(double x);
    double round(double x); // halves up
    double sin(double x);
    double sqrt(double x);
    double tan(double x);
    double atan2(double y, double x);
    double pow(double x, double y);
    double max(double x, double y, const Atom* rest, int count);
    double min(double x, double y, const Atom* rest, int count);
    double random(); // from 0 to below 1

private:
    RandomState m_random;
};

#pragma once

#include "memory/TracedPointer.h"
#include "player/script/ActionFrame.h"
#include "player/script/ScriptValue.h"

// Positions [start, end) of a code buffer.
struct CodeRange {
    int start = 0;
    int end = 0;

    bool Contains(int position) const { return position >= start && position < end; }
    bool IsEmpty() const { return end <= start; }
};

// A try statement that is running. Its finally block is active from the moment that an
// exception or a return led there; one that is reached by the ordinary way is plain code.
class TryBlock : public CollectedObject {
public:
    bool Covers(int position) const { return (isActive ? finallyRange : tryRange).Contains(position); }

    TracedPointer<TryBlock> outer; // of the same frame
    CodeRange tryRange;
    CodeRange catchRange;
    CodeRange finallyRange;
    ScriptValue catchName;
    int catchRegister = -1; // -1: the variable of that name
    int stackDepth = 0;
    int savedThrowState = 0; // what the active finally block puts off
    ScriptValue savedValue;  // the exception, or what is returned: no code may take it away meanwhile
    bool hasCatch = false;
    bool isActive = false;
};

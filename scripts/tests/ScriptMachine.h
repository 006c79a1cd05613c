#pragma once

#include "vm/TestCore.h"

#include <string>
#include <vector>

struct EmbeddedAbc;

// Object, Function and their kin without the other built-in classes' members, and
// TestHost: see scripts/tests/core.
extern const EmbeddedAbc kSmallAbc;

// Runs compiled programs, one behind the other. The thread has entered the collector.
class ScriptMachine {
public:
    // level: of the content whose behaviour is wanted.
    ScriptMachine(Collector* collector, const EmbeddedAbc& builtins, int level = kNewestCompatibilityLevel);
    ~ScriptMachine();

    TestCore* core();
    Toplevel* toplevel() { return core()->toplevel; }

    // What the program wrote. An error that nobody caught ends it; its text is the last line.
    std::string run(const std::vector<uint8_t>& block);
    bool hasFailed() const { return m_hasFailed; } // the last program, in this way
    // Reads a block into the domain of the programs, without running it. For the inside of
    // a try frame.
    ScriptEnvironment* load(const uint8_t* bytes, size_t size);

private:
    class Core;

    Core* m_core;
    bool m_hasFailed = false;
};

// Compiles a program that uses the block's definitions. What the compiler has to say ends
// the test program.
std::vector<uint8_t> CompileForMachine(const EmbeddedAbc& builtins, const std::string& name, const std::string& text);

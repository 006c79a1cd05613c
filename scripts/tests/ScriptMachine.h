#pragma once

#include "vm/TestCore.h"

#include <string>
#include <vector>

// Runs compiled programs, one behind the other. The thread has entered the collector.
class ScriptMachine {
public:
    // level: of the content whose behaviour is wanted.
    explicit ScriptMachine(
        Collector* collector, int level = kNewestCompatibilityLevel, JitMode mode = JitMode::InterpretAll);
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

// The blocks whose definitions programs use: the built-in classes and TestHost.
std::vector<std::vector<uint8_t>> MachineBlocks();
// Compiles a program that uses them. What the compiler has to say ends the test program.
std::vector<uint8_t> CompileForMachine(const std::string& name, const std::string& text);

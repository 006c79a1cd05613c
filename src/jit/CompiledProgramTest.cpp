// Compiled methods must do what interpreted ones do.

#include "jit/RandomProgram.h"
#include "scripts/tests/ScriptMachine.h"
#include "tools/testkit/HeapTest.h"

#include <cstdlib>

class CompiledPrograms : public HeapTest {
protected:
    static std::string run(const std::vector<uint8_t>& program, JitMode mode, uint32_t collectEvery = 0)
    {
        Collector collector;
        CollectorEntryScope scope(&collector);
        ScriptMachine machine(&collector, kNewestCompatibilityLevel, mode);
        memoryTest.collectEvery = collectEvery;
        const std::string output = machine.run(program);
        memoryTest.collectEvery = 0;
        return output;
    }
};

TEST_F(CompiledPrograms, DoWhatInterpretedOnesDo)
{
    // More of them by hand: JIT_SEEDS=from-to.
    uint32_t from = 1;
    uint32_t to = 60;
    if (const char* const seeds = getenv("JIT_SEEDS"))
        sscanf(seeds, "%u-%u", &from, &to);
    for (uint32_t seed = from; seed <= to; seed++) {
        const std::string text = RandomProgram(seed).write();
        const std::vector<uint8_t> program = CompileForMachine("random.sl3", text);
        const std::string expected = run(program, JitMode::InterpretAll);
        ASSERT_EQ(run(program, JitMode::CompileAll, seed % 4 ? 0 : 200), expected) << "seed " << seed << "\n" << text;
    }
}

#include "memory/PlayerEntryGuard.h"
#include "scripts/tests/ScriptMachine.h"
#include "tools/testkit/HeapTest.h"
#include "vm/AbcOpcodes.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <thread>

// Interpreted and compiled.
class MachineRunTest : public HeapTest, public testing::WithParamInterface<JitMode> { };

INSTANTIATE_TEST_SUITE_P(Modes, MachineRunTest, testing::Values(JitMode::InterpretAll, JitMode::CompileAll),
    [](const auto& info) { return info.param == JitMode::CompileAll ? "Compiled" : "Interpreted"; });

TEST_P(MachineRunTest, ProgramsCanBeInterrupted)
{
    Collector collector;
    CollectorEntryScope scope(&collector);
    ScriptMachine machine(&collector, kNewestCompatibilityLevel, GetParam());
    for (const char* const program : {
             "while (true) { }",
             "function tree(n:int):int { return n == 0 ? 0 : tree(n - 1) + tree(n - 1); } tree(100);", // no loop at all
             "const o:Object = {}; for (var i:int = 0;; i++) o.x = i;",
             "function f(n:int):void { do { n ^= 1; } while (n < 2); } f(0);",
             "const a:Array = []; a.length = 4294967295; a.join('');", // loops in a built-in class
         }) {
        const std::vector<uint8_t> block = CompileForMachine("endless.sl3", program);
        std::atomic<bool> hasEnded = false;
        std::thread watch([&] {
            while (!hasEnded) { // a request that comes before the program is forgotten
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
                machine.core()->requestInterrupt(1);
            }
        });
        EXPECT_EQ(machine.run(block), "Error: Error #1502\n") << program;
        hasEnded = true;
        watch.join();
    }
}

TEST_P(MachineRunTest, SuperIsForObjectsOfTheClassItself)
{
    Collector collector;
    CollectorEntryScope scope(&collector);
    ScriptMachine machine(&collector, kNewestCompatibilityLevel, GetParam());
    std::vector<uint8_t> block = CompileForMachine("super.sl3", R"(
        class Base { public function ask():String { return "unchecked"; } }
        class Guarded extends Base { override public function ask():String { return "checked"; } }
        class Other extends Base { public function pass(who:*):String { return super.ask(); } }
        try { trace(new Other().pass(new Guarded())); } catch (error:TypeError) { trace(error.errorID); }
    )");
    EXPECT_EQ(machine.run(block), "unchecked\n");
    // Compilers write no such thing, but others may: its argument in place of the receiver.
    constexpr uint8_t kPass[] = { OP_getlocal0, OP_pushscope, OP_getlocal0, OP_callsuper };
    const auto found = std::search(block.begin(), block.end(), std::begin(kPass), std::end(kPass));
    ASSERT_NE(found, block.end());
    found[2] = OP_getlocal1;
    EXPECT_EQ(machine.run(block), "1034\n");
}

TEST_P(MachineRunTest, RunningOutOfMemoryUnwindsPrograms)
{
    Collector collector;
    CollectorEntryScope scope(&collector);
    ScriptMachine machine(&collector, kNewestCompatibilityLevel, GetParam());
    VMCore* const core = machine.core();
    const auto run = [&](const char* program) {
        const std::vector<uint8_t> block = CompileForMachine("memory.sl3", program);
        std::string output = "unwound";
        PlayerEntryGuard::Run(nullptr, [&] {
            CollectorEntryScope running(&collector);
            output = machine.run(block);
        });
        return output;
    };
    // From within handlers, which are for errors of script only.
    memoryTest.failEvery = 100;
    EXPECT_EQ(run("function f(n:int):void { try { if (n) f(n - 1); const a:Array = []; for (;;) a.push({}); }"
                  "catch (e:*) { trace(e); } }  f(10);"),
        "unwound");
    memoryTest.failEvery = 0;
    EXPECT_EQ(core->callStack, nullptr);
    EXPECT_EQ(core->tryFrame, nullptr);
    EXPECT_EQ(run("trace([3, 1, 2].sort());"), "1,2,3\n");
}

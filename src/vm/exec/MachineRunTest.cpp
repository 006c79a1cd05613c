#include "scripts/tests/ScriptMachine.h"
#include "tools/testkit/HeapTest.h"

#include <chrono>
#include <thread>

using MachineRunTest = HeapTest;

TEST_F(MachineRunTest, ProgramsCanBeInterrupted)
{
    Collector collector;
    CollectorEntryScope scope(&collector);
    ScriptMachine machine(&collector);
    for (const char* const program : {
             "while (true) { }",
             "function tree(n:int):int { return n == 0 ? 0 : tree(n - 1) + tree(n - 1); } tree(100);", // no loop at all
             "const o:Object = {}; for (var i:int = 0;; i++) o.x = i;",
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

#include "scripts/tests/ScriptMachine.h"
#include "tools/testkit/HeapTest.h"

class MachineRunTest : public CollectorTest { };

TEST_F(MachineRunTest, Starts)
{
    ScriptMachine machine(collector(), kSmallAbc);
    EXPECT_EQ(machine.run(CompileForMachine(kSmallAbc, "a.sl3", "trace(1 + 2, 'x');")), "3 x\n");
}

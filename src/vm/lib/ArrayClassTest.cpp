#include "vm/lib/ArrayClass.h"

#include "scripts/tests/ScriptMachine.h"
#include "tools/testkit/HeapTest.h"

class ArrayClassTest : public CollectorTest { };

// Elements may be texts of hundreds of megabytes, which differ only at their end.
TEST_F(ArrayClassTest, EndsASearchAtEachElement)
{
    ScriptMachine machine(collector());
    TestCore* const core = machine.core();
    auto* const arrays = static_cast<ArrayClass*>(machine.toplevel()->getClass(CoreClass::Array));
    const Atom values[] = { Atom::OfInt(1), Atom::OfInt(2) };
    const Atom array = Atom::Of(machine.toplevel()->newArray(values, 2));
    core->setStackLimit();
    core->throwsUncatchably = false;
    const int error = ErrorOf(core, [&] {
        core->requestInterrupt();
        arrays->_indexOf(array, values[1], 0);
    });
    EXPECT_NE(error, 0);
    EXPECT_EQ(arrays->_indexOf(array, values[1], 0), 1);
}

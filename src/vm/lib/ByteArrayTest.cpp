#include "vm/lib/ByteArray.h"

#include "scripts/tests/ScriptMachine.h"
#include "tools/testkit/HeapTest.h"

class ByteArrayTest : public HeapTest { };

// Bytes can be made to take hours.
TEST_F(ByteArrayTest, StopsCompressingWhenItsTimeIsOver)
{
    Collector collector;
    CollectorEntryScope scope(&collector);
    ScriptMachine machine(&collector);
    TestCore* const core = machine.core();
    auto* const bytes
        = static_cast<ByteArrayObject*>(machine.toplevel()->builtinClasses()->getClass("ByteArray")->newObject());
    bytes->set_length(100000);
    core->setStackLimit();
    core->throwsUncatchably = false;
    const auto compress = [&] { bytes->_compress(core->internCString("zlib")); };
    const int error = ErrorOf(core, [&] {
        core->requestInterrupt();
        compress();
    });
    EXPECT_NE(error, 0);
    EXPECT_EQ(bytes->get_length(), 100000u);
    core->clearInterrupt();
    EXPECT_EQ(ErrorOf(core, compress), 0);
    EXPECT_LT(bytes->get_length(), 1000u);
}

#pragma once

#include "tools/testkit/HeapTest.h"
#include "vm/TestCore.h"

class MachineTest : public CollectorTest {
protected:
    MachineTest()
        : m_core(new TestCore(collector()))
    {
    }
    ~MachineTest() override { delete m_core; }

    TestCore* core() { return m_core; }
    String* str(const char* text) { return m_core->newStringUTF8(text); }
    String* wide(const char16_t* text) { return m_core->newStringUTF16(text); }
    String* intern(const char* text) { return m_core->internString(str(text)); }
    template <class Body> int errorOf(Body body) { return ErrorOf(m_core, body); }

private:
    TestCore* m_core;
};

// With the built-in types read and a toplevel that has no classes yet: its errors are
// thrown as numbers, too.
class TypesTest : public MachineTest {
protected:
    TypesTest()
    {
        core()->initBuiltins(CoreBlockForTests());
        MakeBareToplevel(core());
    }

    Toplevel* toplevel() { return core()->toplevel; }
    ScriptDomain* newDomain() { return ScriptDomain::create(core(), core()->builtinDomain); }
};

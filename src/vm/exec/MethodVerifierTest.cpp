#include "scripts/tests/ScriptMachine.h"
#include "tools/scriptc/AbcWriter.h"
#include "tools/testkit/HeapTest.h"
#include "vm/AbcOpcodes.h"
#include "vm/MethodEnvironment.h"

namespace {

struct Code {
    std::vector<uint8_t> bytes;
    uint32_t maxStack = 2;
    uint32_t localCount = 3;
    uint32_t maxScopes = 1;
    std::vector<scriptc::AbcHandler> handlers {};
};

// A block whose only script consists of this code. Multiname 1 is a plain name, 2 the same
// with a name of run time, 3 an attribute.
std::vector<uint8_t> BlockOf(const Code& code)
{
    scriptc::AbcWriter abc;
    const uint32_t ns = abc.Namespace(scriptc::NamespaceKind::Package, "");
    const uint32_t name = abc.String("x");
    abc.QualifiedName(ns, "x");
    abc.file.multinames.push_back({ scriptc::MultinameKind::RuntimeQualifiedLate });
    abc.file.multinames.push_back({ scriptc::MultinameKind::QualifiedAttribute, ns, name });
    abc.file.methods.emplace_back();
    scriptc::AbcBody body { 0, code.maxStack, code.localCount, 0, code.maxScopes, code.bytes, code.handlers, {} };
    abc.file.bodies.push_back(body);
    abc.file.scripts.emplace_back();
    return WriteAbc(abc.file);
}

} // namespace

class MethodVerifierTest : public CollectorTest {
protected:
    int errorOf(const Code& code)
    {
        const std::vector<uint8_t> block = BlockOf(code);
        return ErrorOf(m_machine.core(), [&] { m_machine.load(block.data(), block.size())->startedGlobal(); });
    }

private:
    ScriptMachine m_machine { collector(), kSmallAbc };
};

TEST_F(MethodVerifierTest, RefusesWhatTheInterpreterCouldNotStand)
{
    constexpr uint8_t kEnd = OP_returnvoid;
    const struct {
        const char* what;
        int error;
        Code code;
    } cases[] = {
        { "a plain return", 0, { { kEnd } } },
        { "no return", 1020, { { OP_pushnull } } },
        { "no instruction", 1011, { { 0xff, kEnd } } },
        { "an operand that is cut off", 1012, { { OP_pushint } } },
        { "a number too large", 1107, { { OP_getlocal, 0x80, 0x80, 0x80, 0x80, 0x04, kEnd } } },
        { "the same for a short number", 0, { { OP_pushshort, 0xff, 0xff, 0xff, 0xff, 0x07, kEnd } } },
        { "an empty stack", 1024, { { OP_pop, kEnd } } },
        { "too many operands", 1023, { { OP_pushnull, OP_pushnull, OP_dup, kEnd } } },
        { "a missing register", 1025, { { OP_getlocal, 3, kEnd } } },
        { "a missing register, written", 1025, { { OP_pushnull, OP_setlocal3, kEnd } } },
        { "a missing constant", 1032, { { OP_pushstring, 99, kEnd } } },
        { "constant 0", 1032, { { OP_pushdouble, 0, kEnd } } },
        { "a missing name", 1032, { { OP_getlocal0, OP_getproperty, 99, kEnd } } },
        { "a missing method", 1027, { { OP_newfunction, 99, kEnd } } },
        { "a missing class", 1060, { { OP_pushnull, OP_newclass, 99, kEnd } } },
        { "a missing handler", 1113, { { OP_newcatch, 0, kEnd } } },
        { "an activation that nobody declared", 1113, { { OP_newactivation, kEnd } } },
        { "more scopes than there is room for", 1017,
            { { OP_getlocal0, OP_pushscope, OP_getlocal0, OP_pushscope, kEnd } } },
        { "no scope to drop", 1018, { { OP_popscope, kEnd } } },
        { "a scope that isn't there", 1019, { { OP_getscopeobject, 0, kEnd } } },
        { "an outer scope that isn't there", 1019, { { OP_getouterscope, 0, kEnd } } },
        { "names without any scope", 1013, { { OP_getlex, 1, kEnd } } },
        { "a foreign object as first scope", 1058, { { OP_newobject, 0, OP_pushscope, kEnd } } },
        { "an attribute that is called", 1078, { { OP_getlocal0, OP_callproperty, 3, 0, kEnd } } },
        { "a name of run time for finddef", 1058, { { OP_pushnull, OP_pushnull, OP_finddef, 2, kEnd } } },
        { "a jump out of the code", 1021, { { OP_jump, 9, 0, 0, kEnd } } },
        { "a jump into an instruction", 1021, { { OP_pushtrue, OP_iftrue, 1, 0, 0, OP_pushbyte, kEnd, kEnd } } },
        { "a jump back to no label", 1021, { { OP_nop, OP_jump, 0xfb, 0xff, 0xff } } },
        { "two depths of the stack", 1030, { { OP_pushtrue, OP_iftrue, 1, 0, 0, OP_pushnull, kEnd } } },
        { "two depths of scopes", 1031, { { OP_pushtrue, OP_iftrue, 2, 0, 0, OP_getlocal0, OP_pushscope, kEnd } } },
        { "a switch over what is no integer", 1058, { { OP_pushnull, OP_lookupswitch, 0, 0, 0, 0, 0, 0, 0 } } },
        { "a switch whose cases are cut off", 1012, { { OP_pushbyte, 0, OP_lookupswitch, 0, 0, 0, 9, 0, 0, 0 } } },
        { "one register twice", 1124, { { OP_hasnext2, 1, 1, kEnd } } },
        { "calls by number", 1072, { { OP_getlocal0, OP_callmethod, 0, 0, kEnd } } },
        { "a static call of nothing", 1107, { { OP_getlocal0, OP_callstatic, 99, 0, kEnd } } },
        { "a namespace without permission", 1015, { { OP_pushnull, OP_dxnslate, kEnd } } },
        { "a handler that protects itself", 1054, { { OP_nop, kEnd }, 1, 1, 0, { { 0, 2, 1, 0, 0 } } } },
        { "a handler without room for its value", 1023, { { OP_nop, kEnd }, 0, 1, 0, { { 0, 1, 1, 0, 0 } } } },
        { "a frame too large", 1107, { { kEnd }, 0x0fffffff, 2, 0 } },
        { "no register for the receiver", 1107, { { kEnd }, 1, 0, 0 } },
    };
    for (const auto& c : cases)
        EXPECT_EQ(errorOf(c.code), c.error) << c.what;
}

// A branch may lead into code that was verified before anybody knew of it: here from a
// handler to behind the try statement, where the register is no integer any more.
TEST_F(MethodVerifierTest, StretchesEndWhereLaterBranchesLead)
{
    const Code code { { OP_pushbyte, 1, OP_setlocal1,                                           // 0
                          OP_jump, 8, 0, 0,                                                     // 3 to 15
                          OP_label, OP_pushnull, OP_setlocal1, OP_jump, 3, 0, 0, OP_returnvoid, // 7: to 17
                          OP_getlocal0, OP_pop,                                                 // 15
                          OP_getlocal1, OP_lookupswitch, 8, 0, 0, 0, 8, 0, 0,                   // 17
                          OP_pushtrue, OP_iftrue, 0xe8, 0xff, 0xff, OP_returnvoid },            // 26: back to 7
        2, 3, 1 };
    EXPECT_EQ(errorOf(code), 1058);
}

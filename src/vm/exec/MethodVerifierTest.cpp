#include "scripts/tests/ScriptMachine.h"
#include "tools/scriptc/AbcWriter.h"
#include "tools/scriptc/ScriptList.h"
#include "tools/testkit/HeapTest.h"
#include "vm/AbcEnvironment.h"
#include "vm/abc/AbcPool.h"
#include "vm/exec/CodeWriter.h"
#include "vmlib/NativeBinding.h"

#include <fstream>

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

    ScriptMachine* machine() { return &m_machine; }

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

// Writes down what it is told: the instruction, its operands and the type that it gives.
class ListingWriter final : public CodeWriter {
public:
    std::string text;

    void writeOp(FrameState*, uint8_t opcode, Traits* type) override { line(opcode, "", type); }
    void writeOpWithOperand(FrameState*, uint8_t opcode, uint32_t operand, Traits* type) override
    {
        line(opcode, std::to_string(int32_t(operand)), type);
    }
    void writeOpWithTwoOperands(FrameState*, uint8_t opcode, uint32_t first, uint32_t second, Traits* type) override
    {
        line(opcode, std::to_string(first) + " " + std::to_string(second), type);
    }
    void writeMethodCall(
        FrameState*, uint8_t opcode, MethodInfo* method, uint32_t, uint32_t argc, Traits* result) override
    {
        line(opcode, TextOf(method->getName()) + " " + std::to_string(argc), result);
    }
    void writeNip(FrameState*) override { text += "  nip\n"; }
    void writeNullCheck(FrameState* state, uint32_t index) override { text += "  check " + place(state, index) + "\n"; }
    void writeCoerce(FrameState* state, uint32_t index, Traits* type) override
    {
        text += "  coerce " + place(state, index) + typeText(type) + "\n";
    }
    void writeBlockStart(FrameState* state) override
    {
        text += " block " + std::to_string(state->stackDepth) + " " + std::to_string(state->scopeDepth) + "\n";
    }

private:
    void line(uint8_t opcode, const std::string& operands, Traits* type)
    {
        const char* const name = opcode == WOP_lix8 ? "lix8"
            : opcode == WOP_lix16                   ? "lix16"
            : opcode == WOP_findpropglobalstrict    ? "findpropglobalstrict"
            : opcode == WOP_findpropglobal          ? "findpropglobal"
            : opcode == WOP_restlength              ? "restlength"
            : opcode == WOP_restelement             ? "restelement"
                                                    : kAbcOpcodes[opcode].name;
        text += std::string("  ") + name + (operands.empty() ? "" : " " + operands) + typeText(type) + "\n";
    }
    static std::string typeText(Traits* type) { return " :" + (type ? TextOf(type->formatName()) : "*"); }
    static std::string place(const FrameState* state, uint32_t index)
    {
        return index < state->localCount ? "local" + std::to_string(index)
                                         : "top" + std::to_string(state->indexFromTop(0) - index);
    }
};

TEST_F(MethodVerifierTest, TellsWritersWhatTheTypesAllow)
{
    const std::string program = R"(
        class Box {
            public var size:int;
            private const fixed:Number = 1;
            public function get twice():Number { return size * 2; }
            public function set twice(value:Number):void { size = value / 2; }
            public function grow(by:Number, again:Boolean = false):Box { size += by; return this; }
        }
        class Crate extends Box {
            override public function get twice():Number { return super.twice; }
            override public function grow(by:Number, again:Boolean = false):Box { return super.grow(by, again); }
        }
        function members(box:Box, any:*):Number {
            box.size = any;
            box.twice = box.size;
            box.grow(any).grow(2, any);
            any.grow(1);
            return box.twice + any.size;
        }
        function rest(...values):* { return values.length ? values[0] : null; }
        function kept(...values):* { return values; }
        function convert(any:*, text:String):* {
            const f:Function = function():* { return text + any; };
            with (any) { text = missing; }
            return f() as Box;
        }
        function loop(n:int):Number {
            var sum:Number = 0;
            try { for (var i:int = 0; i < n; i++) sum += i; } catch (e:TypeError) { return -1; }
            return sum < n ? sum : n;
        }
    )";
    const std::vector<uint8_t> block = CompileForMachine(kSmallAbc, "listing.sl3", program);
    std::string listing;
    EXPECT_EQ(ErrorOf(machine()->core(),
                  [&] {
                      ScriptEnvironment* const script = machine()->load(block.data(), block.size());
                      script->startedGlobal(); // gives classes and closures their scopes
                      AbcEnvironment* const environment = script->abcEnvironment();
                      for (uint32_t i = 0; i < environment->methodCount(); i++) {
                          MethodInfo* const method = environment->pool()->method(i);
                          if (!method->declaringScope() || !method->body)
                              continue;
                          ListingWriter writer;
                          method->resolveSignature(machine()->toplevel());
                          machine()->core()->execution->verifyWithWriter(
                              method, method->getSignature(), machine()->toplevel(), environment, &writer);
                          listing += TextOf(method->getName()) + "\n" + writer.text;
                      }
                  }),
        0);
    std::string expected;
    ReadTextFile("src/vm/exec/MethodVerifierTest.txt", expected);
    EXPECT_EQ(listing, expected);
    if (listing != expected)
        std::ofstream(testing::TempDir() + "MethodVerifierTest.txt") << listing; // to compare, or to store
}

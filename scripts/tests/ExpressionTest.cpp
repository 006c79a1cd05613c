#include "scripts/tests/ScriptMachine.h"
#include "tools/testkit/HeapTest.h"

#include <random>

// Typed code takes other instructions than untyped code, and must come to the same results.

namespace {

class ExpressionWriter {
public:
    explicit ExpressionWriter(uint32_t seed)
        : m_random(seed)
    {
    }

    std::string number(int depth)
    {
        static const char* const kOperands[] = { "a", "b", "u", "n", "1", "7", "31", "0.5", "-3", "2147483647" };
        static const char* const kOperators[]
            = { " + ", " - ", " * ", " / ", " % ", " & ", " | ", " ^ ", " << ", " >> ", " >>> " };
        static const char* const kCalls[] = { "int(", "uint(", "Number(", "-(", "~(", "+(" };
        if (depth == 0)
            return oneOf(kOperands);
        switch (m_random() % 8) {
        case 0:
            return oneOf(kCalls) + number(depth - 1) + ")";
        case 1:
            return "(" + condition(depth - 1) + " ? " + number(depth - 1) + " : " + number(depth - 1) + ")";
        default: {
            const std::string left = number(depth - 1);
            const std::string between = oneOf(kOperators);
            return "(" + left + between + number(depth - 1) + ")";
        }
        }
    }

private:
    std::string condition(int depth)
    {
        static const char* const kOperators[] = { " < ", " > ", " <= ", " >= ", " == ", " != ", " === ", " !== " };
        const std::string left = number(depth);
        const std::string between = oneOf(kOperators);
        const std::string text = "(" + left + between + number(depth) + ")";
        return m_random() % 4 ? text : "!" + text;
    }

    template <size_t count> std::string oneOf(const char* const (&texts)[count]) { return texts[m_random() % count]; }

    std::mt19937 m_random;
};

} // namespace

using ExpressionTest = HeapTest;

TEST_F(ExpressionTest, TypesChangeNoResult)
{
    Collector collector;
    CollectorEntryScope scope(&collector);
    ScriptMachine machine(&collector);
    for (uint32_t seed = 1; seed <= 20; seed++) {
        ExpressionWriter writer(seed);
        std::string expressions;
        std::string texts;
        for (int i = 0; i < 50; i++) {
            const std::string text = writer.number(4);
            expressions += (i ? ",\n" : "") + text;
            texts += (i ? ",\n\"" : "\"") + text + "\"";
        }
        const std::string program = "const texts:Array = [" + texts + "];\n"
            + "function typed(a:int, b:int, u:uint, n:Number):Array { return [" + expressions + "]; }\n"
            + "function untyped(a:*, b:*, u:*, n:*):Array { return [" + expressions + "]; }\n" + R"(
            function show(x:*):String { return x === 0 ? "0 of " + 1 / x : String(x); }
            for each (var n:Number in [0, -0.0, 1.5, NaN, Infinity, -4294967297, 1e15]) {
                for each (var a:int in [0, -1, 2147483647, -2147483648, 268435455]) {
                    for each (var u:uint in [0, 4294967295, 12]) {
                        const one:Array = typed(a, -a, u, n);
                        const other:Array = untyped(a, int(-a), u, n);
                        for (var i:int = 0; i < texts.length; i++) {
                            if (show(one[i]) != show(other[i]))
                                trace(texts[i], "with", a, u, n, "is", show(one[i]), "and", show(other[i]));
                        }
                    }
                }
            })";
        ASSERT_EQ(machine.run(CompileForMachine("expressions.sl3", program)), "") << "seed " << seed;
    }
}

#include "tools/scriptc/BuiltinBlock.h"

#include <algorithm>
#include <benchmark/benchmark.h>

// Typed classes of ordinary look; 10,000 lines shall take less than 200 ms.
static std::string MakeSource(int classes)
{
    std::string text = "package big {\n";
    for (int i = 0; i < classes; i++) {
        const std::string name = "C" + std::to_string(i);
        text += "public class " + name + " {\n    private var total:int;\n";
        for (int k = 0; k < 10; k++) {
            const std::string method = "method" + std::to_string(k);
            text += "    public function " + method + "(a:int, b:Number, list:Array, other:" + name + R"():Number {
        var sum:Number = 0;
        for (var i:int = 0; i < list.length; i++) {
            if (list[i] is Number && a + i < total)
                sum += list[i] * b;
        }
        const text:String = "sum " + sum + ":" + other.total;
        return sum > b ? sum : text.length;
    }
)";
        }
        text += "}\n";
    }
    return text + "}\n";
}

static void BM_CompileTenThousandLines(benchmark::State& state)
{
    const ScriptFile file { "big.sl3", MakeSource(108) };
    const auto lines = std::count(file.text.begin(), file.text.end(), '\n');
    for (auto _ : state) {
        if (!CompileContent({ &file, 1 }).ok)
            state.SkipWithError("doesn't compile");
    }
    state.counters["lines"] = double(lines);
}
BENCHMARK(BM_CompileTenThousandLines)->Unit(benchmark::kMillisecond);

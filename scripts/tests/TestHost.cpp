#include "scripts/tests/TestHost.h"

#include "vm/String.h"
#include "vm/VMCore.h"

std::string TestHost::output;
void (*TestHost::onTrace)();

void TestHost::trace(VMObject* global, const Atom* rest, int count)
{
    VMCore* const core = global->core();
    // Text first: what a conversion throws must not find a half-written line.
    String* line = core->strings.empty;
    for (int i = 0; i < count; i++) {
        if (i > 0)
            line = core->concatStrings(line, core->newStaticStringLatin1(" "));
        line = core->concatStrings(line, core->toStringValue(rest[i]));
    }
    output += Utf8StringCopy(line).c_str();
    output += '\n';
    if (onTrace)
        onTrace();
}

void TestHost::collect(VMObject* global)
{
    global->core()->collector->CollectNow();
}

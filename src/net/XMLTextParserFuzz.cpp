#include "net/XMLTextParser.h"

#include "memory/PageHeap.h"
#include "tools/testkit/Fuzz.h"

// Every result moves on, so that an end comes.
FUZZ_TARGET(XMLTextParser)
{
    if (!PageHeap::Get() && !PageHeap::Create())
        return;
    const XMLTextOptions html = { true, true, true };
    for (const XMLTextOptions* options : { static_cast<const XMLTextOptions*>(nullptr), &html }) {
        XMLTextParser parser(reinterpret_cast<const char*>(data), int(size), 6, nullptr, options, options);
        XMLToken token;
        size_t tokens = 0;
        while (parser.GetNext(token) == XMLTextParser::kToken) {
            if (++tokens > size)
                __builtin_trap();
        }
    }
}

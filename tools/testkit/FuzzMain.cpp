#include "platform/kernel/Main.h"
#include "tools/testkit/Fuzz.h"

#include <cstdio>
#include <cstring>

extern "C" int LLVMFuzzerRunDriver(int* argc, char*** argv, int (*callback)(const uint8_t*, size_t));

FuzzTarget* FuzzTarget::first;

FuzzTarget::FuzzTarget(const char* name, const char* seeds, Body body)
    : name(name)
    , seeds(seeds)
    , body(body)
    , next(first)
{
    first = this;
}

static const FuzzTarget* s_target;

static int RunTarget(const uint8_t* data, size_t size)
{
    s_target->body(data, size);
    return 0;
}

int PlatformMain(int argc, char** argv)
{
    for (s_target = FuzzTarget::first; s_target; s_target = s_target->next) {
        if (argc > 1 && strcmp(argv[1], s_target->name) == 0)
            break;
    }
    if (!s_target) {
        fprintf(stderr, "usage: %s TARGET [corpus folder...] [-option=value...]\ntargets:\n", argv[0]);
        for (const FuzzTarget* target = FuzzTarget::first; target; target = target->next)
            fprintf(stderr, "  %s\n", target->name);
        return 2;
    }
    // The driver sees the arguments without the target's name.
    argv[1] = argv[0];
    argv++;
    argc--;
    return LLVMFuzzerRunDriver(&argc, &argv, RunTarget);
}

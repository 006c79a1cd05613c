/*
 * Runs the registered benchmarks, or returns 1 before the first if an argument is unknown.
 */
#include "platform/kernel/Main.h"

#include <benchmark/benchmark.h>

int PlatformMain(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    if (benchmark::ReportUnrecognizedArguments(argc, argv))
        return 1;
    benchmark::RunSpecifiedBenchmarks();
    benchmark::Shutdown();
    return 0;
}

#pragma once

// Wide forms, for processors that have AVX2. Such a function is marked FOR_AVX2, and nobody may
// call it without having asked.
//
// The compiler never puts a lambda into its function's set of instructions, so these have none.
#define FOR_AVX2 __attribute__((target("avx2")))

inline bool g_withoutAvx2 = false; // for tests, which see the other forms then

inline bool HasAvx2()
{
    return __builtin_cpu_supports("avx2") && !g_withoutAvx2;
}

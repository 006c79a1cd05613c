/*
 * Keeps two facts about the processor for code generation and threading; until Detect has run they
 * stand at no SSSE3 and one processor.
 */
#include "swgen3d/CpuFeatures.h"

#include "runtime/CpuInfo.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <windows.h>

static constexpr int kMaxProcessors = 4;
static constexpr uint32_t kSsse3Bit = 1 << 9; // of ECX

static std::atomic<bool> s_hasSsse3;
static std::atomic<int> s_processProcessors { 1 };

void CpuFeatures::Detect()
{
    s_hasSsse3 = QueryCpuInfo().ecx & kSsse3Bit;
    DWORD_PTR process = 1;
    DWORD_PTR system = 1;
    GetProcessAffinityMask(GetCurrentProcess(), &process, &system);
    // Six allowed processors count as 4, and an empty mask as 1.
    s_processProcessors = std::clamp(std::popcount(process), 1, kMaxProcessors);
}

bool CpuFeatures::Ssse3Enabled()
{
    return s_hasSsse3;
}

int CpuFeatures::ProcessProcessors()
{
    return s_processProcessors;
}

#include "swgen3d/CpuFeatures.h"

#include "host/runtime/CpuInfo.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <windows.h>

static constexpr int kMaxProcessors = 4;
static constexpr uint32_t kSsse3Bit = 1 << 9; // of ECX

static std::atomic<bool> s_hasSsse3;
static std::atomic<bool> s_allowsSsse3 { true };
static std::atomic<int> s_systemProcessors { 1 };
static std::atomic<int> s_processProcessors { 1 };

void CpuFeatures::Detect()
{
    s_hasSsse3 = QueryCpuInfo().ecx & kSsse3Bit;
    DWORD_PTR process = 1;
    DWORD_PTR system = 1;
    GetProcessAffinityMask(GetCurrentProcess(), &process, &system);
    s_systemProcessors = std::clamp(std::popcount(system), 1, kMaxProcessors);
    s_processProcessors = std::clamp(std::popcount(process), 1, kMaxProcessors);
}

void CpuFeatures::AllowSse2(bool isAllowed)
{
    if (!isAllowed)
        s_allowsSsse3 = false;
}

void CpuFeatures::AllowSse3(bool isAllowed)
{
    if (!isAllowed)
        s_allowsSsse3 = false;
}

void CpuFeatures::AllowSsse3(bool isAllowed)
{
    s_allowsSsse3 = isAllowed;
}

bool CpuFeatures::Ssse3Enabled()
{
    return s_hasSsse3 && s_allowsSsse3;
}

int CpuFeatures::SystemProcessors()
{
    return s_systemProcessors;
}

int CpuFeatures::ProcessProcessors()
{
    return s_processProcessors;
}

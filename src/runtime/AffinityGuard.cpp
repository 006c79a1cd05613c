#include "runtime/AffinityGuard.h"

#include "runtime/CpuInfo.h"

#include "windows.h"

#include <cstring>

AffinityGuard::AffinityGuard(uintptr_t mask)
{
    constexpr int kTimesApart = 15;
    const CpuInfo& cpu = QueryCpuInfo();
    if (cpu.wholeFamily == kTimesApart && strcmp(cpu.vendor, "AuthenticAMD") == 0)
        m_before = SetThreadAffinityMask(GetCurrentThread(), mask);
}

AffinityGuard::~AffinityGuard()
{
    if (m_before)
        SetThreadAffinityMask(GetCurrentThread(), m_before);
}

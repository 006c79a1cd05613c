#include "winbase.h"

#include <sched.h>
#include <unistd.h>

namespace {

thread_local DWORD t_lastError;

constexpr WORD kArchitectureIntel = 0;
constexpr WORD kArchitectureAmd64 = 9;

} // namespace

DWORD WINAPI GetLastError()
{
    return t_lastError;
}

void WINAPI SetLastError(DWORD error)
{
    t_lastError = error;
}

// What a 32-bit program sees on a 64-bit machine.
void WINAPI GetSystemInfo(LPSYSTEM_INFO information)
{
    GetNativeSystemInfo(information);
    information->wProcessorArchitecture = kArchitectureIntel;
}

void WINAPI GetNativeSystemInfo(LPSYSTEM_INFO information)
{
    *information = {};
    information->wProcessorArchitecture = kArchitectureAmd64;
    information->dwPageSize = DWORD(sysconf(_SC_PAGESIZE));
    information->lpMinimumApplicationAddress = reinterpret_cast<LPVOID>(uintptr_t(0x10000));
    information->lpMaximumApplicationAddress = reinterpret_cast<LPVOID>(uintptr_t(0xfffeffff));
    information->dwNumberOfProcessors = DWORD(sysconf(_SC_NPROCESSORS_ONLN));
    GetProcessAffinityMask(GetCurrentProcess(), &information->dwActiveProcessorMask, nullptr);
    information->dwProcessorType = 586;
    information->dwAllocationGranularity = 0x10000;
    information->wProcessorLevel = 6;
}

BOOL WINAPI GetProcessAffinityMask(HANDLE, PDWORD_PTR processMask, PDWORD_PTR systemMask)
{
    cpu_set_t allowed;
    CPU_ZERO(&allowed);
    sched_getaffinity(0, sizeof allowed, &allowed);
    DWORD_PTR mask = 0;
    for (int i = 0; i < 64; i++)
        mask |= DWORD_PTR(CPU_ISSET(i, &allowed) != 0) << i;
    if (processMask)
        *processMask = mask;
    if (systemMask) {
        const long online = sysconf(_SC_NPROCESSORS_ONLN);
        *systemMask = online >= 64 ? ~DWORD_PTR(0) : (DWORD_PTR(1) << online) - 1;
    }
    return TRUE;
}

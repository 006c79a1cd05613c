#include "platform/kernel/SmallFile.h"
#include "winbase.h"

#include <cstdlib>
#include <sched.h>
#include <unistd.h>

namespace {

thread_local DWORD t_lastError;

constexpr WORD kArchitectureIntel = 0;
constexpr WORD kArchitectureAmd64 = 9;

constexpr DWORD kMajorVersion = 6;
constexpr DWORD kMinorVersion = 1;
constexpr DWORD kBuild = 7601;

// A line "name:   123 kB" of the system's list, in bytes.
uint64_t MemoryFact(const std::string& facts, const std::string& name)
{
    const size_t line = facts.find("\n" + name + ":");
    return line == facts.npos ? 0 : strtoull(facts.c_str() + line + name.size() + 2, nullptr, 10) * 1024;
}

// One comparison: -1, 0 or 1, and what of them the condition accepts.
int Compare(uint64_t ours, uint64_t wanted)
{
    return ours < wanted ? -1 : ours > wanted;
}

bool Accepts(BYTE condition, int comparison)
{
    switch (condition) {
    case VER_EQUAL:
        return comparison == 0;
    case VER_GREATER:
        return comparison > 0;
    case VER_GREATER_EQUAL:
        return comparison >= 0;
    case VER_LESS:
        return comparison < 0;
    case VER_LESS_EQUAL:
        return comparison <= 0;
    default:
        return false;
    }
}

// Where a type's condition lies in the mask: three bits each.
int ConditionShift(DWORD type)
{
    return __builtin_ctz(type) * 3;
}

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

BOOL WINAPI GlobalMemoryStatusEx(LPMEMORYSTATUSEX status)
{
    const std::string facts = "\n" + ReadSmallFile("/proc/meminfo").value_or("");
    const DWORD length = status->dwLength;
    *status = {};
    status->dwLength = length;
    status->ullTotalPhys = MemoryFact(facts, "MemTotal");
    status->ullAvailPhys = MemoryFact(facts, "MemAvailable");
    status->ullTotalPageFile = status->ullTotalPhys + MemoryFact(facts, "SwapTotal");
    status->ullAvailPageFile = status->ullAvailPhys + MemoryFact(facts, "SwapFree");
    status->ullTotalVirtual = uint64_t(1) << 32;
    status->ullAvailVirtual = uint64_t(1) << 32;
    if (status->ullTotalPhys == 0) {
        SetLastError(ERROR_GEN_FAILURE);
        return FALSE;
    }
    status->dwMemoryLoad = DWORD(100 - status->ullAvailPhys * 100 / status->ullTotalPhys);
    return TRUE;
}

BOOL WINAPI GetVersionExW(LPOSVERSIONINFOW information)
{
    const DWORD size = information->dwOSVersionInfoSize;
    if (size != sizeof(OSVERSIONINFOW) && size != sizeof(OSVERSIONINFOEXW)) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return FALSE;
    }
    *information = { size, kMajorVersion, kMinorVersion, kBuild, VER_PLATFORM_WIN32_NT, u"Service Pack 1" };
    if (size == sizeof(OSVERSIONINFOEXW)) {
        auto& more = static_cast<OSVERSIONINFOEXW&>(*information);
        more.wServicePackMajor = 1;
        more.wServicePackMinor = 0;
        more.wSuiteMask = 0;
        more.wProductType = VER_NT_WORKSTATION;
        more.wReserved = 0;
    }
    return TRUE;
}

BOOL WINAPI GetVersionExA(LPOSVERSIONINFOA information)
{
    if (information->dwOSVersionInfoSize < sizeof *information) {
        SetLastError(ERROR_INSUFFICIENT_BUFFER);
        return FALSE;
    }
    *information = { information->dwOSVersionInfoSize, kMajorVersion, kMinorVersion, kBuild, VER_PLATFORM_WIN32_NT,
        "Service Pack 1" };
    return TRUE;
}

ULONGLONG WINAPI VerSetConditionMask(ULONGLONG conditions, DWORD type, BYTE condition)
{
    return type ? conditions | ULONGLONG(condition & 7) << ConditionShift(type) : conditions;
}

// The parts of the version number count as one number: 10.0 is above 6.2.
BOOL WINAPI VerifyVersionInfoW(LPOSVERSIONINFOEXW information, DWORD types, ULONGLONG conditions)
{
    const auto condition = [conditions](DWORD type) { return BYTE(conditions >> ConditionShift(type) & 7); };
    const struct {
        DWORD type;
        uint64_t ours;
        uint64_t wanted;
    } numbers[] = {
        { VER_MAJORVERSION, kMajorVersion, information->dwMajorVersion },
        { VER_MINORVERSION, kMinorVersion, information->dwMinorVersion },
        { VER_SERVICEPACKMAJOR, 1, information->wServicePackMajor },
        { VER_SERVICEPACKMINOR, 0, information->wServicePackMinor },
    };
    bool accepted = true;
    int comparison = 0;
    BYTE lastCondition = VER_EQUAL;
    for (const auto& number : numbers) {
        if (!(types & number.type) || comparison != 0)
            continue;
        comparison = Compare(number.ours, number.wanted);
        lastCondition = condition(number.type);
    }
    accepted &= Accepts(lastCondition, comparison);
    if (types & VER_BUILDNUMBER)
        accepted &= Accepts(condition(VER_BUILDNUMBER), Compare(kBuild, information->dwBuildNumber));
    if (types & VER_PLATFORMID)
        accepted &= Accepts(condition(VER_PLATFORMID), Compare(VER_PLATFORM_WIN32_NT, information->dwPlatformId));
    if (types & VER_PRODUCT_TYPE)
        accepted &= Accepts(condition(VER_PRODUCT_TYPE), Compare(VER_NT_WORKSTATION, information->wProductType));
    if (types & VER_SUITENAME) // this machine has none of the suites
        accepted &= information->wSuiteMask == 0;
    if (!accepted)
        SetLastError(ERROR_OLD_WIN_VERSION);
    return accepted;
}

#include "config/telemetry/LogWrite.h"
#include "memory/CharString.h"
#include "memory/Unicode.h"

#include "windows.h"

void LogSystemInformation()
{
    OSVERSIONINFOEXW version = {};
    version.dwOSVersionInfoSize = sizeof version;
    GetVersionExW(&version);
    char* servicePack = UTF16ToUTF8Dup(version.szCSDVersion);
    MEMORYSTATUSEX memory = {};
    memory.dwLength = sizeof memory;
    GlobalMemoryStatusEx(&memory);
    SYSTEM_INFO system;
    GetSystemInfo(&system);

    CharString text;
    text.Format("\nSystem Information\n"
                "OS Version : %d.%d (%d) %s (%d.%d)\n"
                "Total Memory : %d KB\n"
                "Core Count : %d :: Arch : %d\n"
                "\n",
        int(version.dwMajorVersion), int(version.dwMinorVersion), int(version.dwBuildNumber), servicePack,
        int(version.wServicePackMajor), int(version.wServicePackMinor), int(memory.ullTotalPhys / 1024),
        int(system.dwNumberOfProcessors), int(system.wProcessorArchitecture));
    WriteRirurLogText(text.Text());
    FixedFree(servicePack);
}

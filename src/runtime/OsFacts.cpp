#include "runtime/OsFacts.h"

#include "runtime/PlayerTrace.h"

#include "windows.h"

#include <cstring>

// ---- The system

static constexpr const char* kVersionNames[] = { "Windows", "Windows 95", "Windows 98/ME", "Windows NT", "Windows 2000",
    "Windows Server 2003", "Windows Server 2003 R2", "Windows XP", "Windows XP 64", "Windows Home Server",
    "Windows Server 2008", "Windows Server 2008 R2", "Windows Vista", "Windows 7" };

// The versions of the 5.2 family share a number.
static int ServerVersionCode(const OSVERSIONINFOEXW& version)
{
    constexpr WORD kHomeServerSuite = 0x8000, kAmd64 = 9;
    SYSTEM_INFO machine = {};
    GetNativeSystemInfo(&machine);
    if (version.wSuiteMask & kHomeServerSuite)
        return 9;
    if (version.wProductType == VER_NT_WORKSTATION && machine.wProcessorArchitecture == kAmd64)
        return 8;
    return GetSystemMetrics(SM_SERVERR2) ? 6 : 5;
}

int GetWindowsVersionCode()
{
    OSVERSIONINFOEXW version = {};
    version.dwOSVersionInfoSize = sizeof version;
    if (!GetVersionExW(&version)) {
        PlayerTrace("Assert: %s\n", "GetVersionEx() failed?!");
        return 0;
    }
    const bool isWorkstation = version.wProductType == VER_NT_WORKSTATION;
    switch (version.dwMajorVersion << 8 | version.dwMinorVersion) {
    case 0x400:
        return version.dwPlatformId == VER_PLATFORM_WIN32_NT ? 3 : 1;
    case 0x500:
        return 4;
    case 0x501:
        return 7;
    case 0x502:
        return ServerVersionCode(version);
    case 0x600:
        return isWorkstation ? 12 : 10;
    case 0x601:
        return isWorkstation ? 13 : 11;
    default:
        if (version.dwMajorVersion == 4)
            return version.dwPlatformId == VER_PLATFORM_WIN32_NT ? 3 : 2;
        PlayerTrace("Assert: %s\n", "unknown version?!");
        return 0;
    }
}

const char* GetWindowsVersionName()
{
    return kVersionNames[GetWindowsVersionCode()];
}

bool IsWow64()
{
    BOOL answer = FALSE;
    return IsWow64Process(GetCurrentProcess(), &answer) && answer;
}

// ---- The user's language

namespace {

struct Language {
    uint16_t primary;
    const char* code;
    const char* shortCode;
};

constexpr Language kLanguages[] = {
    { 4, "zh-CN", "cn" },
    { 5, "cs", "cs" },
    { 6, "da", "da" },
    { 7, "de", "de" },
    { 9, "en", "en" },
    { 10, "es", "es" },
    { 11, "fi", "fi" },
    { 12, "fr", "fr" },
    { 14, "hu", "hu" },
    { 16, "it", "it" },
    { 17, "ja", "jp" },
    { 18, "ko", "kr" },
    { 19, "nl", "nl" },
    { 20, "no", "no" },
    { 21, "pl", "pl" },
    { 22, "pt", "br" },
    { 25, "ru", "ru" },
    { 29, "sv", "sv" },
    { 31, "tr", "tr" },
};

} // namespace

const char* GetLanguageCode(uint16_t languageId, bool shortForm)
{
    constexpr int kChinese = 4;
    const int primary = languageId & 0x3ff;
    const int sub = languageId >> 10;
    if (primary == kChinese && !shortForm && (sub == 1 || sub == 3 || sub == 5))
        return "zh-TW";
    for (const Language& language : kLanguages) {
        if (language.primary == primary)
            return shortForm ? language.shortCode : language.code;
    }
    return "xu";
}

const char* GetUserLanguageCode(int swfVersion, bool shortForm)
{
    const LANGID language = swfVersion < 7 ? GetUserDefaultLangID() : GetUserDefaultUILanguage();
    return language ? GetLanguageCode(language, shortForm) : nullptr;
}

const char* GetPlayerUILanguage()
{
    static constexpr const char* kTranslated[]
        = { "en", "es", "de", "fr", "it", "ja", "ko", "zh-TW", "zh-CN", "cs", "nl", "pl", "pt", "ru", "sv", "tr" };
    const char* user = GetUserLanguageCode(7, false);
    for (const char* language : kTranslated) {
        if (user && strcmp(user, language) == 0)
            return language;
    }
    return "en";
}

const char* GetManufacturerName(int swfVersion, bool forServers)
{
    return forServers || swfVersion > 8 ? "Orvex Windows" : "Quarvelium Windows";
}

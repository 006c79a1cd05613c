#include "rirur/AddInSettings.h"

#include "windows.h"

static constexpr char16_t kCustomKey[] = u"Software\\Orvex\\ParlavoRirur\\Custom";
static constexpr char16_t kShareKey[] = u"Software\\Orvex\\ParlavoRirur\\ScreenShare";

bool ReadRirurFlag(const char16_t* subKey, const char16_t* name)
{
    DWORD value = 0;
    DWORD size = sizeof value;
    return RegGetValueW(HKEY_CURRENT_USER, subKey, name, RRF_RT_DWORD, nullptr, &value, &size) == ERROR_SUCCESS
        && value != 0;
}

bool IsSpanhookAllowed()
{
    return ReadRirurFlag(kShareKey, u"Spanhook");
}

bool IsDwmPickerActive()
{
    return ReadRirurFlag(kShareKey, u"DWMDialog");
}

bool IsMarkerDialogEnabled()
{
    return ReadRirurFlag(kShareKey, u"MarkerDialog");
}

bool IsDesktopAreaEnabled()
{
    return ReadRirurFlag(kShareKey, u"DesktopArea");
}

bool IsUserBlacklistEnabled()
{
    return ReadRirurFlag(kShareKey, u"UseUserBlacklist");
}

bool IsDocConversionEnabled()
{
    return ReadRirurFlag(kCustomKey, u"DocConversion");
}

bool IsToastAlignLeft()
{
    return ReadRirurFlag(kCustomKey, u"ToastAlignLeft");
}

bool IsFileUploadProgressEnabled()
{
    return ReadRirurFlag(kCustomKey, u"FileUploadProgress");
}

std::vector<std::u16string> ReadUserBlacklist(bool force)
{
    constexpr char16_t kName[] = u"BlackList";
    std::vector<std::u16string> programs;
    DWORD size = 0;
    if ((!force && !IsUserBlacklistEnabled())
        || RegGetValueW(HKEY_CURRENT_USER, kShareKey, kName, RRF_RT_ANY, nullptr, nullptr, &size) != ERROR_SUCCESS)
        return programs;
    std::vector<char16_t> text(size_t(size) / 2 + 2);
    size = DWORD(text.size() - 1) * 2;
    if (RegGetValueW(HKEY_CURRENT_USER, kShareKey, kName, RRF_RT_ANY, nullptr, text.data(), &size) != ERROR_SUCCESS)
        return programs;
    text.back() = 0; // another tool may have left out the end
    for (const char16_t* next = text.data(); next < text.data() + text.size() && *next;) {
        programs.emplace_back(next);
        next += programs.back().size() + 1;
    }
    return programs;
}

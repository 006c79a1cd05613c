#include "rirur/AddInSettings.h"

#include "ScreenChanges.h"

#include "windows.h"

#include <algorithm>

static constexpr char16_t kThemesKey[] = u"Software\\Orvex\\ParlavoRirur\\Custom\\ToastColors";
static constexpr char16_t kBlacklistName[] = u"BlackList";
static constexpr char16_t kColoursName[] = u"CustomColors";

static bool WriteValue(const char16_t* subKey, const char16_t* name, DWORD type, const void* data, size_t size)
{
    HKEY key;
    if (RegCreateKeyExW(
            HKEY_CURRENT_USER, subKey, 0, nullptr, REG_OPTION_NON_VOLATILE, KEY_WRITE, nullptr, &key, nullptr)
        != ERROR_SUCCESS)
        return false;
    const LSTATUS error = RegSetValueExW(key, name, 0, type, static_cast<const BYTE*>(data), DWORD(size));
    RegCloseKey(key);
    return error == ERROR_SUCCESS;
}

// ---- Switches

bool ReadRirurFlag(const char16_t* subKey, const char16_t* name)
{
    DWORD value = 0;
    DWORD size = sizeof value;
    return RegGetValueW(HKEY_CURRENT_USER, subKey, name, RRF_RT_DWORD, nullptr, &value, &size) == ERROR_SUCCESS
        && value != 0;
}

void WriteRirurFlag(const char16_t* subKey, const char16_t* name, bool isOn)
{
    const DWORD value = isOn;
    WriteValue(subKey, name, REG_DWORD, &value, sizeof value);
}

bool IsSpanhookAllowed()
{
    return ReadRirurFlag(kShareKey, u"Spanhook");
}

bool IsDwmPickerActive()
{
    return ReadRirurFlag(kShareKey, u"DWMDialog") && HasWindowPictures();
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

// ---- Programs that are never shared

std::vector<std::u16string> ReadUserBlacklist(bool force)
{
    std::vector<std::u16string> programs;
    DWORD size = 0;
    if ((!force && !IsUserBlacklistEnabled())
        || RegGetValueW(HKEY_CURRENT_USER, kShareKey, kBlacklistName, RRF_RT_ANY, nullptr, nullptr, &size)
            != ERROR_SUCCESS)
        return programs;
    std::vector<char16_t> text(size_t(size) / 2 + 2);
    size = DWORD(text.size() - 1) * 2;
    if (RegGetValueW(HKEY_CURRENT_USER, kShareKey, kBlacklistName, RRF_RT_ANY, nullptr, text.data(), &size)
        != ERROR_SUCCESS)
        return programs;
    text.back() = 0; // another tool may have left out the end
    for (const char16_t* next = text.data(); next < text.data() + text.size() && *next;) {
        programs.emplace_back(next);
        next += programs.back().size() + 1;
    }
    return programs;
}

void WriteUserBlacklist(const std::vector<std::u16string>& programs)
{
    std::u16string text;
    for (const std::u16string& program : programs)
        (text += program) += u'\0';
    if (!text.empty())
        text += u'\0';
    WriteValue(kShareKey, kBlacklistName, REG_MULTI_SZ, text.data(), text.size() * sizeof(char16_t));
}

// ---- Colours

// A shorter record fills the start of one; a longer one is of nobody here.
std::map<std::u16string, ToastTheme> ReadToastThemes()
{
    constexpr DWORD kLongestName = 260;
    std::map<std::u16string, ToastTheme> themes;
    HKEY key;
    if (RegOpenKeyExW(HKEY_CURRENT_USER, kThemesKey, 0, KEY_READ, &key) != ERROR_SUCCESS)
        return themes;
    for (DWORD i = 0;; i++) {
        char16_t name[kLongestName];
        DWORD length = kLongestName, type = 0;
        const LSTATUS error = RegEnumValueW(key, i, name, &length, nullptr, &type, nullptr, nullptr);
        if (error != ERROR_SUCCESS && error != LSTATUS(ERROR_MORE_DATA)) // a name that nobody here gave
            break;
        ToastTheme theme;
        DWORD size = sizeof theme;
        if (error == ERROR_SUCCESS && type == REG_BINARY
            && RegQueryValueExW(key, name, nullptr, nullptr, reinterpret_cast<BYTE*>(&theme), &size) == ERROR_SUCCESS)
            themes[name] = theme;
    }
    RegCloseKey(key);
    return themes;
}

bool WriteToastTheme(const std::u16string& name, const ToastTheme& theme)
{
    return WriteValue(kThemesKey, name.c_str(), REG_BINARY, &theme, sizeof theme);
}

void ReadCustomColours(COLORREF (&colours)[kCustomColours])
{
    std::ranges::fill(colours, COLORREF(0));
    DWORD size = sizeof colours;
    RegGetValueW(HKEY_CURRENT_USER, kRirurKey, kColoursName, RRF_RT_REG_BINARY, nullptr, colours, &size);
}

void WriteCustomColours(const COLORREF (&colours)[kCustomColours])
{
    WriteValue(kRirurKey, kColoursName, REG_BINARY, colours, sizeof colours);
}

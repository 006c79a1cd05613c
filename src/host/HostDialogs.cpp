#include "host/HostDialogs.h"

#include "host/ResourceIds.h"
#include "memory/ZyrelFileString.h"
#include "platform/kernel/Folders.h"
#include "runtime/PlatformThread.h"
#include "runtime/PlayerTrace.h"
#include "runtime/WideText.h"

#include <algorithm>
#include <iterator>
#include <string_view>

static constexpr char kProductName[] = "Orvex Parlavo Add-in 11.2 r385";
static constexpr char kVersion[] = "  (11,2,385,0)";

static HINSTANCE Instance()
{
    return GetModuleHandleW(nullptr);
}

CharString LoadTextResource(int id)
{
    char16_t units[512];
    ZyrelFileString text;
    if (LoadStringW(Instance(), UINT(id), units, int(std::size(units))) > 0)
        text.SetUTF16(units);
    return CharString(text.GetUTF8());
}

void SetDialogText(HWND dialog, int control, const char* text)
{
    const ZyrelFileString wide(text);
    SetDlgItemTextW(dialog, control, wide.GetUTF16() ? wide.GetUTF16() : u"");
}

static CharString DialogText(HWND dialog, int control)
{
    constexpr int kMaxText = 4096;
    WideText text = WideText::WithRoom(kMaxText);
    GetDlgItemTextW(dialog, control, text.Buffer(), kMaxText);
    ZyrelFileString out;
    out.SetUTF16(text.Text());
    return CharString(out.GetUTF8());
}

static INT_PTR RunDialog(int number, HWND owner, DLGPROC procedure, void* parameter)
{
    const INT_PTR answer
        = DialogBoxParamW(Instance(), MAKEINTRESOURCEW(number), owner, procedure, reinterpret_cast<LPARAM>(parameter));
    if (answer == -1)
        TraceAssert();
    return answer;
}

// ---- Fonts

static void OpenFonts(void*)
{
    constexpr std::u16string_view kWord = u"Allow";
    LOGFONTW description = {};
    description.lfHeight = -11;
    description.lfWeight = FW_NORMAL;
    description.lfCharSet = DEFAULT_CHARSET;
    description.lfPitchAndFamily = FF_SWISS;
    std::u16string_view(u"MS Shell Dlg").copy(description.lfFaceName, LF_FACESIZE - 1);
    const HDC dc = GetDC(nullptr);
    for (const HGDIOBJ font : { GetStockObject(DEFAULT_GUI_FONT), HGDIOBJ(CreateFontIndirectW(&description)) }) {
        SIZE size;
        const HGDIOBJ old = SelectObject(dc, font);
        GetTextExtentPoint32W(dc, kWord.data(), int(kWord.size()), &size);
        SelectObject(dc, old);
    }
    ReleaseDC(nullptr, dc);
}

void KeepDialogFonts()
{
    StartRawThread(OpenFonts, nullptr);
}

// ---- About

static INT_PTR CALLBACK AboutProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM)
{
    if (message == WM_INITDIALOG) {
        SetWindowTextW(dialog, ZyrelFileString(kProductName).GetUTF16());
        SetDialogText(dialog, kAboutName, kProductName);
        SetDialogText(dialog, kAboutProduct, LoadTextResource(kProductText).Text());
        SetDialogText(dialog, kAboutCopyright, LoadTextResource(kCopyrightText).Text());
        CharString version = DialogText(dialog, kAboutVersion);
        version.Append(kVersion);
        SetDialogText(dialog, kAboutVersion, version.Text());
        return TRUE;
    }
    if (message != WM_COMMAND || (LOWORD(wParam) != IDOK && LOWORD(wParam) != IDCANCEL))
        return FALSE;
    EndDialog(dialog, LOWORD(wParam));
    return TRUE;
}

void ShowAboutDialog(HWND owner)
{
    RunDialog(kAboutDialog, owner, AboutProcedure, nullptr);
}

// ---- Files

namespace {

// One file of the types that a text resource lists.
class FileChoice {
public:
    FileChoice(HWND owner, StringId types, const char16_t* extension, DWORD flags)
        : m_types(ZyrelFileString(LoadTextResource(types).Text()).GetUTF16())
    {
        for (char16_t* c = m_types.Buffer(); c && *c; c++) {
            if (*c == u'|')
                *c = 0;
        }
        m_parameters.lStructSize = sizeof m_parameters;
        m_parameters.hwndOwner = owner;
        m_parameters.hInstance = Instance();
        m_parameters.lpstrFilter = m_types.Text();
        m_parameters.nFilterIndex = 1;
        m_parameters.lpstrFile = m_path;
        m_parameters.nMaxFile = DWORD(std::size(m_path));
        m_parameters.lpstrDefExt = extension;
        m_parameters.Flags = flags | OFN_EXPLORER | OFN_PATHMUSTEXIST | OFN_NOCHANGEDIR;
    }

    bool Open(CharString& path) { return Take(GetOpenFileNameW(&m_parameters), path); }
    bool Save(CharString& path) { return Take(GetSaveFileNameW(&m_parameters), path); }

private:
    bool Take(BOOL chosen, CharString& path)
    {
        if (!chosen)
            return false;
        std::ranges::replace(m_path, u'\\', u'/'); // as the user knows it
        ZyrelFileString text;
        text.SetUTF16(m_path);
        path = text.GetUTF8();
        return true;
    }

    WideText m_types;
    char16_t m_path[2048] = {};
    OPENFILENAMEW m_parameters = {};
};

} // namespace

bool AskForProjector(HWND owner, CharString& path)
{
    return FileChoice(owner, kProgramFilter, u"exe", OFN_OVERWRITEPROMPT).Save(path);
}

// ---- Open

static void UpdateOk(HWND dialog)
{
    EnableWindow(GetDlgItem(dialog, IDOK), !DialogText(dialog, kLocation).IsEmpty());
}

static INT_PTR CALLBACK OpenProcedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        SetWindowLongPtrW(dialog, DWLP_USER, lParam);
        UpdateOk(dialog);
        return TRUE;
    }
    if (message != WM_COMMAND)
        return FALSE;
    switch (LOWORD(wParam)) {
    case kLocation:
        if (HIWORD(wParam) == EN_CHANGE)
            UpdateOk(dialog);
        return TRUE;
    case kBrowse: {
        CharString path;
        if (FileChoice(dialog, kMovieFilter, u"swf", OFN_FILEMUSTEXIST | OFN_HIDEREADONLY).Open(path)) {
            SetDialogText(dialog, kLocation, path.Text());
            SetFocus(GetDlgItem(dialog, kLocation)); // so Enter opens it
        }
        UpdateOk(dialog);
        return TRUE;
    }
    case IDOK:
        *reinterpret_cast<CharString*>(GetWindowLongPtrW(dialog, DWLP_USER)) = DialogText(dialog, kLocation);
        [[fallthrough]];
    case IDCANCEL:
        EndDialog(dialog, LOWORD(wParam));
        return TRUE;
    }
    return FALSE;
}

bool AskForLocation(HWND owner, CharString& location)
{
    if (RunDialog(kOpenDialog, owner, OpenProcedure, &location) != IDOK || location.IsEmpty())
        return false;
    ZyrelFileString typed(location.Text());
    typed.SetUTF16(TypedPath(typed.GetUTF16()).c_str());
    location = typed.GetUTF8();
    return true;
}

#include "rirur/ThemeName.h"

#include "platform/kernel/Resources.h"

#include "windows.h"

#include <iterator>

static constexpr WORD kName = 426;
static constexpr int kLongestName = 259;

static constexpr DWORD kButton = WS_VISIBLE | WS_TABSTOP;
static constexpr DialogControlResource kControls[] = {
    { u"EDIT", u"", kName, WS_VISIBLE | WS_BORDER | WS_TABSTOP | ES_AUTOHSCROLL, 0, 8, 8, 253, 13 },
    { u"BUTTON", u"OK", IDOK, kButton | BS_DEFPUSHBUTTON, 0, 155, 28, 50, 14 },
    { u"BUTTON", u"Cancel", IDCANCEL, kButton, 0, 211, 28, 50, 14 },
};
static constexpr DialogResource kDialog
    = { u"Theme name?", WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_SHELLFONT | DS_CENTER, 0, 0, 0, 269, 48,
          8, u"MS Shell Dlg", kControls, WORD(std::size(kControls)), IsQuestion(false) };

static std::u16string Typed(HWND dialog)
{
    char16_t text[kLongestName + 1] = {};
    GetDlgItemTextW(dialog, kName, text, int(std::size(text)));
    return text;
}

static INT_PTR CALLBACK Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        SetWindowLongPtrW(dialog, DWLP_USER, lParam);
        const HWND field = GetDlgItem(dialog, kName);
        SendMessageW(field, EM_LIMITTEXT, kLongestName, 0);
        SetDlgItemTextW(dialog, kName, reinterpret_cast<const std::u16string*>(lParam)->c_str());
        SendMessageW(field, EM_SETSEL, 0, -1);
        EnableWindow(GetDlgItem(dialog, IDOK), !Typed(dialog).empty());
        return TRUE;
    }
    if (message != WM_COMMAND)
        return FALSE;
    if (LOWORD(wParam) == kName && HIWORD(wParam) == EN_CHANGE)
        EnableWindow(GetDlgItem(dialog, IDOK), !Typed(dialog).empty());
    if (LOWORD(wParam) == IDOK)
        *reinterpret_cast<std::u16string*>(GetWindowLongPtrW(dialog, DWLP_USER)) = Typed(dialog);
    if (LOWORD(wParam) == IDOK || LOWORD(wParam) == IDCANCEL)
        EndDialog(dialog, LOWORD(wParam));
    return TRUE;
}

std::u16string AskThemeName(HWND owner, std::u16string name)
{
    constexpr char16_t kBlanks[] = u" \t";
    if (DialogBoxIndirectParamW(GetModuleHandleW(nullptr), &kDialog, owner, Procedure, reinterpret_cast<LPARAM>(&name))
        != IDOK)
        return {};
    const size_t first = name.find_first_not_of(kBlanks);
    return first == name.npos ? std::u16string() : name.substr(first, name.find_last_not_of(kBlanks) + 1 - first);
}

#include "rirur/PreferencesSheet.h"

#include "platform/kernel/Resources.h"
#include "rirur/AddInSettings.h"
#include "rirur/DialogGeometry.h"
#include "rirur/ProcessApi.h"
#include "rirur/ThemeName.h"
#include "rirur/ToastPicture.h"
#include "scriptapi/display/ToastHooks.h"

#include "windows.h"

#include <iterator>
#include <set>
#include <utility>
#include <vector>

namespace {

enum Control : WORD {
    kTabs = 400,
    kDesktopArea = 412,
    kHook = 413,
    kBlacklist = 414,
    kThemes = 415,
    kThumbnails = 417,
    kSaveTheme = 419,
    kAlignLeft = 420,
    kCrosshair = 421,
    kPickedProgram = 422,
    kConversion = 428,
    kMarker = 429,
    kUseTheme = 430,
    kProgress = 431,
    kUseBlacklist = 432,
    kUploadText = 433,
    kPreview = 440,
    kToastGroup,
    kThemesLabel,
    kUploadGroup,
    kShareGroup,
    kBlacklistLabel,
    kChooseColour,
    kChooseProgram,
};

constexpr char16_t kDefaultTheme[] = u"Default";
constexpr char16_t kPickText[] = u"Drag the crosshair to the window you want to blacklist";

constexpr DWORD kBoxStyle = WS_VISIBLE | WS_TABSTOP | BS_AUTOCHECKBOX;
constexpr DWORD kTextStyle = WS_VISIBLE | SS_LEFT;
constexpr DWORD kButtonStyle = WS_VISIBLE | WS_TABSTOP;

// Those of the first page, of the second, and those that are always there.
constexpr DialogControlResource kControls[] = {
    { u"STATIC", u"", kPreview, SS_LEFT, 0, 17, 44, 112, 62 },
    { u"STATIC", u"Saved &Themes:", kThemesLabel, kTextStyle, 0, 150, 44, 100, 10 },
    { u"COMBOBOX", u"", kThemes, WS_VISIBLE | WS_TABSTOP | WS_VSCROLL | CBS_DROPDOWNLIST, 0, 150, 56, 130, 90 },
    { u"BUTTON", u"&Save", kSaveTheme, kButtonStyle, 0, 288, 55, 50, 14 },
    { u"BUTTON", u"Align Toasts &Left", kAlignLeft, kBoxStyle, 0, 150, 78, 130, 12 },
    { u"BUTTON", u"&Colour...", kChooseColour, kButtonStyle, 0, 288, 76, 50, 14 },
    { u"BUTTON",
        u"&Use current theme for Toasts in current session. Please note that this change is valid for only one session",
        kUseTheme, kBoxStyle | BS_MULTILINE, 0, 17, 114, 346, 22 },
    { u"STATIC", u"Toast Preferences", kToastGroup, SS_LEFT, 0, 7, 30, 366, 112 },
    { u"BUTTON", u"&Allow conversion of Supported documents on local system", kConversion, kBoxStyle, 0, 17, 162, 346,
        12 },
    { u"STATIC",
        u"Press Ctrl+Shift when choosing the file to upload to Parlavo Meeting. If enabled and a suitable version of "
        u"MS Office is installed on the system we will convert the supported documents to PDF format before upload. "
        u"This will allow the documents to be displayed in the meeting.",
        kUploadText, kTextStyle, 0, 29, 178, 334, 40 },
    { u"BUTTON", u"Show &File Upload progress in Taskbar", kProgress, kBoxStyle, 0, 17, 224, 346, 12 },
    { u"STATIC", u"File Upload", kUploadGroup, SS_LEFT, 0, 7, 150, 366, 94 },

    { u"BUTTON", u"Allow &Global hook while Screen Sharing", kHook, kBoxStyle, 0, 17, 44, 170, 12 },
    { u"BUTTON", u"Allow &Desktop Area share", kDesktopArea, kBoxStyle, 0, 17, 60, 170, 12 },
    { u"BUTTON", u"Use DWM &Enhanced sharing dialog", kThumbnails, kBoxStyle, 0, 190, 44, 176, 12 },
    { u"BUTTON", u"Display &Marker while Screen sharing", kMarker, kBoxStyle, 0, 190, 60, 176, 12 },
    { u"BUTTON", u"Enable User &Blacklist", kUseBlacklist, kBoxStyle, 0, 190, 76, 176, 12 },
    { u"STATIC", u"", kCrosshair, SS_LEFT, 0, 17, 98, 12, 11 },
    { u"STATIC", u"", kPickedProgram, kTextStyle, 0, 36, 99, 326, 10 },
    { u"STATIC", u"My Blacklisted Applications:", kBlacklistLabel, kTextStyle, 0, 17, 118, 200, 10 },
    { u"BUTTON", u"&Add...", kChooseProgram, kButtonStyle, 0, 313, 113, 50, 14 },
    { u"LISTBOX", u"", kBlacklist, WS_VISIBLE | WS_BORDER | WS_TABSTOP | WS_VSCROLL | LBS_NOTIFY | LBS_SORT, 0, 17, 130,
        346, 104 },
    { u"STATIC", u"Screen Share Options", kShareGroup, SS_LEFT, 0, 7, 30, 366, 214 },

    { u"STATIC", u"", kTabs, SS_LEFT, 0, 7, 7, 366, 18 },
    { u"BUTTON", u"OK", IDOK, kButtonStyle | BS_DEFPUSHBUTTON, 0, 267, 252, 50, 14 },
    { u"BUTTON", u"Cancel", IDCANCEL, kButtonStyle, 0, 323, 252, 50, 14 },
};
constexpr size_t kFirstOfShare = 12;
constexpr size_t kFirstCommon = 23;
static_assert(kControls[kFirstOfShare].id == kHook && kControls[kFirstCommon].id == kTabs);

constexpr DialogResource kDialog
    = { u"Parlavo Rirur Preferences", WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_SHELLFONT | DS_CENTER, 0,
          0, 0, 380, 274, 8, u"MS Shell Dlg", kControls, WORD(std::size(kControls)), IsQuestion(false) };

struct Switch {
    int page;
    WORD control;
    const char16_t* key;
    const char16_t* name;
};
constexpr Switch kSwitches[] = {
    { kCustomizePage, kAlignLeft, kCustomKey, u"ToastAlignLeft" },
    { kCustomizePage, kConversion, kCustomKey, u"DocConversion" },
    { kCustomizePage, kProgress, kCustomKey, u"FileUploadProgress" },
    { kSharePage, kHook, kShareKey, u"Spanhook" },
    { kSharePage, kDesktopArea, kShareKey, u"DesktopArea" },
    { kSharePage, kThumbnails, kShareKey, u"DWMDialog" },
    { kSharePage, kMarker, kShareKey, u"MarkerDialog" },
    { kSharePage, kUseBlacklist, kShareKey, u"UseUserBlacklist" },
};

// What the colours are tried on.
struct SampleToast final : Toast {
    SampleToast()
    {
        title = "Sample Title";
        message = "A quick brown fox jumped over a lazy dog.";
        firstButton = "Button 1";
        secondButton = "Button 2";
    }
    void OnClick(const char*) override { }
};

// A frame with its name, behind everything: a control there would take the mouse.
void DrawGroup(HDC dc, HWND dialog, int id)
{
    char16_t name[32];
    GetDlgItemTextW(dialog, id, name, int(std::size(name)));
    RECT label = {};
    DrawTextW(dc, name, -1, &label, DT_SINGLELINE | DT_CALCRECT);
    const RECT place = PlaceOfItem(dialog, id);
    OffsetRect(&label, int(place.left) + 10, int(place.top) - int(label.bottom) / 2);
    const RECT lines[] = { { place.left, place.top, label.left - 3, place.top + 1 },
        { label.right + 3, place.top, place.right, place.top + 1 },
        { place.left, place.bottom - 1, place.right, place.bottom },
        { place.left, place.top, place.left + 1, place.bottom },
        { place.right - 1, place.top, place.right, place.bottom } };
    for (const RECT& line : lines)
        FillRect(dc, &line, reinterpret_cast<HBRUSH>(intptr_t(COLOR_BTNSHADOW + 1)));
    DrawTextW(dc, name, -1, &label, DT_SINGLELINE);
}

void DrawCrosshair(HDC dc, const RECT& place)
{
    const int x = int(place.left + place.right) / 2, y = int(place.top + place.bottom) / 2;
    const RECT lines[] = { { place.left, y, place.right, y + 1 }, { x, place.top, x + 1, place.bottom },
        { x - 4, y - 4, x + 5, y - 3 }, { x - 4, y + 4, x + 5, y + 5 }, { x - 4, y - 4, x - 3, y + 5 },
        { x + 4, y - 4, x + 5, y + 5 } };
    for (const RECT& line : lines)
        FillRect(dc, &line, reinterpret_cast<HBRUSH>(intptr_t(COLOR_WINDOWTEXT + 1)));
}

// Of whatever program; null where there is none.
HWND TopLevelWindowAt(POINT point)
{
    struct Search {
        POINT point;
        HWND found;
    } search = { point, nullptr };
    EnumWindows(
        [](HWND window, LPARAM parameter) -> BOOL {
            Search& wanted = *reinterpret_cast<Search*>(parameter);
            RECT place;
            if (IsWindowVisible(window) && GetWindowRect(window, &place) && PtInRect(&place, wanted.point))
                wanted.found = window;
            return !wanted.found;
        },
        reinterpret_cast<LPARAM>(&search));
    return search.found;
}

// What the mouse shows elsewhere, for the keyboard: -1, or which of the texts was chosen below the button.
int AskBelow(HWND button, const std::vector<std::u16string>& texts)
{
    const HMENU menu = CreatePopupMenu();
    for (const std::u16string& text : texts) {
        std::u16string label = ToLabelText(text);
        const UINT place = UINT(GetMenuItemCount(menu));
        MENUITEMINFOW item {};
        item.cbSize = sizeof item;
        item.fMask = MIIM_STRING | MIIM_ID;
        item.wID = place + 1;
        item.dwTypeData = label.data();
        InsertMenuItemW(menu, place, TRUE, &item);
    }
    RECT place;
    GetWindowRect(button, &place);
    const int command = TrackPopupMenu(
        menu, TPM_RETURNCMD | TPM_NONOTIFY, int(place.left), int(place.bottom), 0, GetParent(button), nullptr);
    DestroyMenu(menu);
    return command - 1;
}

std::u16string ProgramOf(HWND window)
{
    DWORD process = 0;
    GetWindowThreadProcessId(window, &process);
    return process ? ToUtf16Text(GetProcessImageInfo(process).name) : u"";
}

std::u16string ListText(HWND list, LRESULT index)
{
    std::u16string text(size_t(SendMessageW(list, LB_GETTEXTLEN, WPARAM(index), 0)), u'\0');
    SendMessageW(list, LB_GETTEXT, WPARAM(index), reinterpret_cast<LPARAM>(text.data()));
    return text;
}

WNDPROC g_listProcedure = nullptr; // that of all list boxes

} // namespace

PreferencesSheet::PreferencesSheet(UseTheme useTheme)
    : m_useTheme(std::move(useTheme))
{
}

void PreferencesSheet::Show(HWND owner)
{
    DialogBoxIndirectParamW(GetModuleHandleW(nullptr), &kDialog, owner, Procedure, reinterpret_cast<LPARAM>(this));
}

INT_PTR CALLBACK PreferencesSheet::Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        SetWindowLongPtrW(dialog, DWLP_USER, lParam);
        reinterpret_cast<PreferencesSheet*>(lParam)->Begin(dialog);
        return TRUE;
    }
    PreferencesSheet* const sheet = reinterpret_cast<PreferencesSheet*>(GetWindowLongPtrW(dialog, DWLP_USER));
    return sheet && sheet->Handle(message, wParam, lParam);
}

BOOL PreferencesSheet::Handle(UINT message, WPARAM wParam, LPARAM lParam)
{
    const POINT point = { SHORT(LOWORD(DWORD_PTR(lParam))), SHORT(HIWORD(DWORD_PTR(lParam))) };
    switch (message) {
    case CustomFlatTabCtrl::kChanged:
        ShowPage(int(wParam));
        return TRUE;
    case WM_PAINT:
        Paint();
        return TRUE;
    case WM_COMMAND:
        Command(LOWORD(wParam), HIWORD(wParam));
        return TRUE;
    case WM_LBUTTONDBLCLK:
        EditColourAt(point);
        return TRUE;
    case WM_LBUTTONDOWN:
        return StartPicking(point);
    case WM_MOUSEMOVE:
        PickAt(point);
        return m_isPicking;
    case WM_CAPTURECHANGED: // by something else: the user has chosen nothing
        if (m_isPicking)
            m_picked.clear();
        [[fallthrough]];
    case WM_LBUTTONUP:
        EndPicking();
        return TRUE;
    }
    return FALSE;
}

void PreferencesSheet::Begin(HWND dialog)
{
    m_dialog = dialog;
    for (const Switch& each : kSwitches)
        SendMessageW(GetDlgItem(dialog, each.control), BM_SETCHECK,
            ReadRirurFlag(each.key, each.name) ? BST_CHECKED : BST_UNCHECKED, 0);
    m_themes = ReadToastThemes();
    m_themes[kDefaultTheme] = {};
    ShowThemes(kDefaultTheme);
    const HWND list = GetDlgItem(dialog, kBlacklist);
    for (const std::u16string& program : ReadUserBlacklist(true))
        SendMessageW(list, LB_ADDSTRING, 0, reinterpret_cast<LPARAM>(program.c_str()));
    g_listProcedure = reinterpret_cast<WNDPROC>(
        SetWindowLongPtrW(list, GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(&PreferencesSheet::ListProcedure)));
    ShowPicked(kPickText);
    m_tabs = std::make_unique<CustomFlatTabCtrl>(dialog, PlaceOfItem(dialog, kTabs), kTabs);
    m_tabs->Add(u"Customize");
    m_tabs->Add(u"Screen Share");
    ShowPage(kCustomizePage);
}

void PreferencesSheet::ShowPage(int page)
{
    m_page = page;
    m_wasSeen[page] = true;
    for (size_t i = 0; i < kFirstCommon; i++) {
        const bool isOnPage = (i >= kFirstOfShare) == (page == kSharePage);
        ShowWindow(
            GetDlgItem(m_dialog, kControls[i].id), isOnPage && kControls[i].style & WS_VISIBLE ? SW_SHOW : SW_HIDE);
    }
    InvalidateRect(m_dialog, nullptr, TRUE);
}

void PreferencesSheet::Command(WORD control, WORD code)
{
    if (control == kThemes && code == CBN_SELCHANGE) {
        m_theme = m_themes[ChosenTheme()];
        InvalidateRect(m_dialog, nullptr, TRUE);
    } else if (control == kSaveTheme && code == BN_CLICKED) {
        SaveTheme();
    } else if (control == kChooseColour && code == BN_CLICKED) {
        ChooseColour();
    } else if (control == kChooseProgram && code == BN_CLICKED) {
        ChooseProgram();
    } else if (control == IDOK || control == IDCANCEL) {
        if (control == IDOK)
            Save();
        EndDialog(m_dialog, control);
    }
}

void PreferencesSheet::Save()
{
    const auto isChecked
        = [this](WORD id) { return SendMessageW(GetDlgItem(m_dialog, id), BM_GETCHECK, 0, 0) == LRESULT(BST_CHECKED); };
    for (const Switch& each : kSwitches) {
        if (m_wasSeen[each.page])
            WriteRirurFlag(each.key, each.name, isChecked(each.control));
    }
    if (isChecked(kUseTheme))
        m_useTheme(ChosenTheme() == kDefaultTheme ? nullptr : &m_theme);
    if (!m_wasSeen[kSharePage])
        return;
    const HWND list = GetDlgItem(m_dialog, kBlacklist);
    std::vector<std::u16string> programs;
    for (LRESULT i = 0; i < SendMessageW(list, LB_GETCOUNT, 0, 0); i++)
        programs.push_back(ListText(list, i));
    WriteUserBlacklist(programs);
}

// ---- Colours

void PreferencesSheet::ShowThemes(const std::u16string& chosen)
{
    const HWND combo = GetDlgItem(m_dialog, kThemes);
    SendMessageW(combo, CB_RESETCONTENT, 0, 0);
    const auto add = [&](const std::u16string& name) {
        const LRESULT index = SendMessageW(combo, CB_ADDSTRING, 0, reinterpret_cast<LPARAM>(name.c_str()));
        if (name == chosen)
            SendMessageW(combo, CB_SETCURSEL, WPARAM(index), 0);
    };
    add(kDefaultTheme);
    for (const auto& [name, theme] : m_themes) {
        if (name != kDefaultTheme)
            add(name);
    }
}

std::u16string PreferencesSheet::ChosenTheme() const
{
    const HWND combo = GetDlgItem(m_dialog, kThemes);
    const WPARAM index = WPARAM(SendMessageW(combo, CB_GETCURSEL, 0, 0));
    std::u16string name(size_t(SendMessageW(combo, CB_GETLBTEXTLEN, index, 0)), u'\0');
    SendMessageW(combo, CB_GETLBTEXT, index, reinterpret_cast<LPARAM>(name.data()));
    return name;
}

// The default one stays as it is: its name would hide what was saved.
void PreferencesSheet::SaveTheme()
{
    const std::u16string name = AskThemeName(m_dialog, ChosenTheme());
    if (name.empty() || name == kDefaultTheme || !WriteToastTheme(name, m_theme))
        return;
    m_themes[name] = m_theme;
    ShowThemes(name);
}

void PreferencesSheet::Paint()
{
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(m_dialog, &paint);
    SelectObject(dc, FontOf(m_dialog));
    SetBkMode(dc, TRANSPARENT);
    if (m_page == kCustomizePage) {
        DrawGroup(dc, m_dialog, kToastGroup);
        DrawGroup(dc, m_dialog, kUploadGroup);
        const RECT place = PlaceOfItem(m_dialog, kPreview);
        PaintToast(dc, { place.left, place.top }, ToastHeight(), SampleToast(), { &m_theme });
    } else {
        DrawGroup(dc, m_dialog, kShareGroup);
        DrawCrosshair(dc, PlaceOfItem(m_dialog, kCrosshair));
    }
    EndPaint(m_dialog, &paint);
}

// A double click changes the text below it; with Control what lies behind the text.
void PreferencesSheet::EditColourAt(POINT point)
{
    const RECT place = PlaceOfItem(m_dialog, kPreview);
    const bool isGround = GetKeyState(VK_CONTROL) < 0;
    switch (m_page == kCustomizePage ? ToastPartAt(SampleToast(), { point.x - place.left, point.y - place.top })
                                     : ToastPart::none) {
    case ToastPart::title:
        EditColour(isGround ? m_theme.titleBar : m_theme.titleText);
        break;
    case ToastPart::message:
        EditColour(isGround ? m_theme.background : m_theme.messageText);
        break;
    case ToastPart::firstButton:
    case ToastPart::secondButton:
        EditColour(isGround ? m_theme.buttonFace : m_theme.buttonText);
        break;
    default:
        break;
    }
}

void PreferencesSheet::ChooseColour()
{
    COLORREF* const colours[] = { &m_theme.titleText, &m_theme.titleBar, &m_theme.messageText, &m_theme.background,
        &m_theme.buttonText, &m_theme.buttonFace };
    const int chosen = AskBelow(GetDlgItem(m_dialog, kChooseColour),
        { u"Title", u"Title Bar", u"Message", u"Background", u"Button Text", u"Buttons" });
    if (chosen >= 0)
        EditColour(*colours[chosen]);
}

void PreferencesSheet::EditColour(COLORREF& colour)
{
    COLORREF custom[kCustomColours];
    ReadCustomColours(custom);
    CHOOSECOLORW choice {};
    choice.lStructSize = sizeof choice;
    choice.hwndOwner = m_dialog;
    choice.rgbResult = colour;
    choice.lpCustColors = custom;
    choice.Flags = CC_ANYCOLOR | CC_FULLOPEN | CC_RGBINIT;
    if (!ChooseColorW(&choice))
        return;
    colour = choice.rgbResult;
    WriteCustomColours(custom);
    InvalidateRect(m_dialog, nullptr, TRUE);
}

// ---- Programs that are never shared

void PreferencesSheet::ShowPicked(const std::u16string& text)
{
    SetDlgItemTextW(m_dialog, kPickedProgram, text.c_str());
}

bool PreferencesSheet::StartPicking(POINT point)
{
    const RECT place = PlaceOfItem(m_dialog, kCrosshair);
    if (m_page != kSharePage || !PtInRect(&place, point))
        return false;
    m_isPicking = true;
    m_picked.clear();
    SetCapture(m_dialog);
    SetCursor(LoadCursorW(nullptr, IDC_CROSS));
    return true;
}

void PreferencesSheet::PickAt(POINT point)
{
    if (!m_isPicking)
        return;
    ClientToScreen(m_dialog, &point);
    const std::u16string program = ProgramOf(TopLevelWindowAt(point));
    if (program != m_picked)
        ShowPicked(ToLabelText(program));
    m_picked = program;
}

void PreferencesSheet::EndPicking()
{
    if (!std::exchange(m_isPicking, false))
        return;
    ReleaseCapture();
    ShowPicked(kPickText);
    AddProgram(m_picked);
}

void PreferencesSheet::ChooseProgram()
{
    std::set<std::u16string> programs;
    EnumWindows(
        [](HWND window, LPARAM programs) -> BOOL {
            char16_t title[2]; // what has none is a part of the desktop
            if (IsWindowVisible(window) && GetWindowTextW(window, title, int(std::size(title))) > 0)
                reinterpret_cast<std::set<std::u16string>*>(programs)->insert(ProgramOf(window));
            return TRUE;
        },
        reinterpret_cast<LPARAM>(&programs));
    programs.erase(u"");
    const std::vector<std::u16string> names(programs.begin(), programs.end());
    const int chosen = AskBelow(GetDlgItem(m_dialog, kChooseProgram), names);
    if (chosen >= 0)
        AddProgram(names[size_t(chosen)]);
}

// A program without a name would end the list for its readers.
void PreferencesSheet::AddProgram(const std::u16string& program)
{
    const HWND list = GetDlgItem(m_dialog, kBlacklist);
    bool isThere = program.empty();
    for (LRESULT i = 0; i < SendMessageW(list, LB_GETCOUNT, 0, 0); i++)
        isThere |= ListText(list, i) == program;
    if (!isThere)
        SendMessageW(list, LB_ADDSTRING, 0, reinterpret_cast<LPARAM>(program.c_str()));
}

LRESULT CALLBACK PreferencesSheet::ListProcedure(HWND list, UINT message, WPARAM wParam, LPARAM lParam)
{
    const LRESULT chosen = message == WM_KEYUP && wParam == VK_DELETE ? SendMessageW(list, LB_GETCURSEL, 0, 0) : LB_ERR;
    if (chosen == LB_ERR)
        return CallWindowProcW(g_listProcedure, list, message, wParam, lParam);
    SendMessageW(list, LB_DELETESTRING, WPARAM(chosen), 0);
    const LRESULT last = SendMessageW(list, LB_GETCOUNT, 0, 0) - 1;
    SendMessageW(list, LB_SETCURSEL, WPARAM(chosen < last ? chosen : last), 0);
    return 0;
}

#include "rirur/PickerDialog.h"

#include "platform/kernel/Resources.h"
#include "rirur/AddInSettings.h"
#include "rirur/AreaSelection.h"
#include "rirur/ProcessApi.h"
#include "rirur/ShareRules.h"

#include "windows.h"

#include <algorithm>
#include <iterator>

namespace {

enum Control : WORD {
    kQuestion = 537,
    kDesktop = 538, // what can be chosen from, in this order
    kApplications = 539,
    kWindows = 540,
    kList = 541,
    kCaption = 543,
    kFullScreen = 545,
};

constexpr DWORD kLabel = WS_VISIBLE | SS_LEFT;
constexpr DWORD kRadio = WS_VISIBLE | BS_AUTORADIOBUTTON;
constexpr DWORD kButton = WS_VISIBLE | WS_TABSTOP;
constexpr DWORD kRows = WS_VISIBLE | WS_TABSTOP | LVS_REPORT | LVS_SINGLESEL | LVS_SHOWSELALWAYS | LVS_SHAREIMAGELISTS;

constexpr DialogControlResource kControls[] = {
    { u"STATIC", u"Please choose a Screen sharing option:", kQuestion, kLabel, 0, 10, 8, 250, 10 },
    { u"BUTTON", u"&Desktop", kDesktop, kRadio | WS_GROUP | WS_TABSTOP, 0, 16, 22, 244, 12 },
    { u"BUTTON", u"&Applications", kApplications, kRadio, 0, 16, 36, 244, 12 },
    { u"BUTTON", u"&Windows", kWindows, kRadio, 0, 16, 50, 244, 12 },
    { u"STATIC", u"", kCaption, kLabel | WS_GROUP, 0, 10, 68, 250, 10 },
    { u"SysListView32", u"", kList, kRows, 0, 10, 80, 250, 110 },
    { u"BUTTON", u"Make Share &Pod Full Screen for Attendees", kFullScreen, kButton | BS_AUTOCHECKBOX, 0, 10, 196, 250,
        12 },
    { u"BUTTON", u"S&hare", IDOK, kButton | BS_DEFPUSHBUTTON, 0, 154, 214, 50, 14 },
    { u"BUTTON", u"&Cancel", IDCANCEL, kButton | BS_PUSHBUTTON, 0, 210, 214, 50, 14 },
};

constexpr DialogResource kDialog
    = { u"Start Screen Sharing", WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_SHELLFONT | DS_CENTER, 0, 0, 0,
          270, 236, 8, u"MS Shell Dlg", kControls, WORD(std::size(kControls)) };

WORD ButtonOf(int mode)
{
    return mode == kShareWindows ? kWindows : mode == kShareApplications ? kApplications : kDesktop;
}

} // namespace

PickerDialog::PickerDialog(const ShareRules& rules, const ScreenShareOptions& options, int mode)
    : m_rules(rules)
    , m_options(options)
    , m_lists(rules)
    , m_mode(mode)
{
}

PickerDialog::~PickerDialog()
{
    if (m_icons)
        ImageList_Destroy(m_icons);
}

ShareChoice PickerDialog::Run(HWND owner, std::atomic<HWND>& dialog)
{
    for (const int next : { kShareDesktop, kShareWindows, kShareApplications }) {
        if (!IsModeOffered(m_options, m_mode))
            m_mode = next;
    }
    if (!IsModeOffered(m_options, m_mode))
        return {};
    m_openDialog = &dialog;
    const INT_PTR answer = DialogBoxIndirectParamW(
        GetModuleHandleW(nullptr), &kDialog, owner, Procedure, reinterpret_cast<LPARAM>(this));
    dialog = nullptr;
    m_choice.isShared = answer == IDOK && !m_choice.selection.IsEmpty();
    return m_choice;
}

INT_PTR CALLBACK PickerDialog::Procedure(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        SetWindowLongPtrW(dialog, DWLP_USER, lParam);
        reinterpret_cast<PickerDialog*>(lParam)->Begin(dialog);
        return TRUE;
    }
    PickerDialog* const self = reinterpret_cast<PickerDialog*>(GetWindowLongPtrW(dialog, DWLP_USER));
    if (!self)
        return FALSE;
    if (message == WM_NOTIFY) {
        const auto* const news = reinterpret_cast<const NMLISTVIEW*>(lParam);
        if (news->hdr.code == LVN_ITEMCHANGED && (news->uNewState ^ news->uOldState) & LVIS_STATEIMAGEMASK)
            self->OnTick(news->iItem);
        return TRUE;
    }
    if (message != WM_COMMAND || HIWORD(wParam) != BN_CLICKED)
        return FALSE;
    switch (LOWORD(wParam)) {
    case IDOK:
        self->Commit();
        EndDialog(dialog, IDOK);
        return TRUE;
    case IDCANCEL:
        EndDialog(dialog, IDCANCEL);
        return TRUE;
    case kDesktop:
        self->ShowCandidates(kShareDesktop);
        if (IsDesktopAreaEnabled() && GetKeyState(VK_CONTROL) < 0 && GetKeyState(VK_SHIFT) < 0)
            self->ChooseArea();
        return TRUE;
    case kApplications:
        self->ShowCandidates(kShareApplications);
        return TRUE;
    case kWindows:
        self->ShowCandidates(kShareWindows);
        return TRUE;
    }
    return FALSE;
}

void PickerDialog::Begin(HWND dialog)
{
    constexpr int kIconSize = 16;
    m_dialog = dialog;
    *m_openDialog = dialog;
    m_list = GetDlgItem(dialog, kList);
    m_icons = ImageList_Create(kIconSize, kIconSize, ILC_COLOR32 | ILC_MASK, 0, 1);
    SendMessageW(m_list, LVM_SETEXTENDEDLISTVIEWSTYLE, 0, LPARAM(LVS_EX_CHECKBOXES | LVS_EX_FULLROWSELECT));
    SendMessageW(m_list, LVM_SETIMAGELIST, LVSIL_SMALL, reinterpret_cast<LPARAM>(m_icons));
    if (m_options.secureDesktopSharing)
        SetDlgItemTextW(dialog, kDesktop, u"Secure Desktop Sharing");
    ShowWindow(GetDlgItem(dialog, kFullScreen), m_options.allowParticipantViewSelection ? SW_SHOW : SW_HIDE);
    SendMessageW(
        GetDlgItem(dialog, kFullScreen), BM_SETCHECK, m_options.changeParticipantView ? BST_CHECKED : BST_UNCHECKED, 0);
    HideRefusedModes();
    SendMessageW(GetDlgItem(dialog, ButtonOf(m_mode)), BM_SETCHECK, BST_CHECKED, 0);
    ShowCandidates(m_mode);
}

// The others move up into their places.
void PickerDialog::HideRefusedModes()
{
    std::vector<RECT> places;
    for (const WORD id : { kDesktop, kApplications, kWindows }) {
        RECT place;
        GetWindowRect(GetDlgItem(m_dialog, id), &place);
        POINT corner = { place.left, place.top };
        ScreenToClient(m_dialog, &corner);
        places.push_back(
            { corner.x, corner.y, corner.x + place.right - place.left, corner.y + place.bottom - place.top });
    }
    size_t next = 0;
    for (const int mode : { kShareDesktop, kShareApplications, kShareWindows }) {
        const HWND button = GetDlgItem(m_dialog, ButtonOf(mode));
        if (!IsModeOffered(m_options, mode)) {
            ShowWindow(button, SW_HIDE);
            continue;
        }
        const RECT& place = places[next++];
        MoveWindow(button, place.left, place.top, place.right - place.left, place.bottom - place.top, TRUE);
    }
}

// ---- The list

void PickerDialog::FillIcons()
{
    ImageList_Remove(m_icons, -1);
    if (m_mode == kShareApplications) {
        for (const ShareAppEntry& app : m_lists.apps)
            ImageList_ReplaceIcon(m_icons, -1, app.icon);
    } else {
        for (const ShareWindowEntry& window : m_lists.windows)
            ImageList_ReplaceIcon(m_icons, -1, window.icon);
    }
}

void PickerDialog::AddRow(const std::string& text, int image)
{
    std::u16string wide = ToUtf16Text(text);
    if (m_mode == kShareDesktop)
        std::erase(wide, u'&');
    LVITEMW item {};
    item.mask = LVIF_TEXT | LVIF_IMAGE;
    item.iItem = RowCount();
    item.pszText = wide.data();
    item.iImage = image;
    SendMessageW(m_list, LVM_INSERTITEMW, 0, reinterpret_cast<LPARAM>(&item));
}

static const char16_t* CaptionOf(int mode, bool isSecure, bool hasLists, bool hasSeveralScreens)
{
    constexpr char16_t kApproved[]
        = u"You will be able to screen share only the applications approved by your administrator";
    if (mode != kShareDesktop)
        return hasLists                  ? kApproved
            : mode == kShareApplications ? u"Select applications to share:"
                                         : u"&Select windows to share:";
    return isSecure && hasLists ? kApproved : hasSeveralScreens ? u"Select a desktop to share:" : u"";
}

void PickerDialog::ShowCandidates(int mode)
{
    m_mode = mode;
    m_lists.RefreshShareLists(m_dialog, !m_options.simplifiedSharing, false);
    const bool hasSeveralScreens = m_lists.screens.size() > 1;
    FillIcons();
    SendMessageW(m_list, LVM_DELETEALLITEMS, 0, 0);
    SetDlgItemTextW(m_dialog, kCaption,
        CaptionOf(mode, m_options.secureDesktopSharing, m_rules.HasAdministratorLists(), hasSeveralScreens));
    int row = 0;
    if (mode == kShareApplications) {
        for (const ShareAppEntry& app : m_lists.apps)
            AddRow(app.name + " (" + app.moduleName + ")", row++);
    } else if (mode == kShareWindows) {
        for (const ShareWindowEntry& window : m_lists.windows)
            AddRow(window.title, row++);
    } else if (hasSeveralScreens) {
        for (const ShareWindowEntry& screen : m_lists.screens)
            AddRow(screen.title, -1);
        SetTicked(0, true);
    }
    ShowWindow(m_list, mode != kShareDesktop || hasSeveralScreens ? SW_SHOW : SW_HIDE);
    EnableWindow(GetDlgItem(m_dialog, IDOK), mode == kShareDesktop);
}

int PickerDialog::RowCount() const
{
    return int(SendMessageW(m_list, LVM_GETITEMCOUNT, 0, 0));
}

bool PickerDialog::IsTicked(int row) const
{
    return SendMessageW(m_list, LVM_GETITEMSTATE, WPARAM(row), LVIS_STATEIMAGEMASK)
        == LRESULT(INDEXTOSTATEIMAGEMASK(2));
}

void PickerDialog::SetTicked(int row, bool isTicked)
{
    LVITEMW item {};
    item.state = INDEXTOSTATEIMAGEMASK(isTicked ? 2 : 1);
    item.stateMask = LVIS_STATEIMAGEMASK;
    SendMessageW(m_list, LVM_SETITEMSTATE, WPARAM(row), reinterpret_cast<LPARAM>(&item));
}

// Only one screen at a time.
void PickerDialog::OnTick(int row)
{
    if (m_isChanging)
        return;
    m_isChanging = true;
    bool hasAny = false;
    for (int i = 0; i < RowCount(); i++) {
        if (m_mode == kShareDesktop && i != row && IsTicked(row))
            SetTicked(i, false);
        hasAny |= IsTicked(i);
    }
    m_isChanging = false;
    EnableWindow(GetDlgItem(m_dialog, IDOK), hasAny);
}

void PickerDialog::ChooseArea()
{
    const std::optional<RECT> area = SelectAreaBehind(m_dialog);
    if (!area) {
        MessageBoxA(m_dialog, "No area", "", MB_OK);
        return;
    }
    m_choice.selection = { kShareArea, kPrimaryScreen, {}, {}, *area };
    EndDialog(m_dialog, IDOK);
}

void PickerDialog::Commit()
{
    ShareSelection selection;
    selection.mode = m_mode;
    selection.screen = kPrimaryScreen;
    for (int row = 0; row < RowCount(); row++) {
        if (!IsTicked(row))
            continue;
        if (m_mode == kShareWindows)
            selection.windows.push_back(WindowOf(m_lists.windows[size_t(row)].target));
        else if (m_mode == kShareApplications)
            selection.applications.push_back(m_lists.apps[size_t(row)].moduleName);
        else
            selection.screen = m_lists.screens[size_t(row)].target;
    }
    if (m_mode == kShareDesktop && (m_options.secureDesktopSharing || m_rules.HasUserBlacklist()))
        selection.mode = kShareSecureDesktop;
    m_choice.selection = std::move(selection);
    m_choice.changeParticipantView
        = SendMessageW(GetDlgItem(m_dialog, kFullScreen), BM_GETCHECK, 0, 0) == LRESULT(BST_CHECKED);
}
